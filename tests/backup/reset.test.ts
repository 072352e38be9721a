/*
 * Resets an encrypted workspace and checks what is left: a new plain database and the kept files
 * after a success, or all the old files and cases after a failure. openEncrypted prepares the
 * workspace, filesIn lists it for the comparison, and breakFiles replaces functions of node:fs so
 * that chosen changes fail partway. The passphrase is held by the process and not by the context,
 * so the order of locking and unlocking in openEncrypted matters.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openSqliteDatabase, rekeySqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import {
  getRuntimeCaseDbPassphrase,
  lockCaseDatabaseSession,
  unlockCaseDatabase,
  writeCaseDbSecurityConfig,
} from '../../app/src/ipc/workspace/encryption/case-db-security.ts';
import { normalizeCaseNumberingSettings } from '../../app/src/shared/settings/case-numbering.ts';
import { createPlaybackCache } from '../../app/src/utils/playback-cache.ts';
import { ensureManagedDirectory } from '../../app/src/utils/storage/managed-directories.ts';
import { listTree } from '../list-tree.ts';
import { newFolder } from '../open-app.ts';
import { makeWorkspace, openForReset } from '../workspace/maintained-workspace.ts';

const PASSPHRASE = 'correct horse';

/** An encrypted and unlocked workspace of two cases, with its evidence in a folder of its own. */
async function openEncrypted() {
  const dataDir = newFolder('reset');
  makeWorkspace(dataDir);
  const evidenceRoot = join(dataDir, 'evidence-custom', 'unit-7');
  mkdirSync(evidenceRoot, { recursive: true });
  writeFileSync(join(evidenceRoot, 'scan.pdf'), 'an original');
  const dbPath = join(dataDir, 'qel.sqlite');
  const { caseDb } = openForReset(dataDir);
  // Stored while the database is still plain. The connection is closed next, because the file is
  // then encrypted through another one.
  caseDb.ensureDb().setSetting('storage', { useCustomEvidenceRoot: true, evidenceRoot });
  caseDb.closeLiveCaseDb({ strict: true });
  rekeySqliteDatabase(openSqliteDatabase(dbPath), PASSPHRASE).close();
  // The rekeying above bypasses the application, so the config that belongs to an encrypted
  // database is written separately.
  writeCaseDbSecurityConfig(dataDir);
  // Drops a passphrase that an earlier test may have left in the process, so that the unlocking
  // has to succeed by itself.
  lockCaseDatabaseSession();
  assert.ok((await unlockCaseDatabase({ dataDir, dbPath, passphrase: PASSPHRASE })).ok);
  return openForReset(dataDir);
}

/**
 * Leaves out bookkeeping files and the -wal and -shm files of SQLite, which come and go with open
 * connections and would upset the comparison.
 */
const filesIn = (dataDir: string) =>
  listTree(dataDir).filter((name) => !/coordination|qel-managed|-(wal|shm)$/.test(name));

/** Makes renames or writes of files fail from now on. */
function breakFiles(t: TestContext, code: string, isBroken: (name: string, path: unknown) => boolean): void {
  for (const name of ['renameSync', 'mkdirSync', 'openSync', 'writeFileSync'] as const) {
    const call = fs[name] as (...given: unknown[]) => unknown;
    t.mock.method(fs, name, (...given: unknown[]) => {
      // Opening a file with 'r' or making a folder that already exists changes nothing, so both
      // still work on a broken drive.
      const changesNothing = given[1] === 'r' || (name === 'mkdirSync' && existsSync(String(given[0])));
      if (changesNothing || !isBroken(name, given[0])) return call(...given);
      throw Object.assign(new Error(`${code}: /private/path`), { code });
    });
  }
  // Modules that import these functions by name see the replacements only after this call. For the
  // same reason it is repeated once the mocks are restored.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

test('a reset leaves an empty workspace that is not encrypted, the accounts and the snapshots of restores', async () => {
  const { dataDir, caseDb, reset } = await openEncrypted();
  // The cache is created without naming the workspace, so this copy is checked by itself below and
  // not through filesIn.
  const playable = join(createPlaybackCache().workPath(1, 'aa'), '../../qel-proxy-aa-remux.mp4');
  writeFileSync(playable, 'a video');
  // Of these two, db_security has to go and db_restore has to stay.
  for (const folder of ['db_restore', 'db_security']) {
    mkdirSync(join(dataDir, 'db_snapshot', folder), { recursive: true });
  }
  writeFileSync(join(dataDir, 'qel-auth.sqlite'), 'the accounts');
  // Both folders are managed and hold an original. The reset empties the former evidence folder
  // but must spare the one inside a restore's snapshot.
  for (const root of ['former/unit-3', 'db_snapshot/db_restore/2025/evidence']) {
    writeFileSync(join(ensureManagedDirectory(join(dataDir, root)), 'scan.pdf'), 'an original');
  }
  // A case folder with a higher number, which must not influence the numbering: the first number
  // after the reset is CASE-0001 and not CASE-0008.
  mkdirSync(join(dataDir, 'former/unit-3/CASE-0007'));
  const { ok, removed, cleanupErrors } = await reset();
  assert.deepEqual([ok, removed, cleanupErrors], [true, [{ entity: 'database', id: 'primary' }], undefined]);
  assert.deepEqual(filesIn(dataDir), [
    'db_snapshot',
    'db_snapshot/db_restore',
    'db_snapshot/db_restore/2025',
    'db_snapshot/db_restore/2025/evidence',
    'db_snapshot/db_restore/2025/evidence/scan.pdf',
    'evidence',
    'evidence-custom',
    'former',
    'qel-auth.sqlite',
    'qel.sqlite',
  ]);
  assert.equal(existsSync(playable), false);
  assert.equal(getRuntimeCaseDbPassphrase(), null);
  const db = caseDb.ensureDb();
  assert.deepEqual(db.listCases(), []);
  const numbering = normalizeCaseNumberingSettings({ yearFormat: 'none' });
  assert.equal(db.generateCaseNumber(numbering), 'CASE-0001');
  // The log begins anew with the database, so it holds nothing from before the reset.
  const audit = db.db.prepare("SELECT level || ' ' || actor || ': ' || message FROM logs").pluck().all();
  assert.deepEqual(audit, ['Audit ann: Database reset completed']);
});

/**
 * Refuses only the rename of the evidence folder, as Windows does while a file in it is open.
 */
const isHeldOpen = () => (name: string, path: unknown) =>
  name === 'renameSync' && /unit-7$/.test(String(path));

/** Full from when the old workspace has been moved aside. */
function isFull(dataDir: string) {
  let isFullNow = false;
  return (name: string) => {
    // Once true, it stays true even when the exports folder is back, so the undoing has to manage
    // on a full drive too. Renames still work, as they move files without writing them again.
    isFullNow ||= !existsSync(join(dataDir, 'exports'));
    return isFullNow && name !== 'renameSync';
  };
}

type Fault = (dataDir: string) => Parameters<typeof breakFiles>[2];
const failures: [string, code: string, Fault, message: RegExp][] = [
  ['an original is open elsewhere', 'EBUSY', isHeldOpen, /^Reset failed\. Another QEL instance or file lock/],
  ['the drive is full', 'ENOSPC', isFull, /^The workspace drive is full\./],
];
for (const [what, code, isBroken, message] of failures) {
  test(`a reset that fails leaves the workspace as it was: ${what}`, async (t) => {
    const { dataDir, caseDb, reset } = await openEncrypted();
    const before = filesIn(dataDir);
    breakFiles(t, code, isBroken(dataDir));
    await assert.rejects(reset(), { message });
    assert.deepEqual(filesIn(dataDir), before);
    // The database is still encrypted, so opening it here also shows that the failed reset has
    // kept the passphrase.
    const { db } = caseDb.ensureDb();
    assert.equal(db.prepare('SELECT count(*) FROM cases').pluck().get(), 2);
    const audit = db.prepare("SELECT message FROM logs WHERE message LIKE 'Database reset%'").pluck().all();
    // The old log goes on after a failure, so it holds the start as well as the end.
    assert.deepEqual(audit, ['Database reset initiated', 'Database reset failed']);
  });
}
