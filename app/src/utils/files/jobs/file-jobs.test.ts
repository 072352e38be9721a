/*
 * Runs real file jobs and host operations on files in a temporary folder, and checks their
 * results, their events and what they leave on disk. Before each test the folder and the list of
 * events are made anew and a listener is registered that fills the list. The tests read that
 * shared state after awaiting their job, so they must run one after another. Jobs are stopped from
 * inside their own progress callbacks, which places the cancel while the work is still running.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import type { FileJobProgressEvent } from '../../../shared/channels/events.ts';
import type { SessionRecord } from '../../../shared/session.ts';
import { createFileJobAuthority, runWithFileJobAuthority } from '../file-job-authority.ts';
import { cancelFileJob, onFileJobEvent } from './active-jobs.ts';
import { runAbortableFileOperation, runFileJob } from './file-jobs.ts';
import type { FileJobOptions } from './job-types.ts';

let folder: string;
let events: FileJobProgressEvent[];
const at = (name: string) => join(folder, name);
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const session = { userId: 1 } as SessionRecord;
const kinds = () => events.map(({ kind }) => kind);

beforeEach(() => {
  // On some systems the temporary folder is reached through a symbolic link. Its real path is
  // taken first, so that every name built by `at` is already the resolved one.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'jobs-')));
  events = [];
  onFileJobEvent((event) => events.push(event));
  fs.writeFileSync(at('a'), 'first');
  fs.writeFileSync(at('b'), 'second');
});

/** Copies a file large enough for the test to act while the job runs. */
function copyLarge(options: FileJobOptions = {}) {
  fs.writeFileSync(at('large'), Buffer.alloc(64 * 1024 * 1024));
  return runFileJob('copyFileAndHash', { srcPath: at('large'), destPath: at('copy') }, options);
}

/**
 * One function serves both the synchronous check and the asynchronous recheck, so a test that
 * makes it throw takes the authority away from both. The window is compared by identity, so two
 * empty objects stand for two windows.
 */
const authorityOf = (window: object, assertCurrent = () => ({ actor: 'ann' })) =>
  createFileJobAuthority({
    channel: 'evidence:add',
    request: { window, frame: 'main' },
    session,
    assertCurrent,
    revalidate: async () => assertCurrent(),
  });

test('a job publishes what it has copied, and says how far it is', async () => {
  // The folder `out` doesn't exist yet: the job has to create it. The sizes are 5 and 6 bytes,
  // which gives the total of 11 below.
  const files = ['a', 'b'].map((name) => ({ srcPath: at(name), destPath: at(`out/${name}`) }));
  // The blanks around the id are deliberate: the events must carry it as `page-1`.
  const job = await runFileJob('copyFilesAndHash', { files }, { operationId: ' page-1 ' });
  const answer = {
    jobId: events[0]?.jobId,
    copiedCount: 2,
    totalBytes: 11,
    results: [
      { hash: sha256('first'), sizeBytes: 5, destPath: at('out/a') },
      { hash: sha256('second'), sizeBytes: 6, destPath: at('out/b') },
    ],
  };
  // Spreading copies enumerable properties only, so the non-enumerable `publishedFiles` drops out
  // here and is checked on its own below.
  assert.deepEqual({ ...job }, answer, 'without the private identities');
  assert.deepEqual(
    job.publishedFiles.map(({ destPath }) => destPath),
    [at('out/a'), at('out/b')],
  );
  // An exact listing also proves that no candidate is left beside the published copies.
  assert.deepEqual(fs.readdirSync(at('out')).sort(), ['a', 'b']);
  assert.ok(events.every((event) => event.operationId === 'page-1' && event.type === 'copyFilesAndHash'));
  const last = {
    kind: 'progress',
    progress: 100,
    transferred: 11,
    totalBytes: 11,
    fileIndex: 2,
    fileCount: 2,
  };
  // The last event is `done`, so the one before it is the final progress report. Its ids differ
  // from run to run or were checked above, and are taken off before the comparison.
  const { jobId: _, type: __, operationId: ___, ...report } = events.at(-2) ?? assert.fail();
  assert.deepEqual([report, kinds().at(-1)], [last, 'done']);
});

test('a job without broadcast tells its caller alone', async () => {
  const heard: unknown[] = [];
  const onProgress = (event: FileJobProgressEvent) => heard.push(event.progress);
  const { hash } = await runFileJob('hashFile', { filePath: at('a') }, { broadcast: false, onProgress });
  assert.deepEqual([hash, events, heard.at(-1)], [sha256('first'), [], 100]);
});

describe('a job that fails leaves nothing behind', () => {
  const abort = new Error('The window has closed.');
  // The options are functions because they are called inside each test: `folder` is set by then,
  // and a row never shares a used controller with another run.
  const rows: [when: string, options: () => FileJobOptions, expected: object, lastKind: string][] = [
    [
      'when it is cancelled by its id',
      () => ({ onProgress: ({ jobId }) => void cancelFileJob(jobId) }),
      { code: 'FILE_JOB_CANCELED', message: 'The copyFileAndHash job was canceled.' },
      'cancelled',
    ],
    [
      'when its caller has no use for it any more',
      () => {
        // The reason given to `abort` must reach the caller, while the next row aborts without one
        // and gets the general message instead.
        const controller = new AbortController();
        return { signal: controller.signal, onProgress: () => controller.abort(abort) };
      },
      abort,
      'cancelled',
    ],
    [
      'when it is cancelled before its worker starts',
      () => ({ signal: AbortSignal.abort(), onProgress: () => assert.fail('It has started.') }),
      { code: 'FILE_JOB_CANCELED', message: 'The file job was canceled.' },
      'cancelled',
    ],
    ['when it must not be published', () => ({ beforePublish: () => Promise.reject(abort) }), abort, 'error'],
    [
      'when another file has taken its name',
      () => ({ beforePublish: () => fs.writeFileSync(at('copy'), '') }),
      { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' },
      'error',
    ],
  ];
  for (const [when, options, expected, lastKind] of rows) {
    test(when, async () => {
      await assert.rejects(() => copyLarge(options()), expected);
      // Only hidden names are looked at. In the row where another file takes the name, that file
      // rightly stays as `copy`, and `large` is there in all of them.
      assert.deepEqual(
        fs.readdirSync(folder).filter((name) => name.startsWith('.')),
        [],
      );
      assert.equal(kinds().at(-1), lastKind);
      assert.equal(cancelFileJob(events.at(-1)?.jobId ?? ''), false, 'it has ended');
    });
  }
});

describe('a request', () => {
  const window = {};

  test('that has lost its authority gets nothing published', async () => {
    let isSignedIn = true;
    const authority = authorityOf(window, () => {
      if (!isSignedIn) throw new Error('Not authenticated');
      return { actor: 'ann' };
    });
    // The recheck before this hook still passes. The sign-out is only noticed by the check that
    // follows the hook, when the copy is complete but not yet published.
    const beforePublish = () => {
      isSignedIn = false;
    };
    await runWithFileJobAuthority(authority, () =>
      assert.rejects(() => copyLarge({ beforePublish }), /Not authenticated/),
    );
    // Neither `copy` nor a hidden candidate may remain, only the sources.
    assert.deepEqual(fs.readdirSync(folder).sort(), ['a', 'b', 'large']);
  });

  test("cancels its own window's jobs and no others", async () => {
    const answers: boolean[] = [];
    const onProgress = ({ jobId }: FileJobProgressEvent) => {
      // The foreign window asks first: if its cancel worked, the answers would begin with true.
      // The owner's cancel then ends the job.
      for (const asking of [{}, window]) {
        answers.push(runWithFileJobAuthority(authorityOf(asking), () => cancelFileJob(jobId)));
      }
    };
    const copying = runWithFileJobAuthority(authorityOf(window), () => copyLarge({ onProgress }));
    await assert.rejects(copying, { code: 'FILE_JOB_CANCELED' });
    // Progress may be reported again after the cancel and add more answers, so only the first two
    // count.
    assert.deepEqual(answers.slice(0, 2), [false, true]);
  });
});

describe('an operation of the host', () => {
  // Rejects with an error of its own. The job must still fail with the reason of its signal, as
  // the expected `FILE_JOB_TIMEOUT` shows.
  const untilAborted = (signal: AbortSignal) =>
    new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(new Error('The copy was interrupted.')));
    });

  test('reports its steps and answers its result', async () => {
    const answer = await runAbortableFileOperation('fullCaseExport', async ({ reportProgress }) => {
      reportProgress({ currentStep: 'Copying selected originals' });
      return { saved: true };
    });
    assert.deepEqual(answer, { saved: true, jobId: events[0]?.jobId });
    assert.deepEqual([events[0]?.currentStep, kinds()], ['Copying selected originals', ['progress', 'done']]);
  });

  test('fails with the cancel, even if it has finished meanwhile', async () => {
    const work = runAbortableFileOperation('evidenceIntake', async ({ jobId }) => {
      // The operation returns normally after this, so the failure comes from the check of the
      // signal that follows it. A second cancel finds the job already cancelled and answers false.
      assert.equal(cancelFileJob(jobId), true);
      assert.equal(cancelFileJob(jobId), false);
      return {};
    });
    await assert.rejects(work, { message: 'The evidenceIntake job was canceled.' });
  });

  const limits: [when: string, resetTimeoutOnProgress: boolean, message: string][] = [
    ['takes too long', false, 'The evidenceIntake job timed out after 1 seconds.'],
    ['stands still', true, 'The evidenceIntake job made no progress for 1 seconds.'],
  ];
  for (const [when, resetTimeoutOnProgress, message] of limits) {
    test(`is stopped when it ${when}`, async (t) => {
      // The clock must be replaced before the job starts, or its limit would run on a real timer
      // that `tick` doesn't move.
      t.mock.timers.enable({ apis: ['setTimeout'] });
      const stoppedAt: boolean[] = [];
      const work = runAbortableFileOperation(
        'evidenceIntake',
        async ({ signal, reportProgress }) => {
          // Listens before the clock moves: a listener added after the abort would not be called,
          // and the operation would never end.
          const aborted = untilAborted(signal);
          t.mock.timers.tick(500);
          reportProgress({});
          // To 999, 1000, 1499 and 1500 ms.
          for (const step of [499, 1, 499, 1]) {
            t.mock.timers.tick(step);
            stoppedAt.push(signal.aborted);
          }
          return aborted;
        },
        { timeoutMs: 1000, resetTimeoutOnProgress },
      );
      await assert.rejects(work, { code: 'FILE_JOB_TIMEOUT', message });
      // The report comes at 500 ms. A fixed limit ends at 1000, which gives false, true, true,
      // true; a renewed one ends at 500 + 1000 = 1500, which gives false, false, false, true.
      assert.deepEqual(stoppedAt, [false, !resetTimeoutOnProgress, !resetTimeoutOnProgress, true]);
      // The timeout is the last event: the failure that follows it must not send another.
      assert.deepEqual(kinds(), ['progress', 'timeout']);
    });
  }
});

test('bytes from the page are taken as they were given, up to their limit', async () => {
  const received = (bytes: Uint8Array, destPath = at('photo')) =>
    runFileJob('captureReceivedBytes', { bytes, destPath });
  const bytes = Buffer.from('photo');
  const capture = received(bytes);
  // Overwrites the bytes before anything is awaited. The hash is still that of `photo`, because
  // `runFileJob` copies them in its synchronous part, before its first await.
  bytes.fill(0);
  assert.equal((await capture).hash, sha256('photo'));
  // One byte above the limit of 25 MiB. The last call has few enough bytes, but a relative
  // destination, which is refused with the same code.
  const tooMany = new Uint8Array(25 * 1024 * 1024 + 1);
  await assert.rejects(() => received(tooMany), { code: 'FILE_JOB_RECEIVED_INVALID' });
  await assert.rejects(() => received(bytes, 'photo'), { code: 'FILE_JOB_RECEIVED_INVALID' });
});
