import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import type { ExportPackageOptions } from '../app/src/shared/packages/full-export.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const PASSWORD = 'correct-horse-battery';
const DIGEST = 'openssl dgst -sha256';

const folder = newFolder('full-export');
const output = join(folder, 'output');
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });

const sources = Array.from({ length: 64 }, (_none, number) => join(folder, `${number}.mp4`));
for (const path of sources) writeFileSync(path, randomBytes(32 * 1024 ** 2));
app.answerDialogs(sources);
const { caseId, added } = await app.page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Package', autoCaseNumber: true });
  await qelApi.evidenceAdd(caseId);
  return { caseId, added: await qelApi.evidenceList(caseId) };
});
for (const path of sources) rmSync(path);
const cwd = dirname(added[0]?.path ?? '');

/** Runs in the page. Asks the host something small throughout the export. */
async function exportWhileAsking(id: number, options: ExportPackageOptions) {
  let isOver = false;
  let longestWait = 0;
  const exporting = qelApi.caseExportFull(id, undefined, {}, options).finally(() => {
    isOver = true;
  });
  while (!isOver) {
    const asked = performance.now();
    await qelApi.cancelFileJob('none');
    if (!isOver) longestWait = Math.max(longestWait, performance.now() - asked);
    await Promise.race([exporting, new Promise((resolve) => setTimeout(resolve, 20))]);
  }
  return { isSaved: (await exporting).ok, longestWait };
}

async function timeWriting(work: () => unknown): Promise<number> {
  mkdirSync(output);
  execFileSync('sync');
  const time = await timed(work);
  rmSync(output, { recursive: true });
  return time;
}

function sevenZip(add: string, extract: string): string {
  const zip = join(output, 'reference.zip');
  return `${DIGEST} * && 7z a -tzip -mx=0 ${add} ${zip} * && sync ${zip} &&
    7z x -so ${extract} ${zip} | ${DIGEST} && ${DIGEST} ${zip}`;
}

const SEVEN_ZIP = 'times 7z a -mx=0 and sync, with openssl dgst of sources, entries and archive';
const FORMS = [
  { form: 'a ZIP', options: {}, limit: 1, script: sevenZip('', ''), reference: SEVEN_ZIP },
  {
    form: 'an AES ZIP',
    options: { packagePassword: PASSWORD },
    limit: 1.2,
    script: sevenZip(`-mem=AES256 -p${PASSWORD}`, `-p${PASSWORD}`),
    reference: `${SEVEN_ZIP}, with AES`,
  },
  {
    form: 'a folder',
    options: { compress: false },
    limit: 1.3,
    script: `cp * ${output} && sync ${output}/* && ${DIGEST} * ${output}/*`,
    reference: 'times cp and sync, with openssl dgst of both',
  },
];

for (const { form, options, limit, script, reference } of FORMS) {
  const longestWaits: number[] = [];
  async function exportCase(): Promise<void> {
    app.answerDialogs(output);
    const { isSaved, longestWait } = await app.page.evaluate(exportWhileAsking, caseId, options);
    assert.ok(isSaved);
    longestWaits.push(longestWait);
  }
  await measure(`64 files of 32 MiB packaged as ${form}`, { reference, limit, rounds: 1 }, async () => ({
    ours: await timeWriting(exportCase),
    reference: await timeWriting(() => promisify(execFile)('sh', ['-c', script], { cwd })),
  }));
  report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
}
for (const end of ends) await end();
