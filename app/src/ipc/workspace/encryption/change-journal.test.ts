/*
 * Checks the journal of an encryption change through the files it leaves: which warning each
 * stored state gives the user, when a change may begin, what later writes keep, and how the oldest
 * format is read. Each test has a folder of its own, and broken or old journals are written
 * directly, because the journal's own writer can't produce them.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  getCaseDbSecurityIntentPath,
  markCaseDbSecurityRememberedUnlockAttempt,
  readCaseDbSecurityIntent,
  removeCaseDbSecurityIntent,
  UNFINISHED_ENCRYPTION_CHANGE_ERROR,
  writeCaseDbSecurityIntent,
} from './change-journal.ts';
import { getCaseDbEncryptionStatus } from './encryption-status.ts';

const newDataDir = () => mkdtempSync(join(tmpdir(), 'journal-'));

test('the status tells what an interrupted change asks of the user', () => {
  const dataDir = newDataDir();
  const snapshot = { safetyDir: '/x', containsPlaintext: true };
  const [enable, disable] = [{ operation: 'enable' }, { operation: 'disable' }];
  // Each row holds a stored journal, the phase reported for it, whether a snapshot waits to be
  // deleted, and the expected warning. A null phase marks a journal that can't be read, be it
  // broken JSON or an unknown operation. An unknown phase is reported as stored. Of two cleanup
  // codes, the failed removal of the saved unlock decides the warning.
  for (const [journal, phase, isCleanupPending, warning] of [
    ['{', null, false, /^An earlier database encryption change left a recovery record QEL cannot read/],
    [{ operation: 'rotate' }, null, false, /cannot read/],
    [enable, 'prepared', false, /^Database encryption setup was interrupted/],
    [
      { ...disable, phase: 'of a later version' },
      'of a later version',
      false,
      /previous database passphrase/,
    ],
    [{ ...disable, phase: 'cleanup-pending' }, 'cleanup-pending', true, /^A restricted database safety/],
    [{ ...enable, phase: 'snapshot' }, 'snapshot', false, null],
    [
      { ...enable, phase: 'snapshot', cleanupError: 'remembered_unlock_delete_failed,intent_delete_failed' },
      'snapshot',
      false,
      /^The saved database unlock on this device could not be removed\. Restart QEL/,
    ],
    [
      { ...enable, phase: 'snapshot', cleanupError: 'intent_delete_failed' },
      'snapshot',
      false,
      /^An interrupted database encryption change could not be cleaned up\. Restart QEL/,
    ],
    [
      { ...enable, phase: 'snapshot', cleanupError: 'snapshot_delete_failed', snapshot },
      'snapshot',
      true,
      /^A restricted database safety snapshot could not be removed/,
    ],
  ] as const) {
    // Text is written as it stands, so that the lone brace reaches the reader as broken JSON.
    writeFileSync(
      getCaseDbSecurityIntentPath(dataDir),
      typeof journal === 'string' ? journal : JSON.stringify(journal),
    );
    const label = JSON.stringify(journal);
    const status = getCaseDbEncryptionStatus(dataDir);
    // Holds for the unreadable rows too, since the mere presence of the file makes a recovery
    // pending.
    assert.equal(status.recoveryPending, true, label);
    assert.equal(status.recoveryUnreadable, phase === null, label);
    assert.equal(status.recoveryPhase, phase, label);
    assert.equal(status.snapshotCleanupPending, isCleanupPending, label);
    if (warning) assert.match(status.recoveryWarning ?? '', warning, label);
    else assert.equal(status.recoveryWarning, null, label);
  }
  removeCaseDbSecurityIntent(dataDir);
  assert.equal(getCaseDbEncryptionStatus(dataDir).recoveryPending, false);
});

test('a change begins only without a journal, and later writes keep what they do not change', () => {
  const dataDir = newDataDir();
  // With no journal to take the operation from, a change of phase alone has nothing to continue.
  assert.throws(
    () => writeCaseDbSecurityIntent(dataDir, { phase: 'rekeyed' }),
    /requires an enable or disable/,
  );
  const snapshot = { safetyDir: '/x', manifestSha256: null, expectedPreState: null, containsPlaintext: true };
  const begin = () =>
    writeCaseDbSecurityIntent(dataDir, { exclusive: true, operation: 'enable', phase: 'snapshot', snapshot });
  const { startedAt } = begin();
  // The second exclusive write finds the file in place and is refused with the message for an
  // unfinished change.
  assert.throws(begin, {
    code: 'QEL_DB_SECURITY_INTENT_PENDING',
    message: UNFINISHED_ENCRYPTION_CHANGE_ERROR,
  });
  // Allowed only while an enabling change is still in `snapshot`. One step later, in `prepared`,
  // the same call throws.
  markCaseDbSecurityRememberedUnlockAttempt(dataDir);
  writeCaseDbSecurityIntent(dataDir, { phase: 'prepared' });
  assert.throws(() => markCaseDbSecurityRememberedUnlockAttempt(dataDir), /lost its recovery record/);
  const found = readCaseDbSecurityIntent(dataDir);
  // The last write named only the phase; operation, start time, snapshot and the noted unlock
  // attempt must all have been carried over.
  assert.deepEqual(
    [found?.operation, found?.phase, found?.rememberedUnlockAttempted, found?.startedAt, found?.snapshot],
    ['enable', 'prepared', true, startedAt, snapshot],
  );

  // The exclusive write asks only whether the file exists, so a journal nobody can read still
  // blocks a new change.
  writeFileSync(getCaseDbSecurityIntentPath(dataDir), 'unreadable');
  assert.throws(begin, { code: 'QEL_DB_SECURITY_INTENT_PENDING' });
});

test('a journal of the first version names its snapshot', () => {
  const dataDir = newDataDir();
  const stored = { operation: 'enable', safetyDir: '/x' };
  // There is no version and no snapshot record here. The version falls back to 1, the folder is
  // taken from the top level, and `enable` implies that the snapshot holds plain text, as the
  // database was not yet encrypted.
  writeFileSync(getCaseDbSecurityIntentPath(dataDir), JSON.stringify(stored));
  const { schemaVersion, snapshot } = readCaseDbSecurityIntent(dataDir) ?? {};
  assert.deepEqual([schemaVersion, snapshot?.safetyDir, snapshot?.containsPlaintext], [1, '/x', true]);
});
