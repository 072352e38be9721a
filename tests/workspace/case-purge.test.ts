/*
 * Tests how a case is purged together with its files, from the plan of what to delete to the
 * handlers and the retention sweep. Each test builds a workspace or a few files in a new folder,
 * mostly changes them by SQL or by hand, and compares what is left. Files that can't be shown to
 * belong to the case must stay. A journal on disk lets a later opening of the database finish or
 * take back a purge that was interrupted. Tests with `openHost` share one `caseDb` between the
 * host and the sweep, and must call `ensureDb` before the sweep finds a database.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, parse } from 'node:path';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { beginPurgeJournal, purgeJournalFolder } from '../../app/src/db/cases/purge/purge-journal.ts';
import {
  boundedPreservedArtifacts,
  buildCasePurgeArtifactManifest,
} from '../../app/src/db/cases/purge/purge-manifest.ts';
import { openQelDb, type QelDb } from '../../app/src/db/qel-db.ts';
import type { AttachHandlers, Call } from '../../app/src/ipc/access/call.ts';
import { registerCaseLifecycleHandlers } from '../../app/src/ipc/cases/case-lifecycle-handlers.ts';
import { provePackages } from '../../app/src/ipc/packages/prove-packages.ts';
import { createRetentionSweepService } from '../../app/src/ipc/workspace/retention-sweep-service.ts';
import { createSettingsResolver } from '../../app/src/ipc/workspace/settings-resolver.ts';
import { openTestCaseDatabase } from '../../app/src/ipc/workspace/test-case-database.ts';
import { withWorkspaceMaintenance } from '../../app/src/ipc/workspace/workspace-maintenance-coordinator.ts';
import type { Shell } from '../../app/src/shell/shell.ts';
import {
  captureArtifactPathIdentity,
  type ProvenPackages,
  stampPackage,
  targetPathKey,
} from '../../app/src/utils/files/index.ts';
import { pretendFatVolume } from '../fat-volume.ts';
import { noFolderLinks, onWindows } from '../lacking.ts';
import { newFolder } from '../open-app.ts';
import { pretendUnreadable } from '../unreadable-folder.ts';
import { makeWorkspace, pictureOf } from './maintained-workspace.ts';

/**
 * The optional SQL changes the sample workspace before a test opens it, so each test starts with
 * the one oddity it is about.
 */
function newWorkspace(sql?: string) {
  const dataDir = newFolder('purge');
  makeWorkspace(dataDir, sql);
  return { dataDir, dbPath: join(dataDir, 'qel.sqlite') };
}

/**
 * Puts together what the host needs for purging, with a recovery hold that never stands in the
 * way. The database is not opened yet; that is left to the first `ensureDb`.
 */
function openHost(dataDir: string) {
  const recoveryHold = { assertDatabaseAccess: () => {}, isPending: () => false };
  const caseDb = openTestCaseDatabase(dataDir);
  const listAdministrators = () => ['ann', 'bo'];
  const retentionSweep = createRetentionSweepService({
    dataDir,
    caseDb,
    recoveryHold,
    provePackages,
    listAdministrators,
  });
  return { caseDb, retentionSweep };
}

/** Saves a package of case 1 outside the workspace, and returns its folder. */
function savePackage({ db }: Pick<QelDb, 'db'>): string {
  const folder = newFolder('package');
  // The manifest has to agree with the file in size and hash for the package to count as proven.
  // All the text is ASCII, so the length of a string is also its size in bytes.
  const [content, sha256] = ['text', createHash('sha256').update('text').digest('hex')];
  const manifest = JSON.stringify({ files: [{ relativePath: 'a.txt', sizeBytes: content.length, sha256 }] });
  mkdirSync(join(folder, 'Manifest'));
  writeFileSync(join(folder, 'Manifest/manifest.json'), manifest);
  writeFileSync(join(folder, 'a.txt'), content);
  // The row counts the manifest too, as it is one of the files in the folder.
  const size = content.length + manifest.length;
  db.prepare('INSERT INTO packages (case_id, file_path, size_bytes) VALUES (1, ?, ?)').run(folder, size);
  return folder;
}

test('a case that can not be purged whole is not touched', () => {
  // Each row breaks one rule in a workspace of its own. "case-1" differs from "CASE-1" only in
  // upper and lower case, which is enough for a collision of folders. In the last row, a statement
  // of case 2 builds on one of case 1. That refusal comes after files were moved aside, so they
  // have to be put back.
  const rows: [why: string, sql: string, refusal: object][] = [
    ['not archived', "UPDATE cases SET archived = 0, status = 'Closed'", /Only archived cases/],
    ['on hold', 'UPDATE cases SET retention_hold = 1', { code: 'QEL_CASE_RETENTION_HOLD' }],
    [
      'has files on Legal Hold',
      `UPDATE evidence SET flags_json = '["Confidential","Legal Hold"]', original_name = 'item ' || id`,
      /: 2 files of the case have the flag "Legal Hold": item 1, item 2\. To purge the case, restore it, /,
    ],
    [
      'shares its folder',
      "INSERT INTO cases (case_no) VALUES ('case-1')",
      { code: 'QEL_CASE_STORAGE_IDENTITY_COLLISION' },
    ],
    [
      'another case has the same file',
      "UPDATE evidence SET image_path = '<data>/evidence/CASE-1/report.pdf' WHERE id = 3",
      { code: 'QEL_CASE_PURGE_SHARED_ARTIFACT' },
    ],
    [
      "a file of another case's vehicle lies in a folder that would go",
      `UPDATE cases SET vehicles_json = '["old", {"photoOriginalPath": "<data>/exports/package/manifest.json"}]' WHERE id = 2`,
      { code: 'QEL_CASE_PURGE_SHARED_ARTIFACT' },
    ],
    [
      "its files lie in another case's package",
      "INSERT INTO packages (case_id, file_path) VALUES (2, '<data>/evidence/CASE-1')",
      { code: 'QEL_CASE_PURGE_SHARED_ARTIFACT' },
    ],
    [
      'the workspace itself is named as a package',
      "INSERT INTO packages (case_id, file_path) VALUES (1, '<data>')",
      { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' },
    ],
    [
      'the statements of all cases are named as a package',
      "INSERT INTO packages (case_id, file_path) VALUES (1, '<data>/statements')",
      { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' },
    ],
    [
      'another case goes on with a statement',
      `INSERT INTO case_statements (case_id, statement_number, supersedes_id, recorded_at, created_by, created_at, updated_at)
       VALUES (2, 1, 3, 't', 'me', 't', 't')`,
      /Workspace artifacts were restored/,
    ],
  ];
  for (const [why, sql, refusal] of rows) {
    const { dataDir, dbPath } = newWorkspace(sql);
    // Taken before the database is opened, so neither the opening nor the refused purge may leave
    // a trace.
    const before = pictureOf(dataDir);
    const { db, purgeCase } = openQelDb({ dbPath });
    assert.throws(() => purgeCase(1, 'ann'), refusal, why);
    db.close();
    assert.deepEqual(pictureOf(dataDir), before, why);
  }
});

test('a case with a link among its files is not purged, nor one that does not exist', {
  skip: noFolderLinks,
}, () => {
  const { dataDir, dbPath } = newWorkspace();
  // The link leads to the workspace itself, so a purge that followed it would get at the files of
  // every case. The type `junction` matters only on Windows, where it needs no special rights.
  symlinkSync(dataDir, join(dataDir, 'statements/case-1/elsewhere'), 'junction');
  const { purgeCase } = openQelDb({ dbPath });
  assert.throws(() => purgeCase(1, 'ann'), { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' });
  // An unknown case is an answer, not an exception, unlike the refusals above.
  assert.deepEqual(purgeCase(9, 'ann'), { ok: false, error: 'Case not found' });
});

test('a purge keeps and names files that are not where the files of the case belong', () => {
  // Three ways to be in the wrong place: outside the workspace, by way of `..` into the folder of
  // another case, and in the folder `ev-8` although the evidence has id 7. The expected reasons
  // below follow this order.
  const { dataDir, dbPath } = newWorkspace(`
    INSERT INTO evidence (case_id, path) VALUES (1, '/etc/hostname'), (1, '<data>/evidence/CASE-1/../CASE-2/report.pdf');
    INSERT INTO evidence (id, case_id, image_path) VALUES (7, 1, '<data>/evidence/_physical/ev-8/photo.jpg')`);
  const { db, purgeCase } = openQelDb({ dbPath });
  const result = purgeCase(1, 'ann');
  assert.ok(result.ok);
  // Files kept on purpose are listed as preserved. They are no warnings, as nothing went wrong.
  assert.deepEqual(result.cleanupWarnings, []);
  const preserved = result.preservedArtifacts.map((artifact) => Object(artifact).reason);
  assert.deepEqual(preserved, ['outside_managed_storage', 'unsafe_path', 'unexpected_folder']);
  // The folder of CASE-1 is gone, and the file of CASE-2 that a row of case 1 pointed to has not
  // taken its folder along.
  assert.deepEqual(readdirSync(join(dataDir, 'evidence')), ['CASE-2', '_physical']);

  const { case_id, actor, meta_json } = Object(db.prepare('SELECT * FROM logs ORDER BY id DESC').get());
  const { managedArtifactCount, removedGraphLinkCount, preservedArtifacts } = JSON.parse(meta_json);
  // The audit row can't refer to the case any more, so its `case_id` is null.
  assert.deepEqual([case_id, actor], [null, 'ann']);
  assert.deepEqual([managedArtifactCount, removedGraphLinkCount, preservedArtifacts.length], [7, 2, 3]);
});

for (const [place, code] of [
  ['in the private folder of another Windows user', 'EPERM'],
  ["on a drive that isn't ready", 'UNKNOWN'],
] as const) {
  test(`a package ${place} stops no purge`, (t) => {
    const folder = newFolder('unreadable');
    // Case 2 has a package there as well, because a purge also compares its targets with the files
    // of other cases. Neither look may stop it, but only the package of case 1 is reported as
    // kept.
    const { dbPath } = newWorkspace(
      [1, 2]
        .map((id) => `INSERT INTO packages (case_id, file_path) VALUES (${id}, '${folder}/${id}.zip');`)
        .join(''),
    );
    // Has to come before the database is opened and after the folder is made, as any later look at
    // the folder fails.
    pretendUnreadable(t, folder, code);
    const { db, purgeCase } = openQelDb({ dbPath });
    const result = purgeCase(1, 'ann');
    db.close();
    assert.ok(result.ok);
    assert.deepEqual(
      result.preservedArtifacts.map(({ targetPath }) => targetPath),
      [join(folder, '1.zip')],
    );
  });
}

test('a package is purged on any drive but a FAT stick, and what has taken its place is kept', (t) => {
  const dataRoot = newFolder('purge');
  const drive = newFolder('drive');
  const folder = join(drive, 'folder');
  mkdirSync(join(folder, 'Files'), { recursive: true });
  const names = ['case.zip', 'folder/Files/a', 'folder/b'];
  for (const name of names) writeFileSync(join(drive, name), 'four');
  // The sizes match the files: four bytes in the archive, and two files of four bytes in the
  // folder.
  const packages = [
    { file_path: join(drive, 'case.zip'), size_bytes: 4 },
    { file_path: folder, size_bytes: 8 },
  ];
  // The stamps record the packages as they are now. A package that changes later no longer fits
  // its stamp.
  const proven = new Map(
    packages.map(({ file_path }) => [targetPathKey(file_path), stampPackage(file_path)]),
  );
  // Returns how many artifacts would be deleted and why the others would be kept. It only plans,
  // so the same files serve for all the calls below.
  const plan = (provenPackages: ProvenPackages = proven) => {
    const { entries, preserved } = buildCasePurgeArtifactManifest(
      { evidenceRows: [], packages, entityPhotoPaths: [], folders: [] },
      { caseNo: 'CASE-1', dataRoot, evidenceRoot: join(dataRoot, 'evidence'), provenPackages },
    );
    return [entries.length, preserved.map(({ reason }) => reason)];
  };
  assert.deepEqual(plan(), [2, []]);
  // The rows may as well name private files of the user who purges.
  assert.deepEqual(plan(new Map()), [0, ['unproven_package', 'unproven_package']]);
  // Changes one file in each package. "mine" is as long as "four", so the size can't give the
  // change away.
  for (const name of names.slice(0, 2)) writeFileSync(join(drive, name), 'mine');
  assert.deepEqual(plan(), [0, ['changed_package', 'changed_package']]);
  // The packages are still changed, but the reason is now the volume, so that one takes
  // precedence.
  pretendFatVolume(t);
  assert.deepEqual(plan(), [0, ['unsafe_path', 'unsafe_path']]);
  // Both packages are still there, as building a manifest deletes nothing.
  assert.deepEqual(readdirSync(drive), ['case.zip', 'folder']);
});

test('a package that is gone was deleted by hand if its folder is there, unless that is the top of a drive', () => {
  const dataRoot = newFolder('purge');
  // A row without a reason must not be reported at all. The `exports` folder is missing too, but
  // it would lie inside the workspace, so nothing is in doubt. In the third row the missing folder
  // lies elsewhere, and the package may still exist where it can't be seen now.
  const rows: [path: string, reason?: string][] = [
    [join(dataRoot, 'exports', '1.zip')],
    [join(newFolder('there'), '2.zip')],
    [join(newFolder('there'), 'away', '3.zip'), 'missing_folder'],
    [join(parse(dataRoot).root, '4.zip'), 'missing_package'], // Another stick may have its letter.
  ];
  const { preserved } = buildCasePurgeArtifactManifest(
    {
      evidenceRows: [],
      packages: rows.map(([file_path]) => ({ file_path, size_bytes: 4 })),
      entityPhotoPaths: [],
      folders: [],
    },
    { caseNo: 'CASE-1', dataRoot, evidenceRoot: join(dataRoot, 'evidence'), provenPackages: new Map() },
  );
  // Also compares the order, which has to be that of the rows.
  assert.deepEqual(
    preserved.map(({ targetPath, reason }) => [targetPath, reason]),
    rows.filter(([, reason]) => reason),
  );
});

test('the audit row of a purge stays small, however many files were kept', () => {
  // Each "ü" takes two bytes in UTF-8, so one path has 400 bytes and 500 of them have 200,000, far
  // above the limit of 32,768. At most 81 such paths could fit. A limit counted in characters
  // would let too much through.
  const artifact = { kind: 'file', label: 'evidence', targetPath: 'ü'.repeat(200), note: '' } as const;
  const preserved = Array(500).fill({ ...artifact, reason: 'unsafe_path' });
  const bounded = Object(boundedPreservedArtifacts(preserved));
  assert.ok(Buffer.byteLength(JSON.stringify(bounded.preservedArtifacts)) <= 32 * 1024);
  // What is left out is still counted, so the two numbers add up to all 500.
  assert.equal(bounded.preservedArtifacts.length + bounded.preservedArtifactsNotListed, 500);
});

test('what a purge could not delete is deleted once nothing is in the way', () => {
  const { dataDir, dbPath } = newWorkspace();
  // No row of the database names this file, so the purge must leave it, and with it the folder of
  // the case.
  const foreign = join(dataDir, 'evidence/CASE-1/notes.txt');
  writeFileSync(foreign, 'put there by hand');
  const { db, purgeCase } = openQelDb({ dbPath });
  // The case itself is purged all the same. The folder that stays is only a warning.
  assert.match(JSON.stringify(purgeCase(1, 'ann')), /managed_case_directory_not_empty/);
  db.close();

  const { caseDb } = openHost(dataDir);
  caseDb.ensureDb();
  // Opening the database takes up the journal, but the foreign file is still there, so the journal
  // has to stay for another attempt.
  assert.equal(readdirSync(purgeJournalFolder(dataDir)).length, 1);
  rmSync(foreign);
  // The open database has dealt with the journals once already, so a new look has to be asked for
  // before `ensureDb` can finish the work.
  caseDb.lookForInterruptedPurges();
  caseDb.ensureDb();
  assert.deepEqual(readdirSync(purgeJournalFolder(dataDir)), []);
  assert.deepEqual(readdirSync(join(dataDir, 'evidence')), ['CASE-2', '_physical']);
});

test('files that a dead thread of this process has moved aside come back, but never by a foreign journal', () => {
  const { dataDir } = newWorkspace();
  const journalDir = purgeJournalFolder(dataDir);
  const managedCaseDirectory = join(dataDir, 'evidence/CASE-1');
  const targetPath = join(managedCaseDirectory, 'report.pdf');
  const before = pictureOf(dataDir);
  // Builds by hand the state that a purge leaves when it dies halfway. The identity is captured
  // while the file is still in its place, and the journal is written before the file is moved, so
  // that no moved file is without a record.
  const entry = { kind: 'file', label: 'evidence', targetPath } as const;
  const quarantinePath = join(managedCaseDirectory, '.qel-purge-1');
  const identity = captureArtifactPathIdentity(targetPath);
  const moved = { ...entry, quarantinePath, identity };
  beginPurgeJournal(journalDir, { caseId: 1, managedCaseDirectory, entries: [moved] });
  renameSync(targetPath, quarantinePath);

  // Two journals that must not be obeyed: one names a file outside the folder of the case, the
  // other an ordinary folder inside it. No case 99 exists, so obeying them would mean deleting
  // what they name, not moving it back.
  const outside = { ...entry, quarantinePath: join(dataDir, '.qel-purge-2') };
  const other = { ...entry, quarantinePath: join(managedCaseDirectory, '_entity-photos') };
  for (const wrong of [outside, other]) {
    beginPurgeJournal(journalDir, { caseId: 99, managedCaseDirectory, entries: [wrong] });
  }
  const { caseDb } = openHost(dataDir);
  caseDb.ensureDb();
  caseDb.closeLiveCaseDb({ strict: true });
  // The journal of case 1 is done and gone, and the two foreign ones are left unused.
  assert.equal(readdirSync(journalDir).length, 2);
  // Empties the folder, as the two journals that are left would make the pictures differ.
  rmSync(journalDir, { recursive: true });
  mkdirSync(journalDir);
  assert.deepEqual(pictureOf(dataDir), before);
});

test('what is left of a purged case goes, also when a new case has files of the same names', () => {
  const { dataDir } = newWorkspace();
  const managedCaseDirectory = join(dataDir, 'evidence/CASE-2');
  const targetPath = join(managedCaseDirectory, 'report.pdf');
  // The file moved aside belonged to a former case, while `report.pdf` beside it belongs to the
  // case that has the folder now. As case 99 is gone, its leftover is deleted and not moved back,
  // which would overwrite the new file.
  const quarantinePath = join(managedCaseDirectory, '.qel-purge-1-report.pdf');
  writeFileSync(quarantinePath, 'of the former case');
  const entry = { kind: 'file', label: 'evidence', targetPath, quarantinePath } as const;
  beginPurgeJournal(purgeJournalFolder(dataDir), { caseId: 99, managedCaseDirectory, entries: [entry] });
  openHost(dataDir).caseDb.ensureDb();
  assert.deepEqual(readdirSync(managedCaseDirectory), ['report.pdf']);
});

test('an administrator purges a case while the host has the workspace open', async () => {
  const { dataDir } = newWorkspace();
  const { caseDb, retentionSweep } = openHost(dataDir);
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  const told: unknown[] = [];
  const window = { send: (_name: string, { kind }: { readonly kind: string }) => told.push(kind) };
  registerCaseLifecycleHandlers({
    attach: ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers,
    shell: { windows: [window] } as unknown as Shell,
    dataDir,
    caseDb,
    retentionSweep,
    provePackages,
    settings: createSettingsResolver({ ensureDb: caseDb.ensureDb, getDefaultEvidenceRoot: () => dataDir }),
  });
  const call = { actor: 'ann', assertCurrent: () => {} } as unknown as Call;
  // A channel without a handler gives an empty object and no error, so each call has to be
  // followed by a check of what came back.
  const ask = async (channel: string, payload: object) => Object(await handlers[channel]?.(payload, call));

  const year = new Date().getFullYear();
  // Hyphens and punctuation are dropped and the rest is put in capitals, so "ab-c!" becomes ABC.
  // Of "-_" nothing is left, and CASE takes its place.
  assert.equal((await ask('case:generateNumber', { prefix: 'ab-c!' })).caseNo, `ABC-${year}-0001`);
  assert.equal((await ask('case:generateNumber', { prefix: '-_' })).caseNo, `CASE-${year}-0001`);
  await assert.rejects(ask('case:purge', { caseId: 2 }), /Only archived cases can be purged/);
  const { db: raw } = caseDb.ensureDb();
  // The root of the drive as a package makes the purge fail. The caller gets only a general code,
  // and the cause is found in the log.
  raw.exec("INSERT INTO packages (case_id, file_path) VALUES (1, '/')");
  await assert.rejects(ask('case:purge', { caseId: 1 }), { code: 'QEL_MAINTENANCE_WORKER_FAILED' });
  // Asks for the database anew after each purge instead of keeping the earlier handle.
  const newest = caseDb.ensureDb().db.prepare('SELECT message FROM logs ORDER BY id DESC').pluck().get();
  assert.match(String(newest), /^Case purge failed: .+: Artifact cleanup stopped because/);
  caseDb.ensureDb().db.exec("DELETE FROM packages WHERE file_path = '/'");
  // Empties the same array that `send` writes to, which forgets what the failed purge has told.
  told.length = 0;
  const saved = savePackage(caseDb.ensureDb());
  const result = await ask('case:purge', { caseId: 1 });
  assert.deepEqual([result.deleted, result.cleanupWarnings], [[{ entity: 'case', id: 1 }], []]);
  // The package lay outside the workspace. It was deleted because it could be proven to be the one
  // that was saved.
  assert.ok(!existsSync(saved));
  assert.deepEqual(told, ['started', 'done']);
  const { db } = caseDb.ensureDb();
  assert.deepEqual(db.prepare('SELECT id FROM cases').pluck().all(), [2]);
  // Over this channel an unknown case is an error, whereas `purgeCase` itself returns an answer.
  await assert.rejects(ask('case:purge', { caseId: 1 }), /Case not found/);
});

test('an automatic sweep waits while the workspace is taken, and says so once', async () => {
  const { dataDir } = newWorkspace(`
    UPDATE settings SET value = '{"closed_to_archive_days":30,"archived_to_purge_days":30}' WHERE key = 'retention';
    INSERT OR IGNORE INTO settings (key, value) VALUES ('retention', '{"closed_to_archive_days":30}')`);
  const { caseDb, retentionSweep } = openHost(dataDir);
  const sweep = () => retentionSweep.run({ automatic: true });
  // The host has not opened the database yet, and an automatic sweep puts itself off rather than
  // open it.
  assert.equal((await sweep()).reason, 'database_unavailable');

  const { db } = caseDb.ensureDb();
  assert.equal(retentionSweep.getStatus().pending, false); // Nothing is in its way any more.
  // Only prepared here. It reads the rows when `all` is called at the end, so it sees everything
  // logged in between.
  const audit = db
    .prepare("SELECT message FROM logs WHERE category IN ('System', 'Purge') ORDER BY id")
    .pluck();
  // Holds the workspace under another name for as long as the callback runs.
  await withWorkspaceMaintenance(dataDir, 'another', async () => {
    assert.deepEqual(await sweep(), { archived: 0, purged: 0 }); // Nothing is due, so nothing is in the way.
    // Makes both steps due for both cases at once. Which one a case gets depends on whether it is
    // archived.
    db.exec("UPDATE cases SET purge_due_at = '2020', archive_due_at = '2020'");
    assert.equal((await sweep()).reason, 'workspace_in_use');
    // The second deferral must not be logged again, so the list at the end has only one such line.
    assert.equal((await sweep()).reason, 'workspace_in_use');
    // A sweep that somebody asks for fails with an error instead of waiting.
    await assert.rejects(retentionSweep.run(), { code: 'QEL_WORKSPACE_MAINTENANCE_ACTIVE' });
  });
  const saved = savePackage({ db });
  const { archived, purged } = await sweep();
  // Case 2 is archived and case 1, archived before, is purged. Case 2 is not purged in the same
  // sweep, although its date for that has passed too.
  assert.deepEqual([archived, purged, existsSync(saved)], [1, 1, false]);
  assert.equal(retentionSweep.getStatus().pending, false);
  assert.deepEqual(audit.all(), [
    'Automatic retention sweep deferred because workspace maintenance is active.',
    'Case purged: CASE-1',
    'Automatic retention sweep resumed after workspace contention.',
  ]);
});

test('a sweep stores its time also when nothing is due, and purges nothing after a jump of the clock', async () => {
  const { caseDb, retentionSweep } = openHost(newWorkspace().dataDir);
  const { db, setSetting } = caseDb.ensureDb();
  // Nothing is due yet, but this sweep has to store its time. The UPDATE below changes only a row
  // that exists, so without one the jump could not be noticed.
  await retentionSweep.run({ automatic: true });

  setSetting('retention', { closed_to_archive_days: 30, archived_to_purge_days: 30 });
  // The last sweep now seems to lie years back, as it would after the clock was set forward. All
  // dates are overdue.
  db.exec(`UPDATE meta SET value = '2015-01-01T00:00:00.000Z' WHERE key = 'retention_last_sweep_at';
    UPDATE cases SET purge_due_at = '2020', archive_due_at = '2020'`);
  const { archived, purged } = await retentionSweep.run({ automatic: true });
  // Archiving goes on, but the purge is held back. With the same dates and no jump, the test above
  // purges one case.
  assert.deepEqual([archived, purged], [1, 0]);
});

test('a maintenance job that fails tells the page no more than that', {
  skip: onWindows && 'nobody can delete an open database there',
}, async () => {
  const { dataDir, dbPath } = newWorkspace();
  const { retentionSweep, caseDb } = openHost(dataDir);
  caseDb.ensureDb().setSetting('retention', { archived_to_purge_days: 30 });
  // The open connection of the host keeps working with the deleted file, but whoever opens the
  // database by its path finds nothing there.
  rmSync(dbPath);
  await assert.rejects(retentionSweep.run(), {
    code: 'QEL_MAINTENANCE_WORKER_FAILED',
    message: 'Workspace maintenance failed. Check System Logs or contact support before retrying.',
  });
  // The failed job must not have left a new, empty database in place of the missing one.
  assert.throws(() => new Database(dbPath, { fileMustExist: true }));
});
