/*
 * Unpacks real package files and checks what lands in the target folder, or which code a refusal
 * carries. Packages are built entry by entry, so that one thing at a time can be spoilt before or
 * after the manifest is signed; which of the two decides how far a package gets before it is
 * refused. The last tests cover the path to the package and the moment at which writing may begin.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import {
  describeFiles,
  describeMap,
  emptyMap,
  type MapFiles,
  signManifest,
  TEST_KEYS,
  writeMapPackage,
} from '../../../../tests/maps/map-package.ts';
import { archiveOf, type Entry } from '../../utils/files/archives/test-archive.ts';
import { offlineMapError } from '../offline-map-error.ts';
import type { MapPackageFile } from './manifest.ts';
import { extractPackage } from './package-jobs.ts';

const rules = { keys: TEST_KEYS, appVersion: '1.0.0', onManifest: () => {}, onProgress: () => {} };
const newFolder = () => mkdtempSync(join(tmpdir(), 'map-'));

/** The entries of a sound package, for a test to spoil. */
function entriesOf(files: MapFiles = emptyMap, described = describeFiles(files)): Entry[] {
  // The description can be passed apart from the files, so a correctly signed manifest may say
  // something untrue of them. Method 0 stores an entry uncompressed.
  const manifest = Buffer.from(JSON.stringify(signManifest(describeMap(described))));
  return Object.entries({ 'manifest.json': manifest, ...files }).map(([name, data]) => ({
    name,
    data: data as Buffer,
    method: 0,
  }));
}

/** The entries, with one of them changed. */
const changed = (name: string, change: Partial<Entry>): Entry[] =>
  entriesOf().map((entry) => (entry.name === name ? { ...entry, ...change } : entry));

test('a package is unpacked under the hashes of its files, equal files once', async () => {
  const folder = newFolder();
  // Two licences with the same bytes have one hash and must share one stored file.
  const copy = { ...emptyMap, 'licenses/Copy.txt': emptyMap['licenses/Outlines.txt'] as Buffer };
  const progress: number[] = [];
  const { manifest, total } = await extractPackage(
    await writeMapPackage(join(newFolder(), 'a.qelmap'), { files: copy }),
    folder,
    { ...rules, onProgress: ({ done, total }) => progress.push(done / total) },
  );
  const names = new Set(manifest.files.map(({ sha256 }) => sha256));
  assert.equal(names.size, 6); // The fonts are equal too, and so are the sprites.
  assert.deepEqual(readdirSync(folder).sort(), [...names, 'manifest.json'].sort());
  // Each name, including those of equal files, must lead through its hash to the right bytes.
  for (const { name, sha256 } of manifest.files) {
    assert.deepEqual(readFileSync(join(folder, sha256)), copy[name as keyof typeof copy]);
  }
  assert.ok(total > 0);
  // Progress has to end at exactly 1, or a display of it would stop short.
  assert.equal(progress.at(-1), 1);
});

test('a package that is foreign, incomplete or altered is refused', async () => {
  const tiles = emptyMap['ranges/town.pmtiles'] as Buffer;
  // The last two bytes are replaced and the length is kept, so neither the size nor the entry's
  // own checksum gives the change away; the hash in the manifest does.
  const otherTiles = Buffer.from(tiles).fill(7, tiles.length - 2);
  // Taken from the end so that the last file can be given the hash of its neighbour, whose size is
  // different.
  const [last, ...others] = describeFiles(emptyMap).toReversed() as [MapPackageFile, MapPackageFile];
  const notice = 'licenses/Outlines.txt';
  // The manifest is made from the changed bytes, so their hash is right and the check of the tile
  // archive itself is reached. Byte 7 is the version in a PMTiles header; byte 70 is a high byte
  // of a section's length, so a 1 there claims at least 2^48 bytes.
  const withTiles = (at: number, value: number) => {
    const data = Buffer.from(tiles);
    data[at] = value;
    return entriesOf({ ...emptyMap, 'ranges/town.pmtiles': data });
  };
  // A ZIP keeps its directory at the end, so the first half of this one can't be read as an
  // archive.
  const sound = archiveOf(entriesOf());
  // An extra entry changes the number of files and is reported as unexpected. A renamed one keeps
  // the number right and shows up as a size that doesn't match. Method 8 is deflate, which is
  // refused even though ZIP allows it.
  const cases: [name: string, archive: Buffer | readonly Entry[], code: string][] = [
    ['no ZIP', Buffer.from('a text'), 'map_package_format'],
    ['half a download', sound.subarray(0, sound.length / 2), 'map_package_format'],
    ['a repeated name', [...entriesOf(), { name: notice, method: 0 }], 'map_archive_inventory'],
    ['a folder', [...entriesOf(), { name: 'a/', method: 0 }], 'map_archive_inventory'],
    ['a compressed entry', changed(notice, { method: 8 }), 'map_archive_inventory'],
    ['no manifest', entriesOf().slice(1), 'map_archive_manifest'],
    ['a broken manifest', changed('manifest.json', { data: Buffer.from('{') }), 'map_archive_manifest'],
    ['one file too many', [...entriesOf(), { name: 'a', method: 0 }], 'map_unexpected_files'],
    ['another file instead', changed(notice, { name: 'a' }), 'map_file_size'],
    ['a longer file', changed(notice, { data: Buffer.alloc(99) }), 'map_file_size'],
    [
      'one hash with two sizes',
      entriesOf(emptyMap, [{ ...last, sha256: others[0].sha256 }, ...others]),
      'map_file_conflict',
    ],
    ['a wrong checksum', changed('ranges/town.pmtiles', { sum: 1 }), 'map_archive_integrity'],
    ['other bytes', changed('ranges/town.pmtiles', { data: otherTiles }), 'map_content_integrity'],
    ['an older tile archive', withTiles(7, 2), 'map_pmtiles_format'],
    ['a section behind the end', withTiles(70, 1), 'map_pmtiles_bounds'],
  ];
  const file = join(newFolder(), 'a.qelmap');
  for (const [name, archive, code] of cases) {
    writeFileSync(file, Buffer.isBuffer(archive) ? archive : archiveOf(archive as Entry[]));
    await assert.rejects(extractPackage(file, newFolder(), rules), { code }, name);
  }
  await assert.rejects(extractPackage(dirname(file), newFolder(), rules), { code: 'map_package_format' });
  // A path below a plain file fails with ENOENT or ENOTDIR, depending on the platform; both mean
  // the same code.
  await assert.rejects(extractPackage(join(file, 'x'), newFolder(), rules), { code: 'map_storage_missing' });
});

test('a package behind a link is refused', { skip: noFolderLinks }, async () => {
  const folder = newFolder();
  await writeMapPackage(join(folder, 'a.qelmap'));
  // The link points to its own folder, so the path leads to a sound package and only the link can
  // be the reason to refuse it. On Windows a junction needs no special rights, unlike a symbolic
  // link.
  symlinkSync(folder, join(folder, 'link'), 'junction');
  await assert.rejects(extractPackage(join(folder, 'link/a.qelmap'), newFolder(), rules), {
    code: 'map_path_link',
  });
});

test('nothing is written before the manifest is accepted, and a cancel ends the work', async () => {
  const file = await writeMapPackage(join(newFolder(), 'a.qelmap'));
  const folder = newFolder();
  // An error thrown by the callback must come out with its code unchanged.
  const refuse = () => {
    throw offlineMapError('map_generation_rollback');
  };
  await assert.rejects(extractPackage(file, folder, { ...rules, onManifest: refuse }), {
    code: 'map_generation_rollback',
  });
  // The folder is still empty, so the callback can veto a package before any of it reaches the
  // disk.
  assert.deepEqual(readdirSync(folder), []);
  const cancel = new AbortController();
  const running = extractPackage(file, folder, {
    ...rules,
    signal: cancel.signal,
    // Cancelling from inside the callback makes the moment certain, where a timer might fire after
    // the work is done.
    onManifest: () => cancel.abort(),
  });
  await assert.rejects(running, { code: 'map_cancelled' });
});
