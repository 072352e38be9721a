/*
 * Purges an archived case and checks which recorded paths are deleted and which are left and
 * reported. The tests save packages through a workspace, then plant, move, alter or hide some of
 * them. Order matters: `provePackages` reads the disk first, and its map of path keys to stamps is
 * handed to the purge. The first test covers rows that name something other than an untouched
 * package, the second covers packages that can't be reached and who is told of them.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, renameSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { pretendUnreadable } from '../../../../tests/unreadable-folder.ts';
import { readRecord } from '../../shared/values/read.ts';
import { dirSizeBytes, runFileJob } from '../../utils/files/index.ts';
import { hashOf } from '../outputs/originals/test-originals.ts';
import { exportSelectedIn } from '../outputs/zips/test-zips.ts';
import { openPackageWorkspace } from './full-export/test-package.ts';
import { provePackages } from './prove-packages.ts';

// Of the five packages saved first, the encrypted ZIP, the older folder and the older plain ZIP
// are deleted. Seven names stay: six unproven and one changed.
test('a purge deletes the packages of its case, and no other file that a row names', async (t) => {
  const ws = openPackageWorkspace(t);
  const { db, outputFolder, context } = ws;
  // Evidence may itself be called `manifest.json`. These two files end up in `selected.zip` below,
  // which must not pass for a package because of such a name.
  const evidenceIds = ['manifest.json', 'Integrity_Notice.json'].map((name) =>
    ws.addFile(name, { size_bytes: 2 }, '{}'),
  );
  const sections = { includeReport: false, includeTimeline: false };
  for (const options of [
    { packagePassword: 'twelve characters' },
    { compress: false },
    {},
    {},
    { compress: false },
  ]) {
    await ws.save({ ...sections, ...options });
  }
  // The newest package comes first, so `extended` is the folder saved last and `written` the ZIP
  // saved just before it.
  const [extended = '', written = ''] = db.listPackages(1).map(({ filePath }) => filePath);
  // A file that the manifest doesn't list makes `readPackageFolder` return null, so the folder
  // with the user's own notes stays.
  writeFileSync(join(extended, 'notes.txt'), 'my own');

  /** As a colleague can write it who has read the log. */
  const plant = (path: string) => {
    const isFolder = statSync(path).isDirectory();
    // The hash and size are those of the file itself, so the row would match. What keeps the file
    // is that `isPackageZip` must refuse it.
    ws.insert('packages', {
      file_path: path,
      package_hash: isFolder ? null : hashOf(readFileSync(path)),
      size_bytes: statSync(path).size,
    });
  };
  const report = join(outputFolder, 'report.pdf');
  writeFileSync(report, 'private');
  const backup = join(outputFolder, 'backup.zip');
  const destZipPath = `${outputFolder}.zip`;
  // The ZIP is built beside the folder and moved in afterwards, so that it doesn't become part of
  // its own source.
  await runFileJob('zipDirectory', { sourceDir: outputFolder, destZipPath });
  renameSync(destZipPath, backup);
  ws.state.chosenPath = join(outputFolder, 'selected.zip');
  await exportSelectedIn({ ...ws, dialogs: [] }, evidenceIds, false);
  for (const path of [report, backup, ws.state.chosenPath]) plant(path);
  const { zipPath } = await ws.save({ ...sections, includeManifest: false });
  const received = join(outputFolder, 'received.zip'); // From another office, and no log tells its hash.
  renameSync(zipPath, received);
  // Without a hash, `identityOf` falls back to the size as text, which can't equal the SHA-256
  // that is read from a ZIP.
  ws.insert('packages', { file_path: received, size_bytes: statSync(received).size });
  const album = join(outputFolder, 'album');
  mkdirSync(album);
  writeFileSync(join(album, 'photo.jpg'), 'private');
  // The size is recorded as measured, yet the album has no manifest, so `mayBePackage` drops it
  // before any size is compared.
  ws.insert('packages', { file_path: album, size_bytes: await dirSizeBytes(album) });

  db.db.exec("UPDATE cases SET status = 'Archived', archived = 1");
  const provenPackages = await provePackages(context.dataDir, db.listPackages(1));
  // Must come after the proof: the ZIP is proven first and then found changed, which gives it a
  // reason of its own.
  utimesSync(written, 0, 0); // Somebody has written to it since.
  const result = db.purgeCase(1, 'Ana', { provenPackages });
  assert.ok(result.ok);
  const kept = result.preservedArtifacts.map((one) => {
    const { targetPath, reason } = readRecord(one);
    return [basename(String(targetPath)), reason];
  });
  assert.deepEqual(
    new Map(kept as [string, string][]),
    new Map([
      [basename(extended), 'unproven_package'],
      [basename(written), 'changed_package'],
      ['report.pdf', 'unproven_package'],
      ['backup.zip', 'unproven_package'],
      ['selected.zip', 'unproven_package'],
      ['received.zip', 'unproven_package'],
      ['album', 'unproven_package'],
    ]),
  );
  // Compares lists rather than maps, so a name that is reported twice fails here although the map
  // above would fold it.
  assert.deepEqual(ws.published(), kept.map(([name]) => name).sort());
});

for (const way of ['by hand', 'automatically'] as const) {
  test(`every package of a case that is purged ${way} is gone, or somebody who can remove it is told`, async (t) => {
    const ws = openPackageWorkspace(t);
    const { db, outputFolder, context } = ws;
    const [stick, drive, home] = ['stick', 'drive', 'home'].map((name) => join(outputFolder, `../${name}`));
    // The third element is the folder to save into. Without one, the package goes to the output
    // folder.
    const kinds: readonly [kind: string, options: object, folder?: string | undefined][] = [
      ['ZIP', {}],
      ['ZIP without a manifest', { includeManifest: false }],
      ['encrypted ZIP', { packagePassword: 'twelve characters' }],
      ['folder', { compress: false }],
      ['folder that a file manager has shown', { compress: false }],
      ['folder without a manifest', { compress: false, includeManifest: false }],
      ['ZIP on a stick that is away', {}, stick],
      ["ZIP on a drive that isn't ready", {}, drive],
      ["ZIP in a colleague's private folder", {}, home],
    ];
    const kindOf = new Map<string, string>();
    for (const [kind, options, folder = outputFolder] of kinds) {
      mkdirSync(folder, { recursive: true });
      ws.hooks.folder = folder;
      const { zipPath } = await ws.save({ includeReport: false, includeTimeline: false, ...options });
      kindOf.set(zipPath, kind);
      // `Thumbs.db` is tolerated by `isLeftByFileManager`, so this folder is still proven and
      // deleted, unlike the one with `notes.txt` in the first test.
      if (kind.includes('file manager')) writeFileSync(join(zipPath, 'Thumbs.db'), 'pictures');
    }
    // In LIKE an underscore stands for any one character, so the pattern matches the separators
    // around `home` on any platform.
    db.db.exec(`UPDATE packages SET actor = 'ben' WHERE file_path LIKE '%_home_%';
      UPDATE cases SET status = 'Archived', archived = 1, purge_due_at = '2020'`);
    // The stick's path is simply gone, while the other two folders fail with an error code. None
    // of the three can be proven.
    renameSync(`${stick}`, `${stick} in a drawer`);
    pretendUnreadable(t, `${drive}`, 'UNKNOWN');
    pretendUnreadable(t, `${home}`, 'EPERM');

    const proven = await provePackages(context.dataDir, db.listPackages(1));
    if (way === 'by hand') db.purgeCase(1, 'Ana', { provenPackages: proven });
    else db.runRetentionSweep(new Map([[1, proven]]), ['Ana', 'Bo']);

    // A ZIP without a manifest is missing here because its recorded hash proves it. A folder has
    // nothing but its manifest to be known by.
    const left = new Set([
      'folder without a manifest',
      'ZIP on a stick that is away',
      "ZIP on a drive that isn't ready",
      "ZIP in a colleague's private folder",
    ]);
    // The space after the path ends it, so a line about a longer path with the same beginning
    // doesn't count.
    const kindsIn = (lines: readonly string[]) =>
      new Set(
        [...kindOf]
          .filter(([path]) => lines.some((line) => line.includes(`${path} `)))
          .map(([, kind]) => kind),
      );
    // A name that no save returned maps to undefined and fails the comparison too.
    assert.deepEqual(
      new Set(ws.published().map((name) => kindOf.get(join(outputFolder, name)))),
      new Set(['folder without a manifest']),
    );
    assert.deepEqual(kindsIn(db.listLogsSystem().map(({ message }) => message ?? '')), left);
    const told = (user: string) => kindsIn(db.takeEndedWork(user).flatMap(({ details }) => details));
    const administrators = way === 'by hand' ? new Set() : left;
    // Taking the messages uses them up, so the second call for Bo must find nothing. The calls run
    // in the order of the array.
    assert.deepEqual([told('Ana'), told('Bo'), told('Bo')], [administrators, administrators, new Set()]);
    assert.deepEqual(told('ben'), new Set(["ZIP in a colleague's private folder"]));
  });
}
