/*
 * Checks that map work cut short by a kill is either wholly there or wholly absent, and that it
 * can be done afterwards in the same workspace. For both kinds of work, a small program is built
 * and handed to `killAtEveryChange` with a maker of fresh workspaces and a judge of what a kill
 * left. The judge recovers first, then compares database rows with files, and last repeats the
 * work.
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
import type { MapWork } from './interrupted-intake.ts';

type MapWorkspace = ReturnType<typeof openMapWorkspace>;

interface Intake {
  readonly work: MapWork;
  readonly folder: 'planFolder' | 'snapshotFolder';
  readonly files: 'planFiles' | 'snapshotFiles';
  /** How many files the database names. */
  readonly count: (db: MapWorkspace['db']) => number;
}

const INTAKES: readonly Intake[] = [
  {
    work: 'importPlan',
    folder: 'planFolder',
    files: 'planFiles',
    count: (db) => db.listMapPlanRevisions(1).length,
  },
  {
    work: 'lockMap',
    folder: 'snapshotFolder',
    files: 'snapshotFiles',
    count: (db) => db.listMapArtifacts(1, db.requireMapWorkspace(1).id).length,
  },
];

for (const { work, folder, files, count } of INTAKES) {
  /** Recovers as the next start does, and does the work again. Returns what the kill left. */
  async function startAgain(root: string): Promise<string> {
    const workspace = openMapWorkspace(root);
    const { context, db } = workspace;
    // Recovery comes before any counting, so the assertions judge the state in which the next
    // start would work.
    await recoverStaging(db.db, root, context.dataDir);
    const found = count(db);
    assert.equal(workspace[files]().length, found, 'no row without its file, and no file without its row');
    const { locked, currentArtifact } = db.getMapState(1);
    // The lock and its picture go together: a kill must not leave a map locked without a current
    // artifact, or unlocked with one.
    assert.equal(locked, currentArtifact !== null);
    if (found) {
      captureArtifactPathIdentity(workspace[folder], { recursive: true }); // As a purge does; it refuses leftover hard links.
    }
    await workspace[work]();
    // The repeated work adds a file beside the one that survived: after `absent` there is 1, after
    // `done` there are 2.
    assert.equal(workspace[files]().length, found + 1);
    db.db.close();
    return found ? 'done' : 'absent';
  }

  test(`${work}: killed at any moment, it is done or not, and the next one succeeds`, async () => {
    const program = await buildProgram(
      `interrupted-${work}`,
      `import { interruptWork } from './tests/maps/interrupted-intake.ts'; await interruptWork('${work}');`,
    );
    const template = newFolder('map');
    const { db } = openMapWorkspace(template);
    db.addMapItem(1, { lat: 49.28, lng: -123.12 }, 'Ana');
    // The template is closed before it is copied, so no open connection can still write to the
    // files.
    db.db.close();
    function createWorkspace(): string {
      const root = newFolder('map');
      fs.cpSync(join(template, 'data'), join(root, 'data'), { recursive: true });
      return root;
    }
    // Both ends must turn up. If the kills only ever left `absent`, the test would fail as well.
    assert.deepEqual(await killAtEveryChange(program, createWorkspace, startAgain), ['absent', 'done']);
  });
}
