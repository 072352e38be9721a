/*
 * Checks how worker threads are kept between jobs, seen from outside through real jobs on one
 * small shared file. The tests watch which worker gets a message, under which async context
 * progress arrives, and which files stay open in the process.
 */
import assert from 'node:assert/strict';
import { AsyncLocalStorage } from 'node:async_hooks';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { Worker } from 'node:worker_threads';
import { runFileJob } from './file-jobs.ts';
import type { FileJobOptions } from './job-types.ts';

const folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'pool-')));
const filePath = join(folder, 'a');
fs.writeFileSync(filePath, 'first');
const hash = (options?: FileJobOptions, path = filePath) =>
  runFileJob('hashFile', { filePath: path }, options);

test('a worker is reused after a success, but not after a failure or a late cancel', async (t) => {
  // The spy still calls the real method. Jobs here run one after another, so the last call's
  // `this` is the worker of the job just settled.
  const posted = t.mock.method(Worker.prototype, 'postMessage');
  const workerOf = async (job: Promise<unknown>) => {
    // Waits without throwing, so that the worker of a failed job can be examined too.
    await Promise.allSettled([job]);
    return posted.mock.calls.at(-1)?.this as Worker;
  };
  const first = await workerOf(hash());
  assert.equal(await workerOf(hash()), first);

  assert.equal(await workerOf(hash({}, join(folder, 'missing'))), first);
  // Node.js sets threadId to -1 once the thread has exited.
  assert.equal(first.threadId, -1, 'terminated after the failure');

  const cancel = new AbortController();
  // Cancels from within a progress report, when the hash may be all but done; the job must still
  // reject.
  const late = hash({ signal: cancel.signal, onProgress: () => cancel.abort() });
  assert.equal((await workerOf(late)).threadId, -1, 'terminated after the cancel');
  await assert.rejects(late, { code: 'FILE_JOB_CANCELED' });
  // The pool still serves jobs after losing two workers; 'first' has 5 bytes.
  assert.equal((await hash()).sizeBytes, 5);
});

test('a reused worker reports under the request that it works for now', async () => {
  const requests = new AsyncLocalStorage<string>();
  for (const request of ['first', 'second']) {
    const seen = new Set<unknown>();
    // A callback still tied to the context of the worker's first job would add 'first' in the
    // second round.
    await requests.run(request, () => hash({ onProgress: () => seen.add(requests.getStore()) }));
    assert.deepEqual([...seen], [request]);
  }
});

test('a kept worker holds no file open', { skip: process.platform !== 'linux' }, async () => {
  const at = (name: string) => join(folder, name);
  const copy = (name: string) => ({ srcPath: filePath, destPath: at(`tree/${name}`) });
  // The order matters: these three jobs fill the tree that is then zipped, and that archive is
  // unpacked.
  await runFileJob('copyFilesAndHash', { files: [copy('verified')] });
  await runFileJob('copyFiles', { files: [copy('plain')] });
  await runFileJob('captureReceivedBytes', { bytes: Buffer.from('sent'), destPath: at('tree/received') });
  await runFileJob('zipDirectory', { sourceDir: at('tree'), destZipPath: at('tree.zip') });
  await runFileJob('extractArchive', { zipPath: at('tree.zip'), destDir: at('unpacked') });
  // Threads share the descriptors of their process, so this list includes those of the idle
  // workers.
  const open = fs.readdirSync('/proc/self/fd').flatMap((fd) => {
    const link = `/proc/self/fd/${fd}`;
    // The descriptor that read this list is closed by now, and readlinkSync would throw on it.
    return fs.existsSync(link) ? [fs.readlinkSync(link)] : [];
  });
  assert.deepEqual(
    open.filter((path) => path.startsWith(folder)),
    [],
  );
});
