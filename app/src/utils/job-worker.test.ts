/*
 * Runs real worker threads on a small program built from `SOURCE`, and checks from the host what
 * cancelling and closing leave behind. The jobs share module-level state in their worker, so a
 * later job can show what an earlier one did. Progress reports tell the host when a job is truly
 * under way, so that no test cancels too early.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { before, test } from 'node:test';
import { buildProgram } from '../../../tests/build-program.ts';
import { jobRunner, startJobWorker } from './job-worker.ts';

interface TestJobs {
  /** Writes the file until it is cancelled. */
  readonly write: {
    readonly payload: { path: string };
    readonly result: undefined;
    readonly progress: number;
  };
  readonly hang: { readonly payload: object; readonly result: undefined; readonly progress: 'begun' };
  readonly positions: { readonly payload: object; readonly result: Float64Array<ArrayBuffer> };
  readonly wasMoved: { readonly payload: object; readonly result: boolean };
  readonly openDatabase: { readonly payload: { path: string }; readonly result: undefined };
}

/**
 * `write` and `hang` loop without ever returning to the event loop. `write` sees a cancel only
 * through `throwIfCancelled`, and `hang` never does. Only rows 0 and 1 are reported, so the list
 * of reports stays the same however many rows are written before the cancel arrives.
 */
const SOURCE = `
import fs from 'node:fs';
import { openSqliteDatabase } from './app/src/db/sqlite-driver.ts';
import { answerJobs } from './app/src/utils/job-worker.ts';

const positions = new Float64Array([1, 2]);
let db;
answerJobs({
  write({ path }, job) {
    try {
      for (let row = 0; ; row++) {
        job.throwIfCancelled();
        fs.appendFileSync(path, 'row');
        if (row < 2) job.report(row);
      }
    } finally {
      fs.unlinkSync(path);
    }
  },
  hang(_, job) {
    job.report('begun');
    for (;;);
  },
  positions(_, job) {
    job.transfer(positions.buffer);
    return positions;
  },
  wasMoved: () => positions.length === 0,
  openDatabase({ path }) {
    db = openSqliteDatabase(path);
    db.exec('CREATE TABLE rows (id)');
  },
});`;

/**
 * The links in `/proc/self/fd` hold resolved paths, so the prefix check in `openFiles` needs the
 * real path of the folder.
 */
const folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'worker-')));
const at = (name: string) => join(folder, name);
const FILE = 'test-job-worker.js';
before(() => buildProgram('test-job-worker', SOURCE));

/** A signal that is aborted by the report `last`, and the reports until then. */
function cancelAt<Report>(last: Report) {
  const controller = new AbortController();
  const reports: Report[] = [];
  const onProgress = (report: Report) => {
    reports.push(report);
    if (report === last) controller.abort();
  };
  return { signal: controller.signal, onProgress, reports };
}

test('a cancelled job cleans up, and its worker goes on', async () => {
  const worker = startJobWorker<TestJobs>(FILE);
  const { reports, ...options } = cancelAt(1);
  const writing = worker.run('write', { path: at('rows') }, options);
  // Queued while `write` still runs, so it gets its answer only if the cancel leaves the worker
  // alive.
  const next = worker.run('positions', {});
  await assert.rejects(writing, { code: 'FILE_JOB_CANCELED' });
  assert.deepEqual([reports, fs.existsSync(at('rows'))], [[0, 1], false]);
  assert.deepEqual([...(await next)], [1, 2]);
  // Transferring a buffer detaches it in the worker, so the array there has length 0. After a copy
  // it would still be 2.
  assert.equal(await worker.run('wasMoved', {}), true, 'not copied');
  await worker.close();
});

test('a job that does not stop is ended with its thread', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { signal, onProgress } = cancelAt<'begun'>('begun');
  const hanging = jobRunner<TestJobs>(FILE)('hang', {}, { signal, onProgress });
  // The host sets its grace timer in its own abort listener. `setImmediate` lets that run first; a
  // tick before it would find no timer to fire, and the job would hang.
  signal.addEventListener('abort', () => setImmediate(() => t.mock.timers.tick(5000)));
  await assert.rejects(hanging, { code: 'FILE_JOB_CANCELED' });
});

/** On Linux, the files below the folder that this process holds open. */
const openFiles = () =>
  fs
    .readdirSync('/proc/self/fd')
    .map(pathOfOpenFile)
    .filter((path) => path.startsWith(folder));

function pathOfOpenFile(fd: string): string {
  try {
    return fs.readlinkSync(`/proc/self/fd/${fd}`);
  } catch {
    return ''; // Closed meanwhile: the worker opens and closes its file all the time.
  }
}

test('a closed worker has let go of its files and takes no more jobs', async (t) => {
  const worker = startJobWorker<TestJobs>(FILE);
  t.after(() => worker.close()); // Or a failure would leave the job running for ever.
  await worker.run('openDatabase', { path: at('rows.sqlite') });
  // The first report settles the promise and later ones change nothing. It comes after row 0 is
  // written, so `close` meets a running job.
  const { promise: begun, resolve: onProgress } = Promise.withResolvers<number>();
  const writing = worker.run('write', { path: at('rows') }, { onProgress });
  await begun;
  // Shows that the open database is visible here, so that the empty list after closing means
  // something.
  if (process.platform === 'linux') assert.notDeepEqual(openFiles(), []);
  const closing = worker.close();
  await assert.rejects(writing, { code: 'FILE_JOB_CANCELED' });
  assert.equal(await closing, true);
  if (process.platform === 'linux') assert.deepEqual(openFiles(), []);
  assert.equal(fs.existsSync(at('rows')), false);
  // The signal that `close` aborts stays aborted, so the job is refused before anything is posted
  // to the thread.
  await assert.rejects(worker.run('positions', {}), { code: 'FILE_JOB_CANCELED' });
});
