/*
 * Kills a rename or a removal of an evidence item at successive steps and checks what the next
 * start makes of it. A child process does the work on a prepared workspace; opening that workspace
 * again afterwards stands for the next start. The state found is squeezed into one string of
 * items, files and last audit message, so that each ending can be compared with the two permitted
 * ones.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openEvidenceWorkspace } from '../../app/src/ipc/evidence/test-workspace.ts';
import { buildProgram } from '../build-program.ts';
import { forEachStep, hasDied } from '../kill-at-change.ts';

const MEDIA = '_physical/ev-1/earlier.jpg _physical/ev-1/photo.jpg';
const UNTOUCHED = `[a.pdf] C1/a.pdf ${MEDIA}: File added: a.pdf`;

const program = buildProgram('change-item', "import './tests/evidence/change-item.ts';");

/** Returns what the next start finds: the items, the files and the last audit row. */
async function killAt(verb: string, moment: number) {
  const before = openEvidenceWorkspace();
  before.addFile('a.pdf');
  before.write('_physical/ev-1/earlier.jpg');
  before
    .db()
    .unaudited('test', () =>
      before.db().setEvidenceMedia(1, { imagePath: before.write('_physical/ev-1/photo.jpg') }),
    );
  before.close();

  // Errors of the child still reach the test's own output, as its stderr is inherited.
  const child = spawn(process.execPath, [await program, before.dataDir, verb, String(moment)], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  await once(child, 'close');
  const wasKilled = hasDied(child);
  // A child that fails by itself, with a non-zero exit code, must not pass for one that was
  // killed.
  assert.ok(wasKilled || child.exitCode === 0);

  const { db, files, journals, lastAudit, root, close } = openEvidenceWorkspace(before.dataDir);
  const items = db().listEvidence(1);
  for (const { path } of items) assert.equal(readFileSync(path, 'utf8'), 'C1/a.pdf');
  // The media folder has to live exactly as long as its item: kept after a rename, gone after a
  // removal.
  assert.equal(existsSync(join(root, '_physical/ev-1')), items.length > 0);
  assert.deepEqual(journals(), []);
  // Cuts the text up to its first colon and space, so "Audit X officer: File added: a.pdf" would
  // become "File added: a.pdf".
  const message = lastAudit().text.replace(/^.*?: /, '');
  close();
  return { wasKilled, found: `[${items.map((item) => item.storedName)}] ${files().join(' ')}: ${message}` };
}

for (const [verb, done] of [
  ['rename', `[b.pdf] C1/b.pdf ${MEDIA}: Evidence renamed from a.pdf to b.pdf`],
  ['remove', '[] : Evidence removed: a.pdf'],
] as const) {
  test(`${verb}, killed at any step, is either done or not begun after the next start`, async () => {
    const ends: string[] = [];
    await forEachStep(async (moment) => {
      const { wasKilled, found } = await killAt(verb, moment);
      // Stored by moment, so the order of the endings does not depend on when a run finishes.
      if (wasKilled) ends[moment - 1] = found;
      else assert.equal(found, done);
      return wasKilled;
    });
    // A set keeps the order of first appearance: both endings must occur, the untouched one first,
    // and a third kind of ending would fail here.
    assert.deepEqual([...new Set(ends)], [UNTOUCHED, done]);
  });
}
