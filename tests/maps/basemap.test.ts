/*
 * Drives the basemap in a real page, with a local gateway as its map source or with none, and
 * watches what it reports, requests and shows. Each step changes the view or the source, waits for
 * the outcome, and then checks the canvas, the coverage notice or the requests. Events and
 * requests pile up in lists that are emptied on reading, so a check sees just what came since the
 * previous one, and leaving one out changes the next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { frameProjection, type MapView } from '../../app/src/shared/maps/projection.ts';
import { openMapTools } from './open-map.ts';
import { openMapGateway } from './test-gateway.ts';

const TOWN = { lat: 46.95, lng: 7.45, zoom: 13 };

/** Waits for the next outcome of a basemap: `ready`, or the message of a failure. */
async function outcome(page: Page): Promise<readonly string[]> {
  // Taking the events out makes the next call wait for a new one. Several that came together are
  // returned together, so comparing with `['ready']` also rules out a second report.
  await page.waitForFunction(() => mapTools.events.length > 0);
  return page.evaluate(() => mapTools.events.splice(0));
}

/**
 * Null means that the notice is hidden. If the element is missing altogether, `$eval` throws.
 */
const notice = (page: Page): Promise<string | null> =>
  page.$eval('.maps-offline-coverage', (element) => (element.checkVisibility() ? element.textContent : null));

/** What a page draws on a basemap uses its own projection, which must not be a pixel off. */
async function assertLinesUp(page: Page, view: MapView): Promise<void> {
  // A point away from the centre, since a wrong scale wouldn't show at the centre itself.
  const point = { lat: view.lat + 0.01, lng: view.lng - 0.02 };
  const { width, height, x, y } = await page.evaluate((given) => {
    const { clientWidth, clientHeight } = mapTools.map.getCanvas() as HTMLCanvasElement;
    return { width: clientWidth, height: clientHeight, ...mapTools.map.project(given) };
  }, point);
  const own = frameProjection(view, width, height)(point);
  assert.ok(Math.hypot(own.x - x, own.y - y) < 0.1, `${JSON.stringify(own)} is not ${x}, ${y}`);
}

test('a fresh installation has plain ground for its pins', async (t) => {
  const { page } = await openMapTools(t);
  // `void` drops the result of `drawMap`, so `evaluate` doesn't wait for it; `outcome` does the
  // waiting.
  await page.evaluate((town) => void mapTools.drawMap(town), TOWN);
  assert.deepEqual(await outcome(page), ['ready']);
  assert.equal(await notice(page), 'No offline map loaded');
});

test('draws the view that is asked for, and follows a change of the source', async (t) => {
  const gateway = await openMapGateway(t);
  const { page } = await openMapTools(t, gateway.environment);
  // The distinct datasets requested since the last call. URLs that name neither are left out.
  const datasets = () => [
    ...new Set(gateway.asked.splice(0).flatMap((url) => url.match(/overview|europe/) ?? [])),
  ];

  // The second view needs another dataset before the first one's style is there.
  await page.evaluate((town) => {
    // Both calls run in one `evaluate`, so no response can be handled between them.
    mapTools.drawMap({ lat: 0, lng: 0, zoom: 3 });
    mapTools.map.setView(town);
  }, TOWN);
  assert.deepEqual(await outcome(page), ['ready']);
  assert.ok(datasets().includes('europe'));
  assert.deepEqual(await page.evaluate(() => mapTools.map.getView()), TOWN);
  await assertLinesUp(page, TOWN);
  assert.equal(await notice(page), null);
  assert.equal(await page.evaluate((town) => mapTools.map.showsMapAt(town), TOWN), true);

  const far = { lat: 80, lng: 10, zoom: 3 }; // The pole is in sight.
  await page.evaluate((north) => mapTools.map.setView(north), far);
  assert.deepEqual(await outcome(page), ['ready']);
  await assertLinesUp(page, far);
  assert.deepEqual(datasets(), ['overview']);
  await page.evaluate((town) => mapTools.map.setView(town), TOWN);
  assert.deepEqual(await outcome(page), ['ready']);
  assert.ok(datasets().includes('europe'), 'The town is drawn again, although its archive is known.');

  await page.evaluate(() => mapTools.changeSource({ enabled: true }));
  assert.deepEqual(await outcome(page), ['ready']);
  assert.equal(await notice(page), 'No offline map loaded');
  // Holds only because the `datasets()` call above has emptied the list: the changed source must
  // not ask the gateway for anything.
  assert.deepEqual(gateway.asked, []);

  await page.evaluate(() => mapTools.changeSource());
  assert.deepEqual(await outcome(page), ['ready']);
  assert.equal(await notice(page), null);
});

test('tells a failure once, and leaves nothing of a basemap that is destroyed', async (t) => {
  const { page } = await openMapTools(t);
  await page.evaluate((town) => {
    mapTools.changeSource({ enabled: false }); // There is no gateway, so every request fails.
    mapTools.drawMap(town);
  }, TOWN);
  const failures = await outcome(page);
  // Many requests may fail for one view, but the page is to be told once.
  assert.equal(failures.length, 1);
  assert.match(failures.join(), /502/);
  assert.equal(await page.evaluate((town) => mapTools.map.showsMapAt(town), TOWN), false);

  const left = await page.evaluate(() => {
    const { map } = mapTools;
    // Looked up before `destroy`, because the canvas that leads to it is gone afterwards.
    const container = map.getCanvas()?.closest('.maplibregl-map');
    map.destroy();
    // A second `destroy` and a late `setView` must neither throw nor bring anything back.
    map.destroy();
    map.setView({ lat: 0, lng: 0, zoom: 3 });
    return [container?.childElementCount, map.getCanvas() ?? null, map.loaded()];
  });
  // The container itself was found and is now empty; a failed lookup wouldn't give 0.
  assert.deepEqual(left, [0, null, false]);
});
