/*
 * Runs the PDF export of a locked map from the call to the saved file. openLockedMap adds the
 * items, locks the map and returns the workspace with exportPdf. The tests then change the rows,
 * the plan, the offline state or the picture, and compare the saved text, the audit row and the
 * answer. Items are added before the lock, because the export prints what the lock has recorded.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { describe, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { alterOriginal } from '../../../../../tests/alter-original.ts';
import { setOfflineState } from '../../../shared/maps/provider-policy.ts';
import { openMapWorkspace, pngOf, VIEW } from '../test-map-workspace.ts';

/**
 * An item's own fields are laid over a default place, so a test names only what matters to it: lat
 * 49.4 replaces 49.28, and lng stays -123.12. Without an argument the map has one item, Door.
 */
async function openLockedMap(items: readonly object[] = [{ label: 'Door' }]) {
  const workspace = openMapWorkspace();
  for (const item of items) workspace.db.addMapItem(1, { lat: 49.28, lng: -123.12, ...item }, 'Ana');
  await workspace.lockMap();
  return { ...workspace, exportPdf: () => workspace.ask('incidentMap:exportPdf', { workspaceId: null }) };
}

test('prints the locked picture with every item, and records the output', async () => {
  // The items account for most of the texts looked for below: the note keeps its line break, the
  // icon person prints as Man, the rectangle as Box, and the radius of 12.4 as 12 m. The circle's
  // latitude of 49.4 puts it outside the locked view.
  const { auditRows, db, dialogs, exportPdf, outputs, printed } = await openLockedMap([
    { label: '', note: ' Forced\nopen ', iconKey: 'person' },
    { type: 'rect', lat2: 49.281, lng2: -123.121 },
    { type: 'circle', radiusM: 12.4, lat: 49.4 },
  ]);
  const answer = await exportPdf();
  assert.deepEqual([answer.ok, answer.mapItemCount, answer.closeUpsUnavailable], [true, 3, undefined]);
  // The name is made of case number, workspace and day, with a year of two digits.
  assert.match(String(dialogs[0]?.defaultPath), /C-1_Yard_\d\d_\d\d_\d\d\.pdf$/);
  const text = String(outputs().saved);
  for (const part of [
    'Forced\nopen',
    'Style: Man',
    '>Box<',
    'Radius: 12 m',
    'Outside locked view.',
    'INTERNAL',
  ]) {
    assert.ok(text.includes(part), part);
  }
  const picture = pathToFileURL(String(printed[0]?.picture)).href;
  assert.ok(text.includes(picture), 'the document shows the picture that may be loaded');
  const [row] = auditRows();
  assert.equal(row?.message, 'Incident map PDF exported: Yard');
  assert.equal(row?.meta.mapArtifactSha256, db.getMapState(1).currentArtifact?.pngSha256);
});

test('prints what the lock has recorded, and no place where there was no map', async () => {
  const { db, exportPdf, lockMap, outputs } = await openLockedMap([{ label: 'Door', note: 'Forced' }]);
  // The map is locked a second time, now without a gateway. That newer lock is the one the export
  // has to print.
  setOfflineState({ enabled: false, hasGateway: false });
  await lockMap();
  setOfflineState({ enabled: false });
  // Changes the rows behind the lock. Window or Closed in the output would mean that the export
  // had read the present rows instead of the recorded ones.
  db.db.exec("UPDATE case_map_items SET label = 'Window', note = 'Closed', lat = 1");
  await exportPdf();
  const text = String(outputs().saved);
  assert.match(text, /Door.*Drawn without a map.*Forced/s);
  assert.doesNotMatch(text, /Window|Closed|Coordinates/);
});

test('prints the places of what was drawn on a map, whether the lock had one or not', async () => {
  // Door has a place from the start. Sofa and Table differ only in latitude: Table, at 49.28,
  // gains a place once the plan is aligned, while Sofa, at 49.4, never does.
  const { exportPdf, importPlan, lockMap, outputs, ask } = await openLockedMap([
    { label: 'Door', drawnOnMap: true },
    { label: 'Sofa', drawnOnMap: false, lat: 49.4 },
    { label: 'Table', drawnOnMap: false },
  ]);
  await ask('caseMapState:set', { payload: { locked: false } });
  const { mapState } = await importPlan();
  const PLACE = 'Coordinates: 49.28000, -123.12000';
  const NONE = 'Drawn without a map';
  // What was drawn on the plan has a place as soon as the plan has one.
  for (const [alignedOnMap, ofPlan, ofTable] of [
    [false, 'Not aligned with a map', NONE],
    [true, 'Calibration center 49.28000, -123.12000', PLACE],
  ] as const) {
    // Lifts the lock left by the round before, so that the plan can be revised.
    await ask('caseMapState:set', { payload: { locked: false } });
    const revisionId = mapState.activePlan?.id;
    await ask('caseMapPlans:revise', { revisionId, patch: { alignedOnMap } });
    // The expected texts are the same with and without a gateway: a place depends on the item and
    // the plan, not on the map under the lock.
    for (const hasGateway of [true, false]) {
      setOfflineState({ enabled: false, hasGateway });
      await lockMap();
      await exportPdf();
      const text = String(outputs().saved);
      // The parts are joined in order, and the s flag lets them span lines, so each place has to
      // follow the name of its item.
      assert.match(text, new RegExp(['Door', PLACE, 'Sofa', NONE, 'Table', ofTable].join('.*'), 's'));
      assert.ok(text.includes(ofPlan), ofPlan);
    }
  }
});

test('a picture whose geometry is unknown is printed without close-ups', async () => {
  const { auditRows, browser, exportPdf, lockMap, outputs, db } = await openLockedMap();
  browser.takePicture = () => pngOf(VIEW.width, VIEW.height);
  await lockMap();
  // As earlier versions wrote it.
  db.db.exec('DROP TRIGGER qel_map_artifacts_append_only_update');
  // The trigger forbids updates of artifacts, so it has to go first. The picture's hash and size
  // stay as recorded, so the export passes the integrity check and loses only the close-ups.
  db.db.exec('UPDATE case_map_artifacts SET scene_json = \'{"version":2}\'');
  const answer = await exportPdf();
  assert.deepEqual([answer.ok, answer.closeUpsUnavailable], [true, true]);
  assert.match(String(outputs().saved), /Close-up unavailable: unsupported capture geometry\./);
  assert.equal(auditRows()[0]?.meta.closeUps, 'unavailable_unsupported_geometry');
});

describe('refuses to print', () => {
  type Workspace = Awaited<ReturnType<typeof openLockedMap>>;
  const unlock = ({ ask }: Workspace) => ask('caseMapState:set', { payload: { locked: false } });
  // Each act changes a freshly locked workspace before the export is asked for. The error has to
  // match, and no output may be left.
  const rows: readonly (readonly [what: string, act: (ws: Workspace) => unknown, error: RegExp])[] = [
    ['a map that is not locked', unlock, /^Lock the incident map view before exporting/],
    [
      'a map that is locked anew while the user chooses a place',
      (ws) => {
        // Locks again while the save dialog is open, when the export has already read its sheet.
        // The check after the dialog has to notice it.
        ws.saveDialog.whileOpen = () => ws.lockMap();
      },
      /^The Incident Map or workspace changed\. Reload and try again\.$/,
    ],
    [
      'a picture that somebody has changed',
      ({ snapshotFiles }) => {
        const [file = ''] = snapshotFiles();
        // Replaces the single byte at offset 40. The length stays the same and the first 33 bytes
        // are untouched, so neither the size nor the PNG header gives the change away, only the
        // hash.
        alterOriginal(file, fs.readFileSync(file).fill(1, 40, 41));
      },
      /no longer matches its recorded integrity baseline\.$/,
    ],
  ];
  for (const [what, act, error] of rows) {
    test(what, async () => {
      const workspace = await openLockedMap();
      await act(workspace);
      const answer = await workspace.exportPdf();
      assert.equal(answer.ok, false);
      assert.match(String(answer.error), error);
      assert.deepEqual(workspace.outputs(), {});
    });
  }
});
