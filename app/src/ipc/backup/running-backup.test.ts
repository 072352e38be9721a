/*
 * Tests how a backup finds evidence files that are renamed, removed or replaced while it runs.
 * Each test creates the backup's work folder before the first change, because what happens to the
 * files from then on is noted there. The first packs files from a list of their old paths, the
 * second builds such a list from an older copy of the database, and the third looks up a single
 * name among notes that were tampered with.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs, { appendFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { readZip } from '../../../../tests/read-zip.ts';
import { openSqliteDatabase } from '../../db/sqlite-driver.ts';
import { noteNewName, RUNNING_BACKUP_PREFIX, runFileJob } from '../../utils/files/index.ts';
import { findVacated } from '../../utils/files/vacated-names.ts';
import { openEvidenceWorkspace } from '../evidence/test-workspace.ts';
import { createWorkFolder } from '../workspace/recovery/leftover-folders.ts';
import { evidencePart } from './parts/evidence-part.ts';

test('a backup packs the originals that colleagues rename and remove before it gets to them', async () => {
  const { dataDir, ask, addFile, files } = openEvidenceWorkspace();
  const names = ['stays', 'renamed', 'removed', 'both'];
  const list = names.map((name) => {
    const evidenceId = addFile(`${name}.txt`);
    const [source, content] = [join(dataDir, 'evidence/C1', `${name}.txt`), `C1/${name}.txt`];
    // Name, size and hash are fixed before anything changes. The text is plain ASCII, so its
    // length is also its size in bytes: 12 for `C1/stays.txt`.
    const sha256 = createHash('sha256').update(content).digest('hex');
    const texts = { changed: 'changed', unreadable: 'unreadable' };
    return { evidenceId, file: { path: name, source, sizeBytes: content.length, sha256, ...texts } };
  });
  const [, renamed, removed, both] = list.map(({ evidenceId }) => evidenceId);
  const vacated = createWorkFolder(dataDir, RUNNING_BACKUP_PREFIX);
  // Two renames in a row: the original has to be found as `third.txt`, by way of a name that is no
  // longer in use either.
  for (const newName of ['second', 'third']) ask('rename', { evidenceId: renamed, newName });
  ask('remove', { evidenceId: removed });
  ask('rename', { evidenceId: both, newName: 'other' });
  ask('remove', { evidenceId: both });
  assert.deepEqual(files(), ['C1/stays.txt', 'C1/third.txt']);
  // Later files take the free names, and lose them in turn.
  for (const later of ['removed', 'renamed']) {
    // Each old name is taken twice more, by a file that moves on and by one that stays. Whoever
    // went by the name alone would pack "a third text".
    const evidenceId = addFile(`${later}.txt`);
    writeFileSync(join(dataDir, 'evidence/C1', `${later}.txt`), 'another text');
    ask('rename', { evidenceId, newName: `later-${later}` });
    addFile(`${later}.txt`);
    writeFileSync(join(dataDir, 'evidence/C1', `${later}.txt`), 'a third text');
  }

  const listPath = join(vacated, 'list.json');
  const metadata = { path: 'meta.json', members: {} };
  writeFileSync(
    listPath,
    JSON.stringify({ folders: [], files: list.map(({ file }) => file), stopping: [], vacated, metadata }),
  );
  const archivePath = join(vacated, 'backup.zip');
  const [inventoryPath, stoppingPath] = [join(vacated, 'inventory'), join(vacated, 'stopping')];
  await runFileJob('zipFiles', { listPath, archivePath, inventoryPath, stoppingPath });
  const packed = readZip(archivePath);
  // The archive has the original texts under the old names, even for the two files that are gone
  // from the evidence folder.
  assert.deepEqual(
    names.map((name) => String(packed.get(name))),
    names.map((name) => `C1/${name}.txt`),
  );
});

test('a backup lists the originals that colleagues have renamed and removed since its copy was made', async (t) => {
  const { dataDir, root: evidenceRoot, db, ask, addFile } = openEvidenceWorkspace();
  const names = ['stays', 'renamed', 'removed', 'replaced', 'renamed meanwhile', 'lost'];
  const ids = names.map((name) => {
    const content = `C1/${name}.txt`;
    const evidenceId = addFile(`${name}.txt`, { sizeBytes: content.length });
    const hash = createHash('sha256').update(content).digest('hex');
    db().recordEvidenceHash({ caseId: 1, evidenceId }, { path: join(evidenceRoot, content), hash }, 'Ana');
    return evidenceId;
  });
  const vacated = createWorkFolder(dataDir, RUNNING_BACKUP_PREFIX);
  const dbPath = join(vacated, 'copy.sqlite');
  // The copy keeps the state of this moment, so it knows nothing of the changes below.
  db().db.prepare('VACUUM INTO ?').run(dbPath);
  const [, renamed, removed, replaced, late] = ids;
  ask('rename', { evidenceId: renamed, newName: 'second' });
  for (const evidenceId of [removed, replaced]) ask('remove', { evidenceId });
  addFile('replaced.txt');
  writeFileSync(join(evidenceRoot, 'C1/replaced.txt'), 'another text');
  // Deleted behind the application's back, so no note tells where it went. It is the one file that
  // the backup can't find.
  rmSync(join(evidenceRoot, 'C1/lost.txt'));

  // Kept from before the mock, which would otherwise call itself.
  const look = fs.statSync as (path: fs.PathLike, options?: object) => unknown;
  let looks = 0;
  t.mock.method(fs, 'statSync', (path: fs.PathLike, options?: object) => {
    const isLate = String(path).endsWith('renamed meanwhile.txt');
    // The first look finds the file, and the rename comes just before the second. Looks that the
    // rename itself may take count on from there, so it can't start twice.
    if (isLate && ++looks === 2) ask('rename', { evidenceId: late, newName: 'third' }); // Already found.
    return look(path, options);
  });
  // Passes the mock on to modules that import `statSync` by name. The second call, after
  // `restoreAll`, gives them the real function back.
  syncBuiltinESMExports();

  const copy = openSqliteDatabase(dbPath, { readonly: true });
  const source = { db: copy, dbPath, key: null, staging: vacated, dataDir, evidenceRoot, vacated };
  const { files, stopping = [] } = await evidencePart.list(source);
  copy.close();
  t.mock.restoreAll();
  syncBuiltinESMExports();
  // Sizes are those of the originals: `replaced.txt` counts 15 bytes, not the 12 of "another text"
  // that now has its name.
  assert.deepEqual(
    files.map(({ path, sizeBytes }) => [path, sizeBytes]),
    names.slice(0, -1).map((name) => [`evidence/C1/${name}.txt`, `C1/${name}.txt`.length]),
  );
  assert.deepEqual(
    stopping.map(({ label }) => label),
    ['EV-6: lost.txt'],
  );
});

test('a backup looks only at files of the workspace, whatever a note names, and never twice', () => {
  const { dataDir } = openEvidenceWorkspace();
  const vacated = createWorkFolder(dataDir, RUNNING_BACKUP_PREFIX);
  const names = Array.from({ length: 30 }, (_none, index) => join(dataDir, `${index}`));
  const [first = ''] = names;
  for (const name of names) {
    writeFileSync(name, '');
    // All 30 notes concern the same name, the first of them even a file that is noted as itself.
    noteNewName(dataDir, name, first);
  }
  const outside = join(dirname(dataDir), 'outside');
  writeFileSync(outside, '');
  // The outside file exists and is named both directly and by way of `..`, so it can't be left out
  // merely for being missing. The workspace's own names are repeated to test for duplicates.
  const planted = [outside, '\\\\server\\share\\file', `${dataDir}/../outside`, ...names].join('\n');
  for (const note of readdirSync(vacated)) appendFileSync(join(vacated, note), planted);
  // Each of the 30 files comes back once. Both sides are sorted, so the order of the result is
  // left open.
  assert.deepEqual(findVacated(vacated, first).sort(), names.sort());
});
