/*
 * Tests which files the reconstruction part chooses for a backup, and which manifests the reader
 * refuses. The first tests run the real listing on a test database and on files in a temporary
 * folder, then compare the sources, counts and refusals. The last group writes manifests by hand,
 * starting from one valid record and changing it for each case. Each workspace and manifest gets a
 * new folder, so no test depends on the files of another.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, test } from 'node:test';
import { noFileLinks } from '../../../../../tests/lacking.ts';
import { openTestDatabase } from '../../../db/test-database.ts';
import { BLOCKER_TEXTS, describeStoppingFile } from '../../../shared/backup/readiness.ts';
import type { BackupSource } from './backup-part.ts';
import { readReconBackupManifest } from './recon-manifest.ts';
import { reconPart } from './recon-part.ts';

const sha256 = (content: string) => createHash('sha256').update(content).digest('hex');

/** A workspace with session 1 of case 1 and session 2 of case 2. */
function openWorkspace() {
  // The temporary folder may itself be reached through a link, as on macOS. Resolving it first
  // lets the expected paths equal those that the listing returns.
  const dataDir = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'recon-part-')));
  const { db } = openTestDatabase({}, {});
  db.exec('INSERT INTO recon_sessions (id, case_id) VALUES (1, 1), (2, 2)');
  const write = (name: string, content: string) => {
    const path = join(dataDir, name);
    fs.mkdirSync(dirname(path), { recursive: true });
    fs.writeFileSync(path, content);
    return path;
  };
  // Only records a row and writes no file. Path and content are given separately, so a test can
  // describe a file that is missing or has other bytes than recorded.
  const addClip = (
    path: string,
    content: string,
    { sessionId = 1, hash = sha256(content) as string | null, originalName = '' } = {},
  ) =>
    db
      .prepare(
        'INSERT INTO recon_clips (session_id, file_path, file_size, file_hash, original_name) VALUES (?, ?, ?, ?, ?)',
      )
      .run(sessionId, path, content.length, hash, originalName);
  const staging = join(dataDir, 'staging');
  fs.mkdirSync(staging);
  async function list() {
    // Only the members that the listing needs here are given, hence the cast. There is no vacated
    // folder, so files are found only at their candidate places.
    const backup = {
      db,
      dataDir,
      staging,
      evidenceRoot: join(dataDir, 'evidence'),
    } as unknown as BackupSource;
    const { files, meta, stopping = [] } = await reconPart.list(backup);
    // The first file is the manifest, which the listing puts before the assets.
    const sources = files.slice(1).map(({ source }) => source);
    return { sources, meta: Object(meta).recon, refusals: stopping.map(describeStoppingFile) };
  }
  return { dataDir, staging, write, addClip, list };
}

test('rows with the same bytes share a file, and a lost file is found where it may have moved', async () => {
  const { dataDir, staging, write, addClip, list } = openWorkspace();
  const lobby = write('lobby.MOV', 'lobby');
  addClip(lobby, 'lobby');
  // Nothing lies at this path. The row belongs to case 2, so its file is found in that case's
  // managed folder, under its hash.
  addClip(join(dataDir, 'gone.mov'), 'lobby', { sessionId: 2 });
  const restored = write(`recon-assets/case-2/${sha256('lobby')}.mov`, 'lobby');
  const moved = write('evidence/C-1/dock.mp4', 'dock');
  // Only the part after "evidence" is joined to today's evidence root, which leads to the file
  // above. The blank hash counts as none, so it is computed from the bytes.
  addClip('D:\\Old\\evidence\\C-1\\dock.mp4', 'dock', { hash: ' ' });
  // This type isn't supported, so the file is packed but marked as opaque.
  addClip(write('till.flv', 'till'), 'till');

  const { sources, meta } = await list();
  // Four rows give three sources: the second row has the same bytes and extension as the first, so
  // the first row's file serves both.
  assert.deepEqual(sources, [lobby, moved, join(dataDir, 'till.flv')]);
  assert.ok(fs.existsSync(restored));
  // Recovered are the two rows whose file lies elsewhere than recorded, gone.mov and dock.mp4.
  // Only dock.mp4 had its hash derived.
  assert.deepEqual(meta, {
    manifest: 'recon/recon_assets.json',
    recordCount: 4,
    uniqueAssetCount: 3,
    recoveredRecordCount: 2,
    opaqueRecordCount: 1,
    derivedHashRecordCount: 1,
  });
  // Reads back what the listing has just written to the staging folder, which shows that the
  // writer and the reader agree on the format.
  const records = readReconBackupManifest(staging);
  assert.deepEqual(
    records.map(({ assetPath, hashOrigin, opaque }) => [assetPath.slice(-4), hashOrigin, opaque]),
    [
      ['.mov', 'stored', false],
      ['.mov', 'stored', false],
      ['.mp4', 'backup-capture', false],
      ['.flv', 'stored', true],
    ],
  );
});

test('without a hash, only a file in the workspace counts as the original', {
  skip: noFileLinks,
}, async () => {
  const { dataDir, write, addClip, list } = openWorkspace();
  const own = write('recon-assets/case-1/own.mp4', 'own');
  addClip(own, 'own', { hash: null });
  const home = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'home-')));
  fs.writeFileSync(join(home, 'id_rsa'), 'key');
  // A folder inside the case's own directory that leads out of the workspace, for the second path
  // below.
  fs.symlinkSync(home, join(dataDir, 'recon-assets/case-1/linked'));
  // A path outside the workspace, one through the link, one with parent segments, one in the
  // folder of another case, one of another file in the workspace, and one on a network share.
  const planted = [
    join(home, 'id_rsa'),
    join(dataDir, 'recon-assets/case-1/linked/id_rsa'),
    join(dataDir, 'recon-assets/case-1/../../../..', home, 'id_rsa'),
    write('recon-assets/case-2/foreign.mp4', 'key'),
    write('qel-auth.sqlite', 'key'),
    '\\\\server\\share\\id_rsa',
  ];
  // The recorded size fits the files that were written, so it is the place and not a wrong size
  // that gets them refused.
  for (const path of planted) addClip(path, 'key', { hash: null });
  const { sources, refusals } = await list();
  assert.deepEqual(sources, [own]);
  // The count matters, since the pattern alone would also hold for an empty list.
  assert.equal(refusals.length, planted.length);
  for (const refusal of refusals) assert.match(refusal, /clip \S+\. No SHA-256 was recorded for the file/);
});

test('of a changed file and its copy, the copy is taken', async () => {
  const { write, addClip, list } = openWorkspace();
  // Both contents have five bytes, so the size can't tell them apart. The copy is a second
  // candidate, and with more than one the hash decides.
  addClip(write('lobby.mp4', 'LOBBY'), 'lobby');
  const copy = write(`recon-assets/case-1/${sha256('lobby')}.mp4`, 'lobby');
  assert.deepEqual((await list()).sources, [copy]);
});

test('one attempt names every file that is missing or can’t be proven', async () => {
  const { write, addClip, list } = openWorkspace();
  // The file exists and its size fits, but 63 digits are no SHA-256, so the baseline is at fault.
  addClip(write('odd.mp4', 'odd'), 'odd', { hash: 'f'.repeat(63) });
  for (let number = 0; number < 8; number++) addClip(`/gone/${number}.mp4`, 'gone');
  addClip(`/recon-assets/case-1/${sha256('door')}.mp4`, 'door', { originalName: 'door.mp4' }); // As a restore leaves it.
  const { refusals } = await list();
  // The label uses the original name, because the path ends in a hash that would tell a user
  // nothing.
  assert.match(refusals.at(-1) ?? '', /^Case CASE-1\. Timeline Reconstruction, clip door\.mp4\. /);
  // One invalid baseline, eight missing files and the restored one make 10, in the order of the
  // rows.
  assert.deepEqual(
    [refusals.length, refusals[0]],
    [
      10,
      `Case CASE-1. Timeline Reconstruction, clip odd.mp4. ${BLOCKER_TEXTS.invalid_baseline} If nothing else helps, remove it from the reconstruction, or import it again.`,
    ],
  );
});

describe('a manifest is refused', () => {
  const hash = 'a'.repeat(64);
  // Valid as it stands, so each case below fails only through its own change.
  const record = {
    assetType: 'clip',
    rowId: 1,
    sessionId: 1,
    caseId: 1,
    originalName: 'a.mp4',
    assetPath: `assets/${hash}.mp4`,
    fileSize: 1,
    sha256: hash,
    hashOrigin: 'stored',
    opaque: false,
  };
  // The counts fit records that all share one file. The members come last and so can override the
  // header.
  const read = (records: readonly object[], members: object = {}) => {
    const folder = fs.mkdtempSync(join(tmpdir(), 'manifest-'));
    const manifest = {
      formatVersion: 3,
      recordCount: records.length,
      uniqueAssetCount: 1,
      records,
      ...members,
    };
    fs.writeFileSync(join(folder, 'recon_assets.json'), JSON.stringify(manifest));
    return readReconBackupManifest(folder);
  };

  // Each pattern names the check that should refuse the record, since a change could also trip
  // another one. The hash of b's, for example, is valid in itself and fails only against the
  // asset's name.
  const faults: readonly (readonly [what: string, change: object, fault: RegExp])[] = [
    [
      'with a path out of its folder',
      { assetPath: 'assets/../x.mp4' },
      /unsafe asset path: assets\/\.\.\/x\.mp4/,
    ],
    ['with a hash in capitals', { assetPath: `assets/${hash.toUpperCase()}.mp4` }, /unsafe asset path/],
    ['with another file’s hash', { sha256: 'b'.repeat(64) }, /clip:1 asset name does not match its SHA-256/],
    ['with an id that is no number', { caseId: '1' }, /case id is invalid/],
    ['with a type that can’t be played', { originalName: 'a.flv' }, /Unsupported video type \.flv/],
    ['that calls a playable file opaque', { opaque: true }, /incorrectly marks a supported asset as opaque/],
    ['without a size', { fileSize: -1 }, /file size is invalid/],
  ];
  for (const [what, change, fault] of faults) {
    test(what, () => assert.throws(() => read([{ ...record, ...change }]), fault));
  }

  test('that names a row twice, or miscounts', () => {
    // The unchanged record must be accepted, or the refusals would prove nothing about the
    // changes.
    assert.equal(read([record])[0]?.sha256, hash);
    // The record count follows the list and is right at 2, so only the repeated key is at fault.
    assert.throws(() => read([record, record]), /duplicate record clip:1/);
    assert.throws(() => read([record], { uniqueAssetCount: 2 }), /unique asset count/);
    assert.throws(() => read([record], { formatVersion: 4 }), /unsupported format/);
  });
});
