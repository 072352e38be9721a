/*
 * Tests the way of a locked map onto the timeline: as a candidate, as a clip with a place, as a
 * scene to play, and as part of a PDF. A map workspace and a reconstruction workspace share one
 * folder, so that a map locked through the first can be added through the second. The refusals are
 * checked by their messages, since these tell the user what to do.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { dirname } from 'node:path';
import { beforeEach, test } from 'node:test';
import { alterOriginal } from '../../../../tests/alter-original.ts';
import type { ReconMapArtifactCandidate } from '../../shared/recon/recon-answers.ts';
import { openMapWorkspace } from '../maps/test-map-workspace.ts';
import { openReconWorkspace } from './test-recon.ts';

const START = { lat: 49.28, lng: -123.12 };
const PATH = [START, { lat: 49.29, lng: -123.12 }];
const THUMBNAIL = 'data:image/png;base64,AA==';

let maps: ReturnType<typeof openMapWorkspace>;
let recon: Awaited<ReturnType<typeof openReconWorkspace>>;

beforeEach(async () => {
  // The map workspace comes first, because the other one is opened in the folder that holds its
  // output.
  maps = openMapWorkspace();
  recon = await openReconWorkspace(dirname(maps.outputFolder));
  // Stands in for the page that draws thumbnails: whatever it is asked to evaluate, it answers
  // with the same picture, which the candidate must then carry.
  const openPicturePage = async () => ({ evaluate: async () => THUMBNAIL, async close() {} });
  Object.assign(recon.context.shell, { openPicturePage });
});

/** Locks a map on which someone walks for 7 seconds, after 1.5 seconds. */
async function lockMovingMap(): Promise<string> {
  // The path is added before its walker, who refers to it by id. The scene therefore has two
  // items, but one moving marker.
  const motionPathId = maps.db.addMapItem(1, { type: 'path', pathPoints: PATH }, 'Ana');
  const walker = { ...START, motionPathId, motionSpeed: 'person-fast', motionDelayMs: 1500 };
  maps.db.addMapItem(1, walker, 'Ana');
  return (await maps.lockMap()).mapState.currentArtifact?.id ?? '';
}

const addClip = async (mapArtifactId: string): Promise<number> =>
  (await recon.ask('mapClipAdd', { mapArtifactId })).id;
const place = (mapClipId: number, clipStartAt: unknown) =>
  recon.ask('mapClipUpdate', { mapClipId, patch: { clipStartAt } });
const candidates = (): Promise<ReconMapArtifactCandidate[]> => recon.ask('mapArtifactList');

test('a locked map joins the timeline, and still plays once its workspace is unlocked', async () => {
  await maps.importPlan();
  const mapArtifactId = await lockMovingMap();
  const [candidate] = await candidates();
  // The length exceeds delay and walk: 1,500 + 7,000 = 8,500 ms, and the scene runs on for 2,000
  // ms more. The imported plan makes it an overlay.
  assert.deepEqual(
    [candidate?.enabled, candidate?.durationMs, candidate?.sceneType, candidate?.thumbnailDataUri],
    [true, 10_500, 'Geographic overlay', THUMBNAIL],
  );
  const { id: mapClipId, clips } = await recon.ask('mapClipAdd', { mapArtifactId });
  assert.deepEqual([clips[0].label, clips[0].durationMs, clips[0].clipStartAt], ['Yard', 10_500, null]);

  // From here on the workspace is unlocked. The existing clip must still give its scene and plan,
  // whereas the same map is no longer accepted for a new clip.
  await maps.ask('caseMapState:set', { payload: { locked: false } });
  const { scene, planDataUri } = await recon.ask('mapClipScene', { mapClipId });
  assert.equal(scene.items.length, 2);
  assert.match(planDataUri, /^data:image\/png;base64,iVBOR/);
  assert.match((await candidates())[0]?.reason ?? '', /^Lock this Incident Map workspace/);
  await assert.rejects(addClip(mapArtifactId), /^Error: Lock this Incident Map workspace/);
});

test('map clips may touch, but not overlap', async () => {
  const mapArtifactId = await lockMovingMap();
  // The same map may be added twice. The awaits run one after the other, so the first clip exists
  // before the second.
  const [first, second] = [await addClip(mapArtifactId), await addClip(mapArtifactId)];
  // 10:00 at +01:00 is 09:00:00Z. With 10.5 seconds of length the clip ends at 09:00:10.500Z,
  // exactly where the second begins.
  await place(first, '2024-01-01T10:00:00+01:00');
  await place(second, '2024-01-01T09:00:10.500Z');
  assert.deepEqual(
    (await recon.ask('mapClipList')).map((clip: { clipEndAt: string }) => clip.clipEndAt),
    ['2024-01-01T09:00:10.500Z', '2024-01-01T09:00:21.000Z'],
  );
  // One millisecond earlier, the second clip would begin before the first has ended.
  await assert.rejects(place(second, '2024-01-01T09:00:10.499Z'), /map clips cannot overlap/);
  // A day that February lacks, a time without seconds, a space in place of the T, and a number.
  for (const start of ['2024-02-30T10:00:00Z', '2024-01-01T10:00Z', '2024-01-01 10:00:00Z', 5]) {
    await assert.rejects(place(second, start), /must be a valid date and time/);
  }
  // An empty text takes the clip off the timeline, which the list then reports as null.
  await place(second, '');
  await recon.ask('mapClipRemove', { mapClipId: first });
  const [left] = await recon.ask('mapClipList');
  assert.deepEqual([left.id, left.clipStartAt], [second, null]);
});

test('a map without motion, or with a changed picture, is refused with its reason', async () => {
  maps.db.addMapItem(1, { ...START, label: 'Door' }, 'Ana');
  const still = (await maps.lockMap()).mapState.currentArtifact?.id ?? '';
  assert.match((await candidates())[0]?.reason ?? '', /^Add a moving marker/);
  await assert.rejects(addClip(still), /does not contain playable motion/);

  // The workspace is unlocked before the walker is added, and locked anew to get a second map,
  // which has motion.
  await maps.ask('caseMapState:set', { payload: { locked: false } });
  const moving = await lockMovingMap();
  const mapClipId = await addClip(moving);
  // Overwrites the single byte at index 40, so the file keeps its length and its size can't give
  // the change away.
  for (const file of maps.snapshotFiles()) alterOriginal(file, fs.readFileSync(file).fill(1, 40, 41));
  assert.match((await candidates())[0]?.reason ?? '', /failed verification/);
  const changed = /no longer matches its recorded integrity baseline/;
  await assert.rejects(addClip(moving), changed);
  await assert.rejects(recon.ask('mapClipScene', { mapClipId }), changed);
  // The export needs a path to write to. It answers with a reason, where the calls above reject.
  recon.state.chosenPath = `${recon.outputFolder}/summary.pdf`;
  assert.match((await recon.ask('exportPdf')).reason, changed);
});

test('a map of another case is refused', async () => {
  const mapArtifactId = await lockMovingMap();
  // The second case is written straight into the database. The map itself is locked and has
  // motion, so only its case stands in the way.
  recon.db.db.exec("INSERT INTO cases (id, case_no, status) VALUES (2, 'C-2', 'Active')");
  const { id: sessionId } = await recon.ask('sessionCreate', { caseId: 2 });
  await assert.rejects(recon.ask('mapClipAdd', { sessionId, mapArtifactId }), /must belong to the same case/);
});
