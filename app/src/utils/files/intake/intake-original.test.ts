/*
 * Tests, on real files in a temporary folder, how an original is copied under a hidden name,
 * published under its final name and marked as registered, and what each way of stopping leaves on
 * disk. The tests call `capture` and take its result through `publish`, `discard` or
 * `completeRegistration`. They judge the outcome by two listings: the evidence folder, hidden
 * copies included, and the staging root, where an operation stays until it is cleaned up. Both
 * depend on variables that are replaced before each test, so the tests must run one at a time.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, type TestContext, test } from 'node:test';
import { isReadOnly } from '../../../../../tests/alter-original.ts';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { flagsOf } from '../failure-flags.ts';
import { removeFileSync, renamePathSync } from '../rename-remove.ts';
import { createIntegrityStaging } from '../staging/integrity-staging.ts';
import type { IntegrityStaging } from '../staging/staging-types.ts';
import { captureIntakeOriginal, type IntakeRequest } from './intake-original.ts';
import { registerVerifiedFiles, verifiedFile } from './register-verified-files.ts';

/**
 * Undefined until the first `beforeEach`, so call `at` only from code that runs within a test.
 */
let folder: string;
let staging: IntegrityStaging;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  // The real path is needed because the temporary folder may be reached through a link, and
  // managed folders refuse links.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'intake-')));
  staging = createIntegrityStaging({ root: at('integrity') });
  fs.writeFileSync(at('selected.jpg'), 'photo');
});

/**
 * The overrides come last, so a test can replace any default. Without `anotherPath`, a taken name
 * is a refusal.
 */
const capture = (request: Partial<IntakeRequest> = {}) =>
  captureIntakeOriginal({
    sourcePath: at('selected.jpg'),
    finalPath: at('evidence/photo.jpg'),
    context: { kind: 'file-intake', workspaceId: folder, caseId: 1 },
    staging,
    ...request,
  });

const evidence = () => fs.readdirSync(at('evidence'));
const staged = () => fs.readdirSync(staging.root).length;

test('an original stays hidden until it is published, and its journal until it is registered', async () => {
  const intake = await capture();
  assert.equal(intake.hash, createHash('sha256').update('photo').digest('hex'));
  assert.match(evidence().join(), /^\.qel-copy-.*\.partial$/);
  // Publication works from the verified copy, so it must succeed without the source.
  fs.rmSync(at('selected.jpg'));

  const published = await intake.publish();
  assert.deepEqual([published.destPath, evidence()], [at('evidence/photo.jpg'), ['photo.jpg']]);
  await assert.rejects(intake.publish(), { code: 'QEL_INTAKE_PUBLICATION_REQUIRED' });
  // Discarding after publication removes nothing: it returns false and retains the staging
  // operation, hence the one entry that is still staged.
  assert.equal(await intake.discard(), false);
  assert.deepEqual([evidence(), staged()], [['photo.jpg'], 1]);

  await intake.completeRegistration({ receiptId: 'evidence:1' });
  assert.equal(staged(), 0);
});

test('on Windows an original is read-only, registered as such, and can still be renamed and removed', async () => {
  const path = at('evidence/photo.jpg');
  // Both rounds use the same final name, so each must remove its file at the end, or the next
  // capture would be refused.
  for (const platform of ['linux', 'win32'] as const) {
    const intake = await capture({ platform });
    const published = verifiedFile(await intake.publish());
    assert.equal(isReadOnly(path), platform === 'win32');
    await registerVerifiedFiles({ files: [published], register: () => {} });
    await intake.completeRegistration({ receiptId: 'evidence:1' });
    renamePathSync(path, at('evidence/renamed.jpg'));
    removeFileSync(at('evidence/renamed.jpg'));
  }
  assert.deepEqual(evidence(), []);
});

test('an original whose name is taken meanwhile gets the next free one', async () => {
  const take = () => fs.writeFileSync(at('evidence/photo.jpg'), 'other');
  // Used by the last row only. The capture makes the first check and `publish` the second; the
  // retry under the other name makes a third, which no longer matches 2, so the file is written
  // once.
  let checks = 0;
  const moments: [when: string, request: Partial<IntakeRequest>][] = [
    ['before the copy', { staging: { begin: (request) => staging.begin(request).finally(take) } }],
    ['during the copy', { onProgress: take }],
    // The second check is followed by the journal's entry, and that by one turn of the event loop.
    [
      'after the journal has named it',
      { revalidate: async () => void (++checks === 2 && setImmediate(take)) },
    ],
  ];
  for (const [when, request] of moments) {
    const anotherPath = () => at('evidence/photo_1.jpg');
    const intake = await capture({ ...request, anotherPath });
    assert.equal((await intake.publish()).destPath, anotherPath(), when);
    await intake.completeRegistration({ receiptId: 'evidence:1' });
    assert.deepEqual([evidence(), staged()], [['photo.jpg', 'photo_1.jpg'], 0], when);
    assert.equal(fs.readFileSync(at('evidence/photo.jpg'), 'utf8'), 'other', when);
    // `anotherPath` gives the same name in each round, so both names must be free again. The next
    // capture recreates the folder.
    fs.rmSync(at('evidence'), { recursive: true });
  }
});

test('an original that isn’t wanted leaves nothing behind', async () => {
  const intake = await capture();
  assert.equal(await intake.discard(), true);
  // A repeated discard does no work; it returns the remembered result of the first.
  assert.equal(await intake.discard(), true);
  await assert.rejects(intake.publish(), { code: 'QEL_INTAKE_PUBLICATION_REQUIRED' });
  assert.deepEqual([evidence(), staged()], [[], 0]);
});

test('what may still be written to is left to recovery', async () => {
  const intake = await capture();
  // This flag means that a worker may still be writing, so `discard` removes neither the copy nor
  // its staging folder. It marks the same error object with `cleanupIncomplete`, which is why the
  // test keeps a reference to it.
  const failure = Object.assign(new Error('Stuck.'), { workerDrainIncomplete: true });
  assert.equal(await intake.discard(failure), false);
  assert.equal(flagsOf(failure).cleanupIncomplete, true);
  assert.deepEqual([evidence().length, staged()], [1, 1]);
});

describe('nothing is taken in', () => {
  const taken = () => fs.writeFileSync(at('evidence/photo.jpg'), 'other');
  const canceled = new AbortController();
  canceled.abort();
  // `left` is what the evidence folder must hold afterwards. Hidden copies would be listed too, so
  // an empty list also proves that the copy was removed.
  const rows: [when: string, work: () => Promise<unknown>, refusal: RegExp, left: readonly string[]][] = [
    [
      'from a file that has gone',
      () => capture({ sourcePath: at('none.jpg') }),
      /not a supported regular file/,
      [],
    ],
    ['from a folder', () => capture({ sourcePath: folder }), /not a supported regular file/, []],
    [
      'when its name is taken',
      () => {
        taken();
        return capture();
      },
      /already exists. Its original bytes were preserved/,
      ['photo.jpg'],
    ],
    [
      'when its name is taken during the copy',
      async () => (await capture({ onProgress: taken })).publish(),
      /already exists. Its original bytes were preserved/,
      ['photo.jpg'],
    ],
    [
      'when its name is taken meanwhile',
      async () => {
        const intake = await capture();
        taken();
        return intake.publish();
      },
      /already exists. Its original bytes were preserved/,
      ['photo.jpg'],
    ],
    [
      'when the request has ended meanwhile',
      async () => {
        // The first check passes during the capture, so the refusal comes in `publish`, when a
        // finished copy exists and has to be removed.
        let calls = 0;
        const revalidate = async () => {
          if (++calls === 2) throw new Error('Signed out.');
        };
        return (await capture({ revalidate })).publish();
      },
      /Signed out/,
      [],
    ],
    [
      'when its copy was written to',
      async () => {
        const intake = await capture();
        // One more byte is enough: `publish` compares the copy with its recorded identity before
        // the journal is prepared.
        fs.appendFileSync(intake.candidatePath, '!');
        return intake.publish();
      },
      /changed during background processing/,
      [],
    ],
    ['after a cancel', () => capture({ signal: canceled.signal }), /canceled/, []],
  ];
  for (const [when, work, refusal, left] of rows) {
    test(when, async () => {
      // `taken` may write here before a capture has made the folder, and a source that is refused
      // at once never gets that far, yet `evidence` must still be able to list it.
      fs.mkdirSync(at('evidence'));
      await assert.rejects(work, refusal);
      assert.deepEqual(evidence(), left);
      // A capture that is refused before staging begins may leave no staging root, which counts as
      // 0.
      assert.equal(fs.existsSync(staging.root) ? staged() : 0, 0);
    });
  }
});

test('on a volume that renumbers its files, an original is published but left to recovery', async (t) => {
  const intake = await capture();
  // Set up only after the capture, so that the copy is made normally and publication alone meets
  // the changed file numbers.
  pretendFatVolume(t as TestContext);
  await assert.rejects(intake.publish(), (error) => {
    // `filesystemCommitted` tells the caller that the file may already have its final name despite
    // the error. The staging operation is therefore retained instead of being abandoned.
    const { cleanupIncomplete, retainOutputs, filesystemCommitted } = flagsOf(error);
    assert.deepEqual([cleanupIncomplete, retainOutputs, filesystemCommitted], [true, true, true]);
    return true;
  });
  assert.deepEqual([evidence(), staged()], [['photo.jpg'], 1]);
});
