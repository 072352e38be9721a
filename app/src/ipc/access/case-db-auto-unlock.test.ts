/*
 * Checks what a sign-in does with a case database passphrase that the device remembers. Each case
 * starts from a locked, encrypted database with a saved passphrase, changes one condition, and
 * compares the answer and the passphrase held in memory. That passphrase and the secret store are
 * shared by the whole process, so each case sets them anew and the cases must not overlap.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { openSqliteDatabase, rekeySqliteDatabase } from '../../db/sqlite-driver.ts';
import type { DbAutoUnlockResult } from '../../shared/channels/access.ts';
import type { SecretStore } from '../../shell/secret-store.ts';
import {
  clearRememberedCaseDbUnlock,
  getRuntimeCaseDbPassphrase,
  removeCaseDbSecurityConfig,
  saveRememberedCaseDbUnlock,
  setRuntimeCaseDbPassphrase,
  useSecretStore,
  writeCaseDbSecurityConfig,
} from '../workspace/encryption/case-db-security.ts';
import { tryAutoUnlockCaseDbAfterAuth } from './case-db-auto-unlock.ts';

const PASSPHRASE = 'a remembered secret';

const store: SecretStore = {
  availability: { available: true, reason: null, backend: 'test' },
  // Hands the bytes through unchanged, so the tests need no key store of the platform.
  protect: async (secret) => Buffer.from(secret),
  unprotect: async (secret) => Buffer.from(secret).toString(),
};

/** An encrypted case database that is locked, and whose passphrase the device remembers. */
async function openRemembered(): Promise<string> {
  const dataDir = mkdtempSync(join(tmpdir(), 'remembered-'));
  const db = openSqliteDatabase(join(dataDir, 'qel.sqlite'));
  db.exec('CREATE TABLE t (x)');
  rekeySqliteDatabase(db, PASSPHRASE).close();
  writeCaseDbSecurityConfig(dataDir);
  // Forgets the passphrase that an earlier case may have left in memory. Without this the database
  // would count as already unlocked.
  setRuntimeCaseDbPassphrase(null);
  useSecretStore(store);
  await saveRememberedCaseDbUnlock({ dataDir, passphrase: PASSPHRASE });
  return dataDir;
}

describe('at a sign-in the remembered passphrase', () => {
  const rows: [what: string, change: (dataDir: string) => unknown, result: DbAutoUnlockResult][] = [
    ['opens the database', () => {}, { attempted: true, ok: true, autoUnlocked: true }],
    [
      'is not needed without encryption',
      removeCaseDbSecurityConfig,
      { attempted: false, ok: true, skipped: true, reason: 'not_enabled' },
    ],
    [
      'is not needed twice',
      () => setRuntimeCaseDbPassphrase(PASSPHRASE),
      { attempted: true, ok: true, autoUnlocked: false, reason: 'already_unlocked' },
    ],
    ['is missing', clearRememberedCaseDbUnlock, { attempted: false, ok: false, reason: 'not_configured' }],
    [
      "can't be read",
      () => useSecretStore({ ...store, unprotect: () => Promise.reject(new Error('gone')) }),
      { attempted: true, ok: false, reason: 'saved_unlock_unavailable', error: 'gone' },
    ],
    [
      'is an old one',
      (dataDir) => saveRememberedCaseDbUnlock({ dataDir, passphrase: 'a former secret' }),
      {
        attempted: true,
        ok: false,
        reason: 'saved_unlock_invalid',
        error: 'The database passphrase is incorrect.',
      },
    ],
  ];
  for (const [what, change, result] of rows) {
    test(what, async () => {
      const dataDir = await openRemembered();
      await change(dataDir);
      const isCorruptDbRecoveryPending = () => false;
      // The status is split off because only its unlocked flag matters here.
      const { status, ...rest } = await tryAutoUnlockCaseDbAfterAuth({ dataDir, isCorruptDbRecoveryPending });
      assert.deepEqual(rest, result);
      assert.equal(status?.unlocked, result.ok);
      // A passphrase is in memory after each success except the one without encryption, where none
      // is needed. After a failure it must be absent, so a wrong saved passphrase is not kept.
      assert.equal(getRuntimeCaseDbPassphrase() !== null, result.ok && result.reason !== 'not_enabled');
    });
  }

  test('never fails the sign-in', async () => {
    const answer = await tryAutoUnlockCaseDbAfterAuth({
      dataDir: await openRemembered(),
      // Throws from a check that the unlocking relies on. The error has to become an answer, here
      // one without a status, since a rejection would reach the sign-in.
      isCorruptDbRecoveryPending: () => {
        throw new Error('no disk');
      },
    });
    assert.deepEqual(answer, { attempted: true, ok: false, reason: 'saved_unlock_error', error: 'no disk' });
  });
});
