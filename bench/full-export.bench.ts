import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, median, report } from './measure.ts';
import { openWithVideos } from './stored-videos.ts';

const PASSWORD = 'correct-horse-battery';
const DIGEST = 'openssl dgst -sha256';

const { app, caseId, originals: cwd, output, timeWriting, close } = await openWithVideos('Package');

function sevenZip(add: string, extract: string): string {
  const zip = join(output, 'reference.zip');
  return `${DIGEST} * && 7z a -tzip -mx=0 ${add} ${zip} * && sync ${zip} &&
    7z x -so ${extract} ${zip} | ${DIGEST} && ${DIGEST} ${zip}`;
}

const SEVEN_ZIP = 'times 7z a -mx=0 and sync, with openssl dgst of sources, entries and archive';
const FORMS = [
  { form: 'a ZIP', options: {}, limit: 0.8, script: sevenZip('', ''), reference: SEVEN_ZIP },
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
    const { answer, longestWait } = await requestWhileAsking(
      app.page,
      'caseExportFull',
      caseId,
      undefined,
      {},
      options,
    );
    assert.ok(answer.ok);
    longestWaits.push(longestWait);
  }
  await measure(`64 files of 32 MiB packaged as ${form}`, { reference, limit, rounds: 1 }, async () => ({
    ours: await timeWriting(exportCase),
    reference: await timeWriting(() => promisify(execFile)('sh', ['-c', script], { cwd })),
  }));
  report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
}
await close();
