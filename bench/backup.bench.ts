/*
 * Measures a backup of stored videos against command-line tools that hash, pack and test the same
 * files, and notes how long the host keeps other requests waiting meanwhile.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, median, report } from './measure.ts';
import { openWithVideos } from './stored-videos.ts';

const { app, originals: cwd, output, timeWriting, close } = await openWithVideos('Backup');

const zip = join(output, 'backup.zip');
/**
 * Joined with `&&`, so a failing step fails the whole reference. `-mx=0` stores the files without
 * compressing them.
 */
const SCRIPT = `openssl dgst -sha256 * && 7z a -tzip -mx=0 ${zip} * && sync ${zip} && 7z t ${zip}`;
const longestWaits: number[] = [];
async function backUp(): Promise<void> {
  // The answer must be in place before the request, which asks where to save.
  app.answerDialogs(zip);
  const { answer, longestWait } = await requestWhileAsking(app.page, 'dbBackup');
  assert.ok(answer.ok);
  longestWaits.push(longestWait);
}

const reference = 'times openssl dgst of the files, 7z a -mx=0 with sync, and 7z t';
await measure('64 files of 32 MiB backed up', { reference, limit: 1.5, rounds: 3 }, async () => ({
  ours: await timeWriting(backUp),
  reference: await timeWriting(() => promisify(execFile)('sh', ['-c', SCRIPT], { cwd })),
}));
// The median over the runs of each run's longest wait.
report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
await close();
