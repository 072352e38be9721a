/*
 * Times restoring a backup over the workspace it came from, against shell tools that unpack, copy
 * and hash the same videos. The backup is made once, before the measurement, and every round
 * restores that same file. timeWriting wraps both sides, and each restore adds the host's longest
 * wait for the report.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, median, report } from './measure.ts';
import { openWithVideos } from './stored-videos.ts';

const { app, originals, folder, output, timeWriting, close } = await openWithVideos('Restored');
const zipPath = join(folder, 'backup.zip');
app.answerDialogs(zipPath);
assert.ok((await requestWhileAsking(app.page, 'dbBackup')).answer.ok);

const longestWaits: number[] = [];
async function restore(): Promise<void> {
  app.answerDialogs([zipPath]);
  const { answer, longestWait } = await requestWhileAsking(app.page, 'dbRestore');
  assert.ok(answer.ok, JSON.stringify(answer));
  longestWaits.push(longestWait);
}

/**
 * The sync calls make the tools wait until their files are on disk, and && lets a failed step
 * reject the whole run.
 */
const script = `7z x -o${output} ${zipPath} && sync ${output}/evidence/*/* &&
  cp -r ${originals} ${output}/copy && sync ${output}/copy/* &&
  openssl dgst -sha256 ${originals}/* && openssl dgst -sha256 ${originals}/*`;

await measure(
  'a backup of 64 files of 32 MiB restored over its workspace',
  { reference: 'times 7z x, cp and twice openssl dgst, with sync', limit: 1.2, rounds: 3 },
  async () => ({
    ours: await timeWriting(restore),
    reference: await timeWriting(() => promisify(execFile)('sh', ['-c', script])),
  }),
);
report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
await close();
