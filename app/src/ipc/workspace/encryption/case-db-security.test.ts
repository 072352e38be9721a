/*
 * Exercises the encryption of the case database on real files in temporary folders: unlock and
 * lock, the rules for a new passphrase, replacement of a damaged database, and the search for
 * readable copies. The unlocked passphrase belongs to the process and not to a folder, so a test
 * that unlocks or prepares one ends by locking the session, or the next test would start with it.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openSqliteDatabase, rekeySqliteDatabase } from '../../../db/sqlite-driver.ts';
import {
  describeReadableCopies,
  getCaseDbEncryptionStatus,
  getCaseDbSecurityFilePath,
  lockCaseDatabaseSession,
  openManagedCaseDatabase,
  prepareRecoveredCaseDatabasePassphrase,
  removeCaseDbSecurityConfig,
  unlockCaseDatabase,
  validateNewCaseDbPassphrase,
  writeCaseDbSecurityConfig,
  writeCaseDbSecurityIntent,
} from './case-db-security.ts';

/**
 * Hands back the plain database still open. A test that deletes or re-encrypts the file closes the
 * connection first.
 */
function newWorkspace() {
  const dataDir = mkdtempSync(join(tmpdir(), 'encrypted-'));
  const file = { dataDir, dbPath: join(dataDir, 'qel.sqlite') };
  const db = openSqliteDatabase(file.dbPath);
  db.exec('CREATE TABLE t (x)');
  return { ...file, db };
}

test('an encrypted case database opens from its unlock until it is locked again', async () => {
  const { db, ...file } = newWorkspace();
  const { dataDir } = file;
  // Encrypted takes two things: the file rewritten under a key, and the config that says so. With
  // the config but no passphrase in the process, opening is refused as locked.
  rekeySqliteDatabase(db, 'correct horse').close();
  writeCaseDbSecurityConfig(dataDir);

  const open = () => openManagedCaseDatabase(file).close();
  const isUnlocked = () => getCaseDbEncryptionStatus(dataDir).unlocked;
  assert.throws(open, { code: 'QEL_DB_LOCKED', message: /must be unlocked first/ });
  // The last passphrase differs from the right one only in its capital letter. Each refusal comes
  // back as an answer and is not thrown.
  const refuseWrongOnes = async () => {
    for (const [passphrase, error] of [
      ['', 'A database passphrase is required.'],
      ['correct\thorse', 'The database passphrase cannot contain control characters.'],
      ['Correct horse', 'The database passphrase is incorrect.'],
    ] as const) {
      assert.deepEqual(await unlockCaseDatabase({ ...file, passphrase }), {
        ok: false,
        enabled: true,
        error,
      });
    }
  };
  await refuseWrongOnes();
  assert.equal(isUnlocked(), false);
  assert.equal((await unlockCaseDatabase({ ...file, passphrase: 'correct horse' })).ok, true);
  // Wrong attempts after a successful unlock must not drop the passphrase already held; the
  // opening that follows proves it.
  await refuseWrongOnes();
  open();
  assert.equal(isUnlocked(), true);
  lockCaseDatabaseSession();
  assert.throws(open, { code: 'QEL_DB_LOCKED' });
});

// Blanks count towards the length unless there is nothing else: eight spaces are too short, while
// a space, six digits and a space pass and come back untrimmed. Length is in UTF-16 units, so four
// emoji of two units each make eight. Tab and 0x7f are refused as control characters, but 0x85 is
// accepted.
test('a new passphrase is used as typed, and has at least eight characters', () => {
  const tooShort = 'The database passphrase must be at least 8 characters.';
  const control = 'The database passphrase cannot contain control characters.';
  for (const [passphrase, error] of [
    [' '.repeat(8), tooShort],
    ['1234567', tooShort],
    ['😀😀😀😀', null],
    [' 123456 ', null],
    ['1234567\t', control],
    ['1234567\x7f', control],
    ['1234567\x85', null],
  ] as const) {
    const expected = error ? { ok: false, error } : { ok: true, passphrase };
    assert.deepEqual(validateNewCaseDbPassphrase(passphrase), expected);
  }
});

test('the passphrase for a database that replaces a damaged one encrypts it', async () => {
  const { db, ...file } = newWorkspace();
  db.close();
  const prepare = (passphrase: string) => prepareRecoveredCaseDatabasePassphrase({ ...file, passphrase });
  // Without a config there is nothing to encrypt, so even a passphrase that is too short is waved
  // through unchecked.
  assert.deepEqual(await prepare('short'), {
    ok: true,
    enabled: false,
    warning: null,
    recoveryPrepared: false,
  });
  writeCaseDbSecurityConfig(file.dataDir);
  assert.equal((await prepare('correct horse')).ok, false); // The old database is still there, and plain.
  rmSync(file.dbPath);
  // With the file gone the length rule still applies; only the next call, with a long enough
  // passphrase, succeeds.
  assert.equal((await prepare('short')).ok, false);
  assert.equal((await prepare('correct horse')).ok, true);
  // This opening creates the file, and does so under the prepared passphrase. A connection without
  // a key then can't recognise it as a database.
  openManagedCaseDatabase(file).exec('CREATE TABLE t (x)').close();
  assert.throws(() => openSqliteDatabase(file.dbPath), { code: 'SQLITE_NOTADB' });
  lockCaseDatabaseSession();
});

test('a database that is missing during a change is not created anew', () => {
  const { db, ...file } = newWorkspace();
  db.close();
  rmSync(file.dbPath);
  // In this phase the database counts as being changed, so opening must fail on the missing file.
  // An empty new one would hide the loss.
  writeCaseDbSecurityIntent(file.dataDir, { operation: 'enable', phase: 'rekeyed' });
  assert.throws(() => openManagedCaseDatabase(file), { code: 'SQLITE_CANTOPEN' });
});

test('only an encrypted workspace says so', () => {
  const { dataDir } = newWorkspace();
  const isEnabled = () => getCaseDbEncryptionStatus(dataDir).enabled;
  // Only the boolean true counts as enabled. The text "true", the number 1 and broken JSON all
  // read as not encrypted.
  for (const content of ['{ "enabled": "true" }', '{ "enabled": 1 }', '{']) {
    writeFileSync(getCaseDbSecurityFilePath(dataDir), content);
    assert.equal(isEnabled(), false, content);
  }
  const encryptedAt = '2026-01-02T03:04:05.006Z';
  assert.equal(writeCaseDbSecurityConfig(dataDir, { encryptedAt }).encryptedAt, encryptedAt);
  assert.equal(isEnabled(), true);
  removeCaseDbSecurityConfig(dataDir);
  assert.equal(isEnabled(), false);
});

test('readable copies of an encrypted database are named', async () => {
  const { dataDir } = newWorkspace();
  const put = (group: string, content: string) => {
    mkdirSync(join(dataDir, group, 't'), { recursive: true });
    writeFileSync(join(dataDir, group, 't', 'qel.sqlite'), content);
  };
  // Neither a SQLite header nor any schema text, so this copy counts as unreadable and is not
  // named.
  put('_corrupt_db', 'encrypted');
  assert.equal(await describeReadableCopies(dataDir), null);
  // The header is ruined, but the table definition can still be read more than 5000 bytes into the
  // file, so a look at the header alone would miss this copy.
  put('_corrupt_db', `damaged header${'\0'.repeat(5000)}CREATE TABLE t (x)`);
  assert.match((await describeReadableCopies(dataDir)) ?? '', /remain in \S+_corrupt_db\./);
  // Empties the first copy, so that the one with an intact SQLite header is what is left to name.
  put('_corrupt_db', '');
  put('db_snapshot/db_restore', 'SQLite format 3\0...');
  assert.match((await describeReadableCopies(dataDir)) ?? '', /remain in \S+db_restore\./);
});

test('the right passphrase is told from a wrong one even if the first page is damaged', async () => {
  const { db, ...file } = newWorkspace();
  rekeySqliteDatabase(db, 'correct horse').close();
  writeCaseDbSecurityConfig(file.dataDir);
  const bytes = readFileSync(file.dbPath);
  // Overwrites bytes 30 to 89 and spares the salt in the first 16, so the key can still be derived
  // and the passphrase judged.
  writeFileSync(file.dbPath, bytes.fill('damaged', 30, 90));
  const error = 'The database passphrase is incorrect.';
  const unlock = (passphrase: string) => unlockCaseDatabase({ ...file, passphrase });
  assert.deepEqual(await unlock('Correct horse'), { ok: false, enabled: true, error });
  assert.equal((await unlock('correct horse')).ok, true);
  // The unlock succeeded, so what is reported now is the damage and not a wrong passphrase.
  assert.throws(() => openManagedCaseDatabase(file), { code: 'SQLITE_CORRUPT' });
  lockCaseDatabaseSession();

  // The same buffer is filled again, so bytes 0 to 89 are now all damaged. The session is locked
  // by this point, yet damage is reported rather than a lock.
  writeFileSync(file.dbPath, bytes.fill('damaged', 0, 30)); // With the salt, without which no passphrase fits.
  assert.throws(() => openManagedCaseDatabase(file), { code: 'SQLITE_CORRUPT' });
});
