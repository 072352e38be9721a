import { execFileSync } from 'node:child_process';
import { randomFillSync } from 'node:crypto';
import { closeSync, mkdirSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runFileJob } from '../app/src/utils/files/jobs/file-jobs.ts';
import { measure, median, report, timed } from './measure.ts';

const LARGE_BYTES = 2 * 1024 ** 3;
const SMALL_FILES = 10_000;

const folder = mkdtempSync(join(tmpdir(), 'files-'));
const [large, small, copy] = ['large', 'small', 'copy'].map((name) => join(folder, name)) as [
  string,
  string,
  string,
];

/** The longest event loop delay of each run. */
const longestWaits: number[] = [];
let mostMemory = 0;

function makeFiles(): void {
  const bytes = randomFillSync(Buffer.alloc(16 * 1024 * 1024));
  const file = openSync(large, 'w');
  for (let written = 0; written < LARGE_BYTES; written += bytes.length) writeSync(file, bytes);
  closeSync(file);
  mkdirSync(small);
  for (let number = 0; number < SMALL_FILES; number++) {
    writeFileSync(join(small, `${number}`), randomFillSync(Buffer.alloc(16 * 1024)));
  }
}

async function watchingHost(work: () => Promise<unknown>): Promise<void> {
  const memoryBefore = process.memoryUsage.rss();
  let last = performance.now();
  let longestWait = 0;
  const clock = setInterval(() => {
    const now = performance.now();
    longestWait = Math.max(longestWait, now - last - 1);
    last = now;
    mostMemory = Math.max(mostMemory, process.memoryUsage.rss() - memoryBefore);
  }, 1);
  await work();
  clearInterval(clock);
  longestWaits.push(longestWait);
}

/** The best of three: on a virtual machine, memory that was given back is slow to fault in again. */
async function bestTime(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < 3; run++) {
    execFileSync('sync');
    times.push(await timed(work));
    rmSync(copy, { recursive: true });
  }
  return Math.min(...times);
}

const compare = async (ours: () => Promise<unknown>, reference: string) => ({
  ours: await bestTime(() => watchingHost(ours)),
  reference: await bestTime(() => execFileSync('sh', ['-c', reference], { cwd: folder, stdio: 'ignore' })),
});

makeFiles();
const toLarge = 'cp large copy && openssl dgst -sha256 large copy';
await measure('a file of 2 GiB', { reference: `times ${toLarge}`, limit: 1, rounds: 3 }, () =>
  compare(() => runFileJob('copyFileAndHash', { srcPath: large, destPath: copy }), toLarge),
);
report('its memory', mostMemory / 1024 ** 2, 64, 'MiB more than before');

const files = Array.from({ length: SMALL_FILES }, (_, number) => ({
  srcPath: join(small, `${number}`),
  destPath: join(copy, `${number}`),
}));
const toSmall = 'cp -r small copy && find small copy -type f -print0 | xargs -0 sha256sum';
await measure('10,000 files of 16 KB', { reference: `times ${toSmall}`, limit: 3, rounds: 3 }, () =>
  compare(() => runFileJob('copyFilesAndHash', { files }), toSmall),
);
report('the host meanwhile', median(longestWaits), 20, 'ms until it answers, at worst');
