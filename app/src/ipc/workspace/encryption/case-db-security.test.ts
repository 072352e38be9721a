import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openSqliteDatabase, rekeySqliteDatabase } from '../../../db/sqlite-driver.ts';
import {
  getCaseDbEncryptionStatus,
  getCaseDbSecurityFilePath,
  lockCaseDatabaseSession,
  openManagedCaseDatabase,
  unlockCaseDatabase,
} from './case-db-security.ts';

test('an encrypted case database opens from its unlock until it is locked again', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'encrypted-'));
  const file = { dataDir, dbPath: join(dataDir, 'qel.sqlite') };
  const db = openSqliteDatabase(file.dbPath);
  db.exec('CREATE TABLE t (x)');
  rekeySqliteDatabase(db, 'correct horse').close();
  writeFileSync(getCaseDbSecurityFilePath(dataDir), '{ "enabled": true }');

  const open = () => openManagedCaseDatabase(file).close();
  const isUnlocked = () => getCaseDbEncryptionStatus(dataDir).unlocked;
  assert.throws(open, { code: 'QEL_DB_LOCKED', message: /must be unlocked first/ });
  for (const [passphrase, error] of [
    ['', 'A database passphrase is required.'],
    ['correct\thorse', 'The database passphrase cannot contain control characters.'],
    ['Correct horse', 'The database passphrase is incorrect.'],
  ] as const) {
    assert.deepEqual(unlockCaseDatabase({ ...file, passphrase }), { ok: false, enabled: true, error });
    assert.equal(isUnlocked(), false);
  }
  assert.equal(unlockCaseDatabase({ ...file, passphrase: 'correct horse' }).ok, true);
  open();
  assert.equal(isUnlocked(), true);
  lockCaseDatabaseSession();
  assert.throws(open, { code: 'QEL_DB_LOCKED' });
});
