/*
 * Measures how fast evidence files are taken into a case, against shell commands that copy and
 * hash the same files, and how long the host leaves other requests waiting meanwhile. It does so
 * once for 1,000 small files and once for a single one of 2 GiB. For each, compare runs the import
 * in the page and the script in a shell in turn, and deletes the copies after every run so that
 * the next one starts alike.
 */
import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { appendFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const LARGE_BYTES = 2 * 1024 ** 3;
const SMALL_FILES = 1000;

const folder = newFolder('intake');
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });

/** Runs in the page: one import into a new case, while other requests keep asking the host. */
async function importWhileAsking() {
  // Puppeteer sends the function to the page as text, so it can use nothing of this module but
  // what the page has too, such as qelApi.
  const { caseId } = await qelApi.caseCreate({ title: 'Intake', autoCaseNumber: true });
  let isOver = false;
  let longestWait = 0;
  const start = performance.now();
  const importing = qelApi.evidenceAdd(caseId, undefined, { operationId: 'bench' }).then(({ added }) => {
    isOver = true;
    return { added, time: performance.now() - start };
  });
  while (!isOver) {
    const asked = performance.now();
    // Any short request would do. The id differs from 'bench', that of the import, so the request
    // does not name the job being timed.
    await qelApi.cancelFileJob('none');
    if (!isOver) longestWait = Math.max(longestWait, performance.now() - asked);
    // Pauses for 20 ms, or less if the import ends. Should the import fail, its error comes out
    // here and ends the loop, which isOver would not.
    await Promise.race([importing, new Promise((resolve) => setTimeout(resolve, 20))]);
  }
  return { ...(await importing), longestWait };
}

interface Contest {
  readonly paths: readonly string[];
  readonly script: string;
  readonly reference: string;
  readonly limit: number;
  /** The best of this many runs in a row counts: in a virtual machine, the first to fill fresh memory pays for it. */
  readonly tries: number;
}

async function compare(name: string, { paths, script, reference, limit, tries }: Contest) {
  const longestWaits: number[] = [];
  async function ours(): Promise<number> {
    // Given anew before each run, as the import is passed no paths and gets them from the dialog.
    app.answerDialogs(paths);
    const { added, time, longestWait } = await app.page.evaluate(importWhileAsking);
    assert.equal(added.length, paths.length);
    longestWaits.push(longestWait);
    rmSync(dirname(added[0]?.path ?? ''), { recursive: true });
    return time;
  }
  async function shell(): Promise<number> {
    // The script moves its copies to copy/small/0.jpg and so on, and mv makes no folders.
    mkdirSync(join(folder, 'copy', 'small'), { recursive: true });
    const time = await timed(() => promisify(execFile)('sh', ['-c', script], { cwd: folder }));
    rmSync(join(folder, 'copy'), { recursive: true });
    return time;
  }
  async function bestOf(run: () => Promise<number>): Promise<number> {
    const times: number[] = [];
    while (times.length < tries) {
      // Writes out what earlier runs left in memory, so that this one does not pay for it.
      execFileSync('sync');
      times.push(await run());
    }
    return Math.min(...times);
  }
  await measure(name, { reference, limit, rounds: 3 }, async () => ({
    ours: await bestOf(ours),
    reference: await bestOf(shell),
  }));
  report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
}

mkdirSync(join(folder, 'small'));
const small = Array.from({ length: SMALL_FILES }, (_none, number) => join(folder, 'small', `${number}.jpg`));
// Random bytes give each file a content and a hash of its own.
for (const path of small) writeFileSync(path, randomBytes(16 * 1024));
await compare('1,000 files of 16 KB taken in', {
  paths: small,
  script:
    'for f in small/*; do cp $f copy/new; sync copy/new; sha256sum $f copy/new; mv copy/new copy/$f; sync copy/small; done',
  reference: 'times a shell loop of cp, sync, sha256sum of both, mv, sync',
  limit: 1.5,
  tries: 1,
});

const block = randomBytes(16 * 1024 ** 2);
// Appends the same 16 MiB 128 times, which makes exactly 2 GiB without holding them in memory.
for (let size = 0; size < LARGE_BYTES; size += block.length) appendFileSync(join(folder, 'large'), block);
const toLarge = 'cp large copy/large && openssl dgst -sha256 large copy/large';
await compare('a file of 2 GiB taken in', {
  paths: [join(folder, 'large')],
  script: toLarge,
  reference: `times ${toLarge}`,
  limit: 0.85,
  tries: 3,
});
for (const end of ends) await end();
