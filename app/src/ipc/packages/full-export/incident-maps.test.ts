/*
 * Checks how locked incident maps get into an export package, under which names, and when the
 * export must refuse them. The package tests save a real package from a workspace on disk and read
 * it back, while the test of names calls the name builder directly with hand-made input. The
 * fixture fills a case folder, closes its database and returns the path, from which the package
 * workspace is then opened. Expected ids come from that database, so the fixture and the
 * assertions depend on each other.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { alterOriginal } from '../../../../../tests/alter-original.ts';
import type { ExportedMap } from '../../maps/package/exported-maps.ts';
import { buildIncidentMapPackageNames } from '../../maps/package/map-names.ts';
import { openMapWorkspace, PLACEMENT } from '../../maps/test-map-workspace.ts';
import { hashOf } from '../../outputs/originals/test-originals.ts';
import { openPackageWorkspace, readPackage } from './test-package.ts';

/**
 * Incident maps aren't mentioned here, so they keep their default, which is to be requested.
 */
const NOTHING_ELSE = {
  includeFiles: false,
  includeEvidenceCoc: false,
  includeReport: false,
  includeTimeline: false,
  includeLinkAnalysis: false,
};

/** A case with a map that was locked twice over a building plan, and with a draft. */
async function createMaps(): Promise<string> {
  // The real path is taken because a system's temporary folder can itself be a symbolic link, and
  // paths below it would then differ from resolved ones.
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'maps-')));
  const { ask, db, importPlan, lockMap } = openMapWorkspace(root);
  const { id } = db.requireMapWorkspace(1);
  db.renameMapWorkspace(1, id, { name: 'Main St.', actor: 'Ana' });
  const draft = db.createMapWorkspace(1, { name: 'Draft', actor: 'Ana' });
  db.createMapWorkspace(1, { name: 'Empty', actor: 'Ana' });
  // The workspace named Empty gets no item. That makes the export exclude it as empty, whereas
  // Draft has an item but no lock and is excluded as unlocked.
  for (const workspaceId of [id, draft.id])
    db.addMapItem(1, { workspaceId, lat: 49.28, lng: -123.12 }, 'Ana');
  const { activePlan } = (await importPlan()).mapState;
  // Makes a second revision of the plan that differs in opacity, so the calibration file has to
  // list both revisions in order.
  await ask('caseMapPlans:revise', { revisionId: activePlan?.id, patch: { ...PLACEMENT, opacity: 1 } });
  // The first lock becomes history and the second one is current, which is why the package has a
  // file for Lock_0001 under History.
  await lockMap();
  await lockMap();
  db.db.close();
  return root;
}

test('a package holds each locked map with its history, its plans and its notes', async (t) => {
  const ws = openPackageWorkspace(t, await createMaps());
  const answer = await ws.save(NOTHING_ELSE);
  const { files, manifest, text } = readPackage(answer.zipPath);
  // The list starts with the oldest lock, so it is reversed to get the current one first.
  const [current, earlier] = ws.db.listMapArtifacts(1, ws.db.requireMapWorkspace(1).id).toReversed();
  // The folder loses the final dot of "Main St.", since Windows doesn't keep one at the end of a
  // folder name. The file names keep it, because more text follows there.
  const folder = 'Incident Maps/01_Main St';
  const planId = ws.db.getMapState(1).activePlan?.planId;
  assert.deepEqual(
    files.filter((name) => name.startsWith('Incident Maps')),
    [
      `${folder}/Building Plans/Building_Plan_Calibrations.json`,
      `${folder}/Building Plans/Ground floor_${planId}/plan.png`,
      `${folder}/C-1_Main St._Incident_Map.pdf`,
      `${folder}/C-1_Main St._Incident_Map.png`,
      `${folder}/C-1_Main St._Incident_Map_Scene.json`,
      `${folder}/History/C-1_Main_St._Lock_0001_${earlier?.id}.png`,
    ],
  );
  // These six entries answer to the six files above, but in the manifest's own order, not sorted
  // by path.
  assert.deepEqual(
    manifest().mapFiles.map(({ type }) => type.replace('incident_map_', '')),
    ['image', 'scene', 'history_image', 'plan_source', 'plan_calibration', 'pdf'],
  );
  const scene = JSON.parse(text(`${folder}/C-1_Main St._Incident_Map_Scene.json`));
  assert.deepEqual([scene.retainedArtifact.id, scene.scene], [current?.id, current?.scene]);
  const { revisions } = JSON.parse(text(`${folder}/Building Plans/Building_Plan_Calibrations.json`));
  assert.deepEqual(
    revisions.map((one: { opacity: number }) => one.opacity),
    [PLACEMENT.opacity, 1],
  );
  assert.match(text(`${folder}/C-1_Main St._Incident_Map.pdf`), /Location close-up/);

  const { included, excluded } = answer.incidentMapWorkspaces;
  assert.deepEqual(
    [included.map(({ name }) => name), excluded.map(({ name, reason }) => [name, reason])],
    [
      ['Main St.'],
      [
        ['Draft', 'unlocked'],
        ['Empty', 'empty'],
      ],
    ],
  );
  assert.ok(answer.exportResult.completedSections.incidentMap);

  // With maps switched off, the manifest must not even name them as excluded, so all three names
  // are looked for.
  const without = await ws.save({ ...NOTHING_ELSE, includeIncidentMap: false });
  const withoutMaps = readPackage(without.zipPath);
  for (const name of ['Main St.', 'Draft', 'Empty']) {
    assert.ok(!withoutMaps.text('Manifest/manifest.json').includes(name), name);
  }
});

test('a package without any locked map says so', async (t) => {
  const ws = openPackageWorkspace(t);
  const { exportResult, mapExported } = await ws.save(NOTHING_ELSE);
  const { requestedSections, completedSections } = exportResult;
  // The section counts as requested by default, but not as completed, since there was no locked
  // map to export.
  assert.deepEqual(
    [requestedSections.incidentMap, completedSections.incidentMap, mapExported],
    [true, false, false],
  );
});

test('a package holds no picture that has changed since its lock', async (t) => {
  const ws = openPackageWorkspace(t, await createMaps());
  const [artifact] = ws.db.listMapArtifacts(1, ws.db.requireMapWorkspace(1).id);
  const path = join(ws.context.dataDir, artifact?.pngRelativePath ?? '');
  // Overwrites the single byte at offset 40. The size stays the same, so only the content can give
  // the change away.
  alterOriginal(path, fs.readFileSync(path).fill(1, 40, 41));
  // Proves that the byte really changed. Had it been 1 already, the export would rightly succeed
  // and the test would mislead.
  assert.notEqual(hashOf(fs.readFileSync(path)), artifact?.pngSha256);
  await assert.rejects(ws.save(NOTHING_ELSE), { code: 'PACKAGE_ORIGINAL_REFUSED' });
  assert.deepEqual(ws.published(), []);
});

test('names of maps are cut from the folder down, and stay different', () => {
  const artifact = { id: '0f8fad5b-d9cb-469f-a165-70867728950e', lockSequence: 7 };
  // The source path follows the revision number, so two revisions are different files that share
  // the name plan.pdf.
  const plan = (revisionNumber: number) => ({
    planId: 'p',
    name: 'Floor',
    revisionNumber,
    sourceOriginalName: 'plan.pdf',
    sourceRelativePath: `${revisionNumber}`,
  });
  const build = (name: string, planRevisions: readonly object[]) =>
    buildIncidentMapPackageNames({
      case: { caseNo: 'C-1' },
      mapWorkspace: { name },
      mapState: { planRevisions },
      number: 3,
      earlier: [artifact],
    } as unknown as ExportedMap);

  // A name of 120 letters doesn't fit, so the folder is cut and ends in eight hex digits that keep
  // cut names apart.
  const long = build('W'.repeat(120), [plan(1), plan(2)]);
  assert.match(long.folder, /^Incident Maps\/03_W+_[\da-f]{8}$/);
  assert.match(long.scene, /_Incident_Map_Scene\.json$/);
  // The image and the scene must share one stem, however much of it was cut.
  assert.equal(long.image.replace('.png', '_Scene.json'), long.scene);
  assert.match(String(long.history[0]?.name), /_Lock_0007_0f8fad5b-d9cb-469f-a165-70867728950e\.png$/);
  assert.deepEqual(
    long.plans.map(({ name }) => name),
    ['plan.pdf', 'R02_plan.pdf'],
  );
  for (const { directory, name } of [
    ...long.history,
    ...long.plans,
    { directory: long.folder, name: long.scene },
  ]) {
    // The limit holds for folder and name together, so a longer folder leaves less room for the
    // file name.
    assert.ok(`${directory}/${name}`.length <= 150, `${directory}/${name}`);
  }
  // Revision 2 comes with two source paths, "2" and "x". A prefix such as R02_ would be the same
  // for both, so the builder has to throw.
  assert.throws(() => build('A', [plan(1), plan(2), plan(2), { ...plan(2), sourceRelativePath: 'x' }]), {
    message: 'Building plan Floor has two source files that would both be exported as plan.pdf.',
  });
});
