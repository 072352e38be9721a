/*
 * Calls the encryption channels on a workspace in a temporary folder and follows the passphrase
 * through the places that can hold it: the running process, the device's secret store and the
 * encrypted database. `openHandlers` collects the handlers in a record, and its `ask` calls one of
 * them with a caller whose role and session the test controls. The passphrase of the process and
 * the secret store are shared by all tests here, so each opening sets both anew before it touches
 * a workspace.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import { openForMaintenance } from '../../../../tests/workspace/maintained-workspace.ts';
import { openQelDb } from '../../db/qel-db.ts';
import type { SecretStore } from '../../shell/secret-store.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import {
  getCaseDbDeviceUnlockStatus,
  getRuntimeCaseDbPassphrase,
  loadRememberedCaseDbPassphrase,
  setRuntimeCaseDbPassphrase,
  useSecretStore,
} from '../workspace/encryption/case-db-security.ts';
import { registerEncryptionHandlers } from './encryption-handlers.ts';

/**
 * Has 13 characters, so it passes the rule of at least 8, and shows that a blank inside is
 * allowed.
 */
const PASSPHRASE = 'correct horse';

afterEach(() => setRuntimeCaseDbPassphrase(null)); // Other tests share this process.

/**
 * A device without usable secret storage, where an attempt to remember has to fail.
 */
const NOT_PERMITTED: SecretStore['availability'] = {
  available: false,
  reason: 'safe_storage_unavailable',
  backend: null,
};

const useStore = (availability: SecretStore['availability']) =>
  useSecretStore({
    availability,
    // Only copies the bytes: the tests are about when a secret is saved and removed, not about how
    // it is protected.
    protect: async (secret) => Buffer.from(secret),
    unprotect: async (secret) => Buffer.from(secret).toString(),
  });

/** The channels on a workspace that isn't encrypted, on a device that can remember. */
function openHandlers() {
  setRuntimeCaseDbPassphrase(null);
  useStore({ available: true, reason: null, backend: 'test' });
  const context = openForMaintenance(mkdtempSync(join(tmpdir(), 'encryption-')));
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  registerEncryptionHandlers({
    ...context,
    attach: ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers,
    damagedWorkspace: { isPending: () => false } as never,
    retentionSweep: { getStatus: () => ({}) } as never,
  });
  // Read anew at each `assertCurrent`, so `signOut` can end the session while a handler is still
  // waiting.
  let isSignedIn = true;
  const assertCurrent = () => {
    if (!isSignedIn) throw new Error('Not authenticated');
  };
  // `Object` turns an answer of `undefined` or `null` into an empty object, so that taking members
  // from it doesn't throw.
  const ask = async (verb: string, payload: object = {}, role = '') =>
    Object(
      await handlers[`db:${verb}`]?.(payload, { actor: 'ann', session: { role }, assertCurrent } as Call),
    );
  return {
    ...context,
    /** Returns the answer without its status. */
    ask: async (verb: string, payload?: object, role?: string) => {
      // Dropped so that `deepEqual` can compare the outcome alone.
      const { status, ...answer } = await ask(verb, payload, role);
      return answer;
    },
    signOut: () => {
      isSignedIn = false;
    },
  };
}

test('a device remembers the passphrase until it is told to forget it or the encryption ends', async () => {
  const { ask } = openHandlers();
  const remembered = async () => Object(await loadRememberedCaseDbPassphrase()).passphrase;
  assert.deepEqual(await ask('rememberUnlock', { passphrase: PASSPHRASE }), {
    ok: false,
    error: 'Case database encryption is not enabled.',
  });
  assert.deepEqual(await ask('autoUnlockEncryption'), { ok: true, skipped: true, reason: 'not_enabled' });
  assert.ok((await ask('enableEncryption', { passphrase: PASSPHRASE, rememberOnDevice: true })).ok);
  assert.equal(await remembered(), PASSPHRASE);

  // Locking drops the passphrase of the process but leaves the saved one, from which the automatic
  // unlock then works. A second one finds the session open and is skipped.
  assert.equal((await ask('lockEncryptionSession')).ok, true);
  assert.equal(getRuntimeCaseDbPassphrase(), null);
  assert.deepEqual(await ask('autoUnlockEncryption'), { ok: true, autoUnlocked: true });
  const again = { ok: true, autoUnlocked: false, skipped: true, reason: 'already_unlocked' };
  assert.deepEqual(await ask('autoUnlockEncryption'), again);

  // Forgetting twice is no error, and it leaves the running session unlocked.
  for (const _twice of [1, 2]) assert.deepEqual(await ask('forgetRememberedUnlock'), { ok: true });
  assert.equal(getRuntimeCaseDbPassphrase(), PASSPHRASE);
  // A blank text counts as none, so the passphrase of the session is saved again. The end of the
  // test needs that, to show that switching the encryption off removes it.
  assert.deepEqual(await ask('rememberUnlock', { passphrase: ' ' }), { ok: true });
  assert.equal(await remembered(), PASSPHRASE);

  assert.ok((await ask('disableEncryption', { passphrase: PASSPHRASE })).ok);
  assert.equal(getCaseDbDeviceUnlockStatus().configured, false);
});

test('a passphrase that was verified after its user had signed out is forgotten', async () => {
  const { ask, signOut } = openHandlers();
  await ask('enableEncryption', { passphrase: PASSPHRASE });
  await ask('lockEncryptionSession');
  // After the lock there is neither a typed passphrase nor one in the process, so nothing could be
  // saved.
  assert.equal((await ask('rememberUnlock')).error, 'Unlock the case database first, then try again.');
  // Not awaited on purpose: the handler runs up to its first wait, `signOut` comes next, and
  // `assertCurrent` finds the session ended when the passphrase has been checked.
  const unlocking = ask('unlockEncryption', { passphrase: PASSPHRASE });
  signOut();
  await assert.rejects(unlocking, /Not authenticated/);
  assert.equal(getRuntimeCaseDbPassphrase(), null);
});

test('an administrator opens a workspace whose encrypted database is gone, to restore a backup', async () => {
  const { ask, caseDb } = openHandlers();
  await ask('enableEncryption', { passphrase: PASSPHRASE, rememberOnDevice: true });
  await ask('lockEncryptionSession');
  // Only the database file goes; the workspace still counts as encrypted.
  rmSync(caseDb.dbPath);
  const unlock = (role: string, isNew: boolean) =>
    ask('unlockEncryption', { passphrase: PASSPHRASE, isNew }, role);
  const missing = /^The case database is missing\. /;
  assert.match((await unlock('investigator', true)).error, missing);
  // Neither a habit nor the device begins an empty database: the missing one may only have been moved.
  assert.match((await unlock('admin', false)).error, missing);
  // The automatic way never passes `isNew`, so not even an administrator gets a new database from
  // it.
  assert.match((await ask('autoUnlockEncryption', {}, 'admin')).error, missing);
  // Leaves the typed passphrase as the only one to go by.
  await ask('forgetRememberedUnlock');
  assert.deepEqual(await unlock('admin', true), { ok: true, recoveryPrepared: true });
  // The unlock only prepared the passphrase; the database that opens with it now is empty.
  assert.deepEqual(caseDb.ensureDb().listCases(), []);
});

const TOO_SHORT = 'Enter a database passphrase with at least 8 characters.';
/**
 * The object with `length: 8` would pass a bare check of the length, but a payload that is no text
 * is read as an empty passphrase. The text with the tab is long enough and fails only the later
 * check of its characters.
 */
const refusals: [what: string, payload: object, error: string][] = [
  ['7 characters', { passphrase: '7 chars' }, TOO_SHORT],
  ['8 blanks', { passphrase: ' '.repeat(8) }, TOO_SHORT],
  ['no text', { passphrase: { length: 8 } }, TOO_SHORT],
  ['a tab', { passphrase: 'correct\thorse' }, 'The database passphrase cannot contain control characters.'],
  [
    'a device that can not remember it',
    { passphrase: PASSPHRASE, rememberOnDevice: true },
    'OS-protected secret storage is unavailable on this device.',
  ],
];
for (const [what, payload, error] of refusals) {
  test(`encryption is refused, and nothing is left of the attempt: ${what}`, async () => {
    const { ask, dataDir, caseDb } = openHandlers();
    // Has to follow `openHandlers`, which sets a store that works.
    useStore(NOT_PERMITTED);
    caseDb.ensureDb();
    // In the last row the passphrase is fine and saving it fails, after the snapshot has been
    // taken. The checks below show that this snapshot is gone too.
    assert.deepEqual(await ask('enableEncryption', payload), { ok: false, error });
    const left = readdirSync(dataDir, { recursive: true, encoding: 'utf8' });
    assert.deepEqual(
      left.filter((name) => /security.|unlock/.test(name)),
      [],
    );
    assert.equal(getCaseDbDeviceUnlockStatus().configured, false);
    assert.deepEqual(caseDb.ensureDb().listCases(), []);
  });
}

test('a readable copy from before the encryption is reported, and stays', async () => {
  const { ask, dataDir } = openHandlers();
  const copy = join(dataDir, '_corrupt_db', '2026-01-01', 'qel.sqlite');
  mkdirSync(join(copy, '..'), { recursive: true });
  // Creates an ordinary readable database and closes it at once, so that only the file remains.
  openQelDb({ dbPath: copy }).db.close();
  const { ok, warning } = await ask('enableEncryption', { passphrase: PASSPHRASE });
  assert.ok(ok);
  // The warning names the folder, and the copy itself is not deleted.
  assert.ok(warning.includes(join(dataDir, '_corrupt_db')), warning);
  assert.ok(existsSync(copy));
});
