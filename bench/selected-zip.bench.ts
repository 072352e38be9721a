import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, timed } from './measure.ts';

declare const qelApi: QelApi;

const folder = newFolder('selected-zip');
const zipPath = join(folder, 'selected.zip');
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });

const sources = Array.from({ length: 64 }, (_none, number) => join(folder, `${number}.mp4`));
for (const path of sources) writeFileSync(path, randomBytes(32 * 1024 ** 2));
app.answerDialogs(sources);
const { caseId, added } = await app.page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Selected files', autoCaseNumber: true });
  await qelApi.evidenceAdd(caseId);
  return { caseId, added: await qelApi.evidenceList(caseId) };
});
for (const path of sources) rmSync(path);
const ids = added.map(({ id }) => id);
const cwd = dirname(added[0]?.path ?? '');
const script = `openssl dgst -sha256 * && zip -q -0 ${zipPath} * && sync ${zipPath} &&
  unzip -p ${zipPath} | openssl dgst -sha256 && openssl dgst -sha256 ${zipPath}`;

async function timeWriting(work: () => unknown): Promise<number> {
  execFileSync('sync');
  const time = await timed(work);
  rmSync(zipPath);
  return time;
}

async function exportAll(): Promise<void> {
  app.answerDialogs(zipPath);
  const answer = await app.page.evaluate(
    (id, all) => qelApi.evidenceExportSelected(id, all, true),
    caseId,
    ids,
  );
  assert.equal(answer.ok && answer.fileCount, sources.length);
}

const reference = 'times zip -0 and sync, with openssl dgst of sources, entries and archive';
await measure('64 files of 32 MiB exported as a ZIP', { reference, limit: 1.5, rounds: 3 }, async () => ({
  ours: await timeWriting(exportAll),
  reference: await timeWriting(() => promisify(execFile)('sh', ['-c', script], { cwd })),
}));
for (const end of ends) await end();
