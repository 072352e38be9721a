/*
 * Kills the import of a log at one change of the disk after another, and opens each workspace
 * again to see what is left. Every run works on a fresh copy of one template, and whatever the
 * moment, the log must be wholly there or absent.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openReconWorkspace } from '../../app/src/ipc/recon/test-recon.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

/** Recovers as the next start does, and returns what the kill has left. */
async function startAgain(root: string): Promise<string> {
  const { ask, context, db, originals } = await openReconWorkspace(root);
  await recoverStaging(db.db, root, context.dataDir);
  const [found] = db.listReconSources(1);
  assert.equal(originals().length, found ? 1 : 0, 'no row without its file, and no file without its row');
  // `found` was read before this parse, so the count returned below is still the one that the kill
  // has left.
  if (found) assert.equal((await ask('parseSource', { sourceId: found.id })).eventCount, 1);
  db.db.close();
  return found ? `imported, ${found.eventCount} events` : 'absent';
}

test('a log killed on its way in is there or not, and can be parsed', async () => {
  const program = await buildProgram('import-log', "import './tests/recon/import-log.ts';");
  const template = newFolder('log');
  // The database is closed before its folder is copied.
  (await openReconWorkspace(template)).db.db.close();
  function createWorkspace(): string {
    const root = newFolder('log');
    fs.cpSync(join(template, 'data'), join(root, 'data'), { recursive: true });
    return root;
  }
  const ends = await killAtEveryChange(program, createWorkspace, startAgain);
  // The three ends are a kill before the import counts, one between import and parsing, and one
  // after the events are stored.
  assert.deepEqual(ends, ['absent', 'imported, 0 events', 'imported, 1 events']);
});
