import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const folder = newFolder('backup');
const output = join(folder, 'output');
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });

const sources = Array.from({ length: 64 }, (_none, number) => join(folder, `${number}.mp4`));
for (const path of sources) writeFileSync(path, randomBytes(32 * 1024 ** 2));
app.answerDialogs(sources);
const added = await app.page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Backup', autoCaseNumber: true });
  await qelApi.evidenceAdd(caseId);
  return qelApi.evidenceList(caseId);
});
for (const path of sources) rmSync(path);
const cwd = dirname(added[0]?.path ?? '');

/** Runs in the page. Asks the host something small throughout the backup. */
async function backUpWhileAsking() {
  let isOver = false;
  let longestWait = 0;
  const backingUp = qelApi.dbBackup().finally(() => {
    isOver = true;
  });
  while (!isOver) {
    const asked = performance.now();
    await qelApi.cancelFileJob('none');
    if (!isOver) longestWait = Math.max(longestWait, performance.now() - asked);
    await Promise.race([backingUp, new Promise((resolve) => setTimeout(resolve, 20))]);
  }
  return { isSaved: (await backingUp).ok, longestWait };
}

async function timeWriting(work: () => unknown): Promise<number> {
  mkdirSync(output);
  execFileSync('sync');
  const time = await timed(work);
  rmSync(output, { recursive: true });
  return time;
}

const zip = join(output, 'backup.zip');
const SCRIPT = `openssl dgst -sha256 * && 7z a -tzip -mx=0 ${zip} * && sync ${zip} && 7z t ${zip}`;
const longestWaits: number[] = [];
async function backUp(): Promise<void> {
  app.answerDialogs(zip);
  const { isSaved, longestWait } = await app.page.evaluate(backUpWhileAsking);
  assert.ok(isSaved);
  longestWaits.push(longestWait);
}

const reference = 'times openssl dgst of the files, 7z a -mx=0 with sync, and 7z t';
await measure('64 files of 32 MiB backed up', { reference, limit: 1.5, rounds: 3 }, async () => ({
  ours: await timeWriting(backUp),
  reference: await timeWriting(() => promisify(execFile)('sh', ['-c', SCRIPT], { cwd })),
}));
report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
for (const end of ends) await end();
