/*
 * Drives the signed-in application through one long story in which six items are drawn under
 * changing map data, and reads after each stage which of them show coordinates. The stages build
 * on each other: first no map, then a loaded package, then a building plan that gets moved and
 * saved, and finally no package again. `place` draws a pin through the page, and `told` reads the
 * answers back from the tooltips. Timers in the page run only when a helper passes time, so waits
 * are explicit.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pngOf } from '../../app/src/ipc/maps/test-map-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { fill, newestToast, openSettings, press, textsOf } from '../settings/open-settings.ts';
import { openSignedIn } from '../signed-in.ts';
import { drawnMap, TEST_KEYS, writeMapPackage } from './map-package.ts';

declare const qelApi: QelApi;

test('coordinates are told where there was a map under an item, whatever map data there is now', async (t) => {
  const folder = newFolder('places');
  const [keys, plan] = [join(folder, 'keys.json'), join(folder, 'flat.png')];
  writeFileSync(keys, JSON.stringify(TEST_KEYS));
  writeFileSync(plan, pngOf(1200, 800));
  const town = await writeMapPackage(join(folder, 'town.qelmap'), { files: drawnMap() });
  const { page, answerDialogs } = await openSignedIn(t, { environment: { KESTRUNE_MAP_KEYS: keys } });
  await page.setViewport({ width: 1300, height: 800 });
  await page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary' });
    // Both corners lie inside the bounds of the test package's town. The rectangle comes in
    // through the bridge instead of being drawn on the page, and its answer follows the map data
    // of the moment: false, then true, then false again at the end.
    const corner = { lat: 46.945, lng: 7.44, lat2: 46.951, lng2: 7.455 };
    await qelApi.caseMapItemAdd(caseId, { type: 'rect', label: 'Of an earlier version', ...corner });
  });
  await press(page, '#nav-cases');
  await press(page, '#allcases-tbody [data-case-id]');

  const canvas = async () => page.$eval('#maps-items', (one) => one.getBoundingClientRect().toJSON());
  const openMap = async () => {
    await press(page, '#nav-maps');
    await passTime(page, 500);
    await page.waitForSelector('#maps-tile-layer canvas');
  };
  const place = async (label: string, x: number, y: number) => {
    // The rectangle is read again for each pin, so that x and y count from the layer's present
    // corner even if the layout has shifted.
    const { left, top } = await canvas();
    await page.click('#maps-mode-grid [data-mode="pin"]');
    await fill(page, { '#maps-label-input': label });
    await page.mouse.click(left + x, top + y);
    await settled(page);
  };
  /** Each pin, and whether the page tells its coordinates. */
  const told = async () => {
    const answers: Record<string, boolean> = {};
    for (const row of await page.$$('#maps-item-list .list-row')) {
      await row.focus();
      const label = await row.$eval('.list-row-title', ({ textContent }) => textContent ?? '');
      const [tooltip] = await textsOf(page, '#maps-item-tooltip');
      // A tooltip that is neither coordinates nor the known sentence fails at once. Without this
      // check it would count as false below.
      assert.match(tooltip ?? '', /^(46\.9\d+, 7\.4\d+|Drawn without a map)/);
      answers[label] = /^46/.test(tooltip ?? '');
    }
    return answers;
  };

  await openMap();
  await place('On plain ground', 200, 200);
  assert.deepEqual(await told(), { 'Of an earlier version': false, 'On plain ground': false });

  await openSettings(page, 'maps');
  // The answer has to be queued before the press that opens the dialog.
  answerDialogs(town);
  await press(page, '#offline-maps-load');
  assert.equal(await newestToast(page), 'Map loaded.');
  await press(page, '#offline-maps-enabled');
  await openMap();
  await place('On a street', 300, 200);

  answerDialogs([plan]);
  await page.click('#maps-plan-menu');
  await page.select('#maps-plan-mode-select', 'interior');
  await page.click('#maps-plan-import');
  // The pins that follow belong on the plan, so its import has to be stored first.
  await page.waitForFunction(() =>
    document.querySelector('#maps-plan-status')?.textContent?.endsWith('Saved'),
  );
  const { left, top, height } = await canvas();
  await place('Sofa', 250, height / 2);
  await page.select('#maps-plan-mode-select', 'geographic');
  await place('Lamp', 200, height / 2 + 40);
  const beforeSaving = await told();
  assert.deepEqual([beforeSaving.Sofa, beforeSaving.Lamp], [false, false]);
  await page.click('#maps-mode-grid [data-mode="select"]');
  // The drag goes 40 pixels right and 20 down. It starts 80 pixels below Sofa's height, away from
  // both pins, so it takes hold of neither.
  await page.mouse.move(left + 250, top + height / 2 + 80);
  await page.mouse.down();
  await page.mouse.move(left + 290, top + height / 2 + 100, { steps: 3 });
  await page.mouse.up();
  await page.select('#maps-plan-mode-select', 'interior');
  await press(page, '#maps-plan-save');
  await place('Bed', 330, height / 2 + 40);
  // With the plan, what was drawn on it before has got a place, too.
  const known = {
    'Of an earlier version': true,
    'On plain ground': false,
    'On a street': true,
    Sofa: true,
    Lamp: true,
    Bed: true,
  };
  assert.deepEqual(await told(), known);

  answerDialogs('Remove map files');
  await openSettings(page, 'maps');
  await press(page, '#offline-maps-remove');
  await openMap();
  // Pins keep the answer they had, though the package is gone. Only the rectangle changes back.
  assert.deepEqual(await told(), { ...known, 'Of an earlier version': false });
  await press(page, '#nav-global-heatmap');
  // Four pins have coordinates (On a street, Sofa, Lamp, Bed) and On plain ground has none. The
  // rectangle is in neither number.
  assert.deepEqual(await textsOf(page, '#ghm-summary'), [
    '4 plotted points from 1 case. 1 pin drawn without a map is left out.',
  ]);
});
