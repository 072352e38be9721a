/*
 * Imitates a crash in the middle of an encryption change by writing the change journal by hand,
 * then runs the recovery as a start of the program would. Each test works in its own temporary
 * workspace with a small unencrypted database. What counts afterwards is the phase left in the
 * journal, the files beside the database, and the error, if one is thrown. Some tests run the
 * recovery twice, since the second start has to cope with what the first one left.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openSqliteDatabase } from '../../../db/sqlite-driver.ts';
import { WorkspaceMaintenanceCoordinator } from '../workspace-maintenance-coordinator.ts';
import { readCaseDbSecurityIntent, writeCaseDbSecurityIntent } from './change-journal.ts';
import { recoverInterruptedEncryptionChange } from './reconcile-change.ts';
import { readCaseDbSecurityConfig } from './security-config.ts';

function newWorkspace() {
  // Temporary folders can lie behind a symbolic link, as on macOS, so the path is resolved before
  // anything is compared or registered under it.
  const dataDir = realpathSync(mkdtempSync(join(tmpdir(), 'reconcile-')));
  const file = { dataDir, dbPath: join(dataDir, 'qel.sqlite') };
  // SQLite writes nothing to a new file until something is stored, so the table makes it a real
  // database.
  openSqliteDatabase(file.dbPath).exec('CREATE TABLE t (x)').close();
  return file;
}

test('only a database that is being changed keeps a second user out', async () => {
  const file = newWorkspace();
  // This registration acts as the other user, who stays in the workspace until `leave` is called.
  const leave = new WorkspaceMaintenanceCoordinator().registerInstance(file.dataDir, { version: '' });
  for (const phase of ['snapshot', 'recovery-awaiting-unlock', 'cleanup-pending']) {
    writeCaseDbSecurityIntent(file.dataDir, { operation: 'enable', phase });
    await recoverInterruptedEncryptionChange(file);
    assert.equal(readCaseDbSecurityIntent(file.dataDir)?.phase, phase);
  }
  for (const phase of ['prepared', 'rekeyed', 'validation-pending']) {
    writeCaseDbSecurityIntent(file.dataDir, { operation: 'enable', phase });
    await assert.rejects(recoverInterruptedEncryptionChange(file), { code: 'QEL_WORKSPACE_IN_USE' });
  }
  // The journal still says 'validation-pending' from the last round. With the other user gone, the
  // same call settles the change and removes the journal.
  leave();
  await recoverInterruptedEncryptionChange(file);
  assert.equal(readCaseDbSecurityIntent(file.dataDir), null);
});

test('a half-decrypted database without a snapshot stays as it is at every start', async () => {
  const file = newWorkspace();
  // SQLite looks under this name for its rollback journal, which holds the former content of pages
  // that a broken-off write has changed.
  const journal = `${file.dbPath}-journal`;
  writeFileSync(journal, 'the only encrypted pages');
  writeCaseDbSecurityIntent(file.dataDir, { operation: 'disable', phase: 'prepared' });
  // The second round starts from 'recovery-awaiting-unlock', not from 'prepared', so both phases
  // must leave the file alone.
  for (const start of ['first', 'second']) {
    await recoverInterruptedEncryptionChange(file);
    assert.equal(readFileSync(journal, 'utf8'), 'the only encrypted pages', start);
    assert.equal(readCaseDbSecurityIntent(file.dataDir)?.phase, 'recovery-awaiting-unlock', start);
  }
});

test('a lost database without a snapshot is named at every start, until someone puts one back', async () => {
  const file = newWorkspace();
  rmSync(file.dbPath);
  writeCaseDbSecurityIntent(file.dataDir, { operation: 'enable', phase: 'prepared' });
  // The journal is written once, before the loop, so the second refusal shows that the first
  // didn't discard it.
  for (const _start of ['first', 'second']) {
    await assert.rejects(recoverInterruptedEncryptionChange(file), /Copy qel\.sqlite from a backup/);
  }
  openSqliteDatabase(file.dbPath).exec('CREATE TABLE t (x)').close();
  await recoverInterruptedEncryptionChange(file);
  assert.equal(readCaseDbSecurityIntent(file.dataDir), null);
});

test('a database that cannot be read at the moment is not taken for an encrypted one', async () => {
  const withoutLog = newWorkspace();
  // WAL mode is recorded in the database file and outlasts the connection, so the next one needs
  // the log file again.
  openSqliteDatabase(withoutLog.dbPath).exec('PRAGMA journal_mode = WAL').close();
  mkdirSync(`${withoutLog.dbPath}-wal`); // SQLite needs a file of this name.
  const unreadable = newWorkspace();
  rmSync(unreadable.dbPath);
  // A folder in place of the database makes reading fail with a system error code, such as EISDIR,
  // instead of one from SQLite.
  mkdirSync(unreadable.dbPath);
  for (const [file, code] of [
    [withoutLog, /^SQLITE_(CANTOPEN|IOERR)/],
    [unreadable, /^E/],
  ] as const) {
    writeCaseDbSecurityIntent(file.dataDir, { operation: 'enable', phase: 'prepared' });
    await assert.rejects(recoverInterruptedEncryptionChange(file), { code });
    // The settings must not switch to encrypted because of a read error, and the unchanged phase
    // lets a later start judge afresh.
    assert.equal(readCaseDbSecurityConfig(file.dataDir).enabled, false);
    assert.equal(readCaseDbSecurityIntent(file.dataDir)?.phase, 'prepared');
  }
});
