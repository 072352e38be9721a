/*
 * Checks what the secret store hands to PowerShell and how it treats failures, with a fake `run`
 * that starts no process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProgramOptions } from './run-program.ts';
import { openSecretStore } from './secret-store.ts';

test('a secret reaches Windows through standard input only', async () => {
  const calls: { args: readonly string[]; needs: ProgramOptions | undefined }[] = [];
  const store = openSecretStore({
    platform: 'win32',
    run: async (_program, args, needs) => {
      calls.push({ args, needs });
      // The input is the task, a space and the data in base64. Echoing the data makes both
      // directions cancel out, so the round trip tests the encoding, including a letter of two
      // bytes.
      const data = needs?.input?.trim().split(' ')[1] ?? '';
      return { code: 0, output: data, complaint: '' };
    },
  });
  assert.deepEqual(store.availability, { available: true, reason: null, backend: 'dpapi' });
  assert.equal(calls.length, 0);

  assert.equal(await store.unprotect(await store.protect('pässphrase')), 'pässphrase');
  const [protect, unprotect] = calls;
  // The two calls differ in task, so equal arguments and environments show that the task travels
  // in the input alone.
  assert.deepEqual(protect?.args, unprotect?.args);
  assert.deepEqual(protect?.needs?.environment, unprotect?.needs?.environment);
  assert.match(protect?.needs?.input ?? '', /^protect /);
  assert.match(unprotect?.needs?.input ?? '', /^unprotect /);
});

test('what Windows refuses is an error, and other systems have no store', async () => {
  // An exit code of 1 resolves, so the store itself has to turn it into an error.
  const run = async () => ({ code: 1, output: '', complaint: 'Key not valid for use in specified state.' });
  await assert.rejects(openSecretStore({ platform: 'win32', run }).unprotect(Buffer.from('x')), {
    message: 'Windows could not read the protected secret.',
  });
  const { availability, protect } = openSecretStore({ platform: 'linux', run });
  assert.equal(availability.available, false);
  // Here the store rejects before it would call `run`.
  await assert.rejects(protect('x'));
});
