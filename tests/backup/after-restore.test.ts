/*
 * Restores backups into temporary workspaces and checks what survives, what is removed and what
 * the user is told. One backup is made before the tests and shared by most of them; others make
 * their own to control what it contains. A typical test opens a host, changes its workspace,
 * restores, and goes on with the host that the restart returns, because the old one refuses
 * ordinary requests after a restore. The results are read from the notes, from further requests,
 * or straight from the files and the database on disk.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { before, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { PLACEMENT, pngOf, VIEW } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { lockCaseDatabaseSession } from '../../app/src/ipc/workspace/encryption/runtime-passphrase.ts';
import { readRecord } from '../../app/src/shared/values/read.ts';
import { builtFile } from '../../app/src/utils/build-folder.ts';
import { listTree } from '../list-tree.ts';
import { newFolder } from '../open-app.ts';
import { ADMIN } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { backUp, fillWorkspace, openRestoreHost, type RestoreHost, writeFile } from './restore-host.ts';
import { readWorkspace } from './workspace-state.ts';

/**
 * Set once before the tests and only read by them, so they do not depend on each other's order.
 */
let zipPath: string;

// The source is given a display name of its own for account 1, so that a later test can tell a
// restored name from a kept one.
before(async () => {
  const source = await openRestoreHost(newFolder('from'));
  await fillWorkspace(source);
  await linkAccount(source, 'Eve of the other office');
  zipPath = await backUp(source);
  await source.close();
});

const LINKS = 'user_investigator_links';

/** Gives the administrator's account, whose id is 1 everywhere, its investigator. */
const linkAccount = ({ ask }: RestoreHost, displayName: string) =>
  ask('settings:set', { key: LINKS, value: { 1: { displayName } } });

/** Restores the backup and starts anew, as the page does. Returns the new host, and what the user was told. */
async function restore(host: RestoreHost, path = zipPath) {
  // The file is chosen before the request, which is sent without a path. Callers must replace
  // their host by the returned one.
  host.choose(path);
  const { warnings } = await host.ask('db:restore');
  return { host: await host.restart(), notes: warnings.join('\n') };
}

test('a second restore keeps what the first one has replaced, for thirty days', async () => {
  let host = await openRestoreHost(newFolder('twice'));
  const snapshots = join(host.dataDir, 'db_snapshot/db_restore');
  // The name of this folder dates it to 2020, far beyond the thirty days, so the first restore has
  // to remove it.
  writeFile(join(snapshots, '2020-01-02T03-04-05-678Z/qel.sqlite'), 'long ago');
  const { caseId } = await host.ask('case:create', {
    title: 'Taken in since the backup',
    autoCaseNumber: true,
  });
  host.choose(writeFile(join(newFolder('originals'), 'last.txt'), 'the only copy'));
  await host.ask('evidence:add', { caseId });

  ({ host } = await restore(host));
  assert.ok((await host.ask('db:getMaintenanceStatus')).lastBackupAt); // The restored log ends before its own backup.
  // The folder names start with a timestamp. Had the one from 2020 survived, it would come first
  // here, and the count of two below would be three.
  const [first = ''] = readdirSync(snapshots);
  const second = await restore(host);
  const kept = readdirSync(snapshots);
  assert.equal(kept.length, 2);
  const originals = listTree(join(snapshots, first, 'evidence')).filter((path) => path.endsWith('.txt'));
  assert.deepEqual(
    originals.map((path) => readFileSync(join(snapshots, first, 'evidence', path), 'utf8')),
    ['the only copy'],
  );
  assert.match(second.notes, /^Safety note: The replaced workspace \([\d.]+ [KM]B\) is kept in .*\.$/m);
  // The later timestamp sorts last, so index 1 is the snapshot of the second restore, the one that
  // its note must name.
  assert.ok(second.notes.includes(join(snapshots, kept[1] ?? '')));
  await second.host.close();
});

test('an administrator reads that a database without encryption was missing, until a backup is restored', async () => {
  const home = newFolder('lost');
  let host = await openRestoreHost(home);
  const dbPath = join(host.dataDir, 'qel.sqlite');
  // Reads the variable at each call, so it asks whichever host is current after a restart.
  const notes = async () => ((await host.ask('qel:bootstrap')).restoreNotes ?? []).join('\n');
  assert.equal(await notes(), '');
  // The host is closed first, so that it does not hold the database open while the file is
  // renamed.
  await host.close();
  renameSync(dbPath, `${dbPath}.moved`);
  host = await openRestoreHost(home);
  assert.match(await notes(), /^Database note: The case database was missing/);
  await host.close();
  // Puts the old database back at its path, over anything that the start without it has left
  // there.
  renameSync(`${dbPath}.moved`, dbPath);
  host = await openRestoreHost(home);
  assert.equal(await notes(), '', 'Whoever has put it back has lost nothing.');
  await host.close();
  rmSync(dbPath);
  host = await openRestoreHost(home);
  assert.match(await notes(), /^Database note/);
  // This backup is taken while the note is still shown. Restoring it at the end proves that the
  // note does not travel with a backup.
  const withNote = await backUp(host);
  const nameOfEmptyOne = join(host.dataDir, 'qel-db-replacement.json');
  assert.ok(existsSync(nameOfEmptyOne));
  ({ host } = await restore(host));
  // The file that marks the empty replacement has to go with the restore, since the workspace has
  // real contents again.
  assert.ok(!existsSync(nameOfEmptyOne));
  assert.doesNotMatch(await notes(), /^Database note/m);
  ({ host } = await restore(host, withNote));
  assert.doesNotMatch(await notes(), /^Database note/m, 'The note stays behind.');
  await host.close();
});

test('after a restore on another computer, an administrator enters the next free number, which stays', async () => {
  let host = await openRestoreHost(newFolder('elsewhere'));
  const restored = await restore(host);
  host = restored.host;
  const unknown =
    /^Number note: The replaced workspace is not the one that was backed up, .* enter the next/m;
  assert.match(restored.notes, unknown);
  const { case_numbering: scheme } = await host.ask('settings:get');
  // The other settings of the scheme are kept by the spread; only the next number changes. Two
  // more restores of the same backup follow, and the new case must still get 0040, so the number
  // entered here outlasts them.
  await host.ask('settings:set', { key: 'case_numbering', value: { ...scheme, nextSeq: 40 } });
  const again = await restore(host);
  assert.match(again.notes, unknown, 'Nobody has confirmed it yet.');
  host = again.host;
  // The confirmation makes the difference: the restore before it repeats the number note, the one
  // after it does not.
  await host.ask('db:confirmRestoreNotes');
  const last = await restore(host);
  host = last.host;
  assert.doesNotMatch(last.notes, /^Number note: /m);
  await host.ask('case:create', { title: 'The next one', autoCaseNumber: true });
  const { rows } = readWorkspace(host.dataDir);
  assert.match(`${readRecord(rows.cases?.at(-1)).case_no}`, /-0040$/);
  await host.close();
});

test('a backup that was made in this workspace is known, after a purge and whatever was restored since', async () => {
  let host = await openRestoreHost(newFolder('here'));
  await host.ask('case:create', { title: 'Kept', autoCaseNumber: true });
  const older = await backUp(host);
  const { caseId } = await host.ask('case:create', { title: 'Purged by mistake', autoCaseNumber: true });
  // The newer backup holds this case with its conclusion and closed, but not yet archived.
  // Archiving and purging follow after the backup, so restoring it brings back a case that the
  // workspace has already purged.
  await host.ask('notes:update', { caseId, patch: { conclusion: 'Solved.' } });
  await host.ask('case:update', { caseId, patch: { status: 'Closed' } });
  const newer = await backUp(host);
  await host.ask('case:archive', { caseId });
  await host.ask('case:purge', { caseId });
  // The older backup in the middle takes the workspace back to a time before the newer one was
  // made. The third restore shows that the newer one is recognized even then.
  for (const path of [newer, older, newer]) {
    const restored = await restore(host, path);
    host = restored.host;
    assert.doesNotMatch(restored.notes, /^Number note: /m);
  }
  await host.close();
});

// Five kinds of numbers are followed through two restores of the same early backup: case, evidence
// item, statement, map lock and plan revision. Each must continue from the highest number ever
// given, not from the highest one in the restored database.
test('no number that stands on a paper or a bag is given again', async () => {
  const passphrase = 'correct horse';
  let host = await openRestoreHost(newFolder('numbers'));
  await host.ask('db:enableEncryption', { passphrase });
  // Like the function below, it looks up the host when called and so works on the restored one
  // too.
  const createCase = () => host.ask('case:create', { title: 'A case', autoCaseNumber: true });
  async function giveNumbers() {
    await createCase();
    await host.ask('evidence:addPhysicalItem', { caseId: 1, description: 'Phone' });
    host.choose(writeFile(join(newFolder('originals'), 'letter.txt'), 'I saw a van.'));
    await host.ask('statement:attachOriginal', { caseId: 1, payload: {} });
    // The previous round has left the map locked, so it is unlocked before the plan is revised.
    // Locking it again at the end produces the artifact whose sequence number is read below.
    await host.ask('caseMapState:set', { caseId: 1, payload: { locked: false } });
    const { activePlan } = (await host.ask('case:getBundle', { caseId: 1 })).mapState;
    await host.ask('caseMapPlans:revise', { caseId: 1, revisionId: activePlan.id, patch: PLACEMENT });
    await host.ask('caseMapState:set', { caseId: 1, payload: { ...VIEW, locked: true } });
    // The database is encrypted, so reading it from disk takes the passphrase.
    const { rows } = readWorkspace(host.dataDir, passphrase);
    // Takes the last row of a table as the newest.
    const newest = (table: string, column: string) => readRecord(rows[table]?.at(-1))[column];
    return [
      `${newest('cases', 'case_no')}`.slice(-2),
      newest('evidence', 'id'),
      newest('case_statements', 'statement_number'),
      newest('case_map_artifacts', 'lock_sequence'),
      newest('case_map_plan_revisions', 'revision_number'),
    ];
  }
  // The early backup contains case 01 and the first plan revision, but no evidence, statement or
  // lock. That is why the expected case and revision numbers run one ahead of the other three.
  await createCase();
  host.choose(writeFile(join(newFolder('originals'), 'yard.png'), pngOf(30, 20)));
  await host.ask('caseMapPlans:import', { caseId: 1, payload: PLACEMENT });
  const early = await backUp(host);
  await giveNumbers();
  // The first round gives 02, 1, 1, 1, 2 and the second 03, 2, 2, 2, 3.
  assert.deepEqual(await giveNumbers(), ['03', 2, 2, 2, 3]);
  ({ host } = await restore(host, early));
  // Counting from the restored rows alone would give 02, 1, 1, 1, 2 again, numbers that may
  // already stand on a label. The round must go on with 04, 3, 3, 3, 4 instead.
  assert.deepEqual(await giveNumbers(), ['04', 3, 3, 3, 4]);
  ({ host } = await restore(host, early));
  // The numbers of the round before were given after the first restore and are missing from the
  // backup as well, yet they too must not return.
  assert.deepEqual(await giveNumbers(), ['05', 4, 4, 4, 5]);
  await host.close();
});

test('originals below an earlier evidence root are named after a restore, and go when their case is purged', async () => {
  let host = await openRestoreHost(newFolder('moved'));
  const caseId = 1;
  await host.ask('case:create', { title: 'Moved twice', autoCaseNumber: true });
  // Each pass moves the evidence root and adds two files below it: an original of its own, and a
  // receipt attached to a physical item. The first pass uses the default folder, so it is not
  // marked as custom.
  for (const unit of ['evidence', 'unit-3', 'unit-4']) {
    const evidenceRoot = join(host.dataDir, unit);
    const useCustomEvidenceRoot = unit !== 'evidence';
    await host.ask('settings:set', { key: 'storage', value: { evidenceRoot, useCustomEvidenceRoot } });
    host.choose(writeFile(join(newFolder('originals'), `${unit}.txt`), unit));
    await host.ask('evidence:add', { caseId });
    const { evidenceId } = await host.ask('evidence:addPhysicalItem', { caseId, description: 'Phone' });
    host.choose(writeFile(join(newFolder('originals'), 'receipt.txt'), unit));
    await host.ask('evidence:attachFile', { caseId, evidenceId });
  }
  // The argument is evaluated first, so the backup is complete before the restore of the same host
  // begins.
  const restored = await restore(host, await backUp(host));
  host = restored.host;
  // Looks only directly below the three roots, which leaves out the copies in the snapshot folder.
  // Backslashes are replaced so that the pattern fits Windows paths too.
  const originals = () =>
    listTree(host.dataDir).filter((path) => /^(evidence|unit-\d)\/.*\.txt$/.test(path.replaceAll('\\', '/')));
  assert.match(restored.notes, /^Evidence note: Former evidence folders keep .*unit-3 \(2 files\)\. /m);
  // Three passes with two files each make six. The two more are as many as the note counts in the
  // former folder unit-3.
  assert.equal(originals().length, 6 + 2);

  await host.ask('notes:update', { caseId, patch: { conclusion: 'The phone was returned to its owner.' } });
  await host.ask('case:update', { caseId, patch: { status: 'Closed' } });
  await host.ask('case:archive', { caseId });
  assert.deepEqual((await host.ask('case:purge', { caseId })).cleanupWarnings, []);
  // The purge has to reach the files below every root, the former ones included, and must do so
  // without a cleanup warning.
  assert.deepEqual(originals(), []);
  await host.close();
});

test('who has forgotten the passphrase sets aside what the help text names, and restores a backup', async () => {
  let host = await openRestoreHost(newFolder('forgotten'));
  await host.ask('db:enableEncryption', { passphrase: 'nobody knows it' });
  await host.ask('case:create', { title: 'Locked away', autoCaseNumber: true });
  await host.close();
  // The passphrase is held in the memory of this process, which outlives the closed host. Dropping
  // it puts the test in the place of a user who starts the application afresh.
  lockCaseDatabaseSession();
  const help = readFileSync(builtFile('assets', 'help/QEL_Forgotten_Passphrase.txt'), 'utf8');
  const aside = newFolder('aside');
  // Takes the file names from the help text itself: the lines that consist of five spaces and one
  // word. A named file need not exist, but the check below demands that exactly the database and
  // its security file were found, so a changed text fails here.
  for (const [, name = ''] of help.matchAll(/^ {5}(\S+)$/gm)) {
    const path = join(host.dataDir, name);
    if (existsSync(path)) renameSync(path, join(aside, name));
  }
  assert.deepEqual(readdirSync(aside).sort(), ['qel-db-security.json', 'qel.sqlite']);

  // The host is opened by its home folder, which lies two levels above the data folder.
  host = await openRestoreHost(join(host.dataDir, '../..'));
  assert.equal((await host.ask('cases:list')).length, 0);
  ({ host } = await restore(host));
  assert.match(JSON.stringify(readWorkspace(host.dataDir).rows.cases), /"Night round"/);
  await host.close();
});

test('a restored case that is due for purging is kept for seven days, and named', async () => {
  const source = await openRestoreHost(newFolder('due'));
  await source.ask('settings:set', { key: 'retention', value: { archived_to_purge_days: 30 } });
  const { caseId, caseNo } = await source.ask('case:create', {
    title: 'Closed long ago',
    autoCaseNumber: true,
  });
  const db = new Database(join(source.dataDir, 'qel.sqlite'));
  // Written through a separate connection, past the host, to get a case whose purge date has long
  // passed. The connection is closed before the backup is made.
  db.prepare("UPDATE cases SET archived = 1, status = 'Archived', purge_due_at = '2020' WHERE id = ?").run(
    caseId,
  );
  db.close();
  const due = await backUp(source);
  await source.close();

  const { host, notes } = await restore(await openRestoreHost(newFolder('to')), due);
  // Without the pause, this sweep would purge the case that has just been restored.
  assert.equal((await host.ask('retention:sweep')).purged, 0);
  assert.match(notes, new RegExp(`^Purge note: 1 archived case is past its purge date: ${caseNo}\\. `, 'm'));
  const { logs } = readWorkspace(host.dataDir).rows;
  // The log is searched from its end, so the latest pause counts.
  const pause = logs
    ?.map(readRecord)
    .findLast(({ message }) => /^Automatic purging is paused/.test(`${message}`));
  assert.match(`${pause?.actor}: ${pause?.message}`, /^ada: .* 7 days: a backup was restored\.$/);
  await host.close();
});

test('what a restore tells is shown to each administrator until one has confirmed it', async () => {
  const passphrase = 'the one of last year';
  const source = await openRestoreHost(newFolder('encrypted'));
  await source.ask('db:enableEncryption', { passphrase });
  const encrypted = await backUp(source);
  await source.close();
  // Forgets the passphrase of the backup, so that the next workspace cannot open it without
  // asking.
  lockCaseDatabaseSession();

  let host = await openRestoreHost(newFolder('told'));
  await host.ask('db:enableEncryption', { passphrase: 'the one of today' });
  host.choose(encrypted);
  // The first request takes the chosen file and answers with its path. The second sends that path
  // back with the passphrase, so the file need not be chosen again. This path hides the shared one
  // of the same name within the test.
  const { reason, zipPath } = await host.ask('db:restore');
  assert.equal(reason, 'passphrase_required'); // Nobody has typed one that could be incorrect.
  assert.ok((await host.ask('db:restore', { zipPath, passphrase })).ok);
  lockCaseDatabaseSession(); // As the restart does.

  host = await host.restart();
  // The notes must be readable while the database is still locked, because one of them concerns
  // the passphrase needed to unlock it.
  const { dbLocked, restoreNotes } = await host.ask('qel:bootstrap');
  assert.ok(dbLocked);
  // Without the m flag, and as a dot does not match a line break, this allows exactly three notes
  // in exactly this order.
  assert.match(restoreNotes.join('\n'), /^Number note: .*\nPassphrase note: .*\nSafety note: .*$/);
  await host.ask('db:unlockEncryption', { passphrase });
  assert.deepEqual((await host.ask('qel:bootstrap')).restoreNotes, restoreNotes);
  assert.ok((await host.ask('db:confirmRestoreNotes')).ok);
  assert.equal((await host.ask('qel:bootstrap')).restoreNotes, undefined);

  host.choose(encrypted);
  const again = await host.ask('db:restore');
  // The workspace already uses the passphrase of the backup by now, so nothing about it changes
  // and no note is due.
  assert.doesNotMatch(again.warnings.join('\n'), /^Passphrase note/m);
  await host.ask('db:confirmRestoreNotes'); // The page asks for it when its user has read the notes.
  host = await host.restart();
  assert.equal((await host.ask('qel:bootstrap')).restoreNotes, undefined);
  await host.close();
});

test('text typed during a restore does not reach the case that has got the same id', async () => {
  const host = await openRestoreHost(newFolder('typing'));
  const { caseId } = await host.ask('case:create', { title: 'Mine', autoCaseNumber: true });
  host.choose(zipPath);
  // Not awaited, so that the save below arrives while the restore is running.
  const restoring = host.ask('db:restore');
  const save = () => host.ask('case:update', { caseId, patch: { title: 'Typed meanwhile' } });
  // The recovery file shows that the replacement is under way; a save sent earlier could still
  // reach the old case.
  await waitFor('the replacement', () => existsSync(join(host.dataDir, '.qel-restore-recovery.json')));
  await assert.rejects(save(), /A backup is being restored\. Wait until it is complete\.$/);
  await restoring;
  // Once the restore is complete, the refusal changes: waiting no longer helps, only a restart
  // does. Saving, signing in and restoring again are all refused, while the relaunch below must be
  // let through.
  for (const request of [save, () => host.signIn(), () => host.ask('db:restore')]) {
    await assert.rejects(request, { code: 'QEL_RESTART_REQUIRED' });
  }
  assert.match(JSON.stringify(readWorkspace(host.dataDir).rows.cases), /"Night round"/);
  assert.equal((await host.ask('app:relaunch')).ok, true);
  await host.close();
});

test('a workstation that locks while the workspace is replaced does not end the restore', async () => {
  const host = await openRestoreHost(newFolder('locked'));
  host.choose(zipPath);
  const restoring = host.ask('db:restore');
  await waitFor('the replacement', () => existsSync(join(host.dataDir, '.qel-restore-recovery.json')));
  // Leaving in the middle of the replacement must succeed by itself and must not make the pending
  // restore fail.
  assert.ok((await host.ask('auth:leave')).ok);
  assert.ok((await restoring).ok);
  assert.ok((await host.ask('auth:logout')).ok); // As the page then does.
  await host.close();
});

test('users keep their own names, unless the accounts are restored too', async () => {
  // The flag decides which name account 1 has afterwards: the one set in this workspace if it is
  // false, the one from the shared backup if it is true.
  for (const [restoreAuthDb, name] of [
    [false, 'Ada'],
    [true, 'Eve of the other office'],
  ] as const) {
    const host = await openRestoreHost(newFolder('names'));
    await linkAccount(host, 'Ada');
    host.choose(zipPath);
    await host.ask('db:restore', { restoreAuthDb });
    const next = await host.restart();
    assert.equal((await next.ask('settings:get'))[LINKS][1].displayName, name);
    await next.close();
  }
});

test('a workspace that was emptied gets its investigators back from its own backup', async () => {
  const emptied = await openRestoreHost(newFolder('emptied'));
  await linkAccount(emptied, ADMIN.displayName);
  const own = await backUp(emptied);
  // Emptied only after the backup, which therefore still holds the link. With no link left to
  // keep, the restore takes the one from the backup, although the accounts themselves are not
  // restored.
  await emptied.ask('settings:set', { key: LINKS, value: {} });
  const { host } = await restore(emptied, own);
  assert.equal((await host.ask('settings:get'))[LINKS][1]?.displayName, ADMIN.displayName);
  await host.close();
});

/** A rename that only an administrator could settle. */
const leaveJournal = ({ dataDir }: RestoreHost) =>
  writeFile(join(dataDir, '.evidence-rename-journal/rename.json'), '{"caseId": 1, "evidenceId": 1}');

test('unfinished renames of the replaced workspace are not looked for among the restored items', async () => {
  const old = await openRestoreHost(newFolder('journals'));
  // The journal refers to case 1 and item 1, ids that restored items can have as well. Left in
  // place, it could be applied to the wrong file.
  const journal = leaveJournal(old);
  const { host } = await restore(old);
  assert.equal(existsSync(journal), false);
  assert.doesNotMatch(JSON.stringify(readWorkspace(host.dataDir).rows.logs), /requires administrator review/);
  await host.close();
});

test('a restore of the accounts that is undone restarts the application, since nobody could sign in', async () => {
  const host = await openRestoreHost(newFolder('undone'));
  const journal = leaveJournal(host);
  host.choose(zipPath);
  // The expected rejection is attached at once, so it is handled even if the restore fails while
  // the test is still waiting below.
  const restoring = assert.rejects(host.ask('db:restore', { restoreAuthDb: true }), /Not authenticated/);
  // The logout has to come after the accounts are removed. Only then does undoing the restore
  // involve putting them back.
  await waitFor('the removal of the accounts', () => !existsSync(join(host.dataDir, 'qel-auth.sqlite')));
  await host.ask('auth:logout');
  await restoring;
  await waitFor('the restart', () => host.restarts.includes('quit'));
  assert.deepEqual(host.restarts, ['relaunch', 'quit']);
  // The journal belongs to the replaced workspace, so its presence shows that the old contents are
  // back.
  assert.ok(existsSync(journal));
  await host.close();
});
