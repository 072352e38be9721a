/*
 * Runs the remembered passphrase through save, status, load and clear against real files, with a
 * secret store that merely reverses bytes. The tests share two pieces of state, the store held by
 * the module under test and the folder `secureState`, and the hook before each test resets both.
 * `dataDir` is created once and plays the part of a former storage folder. The last test writes
 * both files by hand, because saving no longer produces the older form.
 */
import assert from 'node:assert/strict';
import { createCipheriv, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import type { SecretStore } from '../../../shell/secret-store.ts';
import { appLocalPaths } from '../../../utils/app-local-paths.ts';
import {
  CASE_DB_DEVICE_UNLOCK_FILE,
  CASE_DB_DEVICE_UNLOCK_SECRET_FILE,
  clearRememberedCaseDbUnlock,
  getCaseDbDeviceUnlockStatus,
  loadRememberedCaseDbPassphrase,
  saveRememberedCaseDbUnlock,
  useSecretStore,
} from './device-unlock.ts';

/**
 * `reverse` works in place, so the copy keeps the caller's bytes as they were.
 */
const reversed = (data: Uint8Array) => Buffer.from(data).reverse();
const store: SecretStore = {
  availability: { available: true, reason: null, backend: 'test' },
  protect: async (secret) => reversed(Buffer.from(secret)),
  unprotect: async (secret) => reversed(secret).toString(),
};
const dataDir = mkdtempSync(join(tmpdir(), 'unlock-'));
const { secureState } = appLocalPaths();
const metadata = join(secureState, CASE_DB_DEVICE_UNLOCK_FILE);
const secret = join(secureState, CASE_DB_DEVICE_UNLOCK_SECRET_FILE);

beforeEach(() => {
  useSecretStore(store);
  // `force` tolerates a folder that doesn't exist yet. It is made again because the last test
  // writes straight into it.
  rmSync(secureState, { recursive: true, force: true });
  mkdirSync(secureState, { recursive: true });
});

test('a passphrase is remembered exactly, replaces former copies, and is forgotten everywhere', async () => {
  const former = join(dataDir, CASE_DB_DEVICE_UNLOCK_SECRET_FILE);
  // An empty file will do, since former copies are only deleted, not read.
  writeFileSync(former, '');
  // The outer spaces and the two-byte letter would expose any trimming or wrong decoding on the
  // way.
  await saveRememberedCaseDbUnlock({ dataDir, passphrase: ' pässphrase ' });
  assert.equal(existsSync(former), false);
  assert.equal(getCaseDbDeviceUnlockStatus().remembered, true);
  assert.deepEqual(await loadRememberedCaseDbPassphrase(), {
    ok: true,
    passphrase: ' pässphrase ',
    source: 'current',
  });

  // The files stay in place and only the store changes, so `configured` remains true while
  // `remembered`, which needs both, turns false.
  useSecretStore({
    ...store,
    availability: { available: false, reason: 'basic_text_backend', backend: 'x' },
  });
  const { configured, available, remembered, reason } = getCaseDbDeviceUnlockStatus();
  assert.deepEqual([configured, available, remembered, reason], [true, false, false, 'basic_text_backend']);
  await assert.rejects(
    saveRememberedCaseDbUnlock({ dataDir, passphrase: 'x' }),
    /unavailable on this device/,
  );

  mkdirSync(former); // Can't be deleted as a file.
  // A successful result has no `failures`, so the empty list stands in for it and both outcomes
  // can be destructured alike.
  const { ok, failures } = { failures: [], ...clearRememberedCaseDbUnlock(dataDir) };
  assert.deepEqual([ok, failures], [false, [`${CASE_DB_DEVICE_UNLOCK_SECRET_FILE}: ERR_FS_EISDIR`]]);
  rmSync(former, { recursive: true });
  // The first call already removed the current files despite the failure, so this also shows that
  // absent files don't count as failures.
  assert.deepEqual(clearRememberedCaseDbUnlock(dataDir), { ok: true });
  assert.equal(getCaseDbDeviceUnlockStatus().configured, false);
});

test('a passphrase that does not read back as it was is deleted', async () => {
  for (const [unprotect, message] of [
    [async () => '{"passphrase": "another"}', 'Saved database unlock could not be verified on this device.'],
    [() => Promise.reject(new Error('Bad key.')), 'Bad key.'],
    [async () => 'correct horse', 'Saved database unlock could not be read.'], // Nothing of the secret is told.
  ] as const) {
    // `protect` still works, so both files are written before the read-back fails and there is
    // something to delete.
    useSecretStore({ ...store, unprotect });
    await assert.rejects(saveRememberedCaseDbUnlock({ dataDir, passphrase: 'x' }), { message });
    assert.equal(existsSync(metadata) || existsSync(secret), false);
  }
});

test('the older form is read, and what is wrong with it is told', async () => {
  const token = randomBytes(32);
  const iv = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', token, iv);
  const ciphertext = Buffer.concat([cipher.update('pässphrase'), cipher.final()]).toString('base64');
  const authTag = cipher.getAuthTag().toString('base64');
  const stored = { tokenId: 't1', iv: iv.toString('base64'), authTag, ciphertext };
  const key = { tokenId: 't1', token: token.toString('base64') };
  // Each case after the first spoils one thing. 'AAAA' decodes to 3 bytes where the token needs
  // 32, and 8 characters of the tag give 6 bytes instead of 16.
  for (const [label, found, itsKey, expected] of [
    ['whole', stored, key, 'pässphrase'],
    ['other token', stored, { ...key, tokenId: 't2' }, 'Saved device unlock data is out of sync.'],
    ['short token', stored, { ...key, token: 'AAAA' }, 'Saved device unlock token is invalid.'],
    ['unreadable metadata', null, key, 'Saved device unlock metadata is missing.'],
    ['short tag', { ...stored, authTag: authTag.slice(0, 8) }, key, /authentication tag/],
    ['changed text', { ...stored, ciphertext: 'AAAA' }, key, /authenticate/],
  ] as const) {
    writeFileSync(metadata, JSON.stringify(found));
    // A secret without a `passphrase` field is what sends the loader to the older form.
    writeFileSync(secret, await store.protect(JSON.stringify(itsKey)));
    const loaded = await loadRememberedCaseDbPassphrase();
    const told = loaded.ok ? loaded.passphrase : loaded.error;
    if (typeof expected === 'string') assert.equal(told, expected, label);
    else assert.match(told, expected, label);
  }
  // The metadata file is still there, but one file of the pair doesn't count as stored.
  rmSync(secret);
  assert.equal(getCaseDbDeviceUnlockStatus().location, null);
});
