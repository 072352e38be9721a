/*
 * Runs the check between a stored file and its database row against real files in a temp folder.
 * `stored` describes the current `photo.jpg` by hash and size, `readBack` also by the identity it
 * has when called, so both ways of verifying are covered. Refusals are told apart by error code or
 * message, with a `register` that throws if it is reached. The last two tests turn to intake
 * operations: which results prove a registration, and whether a late cancel can still undo one.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { inspectFileIdentity } from '../capture/file-identity.ts';
import { cancelFileJob } from '../jobs/active-jobs.ts';
import { hasConfirmedRegistration, type IntakeResult, runIntakeOperation } from './intake-operation.ts';
import { registerVerifiedFiles, type VerifiedFile } from './register-verified-files.ts';

let path: string;
const sha256 = createHash('sha256').update('photo').digest('hex');

beforeEach(() => {
  path = join(fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'registration-'))), 'photo.jpg');
  fs.writeFileSync(path, 'photo');
});

/**
 * The hash is in upper case on purpose, since the comparison must ignore case. Without a
 * `readbackIdentity` the file is hashed again; 5 is the length of "photo".
 */
const stored = (): VerifiedFile => ({ path, sha256: sha256.toUpperCase(), sizeBytes: 5 });
const readBack = (): VerifiedFile => ({ ...stored(), readbackIdentity: inspectFileIdentity(path) });

test('a file is registered by its bytes, or by the identity of its readback', async () => {
  for (const file of [stored(), readBack()]) {
    const register = () => 'row 1';
    assert.equal(await registerVerifiedFiles({ files: [file], register }), 'row 1');
  }
});

describe('nothing is registered', () => {
  const rows: [
    when: string,
    file: () => VerifiedFile,
    disturb: (cancel: () => void) => void,
    code: string,
  ][] = [
    [
      'when the stored bytes are others',
      () => ({ ...stored(), sha256: '0'.repeat(64) }),
      () => {},
      'FILE_JOB_READBACK_MISMATCH',
    ],
    [
      'when a file was touched since its readback',
      () => {
        // The identity is taken before the times change, so its stamp is stale although the bytes
        // still match. The file isn't hashed again to settle that.
        const file = readBack();
        fs.utimesSync(path, 0, 0);
        return file;
      },
      () => {},
      'FILE_JOB_READBACK_MISMATCH',
    ],
    [
      'when it is written to at the last moment',
      stored,
      () => fs.appendFileSync(path, '!'),
      'FILE_READ_LEASE_LOST',
    ],
    ['after a cancel at the last moment', stored, (cancel) => cancel(), 'FILE_JOB_CANCELED'],
    [
      'for a file with a second name',
      () => {
        fs.linkSync(path, `${path}-link`);
        return stored();
      },
      () => {},
      'FILE_READ_LEASE_INVALID',
    ],
  ];
  for (const [when, file, disturb, code] of rows) {
    test(when, async () => {
      const controller = new AbortController();
      const registration = registerVerifiedFiles({
        files: [file()],
        register: () => assert.fail('It was registered.'),
        signal: controller.signal,
        // Runs after the files are verified and before the final checks. An append is therefore
        // caught by the lease and an abort by the last cancel check, not by the hash.
        revalidate: async () => disturb(() => controller.abort()),
      });
      await assert.rejects(registration, { code });
    });
  }
});

test('a registration without a baseline, or declared asynchronous, is refused before it begins', async () => {
  const register = () => assert.fail('It was registered.');
  for (const fault of [{ sha256: 'abc' }, { sizeBytes: -1 }, { sizeBytes: 0.5 }, { path: 'photo.jpg' }]) {
    const files = [{ ...readBack(), ...fault }];
    await assert.rejects(registerVerifiedFiles({ files, register }), /a recorded baseline and byte count/);
  }
  // Recognized by its function type, so it's refused without being called.
  const asynchronous = { files: [readBack()], register: async () => register() };
  await assert.rejects(registerVerifiedFiles(asynchronous), /a synchronous database transaction/);
});

test('a transaction that may still go on is neither reported as done nor as undone', async () => {
  // A plain function that returns a promise passes the check for async functions, so it does run.
  // Its rejection must be swallowed, or it would surface as an unhandled one.
  const register = () => Promise.reject(new Error('Nobody waits for this.'));
  await assert.rejects(registerVerifiedFiles({ files: [readBack()], register }), {
    code: 'FILE_REGISTRATION_OUTCOME_UNKNOWN',
    registrationOutcomeUnknown: true,
  });
});

test('a result proves its registration by what it has registered', () => {
  // A non-empty `added` outweighs the unknown flag, and an empty one refutes `committed`. Without
  // `added`, `committed` counts only if the flag is absent.
  const rows: [isConfirmed: boolean, result: IntakeResult][] = [
    [true, { committed: true }],
    [true, { committed: true, added: [{ id: 1 }], registrationOutcomeUnknown: true }],
    [false, { committed: true, added: [] }],
    [false, { committed: true, registrationOutcomeUnknown: true }],
    [false, { added: [{ id: 1 }] }],
  ];
  for (const [isConfirmed, result] of rows) assert.equal(hasConfirmedRegistration(result), isConfirmed);
});

test('a cancel that comes after the registration doesn’t undo it', async () => {
  const intake = (committed: boolean) =>
    runIntakeOperation('evidenceIntake', async ({ jobId }) => {
      // The cancel is accepted in both runs, so only `committed` decides whether the result or the
      // cancellation comes out.
      assert.equal(cancelFileJob(jobId), true);
      return { committed, evidenceId: 1 };
    });
  assert.equal((await intake(true)).evidenceId, 1);
  await assert.rejects(intake(false), { code: 'FILE_JOB_CANCELED' });
});
