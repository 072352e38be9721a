/*
 * Kills the import of two videos at one change of the disk after another and counts the clips
 * found when the workspace is opened again. The two are chosen together, so they have to arrive
 * together or not at all.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openReconWorkspace } from '../../app/src/ipc/recon/test-recon.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { noFfmpeg } from '../lacking.ts';
import { newFolder } from '../open-app.ts';
import { makeRecording } from './recordings.ts';

/** Recovers as the next start does, and returns how many videos the kill has left. */
async function startAgain(root: string): Promise<string> {
  const { ask, context, db, originals } = await openReconWorkspace(root);
  await recoverStaging(db.db, root, context.dataDir);
  const clips = db.listReconClips(1);
  assert.equal(originals().length, clips.length, 'no row without its file, and no file without its row');
  // A row with a file is not enough: each clip left must also be readable as a video.
  for (const { id } of clips) assert.equal((await ask('clipProbe', { clipId: id })).ok, true);
  db.db.close();
  return String(clips.length);
}

test('videos killed on their way in are all there or none', { skip: noFfmpeg }, async () => {
  const program = await buildProgram('import-videos', "import './tests/recon/import-videos.ts';");
  const template = newFolder('videos');
  const { context, db } = await openReconWorkspace(template);
  db.db.close();
  // Made once in the template, so each copy brings it along; the program reads it as the content
  // of both videos.
  makeRecording(context.dataDir, 'plain.mp4');
  function createWorkspace(): string {
    const root = newFolder('videos');
    fs.cpSync(join(template, 'data'), join(root, 'data'), { recursive: true });
    return root;
  }
  // An end of "1" would mean that one video came in without the other.
  assert.deepEqual(await killAtEveryChange(program, createWorkspace, startAgain), ['0', '2']);
});
