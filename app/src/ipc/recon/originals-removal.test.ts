/*
 * Tests what becomes of the stored originals when a clip, a log or a session is removed. Some
 * tests ask through the channels, others call removeWithOriginals directly to see the message it
 * returns. Originals are deleted only if no other record has them and they lie in the folder of
 * their case. A file that can't be deleted yet leaves a journal behind, from which
 * reconcileReconRemovals finishes the work.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import { RUNNING_BACKUP_PREFIX } from '../../utils/files/index.ts';
import { reconcileReconRemovals, removeWithOriginals } from './originals-removal.ts';
import { openReconWorkspace, type ReconWorkspace } from './test-recon.ts';

let workspace: ReconWorkspace;
let dataDir: string;
beforeEach(async () => {
  workspace = await openReconWorkspace();
  ({ dataDir } = workspace.context);
});

/** Paths count from the data folder. */
function write(name: string): string {
  // The file's content is its own name. A name with ".." leads out of the data folder, which one
  // test needs.
  const path = join(dataDir, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, name);
  return path;
}

/**
 * Makes only the record. The file at the path has to be written separately.
 */
function addClip(filePath: string): number {
  const clip = { filePath, fileSize: 1, label: 'cam', originalName: 'cam.mp4', durationMs: 1, fileHash: '' };
  return workspace.db.addReconClips(1, [{ ...clip, importedFrom: '' }], 'Ana')[0] ?? 0;
}

/**
 * Returns the message for the user, which is empty if there is nothing to report.
 */
const removeClip = (clipId: number): string =>
  removeWithOriginals({ db: workspace.db, dataDir, actor: 'Ana' }, () =>
    workspace.db.removeReconClip(clipId, 'Ana'),
  );

const journals = () => fs.readdirSync(join(dataDir, '.recon-remove-journal'));
const lastWarning = () =>
  workspace.db.db.prepare("SELECT message FROM logs WHERE level = 'Warning' ORDER BY id DESC").pluck().get();

test('a log, a video and a session go with their originals', async () => {
  const { ask, choose, originals, context } = workspace;
  const released: number[] = [];
  // Notes how many originals exist at the moment the page is told to let go of its videos, which
  // shows whether that happens before they are deleted.
  const releaseMedia = async () => void released.push(originals().length);
  Object.assign(context.shell, { windows: [{ releaseMedia }] });
  for (const name of ['doors.csv', 'till.csv']) {
    choose(name, 'Time,Door\n2024-01-15 14:30,Lobby\n');
    await ask('sourceAdd', { category: 'access' });
  }
  const clipId = addClip(write('recon-assets/case-1/a/yard.mp4'));
  addClip(write('recon-assets/case-1/b/hall.mp4'));

  assert.deepEqual(await ask('clipRemove', { clipId }), { ok: true });
  assert.deepEqual(await ask('sourceRemove', { sourceId: 1 }), { ok: true });
  assert.deepEqual(originals().sort(), ['hall.mp4', 'till.csv']);
  // Source 1 and clip 1 are gone, so source 2 and clip 2 remain. A page that doesn't know of clip
  // 2 mustn't delete the session.
  const expected = { sourceIds: [2], clipIds: [] };
  await assert.rejects(ask('sessionDelete', { expected }), /^Error: “Night” has other logs or videos now/);
  assert.deepEqual(await ask('sessionDelete', { expected: { ...expected, clipIds: [2] } }), { ok: true });
  assert.deepEqual([originals(), journals()], [[], []]);
  // The folders of the single videos go as well. Only the marker file stays in the folder of the
  // case.
  assert.deepEqual(fs.readdirSync(join(dataDir, 'recon-assets/case-1')), ['.qel-managed']);
  // 4 comes from clipRemove, while all originals were still there. The two 2s come from the
  // refused and the successful sessionDelete, and sourceRemove adds no number.
  assert.deepEqual(released, [4, 2, 2], 'the page lets go of its videos first, and plays on when a log goes');
});

test('a case on hold keeps its originals', async () => {
  const { ask, choose, db, originals } = workspace;
  const clipId = addClip(write('recon-assets/case-1/a/yard.mp4'));
  choose('doors.csv', 'Time,Door\n2024-01-15 14:30,Lobby\n');
  const { sourceId } = await ask('sourceAdd', { category: 'access' });
  // The hold is set only after the records have been made, directly in the database.
  db.db.exec("UPDATE cases SET status = 'Legal Hold'");
  for (const [verb, record] of [
    ['clipRemove', { clipId }],
    ['sourceRemove', { sourceId }],
    ['sessionDelete', {}],
  ] as const) {
    await assert.rejects(ask(verb, record), /has the status "Legal Hold"/);
  }
  assert.deepEqual(originals().sort(), ['doors.csv', 'yard.mp4']);
  // The records must survive too, or the kept files would belong to nothing.
  assert.deepEqual([db.listReconClips(1).length, db.listReconSources(1).length], [1, 1]);
});

describe('a removal deletes no file', () => {
  const OUTSIDE = "Not deleted: 1 file outside the case's own folder for originals.";

  test('that another record has', () => {
    const path = write('recon-assets/case-1/yard.mp4');
    // Two records share one file. Removing the first leaves it without a message, and removing the
    // second deletes it.
    const [clipId, other] = [addClip(path), addClip(path)];
    assert.deepEqual([removeClip(clipId), existsSync(path)], ['', true]);
    assert.deepEqual([removeClip(other), existsSync(path)], ['', false]);
  });

  test('that lies outside the folder of its case', { skip: noFolderLinks }, () => {
    // Outside the data folder, in the folder of another case, and in another folder of the data
    // folder.
    const places = ['../usb/yard.mp4', 'recon-assets/case-2/yard.mp4', 'evidence/yard.mp4'].map(write);
    // Makes the case's folder a link to evidence, so a path that seems to lie in it really leads
    // to evidence/yard.mp4. The writes above must come first, since they create both evidence and
    // recon-assets.
    symlinkSync(join(dataDir, 'evidence'), join(dataDir, 'recon-assets/case-1'), 'junction');
    for (const path of [...places, join(dataDir, 'recon-assets/case-1/yard.mp4')]) {
      // The record goes in spite of the file that stays. This also leaves no second record behind
      // that could protect the file in the next round.
      assert.deepEqual([removeClip(addClip(path)), existsSync(path)], [OUTSIDE, true], path);
      assert.equal(lastWarning(), `Removed from a reconstruction. ${OUTSIDE}`);
    }
  });

  test('that a running backup has yet to read', () => {
    // Named after the process that runs this test, which is certainly alive, so the backup counts
    // as running.
    const backup = join(dataDir, `${RUNNING_BACKUP_PREFIX}${process.pid}`);
    mkdirSync(backup);
    const path = write('recon-assets/case-1/a/yard.mp4');
    assert.deepEqual([removeClip(addClip(path)), existsSync(path)], ['', false]);
    // The original has left its place, but the folder of the backup has gained one entry.
    assert.equal(fs.readdirSync(backup).length, 1);
  });
});

test('a file that is in use is deleted by a later start', (t) => {
  const path = write('recon-assets/case-1/a/yard.mp4');
  const clipId = addClip(path);
  // Keeps the real function. Calling fs.rmSync inside the mock would call the mock itself without
  // end.
  const { rmSync } = fs;
  const { mock } = t.mock.method(fs, 'rmSync', (file: string, options: object) => {
    // Only the video is in use. Other files, such as the journal, can still be deleted.
    if (file === path) throw new Error('in use');
    rmSync(file, options);
  });
  // Modules that import rmSync by name see the replaced function only after this call. The same
  // holds for the restored one below.
  syncBuiltinESMExports();
  const reopen = () => reconcileReconRemovals(workspace.db, dataDir);
  assert.equal(removeClip(clipId), '1 original could not be deleted yet. The next start tries again.');
  // A start while the file is still in use must keep the journal, or no later one would know of
  // the file.
  reopen();
  assert.deepEqual([existsSync(path), journals().length], [true, 1]);
  mock.restore();
  syncBuiltinESMExports();
  reopen();
  // With the file deleted, its journal has served its purpose and goes too.
  assert.deepEqual([existsSync(path), journals()], [false, []]);
});
