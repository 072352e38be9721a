/*
 * Times exporting stored videos as one ZIP against zip and openssl in the shell. Both sides write
 * to the same path inside timeWriting, and the reference runs in the folder of the originals, so
 * that * names the source files.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { measure } from './measure.ts';
import { openWithVideos } from './stored-videos.ts';

declare const qelApi: QelApi;

const {
  app,
  caseId,
  ids,
  originals: cwd,
  output,
  timeWriting,
  close,
} = await openWithVideos('Selected files');
const zipPath = join(output, 'selected.zip');
/**
 * With -0 the entries are stored uncompressed; unzip -p then streams them all into one digest.
 */
const script = `openssl dgst -sha256 * && zip -q -0 ${zipPath} * && sync ${zipPath} &&
  unzip -p ${zipPath} | openssl dgst -sha256 && openssl dgst -sha256 ${zipPath}`;

async function exportAll(): Promise<void> {
  app.answerDialogs(zipPath);
  const answer = await app.page.evaluate(
    (id, all) => qelApi.evidenceExportSelected(id, all, true),
    caseId,
    ids,
  );
  // A failed answer yields false, which equals no count.
  assert.equal(answer.ok && answer.fileCount, ids.length);
}

const reference = 'times zip -0 and sync, with openssl dgst of sources, entries and archive';
await measure('64 files of 32 MiB exported as a ZIP', { reference, limit: 1.5, rounds: 3 }, async () => ({
  ours: await timeWriting(exportAll),
  reference: await timeWriting(() => promisify(execFile)('sh', ['-c', script], { cwd })),
}));
await close();
