import { execFileSync } from 'node:child_process';
import { randomFillSync } from 'node:crypto';
import { closeSync, mkdirSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { freeBytes } from '../app/src/utils/files/free-bytes.ts';
import { runFileJob } from '../app/src/utils/files/jobs/file-jobs.ts';
import { type Comparison, measure, report, timed } from './measure.ts';

const LARGE_BYTES = 2 * 1024 ** 3;
const SMALL_FILES = 10_000;
const MEMORY = '/dev/shm';

/** What other requests would have felt, and how much memory it took, while files were taken in. */
let longestWait = 0;
let mostMemory = 0;

async function watchingHost(work: () => Promise<unknown>): Promise<void> {
  const memoryBefore = process.memoryUsage.rss();
  let last = performance.now();
  const clock = setInterval(() => {
    const now = performance.now();
    longestWait = Math.max(longestWait, now - last - 1);
    last = now;
    mostMemory = Math.max(mostMemory, process.memoryUsage.rss() - memoryBefore);
  }, 1);
  await work();
  clearInterval(clock);
}

/** The reference comes first: on a virtual disk, the first write to a place takes longer than the next. */
async function compare(folder: string, reference: string, ours: () => Promise<unknown>): Promise<Comparison> {
  const run = async (work: () => unknown) => {
    const time = await timed(work);
    execFileSync('sync');
    rmSync(join(folder, 'copy'), { recursive: true });
    execFileSync('sync');
    return time;
  };
  return {
    reference: await run(() => execFileSync('sh', ['-c', reference], { cwd: folder, stdio: 'ignore' })),
    ours: await run(() => watchingHost(ours)),
  };
}

async function takeInLargeFile(parent: string, where: string, reference: string): Promise<void> {
  const folder = mkdtempSync(join(parent, 'large-'));
  try {
    const source = join(folder, 'large');
    const bytes = randomFillSync(Buffer.alloc(16 * 1024 * 1024));
    const file = openSync(source, 'w');
    for (let written = 0; written < LARGE_BYTES; written += bytes.length) writeSync(file, bytes);
    closeSync(file);
    const takeIn = () => runFileJob('copyFileAndHash', { srcPath: source, destPath: join(folder, 'copy') });
    await measure(`2 GiB ${where}`, { reference: `times ${reference}`, limit: 1, rounds: 3 }, () =>
      compare(folder, reference, takeIn),
    );
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function takeInSmallFiles(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'small-'));
  mkdirSync(join(folder, 'small'));
  const files = Array.from({ length: SMALL_FILES }, (_, number) => ({
    srcPath: join(folder, 'small', `${number}`),
    destPath: join(folder, 'copy', `${number}`),
  }));
  for (const { srcPath } of files) writeFileSync(srcPath, randomFillSync(Buffer.alloc(16 * 1024)));
  const reference = 'cp -r small copy && find small copy -type f -print0 | xargs -0 sha256sum';
  await measure('10,000 files of 16 KB', { reference: `times ${reference}`, limit: 3, rounds: 3 }, () =>
    compare(folder, reference, () => runFileJob('copyFilesAndHash', { files })),
  );
}

// `cp` leaves its copy to be written later, ours is on the disk: only without a disk are they alike as they stand.
const digests = 'openssl dgst -sha256 large copy';
if ((freeBytes(MEMORY) ?? 0n) > 3 * LARGE_BYTES) {
  await takeInLargeFile(MEMORY, 'in memory', `cp large copy && ${digests}`);
}
await takeInLargeFile(tmpdir(), 'on disk', `cp large copy && sync copy && ${digests}`);
report('their memory', mostMemory / 1024 ** 2, 64, 'MiB more than before');
await takeInSmallFiles();
report('the host meanwhile', longestWait, 20, 'ms until it answers, at most');
