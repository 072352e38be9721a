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

const folder = newFolder('restore');
const [zipPath, output] = [join(folder, 'backup.zip'), join(folder, 'output')];
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });

const sources = Array.from({ length: 64 }, (_none, number) => join(folder, `${number}.mp4`));
for (const path of sources) writeFileSync(path, randomBytes(32 * 1024 ** 2));
app.answerDialogs(sources);
const added = await app.page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Restored', autoCaseNumber: true });
  await qelApi.evidenceAdd(caseId);
  return qelApi.evidenceList(caseId);
});
for (const path of sources) rmSync(path);
app.answerDialogs(zipPath);
assert.ok((await app.page.evaluate(() => qelApi.dbBackup())).ok);

/** Runs in the page. Asks the host something small throughout the restore. */
async function restoreWhileAsking() {
  let isOver = false;
  let longestWait = 0;
  const restoring = qelApi.dbRestore().finally(() => {
    isOver = true;
  });
  while (!isOver) {
    const asked = performance.now();
    await qelApi.cancelFileJob('none');
    if (!isOver) longestWait = Math.max(longestWait, performance.now() - asked);
    await Promise.race([restoring, new Promise((resolve) => setTimeout(resolve, 20))]);
  }
  return { answer: await restoring, longestWait };
}

const longestWaits: number[] = [];
async function restore(): Promise<void> {
  app.answerDialogs([zipPath]);
  const { answer, longestWait } = await app.page.evaluate(restoreWhileAsking);
  assert.ok(answer.ok, JSON.stringify(answer));
  longestWaits.push(longestWait);
}

const cwd = dirname(added[0]?.path ?? '');
const script = `7z x -o${output} ${zipPath} && sync ${output}/evidence/*/* &&
  cp -r ${cwd} ${output}/copy && sync ${output}/copy/* &&
  openssl dgst -sha256 ${cwd}/* && openssl dgst -sha256 ${cwd}/*`;

async function timeWriting(work: () => unknown): Promise<number> {
  mkdirSync(output);
  execFileSync('sync');
  const time = await timed(work);
  rmSync(output, { recursive: true });
  return time;
}

await measure(
  'a backup of 64 files of 32 MiB restored over its workspace',
  { reference: 'times 7z x, cp and twice openssl dgst, with sync', limit: 1.2, rounds: 3 },
  async () => ({
    ours: await timeWriting(restore),
    reference: await timeWriting(() => promisify(execFile)('sh', ['-c', script])),
  }),
);
report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
for (const end of ends) await end();
