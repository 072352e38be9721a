/*
 * Kills the removal of a session at one moment after another and checks that its clips and their
 * files share one fate. Each moment gets a workspace of its own, which is then opened again and
 * reconciled before anything is counted.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { reconcileReconRemovals } from '../../app/src/ipc/recon/originals-removal.ts';
import { openReconWorkspace } from '../../app/src/ipc/recon/test-recon.ts';
import { buildProgram } from '../build-program.ts';
import { forEachStep } from '../kill-at-change.ts';
import { runUntilKilled } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

/** Returns a workspace whose session has two videos. */
async function createWorkspace(): Promise<string> {
  const root = newFolder('removal');
  const { context, db } = await openReconWorkspace(root);
  const clips = ['hall.mp4', 'yard.mp4'].map((originalName, index) => {
    const filePath = join(context.dataDir, 'recon-assets/case-1', String(index), originalName);
    mkdirSync(dirname(filePath), { recursive: true });
    // The name serves as the content: both names have 8 characters, which is the `fileSize` given
    // below.
    writeFileSync(filePath, originalName);
    return { filePath, fileSize: 8, fileHash: '', label: '', originalName, durationMs: 1, importedFrom: '' };
  });
  db.addReconClips(1, clips, 'Ana');
  db.db.close();
  return root;
}

/** Opens the workspace as the next start does, and returns how many clips it has, and how many originals. */
async function startAgain(root: string): Promise<string> {
  const { db, context, originals } = await openReconWorkspace(root);
  // Has to come before the counting, as it settles a removal that was cut short.
  reconcileReconRemovals(db, context.dataDir);
  const clips = db.db.prepare('SELECT count(*) FROM recon_clips').pluck().get();
  db.db.close();
  const journals = join(context.dataDir, '.recon-remove-journal');
  // The folder of journals may not exist at all; if it does, nothing may remain in it.
  assert.deepEqual(existsSync(journals) ? readdirSync(journals) : [], []);
  return `${clips} clips, ${originals().length} originals`;
}

test('a session killed on its way out is there with its originals, or gone with them', async () => {
  const program = await buildProgram('remove-session', "import './tests/recon/remove-session.ts';");
  // Many moments lead to the same end, and the set keeps each of them once.
  const ends = new Set<string>();
  await forEachStep(async (moment) => {
    const root = await createWorkspace();
    const isKilled = await runUntilKilled(program, root, String(moment));
    ends.add(await startAgain(root));
    return isKilled;
  });
  // A half-done removal, such as "0 clips, 2 originals", would show up here as a further entry.
  assert.deepEqual([...ends].sort(), ['0 clips, 0 originals', '2 clips, 2 originals']);
});
