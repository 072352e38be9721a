/*
 * Runs resets on real files in temporary folders and checks which files are left, and with what
 * content. Failures come from a patched file system call that refuses chosen paths until the test
 * lets them go. A call of recoverInterruptedWorkspaceReset plays the next start of the program, so
 * a test can fail an undo or a deletion first and then see the journal finish it.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { journalFolder } from '../workspace-folders.ts';
import { WorkspaceMaintenanceCoordinator } from '../workspace-maintenance-coordinator.ts';
import { writeJournal } from './journal-files.ts';
import {
  assertNoUnfinishedReset,
  cleanupQuarantinedWorkspaceResetEntries,
  quarantineWorkspaceResetManifest,
  recoverInterruptedWorkspaceReset,
  restoreQuarantinedWorkspaceResetEntries,
} from './workspace-reset.ts';
import { buildWorkspaceResetManifest } from './workspace-reset-manifest.ts';

/**
 * The assertions compare only the properties given here, so the wording of the messages may
 * change.
 */
const REFUSED = { code: 'QEL_WORKSPACE_RESET_FAILED' };

/** A workspace of three files in the place of its database, evidence and exports. */
function openWorkspace() {
  const dataDir = mkdtempSync(join(tmpdir(), 'reset-'));
  const [dbPath, evidenceRoot] = ['qel.sqlite', 'evidence', 'exports'].map((name) => {
    writeFileSync(join(dataDir, name), `old ${name}`);
    return join(dataDir, name);
  }) as [string, string, string];
  // The manifest only lists paths. Whether they exist is looked up when the quarantine begins, so
  // tests may add files after this.
  const manifest = buildWorkspaceResetManifest({ dataDir, evidenceRoot });
  return { dataDir, dbPath, evidence: evidenceRoot, manifest };
}

/** As Windows does while another program holds a file open. */
function holdOpen(t: TestContext, change: 'renameSync' | 'rm', held: RegExp): () => void {
  type Change = (path: string, ...rest: unknown[]) => unknown;
  // Renames are made with the synchronous call and the tested deletions with the promise one, so
  // each is patched on its own object.
  const changes = (change === 'rm' ? fs.promises : fs) as unknown as Record<string, Change>;
  const original = changes[change];
  const mocked = t.mock.method(changes, change, (path: string, ...rest: unknown[]) => {
    if (held.test(path)) throw Object.assign(new Error('EBUSY: held open'), { code: 'EBUSY' });
    return original?.(path, ...rest);
  });
  // Modules that import these functions by name see the patched one only after this call, and the
  // original again only after the same call below.
  syncBuiltinESMExports();
  return () => {
    mocked.mock.restore();
    syncBuiltinESMExports();
  };
}

test('a workspace that can not be moved aside whole stays in place', (t) => {
  const { dataDir, manifest } = openWorkspace();
  const before = readdirSync(dataDir);
  // Matches the exports under their own name. The files moved before them can still be renamed
  // back, because their hidden names end differently.
  const letGo = holdOpen(t, 'renameSync', /exports$/);
  assert.throws(
    () => quarantineWorkspaceResetManifest(manifest),
    ({ code, details }) => {
      assert.deepEqual([code, details.failedLabel], ['QEL_WORKSPACE_RESET_FAILED', 'exports workspace']);
      assert.deepEqual(details.rollbackErrors, []);
      return true;
    },
  );
  letGo();
  // The equal listing also proves that the journal folder is gone.
  assert.deepEqual(readdirSync(dataDir), before);
});

test('what could not be put back or deleted is left to the next start, and nothing else', async (t) => {
  const { dataDir, dbPath, evidence, manifest } = openWorkspace();
  const quarantined = quarantineWorkspaceResetManifest(manifest);
  writeFileSync(dbPath, 'new');
  assertNoUnfinishedReset(dataDir); // The reset itself opens the new database.
  // The hyphen occurs only in the hidden name, such as .qel-reset-…-evidence, so it is the way
  // back that fails here.
  let letGo = holdOpen(t, 'renameSync', /-evidence$/);
  assert.equal(restoreQuarantinedWorkspaceResetEntries(quarantined).length, 1);
  // The failed undo has ended this process's own reset, so the exemption that held three lines
  // earlier no longer applies.
  assert.throws(() => assertNoUnfinishedReset(dataDir), REFUSED);
  await assert.rejects(recoverInterruptedWorkspaceReset(dataDir), REFUSED);
  letGo();
  // The first undo removed the paths that were absent before the reset and stored an empty list of
  // them. A WAL written since then belongs to the restored database, and the recovery must not
  // delete it.
  writeFileSync(`${dbPath}-wal`, 'in use again');
  await recoverInterruptedWorkspaceReset(dataDir);
  assert.deepEqual(
    [dbPath, evidence, `${dbPath}-wal`].map((path) => readFileSync(path, 'utf8')),
    ['old qel.sqlite', 'old evidence', 'in use again'],
  );

  // A second reset, now committed: the deletion of one entry fails, so only that one is reported
  // and kept in the journal.
  letGo = holdOpen(t, 'rm', /-exports$/);
  const [left, ...more] = await cleanupQuarantinedWorkspaceResetEntries(
    quarantineWorkspaceResetManifest(manifest),
  );
  assert.match(`${left?.quarantinePath}`, /\.qel-reset-.*-exports$/);
  assert.deepEqual(more, []);
  letGo();
  // Meanwhile others may work: a colleague's start doesn't fail for the remains.
  const leave = new WorkspaceMaintenanceCoordinator().registerInstance(dataDir, { version: '' });
  // The other instance keeps the maintenance from starting. As the journal says committed, that is
  // logged instead of thrown.
  await recoverInterruptedWorkspaceReset(dataDir);
  leave();
  await recoverInterruptedWorkspaceReset(dataDir);
  assert.deepEqual(readdirSync(dataDir), ['.qel-coordination']);
});

test('an evidence root inside the default one comes back with it, even if only the next start can restore it', async (t) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'reset-'));
  // Both this folder and the default evidence folder around it are in the manifest. Only the outer
  // one is renamed, since the inner path would be gone by its turn.
  const evidenceRoot = join(dataDir, 'evidence', 'unit-7');
  mkdirSync(evidenceRoot, { recursive: true });
  writeFileSync(join(evidenceRoot, 'scan.pdf'), 'an original');
  const quarantined = quarantineWorkspaceResetManifest(
    buildWorkspaceResetManifest({ dataDir, evidenceRoot }),
  );
  const letGo = holdOpen(t, 'renameSync', /-evidence$/);
  restoreQuarantinedWorkspaceResetEntries(quarantined);
  letGo();
  await recoverInterruptedWorkspaceReset(dataDir);
  assert.deepEqual(readdirSync(evidenceRoot), ['scan.pdf']);
});

test('a journal that names another computer is refused before that is asked', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'reset-'));
  // These names pass the other checks of a journal entry: the same parent, the hidden prefix and
  // the device unlock name that is allowed outside the data folder. Only the check for a foreign
  // share can refuse them.
  const names = ['qel-db-device-unlock.bin', '.qel-reset-1-qel-db-device-unlock.bin'];
  const [targetPath, quarantinePath] = names.map((name) => `//server/share/${name}`);
  mkdirSync(join(dataDir, '.qel-reset'));
  const journal = { phase: 'resetting', entries: [{ targetPath, quarantinePath }], absent: [] };
  writeFileSync(join(dataDir, '.qel-reset', 'journal.json'), JSON.stringify(journal));
  await assert.rejects(recoverInterruptedWorkspaceReset(dataDir), REFUSED);
});

test('the new workspace does not take up the unfinished imports, renames and removals of the old one', () => {
  const { dataDir, manifest } = openWorkspace();
  const kinds = ['evidence-import', 'evidence-rename', 'evidence-remove', 'recon-remove'] as const;
  // These journals name their case and evidence by number, and a new database can use the same
  // numbers for something else.
  for (const kind of kinds) writeJournal(dataDir, kind, { caseId: 1, evidenceId: 1 });
  quarantineWorkspaceResetManifest(manifest);
  assert.deepEqual(
    kinds.filter((kind) => existsSync(journalFolder(dataDir, kind))),
    [],
  );
});

test('a blank evidence root is left out of the reset, instead of naming the working folder', () => {
  const { dataDir } = openWorkspace();
  const { entries } = buildWorkspaceResetManifest({ dataDir, evidenceRoot: ' ' });
  // A blank path isn't absolute, so it would show up in this list if it had been kept.
  assert.deepEqual(
    entries.filter(({ targetPath }) => !isAbsolute(targetPath)),
    [],
  );
});
