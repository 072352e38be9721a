/*
 * Kills the export program at one step after another and reopens its workspace after each kill, to
 * show that the destination folder and the database agree again once staging is recovered.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import { openExportWorkspace } from '../../app/src/ipc/outputs/test-export.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

async function startAgain(root: string): Promise<string> {
  const { db, context, outputFolder } = openExportWorkspace(root);
  await recoverStaging(db.db, root, context.dataDir);
  const recorded = db.listPackages(1).map(({ name }) => name);
  db.db.close();
  // Compares in both directions: a leftover file without a record fails, and so does a record
  // without its file. Both lists are sorted because their orders are unrelated.
  assert.deepEqual(fs.readdirSync(outputFolder).sort(), recorded.sort());
  return `${recorded.length} saved`;
}

test('after a kill at any step, recovery leaves only recorded packages beside the destination', async () => {
  const program = await buildProgram('killed-export', "import './tests/packages/killed-export.ts';");
  const ends = await killAtEveryChange(program, () => newFolder('killed-export'), startAgain);
  assert.deepEqual(ends, ['0 saved', '1 saved', '2 saved']);
});
