/*
 * Tests locking from the request down to the files on disk and the database rows. Each test opens
 * its own workspace, whose browser lets it act while the picture is being drawn or replace the
 * picture that comes out. The tests cover what a lock records, what refuses it, which changes made
 * meanwhile count, and how a kept picture is checked and purged. Refused locks are also checked
 * for what they leave behind.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { describe, test } from 'node:test';
import { alterOriginal } from '../../../../../tests/alter-original.ts';
import { QelError } from '../../../shared/errors.ts';
import type { IncidentMapScene } from '../../../shared/maps/incident-map-scene.ts';
import { setOfflineState } from '../../../shared/maps/provider-policy.ts';
import { seenMap } from '../../../shared/maps/seen-map.ts';
import { getIntegrityStaging } from '../../../utils/files/index.ts';
import { openMapWorkspace, pngOf, VIEW } from '../test-map-workspace.ts';
import { verifyMapSnapshotArtifact } from './map-snapshot.ts';

/**
 * One pin is enough for a lock, which an empty map would be refused.
 */
function openDrawnMap() {
  const workspace = openMapWorkspace();
  workspace.db.addMapItem(1, { lat: 49.28, lng: -123.12, label: 'Door' }, 'Ana');
  return workspace;
}

test('a lock keeps a picture and tells what it shows', async () => {
  const { ask, context, db, lockMap, snapshotFiles } = openDrawnMap();
  setOfflineState({ enabled: false, hasGateway: false });
  // The zoom has more decimals than a lock keeps: 15.12345 is recorded as 15.123, and the map
  // still has that zoom after it is unlocked.
  const answer = await lockMap({ zoom: 15.12345 });
  assert.doesNotMatch(JSON.stringify(answer), /Door/, 'The page has the items already.');
  const { locked, currentArtifact: artifact } = db.getMapState(1);
  assert.ok(locked && artifact);
  const { version, lockedView, items, source, buildingPlan } = artifact.scene as IncidentMapScene;
  assert.deepEqual(lockedView, { ...VIEW, zoom: 15.123 });
  assert.deepEqual(
    [version, items.map(({ label }) => label), source.datasetId, buildingPlan],
    [3, ['Door'], 'outside-coverage', null],
  );
  // The scene's keys are in a stable order, so its text begins with buildingPlan even though that
  // is null.
  assert.match(artifact.sceneJson, /^{"buildingPlan":null,"captureGeometry":{"captureHeight":500,/);
  const { filePath, displayGeometry } = await verifyMapSnapshotArtifact(context.dataDir, artifact);
  assert.deepEqual([snapshotFiles(), displayGeometry.supported], [[filePath], true]);
  assert.throws(() => db.addMapItem(1, { lat: 1, lng: 1 }, 'Ben'), { code: 'QEL_INCIDENT_MAP_LOCKED' });

  const unlocked = (await ask('caseMapState:set', { payload: { locked: false } })).mapState;
  // Unlocking leaves the picture on disk. The next lock adds a second one and names the first
  // artifact as its predecessor.
  assert.deepEqual([unlocked.locked, unlocked.zoom, snapshotFiles()], [false, 15.123, [filePath]]);
  const again = (await lockMap()).mapState.currentArtifact;
  assert.deepEqual([again?.predecessorId, snapshotFiles().length], [artifact.id, 2]);
});

test('refuses a lock that has nothing to show, or another plan than was imported', async () => {
  const { importPlan, lockMap, planFiles } = openMapWorkspace();
  await assert.rejects(lockMap(), /^Error: Add a map item or building plan before locking/);
  await importPlan();
  // The stored plan is replaced by another valid PNG, so it is the comparison with the record that
  // has to refuse it, not the reading of the image.
  for (const file of planFiles()) alterOriginal(file, pngOf(40, 30));
  await assert.rejects(lockMap(), /building-plan source no longer matches/);
  const { lockMap: lock, state } = openDrawnMap();
  await assert.rejects(lock({ lat: '' }), /^Error: Incident Map lock requires a valid map view\.$/);
  // The number 1 and the text 'true' are truthy, but neither may lock a map. The async function
  // also turns an error thrown at once into a rejection.
  for (const locked of ['true', 1, undefined]) {
    await assert.rejects(async () => lock({ locked }), /must specify locked as true or false/);
  }
  state.isSignedIn = false;
  await assert.rejects(lock(), /Not authenticated/);
});

test('a map that cannot be used is no plain ground, and an installed one has its own credits', async () => {
  const { browser, lockMap } = openDrawnMap();
  let drawn = '';
  // The hook is given the page that is about to be drawn, which is the only place where the
  // credits can be read.
  browser.whileDrawing = ({ html }) => {
    drawn = String(html);
  };
  // Offline maps are switched on but none is usable. This must refuse the lock, unlike the first
  // test, where no map data is configured and the lock succeeds on plain ground.
  setOfflineState({ enabled: true, map: null, code: 'map_publisher_signature' });
  await assert.rejects(lockMap(), /The map under the items could not be drawn/);
  const map = { id: 'm', name: 'M', version: '1', dataDate: '2026-01-01', datasets: [], attribution: 'Town' };
  const everywhere = { bounds: [-180, -85, 180, 85], minZoom: 0, maxZoom: 8 } as const;
  // The dataset covers zooms 0 to 8, so the lock below asks for zoom 5.
  const datasets = [{ id: 'world', role: 'overview', ...everywhere }] as const;
  setOfflineState({ enabled: true, map: { ...map, datasets } });
  await lockMap({ zoom: 5 });
  assert.match(drawn, /class="credits">Town · Kestrune</);
});

describe('while the picture is drawn,', () => {
  type Workspace = ReturnType<typeof openDrawnMap>;
  // Each row is something that happens between the reading of the map and its recording, with the
  // refusal it must lead to.
  const refusals: readonly (readonly [what: string, act: (ws: Workspace) => unknown, refusal: object])[] = [
    [
      'a colleague draws',
      ({ db }) => db.addMapItem(1, { lat: 1, lng: 1 }, 'Ben'),
      { code: 'QEL_MAP_LOCK_CONFLICT' },
    ],
    [
      'a colleague renames the map',
      ({ db }) => db.renameMapWorkspace(1, db.requireMapWorkspace(1).id, { name: 'Roof', actor: 'Ben' }),
      { code: 'QEL_MAP_LOCK_CONFLICT' },
    ],
    [
      'the case is archived',
      ({ db }) => db.db.exec("UPDATE cases SET archived = 1, status = 'Archived'"),
      /read-only/,
    ],
    [
      'the user signs out',
      ({ state }) => {
        state.isSignedIn = false;
      },
      /Not authenticated/,
    ],
    ['the window closes', ({ closeWindow }) => closeWindow(), /canceled/],
    [
      'the map service fails',
      () => {
        // The service's own message must not reach the user; the refusal expected below is the one
        // that explains what to check.
        throw new QelError('QEL_MAP_RENDER_ERROR', '502 qel-map://online');
      },
      /^Error: The map under the items could not be drawn, so the Incident Map was not locked\. Check/,
    ],
    [
      'the browser gives a broken picture',
      ({ browser }) => {
        // These are 99 zero bytes, so reading the PNG header fails before any size is compared.
        browser.takePicture = () => Buffer.alloc(99);
      },
      /PNG header is invalid/,
    ],
    [
      'the browser gives another picture',
      ({ browser }) => {
        // This is a readable PNG of the wrong size, so it gets past the header and fails against
        // the scene's geometry.
        browser.takePicture = () => pngOf(500, 500);
      },
      /do not match/,
    ],
  ];
  for (const [what, act, refusal] of refusals) {
    test(`${what}: nothing is locked, and no picture is left`, async (t) => {
      // Only Date is mocked, so the asynchronous work runs on while the clock stands still. The
      // change then falls exactly one millisecond after the map was read, and that has to be
      // enough to notice it.
      t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
      const workspace = openDrawnMap();
      workspace.browser.whileDrawing = () => {
        t.mock.timers.tick(1);
        return act(workspace);
      };
      await assert.rejects(workspace.lockMap(), refusal);
      assert.deepEqual(workspace.snapshotFiles(), []);
      assert.equal(workspace.db.getMapState(1).locked, false);
      // The temporary folder has to go on failure too, not only the picture in managed storage.
      assert.deepEqual(fs.readdirSync(getIntegrityStaging().root), []);
    });
  }
});

test('a task, a comment or another map of the case leaves a lock alone', async () => {
  const { browser, db, lockMap } = openDrawnMap();
  // All three changes are in the same case but outside the map being locked, so they must not
  // count as a conflict.
  browser.whileDrawing = () => {
    db.addTask(1, { title: 'Call' }, 'Ben');
    const { id } = db.createMapWorkspace(1, { name: 'Roof', actor: 'Ben' });
    db.addMapItem(1, { workspaceId: id, lat: 1, lng: 1 }, 'Ben');
  };
  assert.equal((await lockMap()).mapState.locked, true);
});

test('a locked map goes on showing what it showed, and the next lock what is so now', async () => {
  const { db, lockMap } = openMapWorkspace();
  const id = db.addCasePerson(1, { firstName: 'Max', lastName: 'Roe' }, 'Ana');
  const driver = { label: 'Driver', linkedEntity: { type: 'person', id } };
  db.addMapItem(1, { lat: 49.28, lng: -123.12, ...driver }, 'Ana');
  // These names are read as the page gets them, through the case bundle.
  const names = () => db.getCaseBundle(1)?.mapItems.map((item) => [item.label, item.linkedEntityLabel]);
  await lockMap();
  db.updateCasePerson(1, id, { firstName: 'Peter', lastName: 'Lund' }, 'Ben');
  // The person is renamed through the application, but the pin is altered directly in the table.
  // Neither may show while the map is locked.
  db.db.exec("UPDATE case_map_items SET label = 'Witness'"); // Past the application.
  assert.deepEqual(names(), [['Driver', 'ROE Max']]);
  await lockMap();
  // The second lock takes the person's new name. The pin's label stays as it was locked, although
  // the table now says otherwise.
  assert.deepEqual(names(), [['Driver', 'LUND Peter']]);
});

test('a lock freezes only what its user has seen', async () => {
  const { db, lockMap } = openMapWorkspace();
  const id = db.addCasePerson(1, { firstName: 'Max', lastName: 'Roe' }, 'Ana');
  const add = (item: object) => db.addMapItem(1, { lat: 49.28, lng: -123.12, ...item }, 'Ben');
  const door = add({ label: 'Door', linkedEntity: { type: 'person', id } });
  const seen = () => seenMap(db.getCaseBundle(1) ?? assert.fail());
  // The changes build on each other and run in this order: the person is renamed while the door
  // still stands for them, and the door is removed last. Since each lock is refused, the map stays
  // open for the next change.
  const changes: readonly (readonly [change: () => unknown, refusal: RegExp])[] = [
    [() => add({ label: 'Pin 9' }), /^“Pin 9” is new on this map \(Ben, .*: Map pin added: Pin 9\)\./],
    [() => db.updateMapItem(1, door, { note: 'Open' }, 'Ben'), /^“Door” has changed on this map \(Ben, /],
    [
      () => db.updateCasePerson(1, id, { lastName: 'Lund' }, 'Eve'),
      /^“Door” stands for LUND Max now \(Eve, .*: Person updated: Max Lund \(was Max Roe\)\)\./,
    ],
    [() => db.removeMapItem(1, door, 'Ben'), /^“Door” is no longer on this map \(Ben, .*removed: Door\)\./],
  ];
  for (const [change, message] of changes) {
    // What the user has seen is taken anew before each change, so each refusal names that one
    // change alone.
    const expected = seen();
    change();
    await assert.rejects(lockMap({ expected }), { code: 'QEL_CHANGED_MEANWHILE', message });
  }
  add({ label: 'Gate', linkedEntity: { type: 'person', id } });
  const expected = seen();
  // A second person of the same name makes the first one's label longer, by its number. The text
  // on the pin differs from what the user saw, but the link does not, so the lock goes through.
  db.addCasePerson(1, { firstName: 'Max', lastName: 'Lund' }, 'Eve');
  assert.equal(seen().mapItems.at(-1)?.linkedEntityLabel, `LUND Max (no. ${id})`);
  assert.equal((await lockMap({ expected })).mapState.locked, true, 'The pin stands for the same man.');
});

test('a picture is used only while it is the one that was locked', async () => {
  const { context, db, lockMap, snapshotFiles } = openDrawnMap();
  await lockMap();
  const artifact = db.getMapState(1).currentArtifact;
  assert.ok(artifact);
  const verify = (change: object = {}) =>
    verifyMapSnapshotArtifact(context.dataDir, { ...artifact, ...change });
  // The first path leaves managed storage and is refused as a path; the second stays inside but
  // leads to no file.
  await assert.rejects(verify({ pngRelativePath: '../evidence/x.png' }), /escapes managed storage/);
  await assert.rejects(verify({ pngRelativePath: 'map-snapshots/x.png' }), /is missing/);

  const [file = ''] = snapshotFiles();
  const bytes = fs.readFileSync(file);
  // The first variant is two bytes longer. The second has the old length and differs in byte 40
  // alone, so the size cannot give it away. Buffer.concat has copied the bytes before fill changes
  // them in place.
  for (const changed of [Buffer.concat([bytes, Buffer.alloc(2)]), bytes.fill(1, 40, 41)]) {
    alterOriginal(file, changed);
    await assert.rejects(verify(), /no longer matches its recorded integrity baseline/);
  }
});

test('a purged case leaves nothing of its maps', async () => {
  const { db, importPlan, lockMap, planFiles, snapshotFiles } = openDrawnMap();
  await importPlan();
  await lockMap();
  // The second lock leaves an older picture besides the current one, and the purge has to remove
  // both.
  await lockMap();
  db.db.exec("UPDATE cases SET archived = 1, status = 'Archived'");
  const result = db.purgeCase(1, 'Ada');
  assert.deepEqual(result.ok && [result.cleanupWarnings, result.preservedArtifacts], [[], []]);
  assert.deepEqual([...planFiles(), ...snapshotFiles()], []);
  // The rows must be gone as well as the files.
  for (const table of ['case_map_artifacts', 'case_map_plan_revisions', 'case_map_items']) {
    assert.equal(db.db.prepare(`SELECT count(*) FROM ${table}`).pluck().get(), 0, table);
  }
});
