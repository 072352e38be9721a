/*
 * Runs the heat-map export through its channel and checks the drawn page, the saved text, the
 * audit row and the progress events. The single test is a sequence on one workspace: items, cases
 * and the drawing hook of one step carry over to the next, so the expected counts depend on the
 * order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QelError } from '../../../shared/errors.ts';
import { setOfflineState } from '../../../shared/maps/provider-policy.ts';
import { openMapWorkspace, VIEW } from '../test-map-workspace.ts';

/**
 * The empty pin type must not show up in the description of the filters, which is expected to read
 * just `Theft`.
 */
const FILTERS = { pinTypes: ['theft', ''], radius: 70, intensity: 100, showPins: true, showLabels: false };

test('the PDF of the heat map counts what the host has stored, with the filters of the page', async () => {
  const { ask, auditRows, browser, db, lockMap, outputs, printed, sent } = openMapWorkspace();
  let drawn = '';
  browser.whileDrawing = ({ html }) => {
    drawn = String(html);
  };
  // Two pins match the filter, and `fire` does not. The circle added below is not counted either,
  // which leaves two plotted points.
  for (const [iconKey, weight] of [
    ['theft', 0],
    ['theft', null],
    ['fire', 9],
  ] as const) {
    db.addMapItem(1, { ...VIEW, iconKey, weight }, 'Ana');
  }
  db.addMapItem(1, { ...VIEW, type: 'circle', radiusM: 5 }, 'Ana');
  const exportMeta = { label: '<Vancouver>', width: 1000, visibleBounds: null };
  // `items` is a decoy from the page with one point. The count of 2 proves that the export reads
  // the database instead.
  const request = { view: VIEW, exportMeta, operationId: 'heat', items: [{ lat: 1, lng: 1 }] };
  const answer = await ask('globalHeatMap:exportPdf', { ...request, filters: FILTERS });
  assert.equal(answer.ok, true, JSON.stringify(answer));

  assert.match(drawn, /"label":"C-1 · Theft/);
  // Each tag becomes a bar together with the white space after it, so a label and its value are
  // separated by bars alone.
  const text = String(outputs().saved).replace(/<[^>]*>\s*/g, '|');
  assert.match(text, /&lt;Vancouver&gt;\|+Filtered: Theft\|/);
  assert.match(text, /Viewport: 49\.28000, -123\.12000 @ zoom 15/);
  assert.match(text, /Cases Represented\|+1\|.*Plotted Points\|+2\|.*Weighted Total\|+1\.4\|.*Hidden/s);
  assert.match(String(printed[0]?.picture), /heat-map\.png$/);
  const [row] = auditRows();
  assert.deepEqual([row?.message, row?.meta.itemCount], ['Global heat map PDF exported', 2]);
  assert.deepEqual(
    sent.map((event) => Object.values(event).join()),
    [
      'heat,destination-selected,Loading heat-map data,5',
      'heat,snapshot,Rendering heat-map snapshot,25',
      'heat,pdf,Building Global Heat Map PDF,70',
      'heat,saving,Saving Global Heat Map PDF,92',
      'heat,complete,Global Heat Map PDF saved,100',
    ],
  );

  // Fails the page that has a basemap and lets the second attempt without one succeed.
  browser.whileDrawing = ({ html }) => {
    if (String(html).includes('class="without-map"')) return;
    throw new QelError('QEL_MAP_RENDER_ERROR', 'Bad response code: 500');
  };
  await ask('globalHeatMap:exportPdf', { ...request, filters: FILTERS });
  assert.match(String(outputs().saved), /The map under the heat could not be drawn\./);

  browser.whileDrawing = () => undefined;
  setOfflineState({ enabled: false, hasGateway: false });
  await lockMap();
  const { id: workspaceId } = db.createMapWorkspace(1, { name: 'Roof', actor: 'Ana' });
  // This pin is added after the map state has changed. Once map data is available again, it is the
  // only one plotted, and the two earlier pins are reported as left out.
  db.addMapItem(1, { ...VIEW, workspaceId, iconKey: 'theft' }, 'Ana');
  setOfflineState({ enabled: false });
  await ask('globalHeatMap:exportPdf', { ...request, filters: FILTERS });
  const partly = String(outputs().saved).replace(/<[^>]*>\s*/g, '|');
  assert.match(partly, /2 pins drawn without a map are left out\..*Plotted Points\|+1\|/s);

  // The second case has a classification of its own, so the document now covers more than one.
  const secretId = db.createCase({ caseNo: 'C-2', classificationCode: 'CLASSIFIED', actor: 'Ana' });
  db.addMapItem(secretId, { ...VIEW, iconKey: 'theft' }, 'Ana');
  await ask('globalHeatMap:exportPdf', { ...request, filters: FILTERS });
  assert.match(String(outputs().saved), /MULTIPLE CLASSIFICATIONS/);

  // No pin has this type, so the answer is an error and not an empty document.
  const none = await ask('globalHeatMap:exportPdf', { ...request, filters: { pinTypes: ['siren'] } });
  assert.deepEqual(none, { ok: false, error: 'No heat-map points match the current filters.' });
});
