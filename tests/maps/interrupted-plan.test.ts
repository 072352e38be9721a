/*
 * Checks that a plan import cut short by a kill leaves either a complete plan or none, and that
 * another import then works. `killAtEveryChange` gets the import program, a maker of workspaces
 * copied from one template, and `startAgain`, which judges what is left. That function recovers
 * first, compares the row with the files, uses the plan if it survived, and then imports again.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openMapWorkspace } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { captureArtifactPathIdentity } from '../../app/src/utils/files/index.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

/** Recovers as the next start does, and imports a plan. Returns what the kill left. */
async function startAgain(root: string): Promise<string> {
  const { ask, context, db, importPlan, planFiles, planFolder } = openMapWorkspace(root);
  await recoverStaging(db.db, root, context.dataDir);
  const [found] = db.listMapPlanRevisions(1);
  // The template holds no plan, so a single import can have left one file at most.
  assert.equal(planFiles().length, found ? 1 : 0, 'no row without its file, and no file without its row');
  if (found) {
    // Asks for the surviving plan through its channel, so that the row is put to use and not just
    // counted.
    await ask('caseMapPlans:getDisplay', { revisionId: found.id });
    captureArtifactPathIdentity(planFolder, { recursive: true }); // As a purge does; it refuses leftover hard links.
  }
  await importPlan();
  assert.equal(planFiles().length, found ? 2 : 1);
  db.db.close();
  return found ? 'imported' : 'absent';
}

test('a plan killed on its way in is there or not, and the next one comes in', async () => {
  const program = await buildProgram('import-plan', "import './tests/maps/import-plan.ts';");
  const template = newFolder('plan');
  const { db } = openMapWorkspace(template);
  db.addLog({ caseId: 1, message: 'Case created' });
  // Closed before the copies are made, so that this connection no longer holds the files.
  db.db.close();
  function createWorkspace(): string {
    const root = newFolder('plan');
    fs.cpSync(join(template, 'data'), join(root, 'data'), { recursive: true });
    return root;
  }
  assert.deepEqual(await killAtEveryChange(program, createWorkspace, startAgain), ['absent', 'imported']);
});
