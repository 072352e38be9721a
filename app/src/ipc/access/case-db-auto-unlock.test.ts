import assert from 'node:assert/strict';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import type { DbAutoUnlockResult } from '../../shared/channels/access.ts';
import { type CaseDbUnlock, tryAutoUnlockCaseDbAfterAuth } from './case-db-auto-unlock.ts';
import { deviceUnlock, encryptionStatus } from './test-encryption.ts';

const PASSPHRASE = 'a remembered secret';

/** An encrypted case database that is locked, and whose passphrase the device remembers. */
const remembered: CaseDbUnlock = {
  getCaseDbEncryptionStatus: () => encryptionStatus({ enabled: true }),
  getCaseDbDeviceUnlockStatus: () => deviceUnlock({ available: true, configured: true }),
  getRuntimeCaseDbPassphrase: () => null,
  loadRememberedCaseDbPassphrase: () => ({ ok: true, passphrase: PASSPHRASE, source: 'current' }),
  unlockCaseDatabase: ({ passphrase, dbPath }) =>
    passphrase === PASSPHRASE && dbPath === join('/data', 'qel.sqlite')
      ? { ok: true }
      : { ok: false, error: 'wrong' },
};

describe('at a sign-in the remembered passphrase', () => {
  const rows: [what: string, given: Partial<CaseDbUnlock>, result: DbAutoUnlockResult][] = [
    ['opens the database', {}, { attempted: true, ok: true, autoUnlocked: true }],
    [
      'is not needed without encryption',
      { getCaseDbEncryptionStatus: () => encryptionStatus() },
      { attempted: false, ok: true, skipped: true, reason: 'not_enabled' },
    ],
    [
      'is not needed twice',
      { getRuntimeCaseDbPassphrase: () => PASSPHRASE },
      { attempted: true, ok: true, autoUnlocked: false, reason: 'already_unlocked' },
    ],
    [
      'is missing',
      { getCaseDbDeviceUnlockStatus: () => deviceUnlock({ available: true, configured: false }) },
      { attempted: false, ok: false, reason: 'not_configured' },
    ],
    [
      "can't be read",
      { loadRememberedCaseDbPassphrase: () => ({ ok: false, error: 'gone' }) },
      { attempted: true, ok: false, reason: 'saved_unlock_unavailable', error: 'gone' },
    ],
    [
      'is an old one',
      { unlockCaseDatabase: () => ({ ok: false, error: '' }) },
      {
        attempted: true,
        ok: false,
        reason: 'saved_unlock_invalid',
        error: 'Saved database unlock is no longer valid.',
      },
    ],
    [
      'meets a failure, which is no failure of the sign-in',
      { unlockCaseDatabase: () => Promise.reject(new Error('no disk')) },
      { attempted: true, ok: false, reason: 'saved_unlock_error', error: 'no disk' },
    ],
  ];
  for (const [what, given, result] of rows) {
    test(what, async () => {
      const answer = await tryAutoUnlockCaseDbAfterAuth({
        dataDir: '/data',
        isCorruptDbRecoveryPending: () => false,
        caseDbUnlock: { ...remembered, ...given },
      });
      const { status, ...rest } = answer;
      assert.deepEqual(rest, result);
      assert.equal(typeof status?.deviceRemember.configured, 'boolean');
    });
  }
});
