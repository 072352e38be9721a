/*
 * Tests the heat-map page against a fake workspace that answers two requests, one for the items
 * and one for the PDF. Both answers come from a `host` object that a test changes while the page
 * is open, and the page sees a change when it next asks, by a refresh, a retry or by being opened
 * again. The tests then read the page's texts, and in one case the pixels of the heat. The pins
 * are made so that time, date, case, kind and weight each split them in a known way.
 */
import assert from 'node:assert/strict';
import { describe, type TestContext, test } from 'node:test';
import type { GlobalHeatMapItem } from '../../app/src/shared/cases/map-records.ts';
import { passTime, settled } from '../open-app.ts';
import { openWorkspace } from '../page/fake-workspace.ts';
import { openPageModules } from '../page/open-page-modules.ts';
import { newestToast, submit, textsOf } from '../settings/open-settings.ts';
import { ADMIN, signIn } from '../signed-in.ts';

/**
 * The bar lies west of the market. The test of the PDF needs this order to check that the exported
 * part of the map holds both.
 */
const BAR = { lat: 46.95, lng: 7.43 };
const MARKET = { lat: 46.94, lng: 7.47 };

/**
 * The count runs on through all tests of the module, so no two pins share an id, not even those
 * that a test adds later.
 */
let newestId = 0;
/**
 * By default a pin belongs to case 1 and lies at the bar, one minute before midnight. The given
 * fields are spread last and win over all defaults, the place included.
 */
const pin = (given: Partial<GlobalHeatMapItem>): GlobalHeatMapItem => ({
  id: ++newestId,
  type: 'pin',
  label: '',
  iconKey: 'theft',
  iconSize: 'medium',
  weight: null,
  lockedWithoutMap: null,
  drawnOnMap: null,
  createdAt: '2026-01-05T10:00:00.000Z',
  updatedAt: '',
  caseId: 1,
  caseNo: 'C-1',
  caseTitle: '<b>Bar fight',
  caseType: 'Assault',
  casePriority: 'HIGH',
  incidentStartAt: '2026-03-31T23:59:00',
  incidentEndAt: '',
  reportedAt: '',
  openedAt: '',
  ...BAR,
  ...given,
});
/**
 * The empty texts make the page show its substitutes, such as "Untitled" and "No priority".
 */
const BY_DAY = { caseId: 2, caseNo: '', caseTitle: '', caseType: '', casePriority: '', ...MARKET };

/** Opens the heat map over two pins by night and three by day, with a host that the test can let refuse. */
async function openHeatMap(t: TestContext) {
  // The handlers below read this object anew at each request, which is why a test can change it
  // after the page has opened.
  const host = {
    items: [
      pin({}),
      pin({ weight: 2.5 }),
      ...['camera', 'man', 'woman'].map((iconKey) =>
        pin({ ...BY_DAY, iconKey, incidentStartAt: '2026-04-01T12:00:00' }),
      ),
      pin({ type: 'circle' }),
    ],
    fails: false,
    /** The part of the map that each PDF was to show. */
    exported: [] as ({ readonly west: number; readonly east: number } | null)[],
    exportAnswer: { ok: false, reason: 'cancelled' } as object | Promise<object>,
  };
  const { page } = await openPageModules(
    t,
    openWorkspace({
      'globalHeatMap:items'() {
        if (host.fails) throw new Error('The database is busy.');
        return host.items;
      },
      'globalHeatMap:exportPdf'({ exportMeta }) {
        // The request is noted before it is answered, so it counts even while its answer is still
        // pending.
        host.exported.push((exportMeta as { visibleBounds: (typeof host.exported)[number] }).visibleBounds);
        return host.exportAnswer;
      },
    }),
  );
  await page.setViewport({ width: 1100, height: 700 });
  await signIn(page, ADMIN);
  // Also used when the page is already open, to make it fetch the items again.
  const open = async () => {
    await page.click('#nav-global-heatmap');
    await settled(page);
  };
  await open();
  return {
    page,
    host,
    open,
    async click(selector: string) {
      await page.click(selector);
      await settled(page);
    },
    textOf: async (id: string) => (await textsOf(page, `#${id}`)).join(),
    isShown: (selector: string) => page.$eval(selector, (element) => element.checkVisibility()),
    /** Waits until the middle of the map has the strongest heat. */
    waitForHeat: () =>
      page.waitForFunction(() => {
        // The strongest heat is full red with little green and clearly opaque. While the canvas is
        // missing the result is undefined, and the wait goes on.
        const canvas = document.querySelector<HTMLCanvasElement>('#ghm-heat-layer');
        const middle = canvas?.getContext('2d')?.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data;
        return middle && middle[0] === 255 && Number(middle[1]) < 80 && Number(middle[3]) > 130;
      }),
  };
}

describe('the Global Heat Map', () => {
  test('shows where it is worst by night, and whose incidents these are', async (t) => {
    const { page, click, textOf, waitForHeat } = await openHeatMap(t);
    // The host gives six items, but the circle is no pin and is not counted.
    assert.equal(await textOf('ghm-summary'), '5 plotted points from 2 cases.');
    // Two points stand before three because their weight is greater. One of them has the weight
    // 2.5, so the one without a weight of its own still adds about 1.4. The `<b>` must appear as
    // plain text, not as markup.
    assert.deepEqual(await textsOf(page, '#ghm-top-cases > li'), [
      'C-1 · <b>Bar fightAssault · HIGH · 2 points · weight 3.9',
      'Case · UntitledNo type · No priority · 3 points · weight 2.6',
    ]);
    // The time filter keeps the pins of 23:59 and drops those of 12:00, which leaves one case.
    await click('#ghm-time-enabled');
    assert.equal(await textOf('ghm-summary'), '2 plotted points from 1 case.');
    await click('#ghm-fit-topbar');
    // Hotspots are counted in painted heat, so the heat has to be there before the number is read.
    // Both remaining pins lie at the same spot, hence the closest zoom and a single hotspot.
    await waitForHeat();
    assert.equal(await textOf('ghm-hotspots-label'), 'Hotspots at Zoom 19');
    assert.equal(await textOf('ghm-hotspots'), '1');
  });

  test('counts hotspots only in heat that was painted, and tells when none comes', async (t) => {
    const { page, open, click, textOf, isShown } = await openHeatMap(t);
    // Until there is a count the field shows a dash, so a digit tells that the heat has been
    // painted.
    const counted = () =>
      page.waitForFunction(() => /\d/.test(document.querySelector('#ghm-hotspots')?.textContent ?? ''));
    await counted();
    // A worker that a policy forbids is held for ever.
    await page.evaluate(() => {
      // The real class is kept inside the function that is put on `window`, and a later step calls
      // it to undo the replacement. The class in between takes messages but never answers or
      // reports an error, so only the passing of time can reveal it.
      const { Worker } = window;
      class Held extends EventTarget {
        postMessage() {}
        terminate() {}
      }
      Object.assign(window, { Worker: Held, allowWorkers: () => Object.assign(window, { Worker }) });
    });
    // Leaving and coming back makes the page paint again, now with the held worker.
    await page.click('#nav-dashboard');
    await open();
    // At first the page shows neither a number nor a failure, as the worker might just be slow.
    // The failure comes only after the time that passes next.
    assert.deepEqual([await textOf('ghm-hotspots'), await isShown('#ghm-failure')], ['—', false]);
    await passTime(page, 20_000);
    assert.match(await textOf('ghm-failure-text'), /^The heat could not be painted\. .*administrator/);
    assert.equal(await textOf('ghm-hotspots'), '—');

    await page.evaluate('allowWorkers()');
    // The retry must get a new worker; one kept from before would still be held.
    await click('#ghm-failure button');
    await counted();
    assert.equal(await isShown('#ghm-failure'), false);
  });

  test('takes only whole dates and valid times, and says when nothing is left', async (t) => {
    const { page, click, textOf, isShown } = await openHeatMap(t);
    const counts: string[] = [];
    await page.focus('#ghm-date-to');
    // The year is typed digit by digit, and a date field may already report years such as 0002 or
    // 0202 on the way. Filtering by those would leave 0 points, a third value in the list. The
    // complete date keeps the two pins of 23:59 on that last day.
    for (const key of '03312026') {
      await page.keyboard.type(key);
      counts.push(await textOf('ghm-points'));
    }
    assert.deepEqual([...new Set(counts)], ['5', '2']);

    await click('#ghm-time-enabled');
    await submit(page, { '#ghm-time-from': '7:05' });
    // The valid 7:05 is completed to 07:05. The refused 24:00 must not stay in the field, which
    // goes back to the last valid time.
    await submit(page, { '#ghm-time-from': '24:00' });
    assert.equal(await newestToast(page), 'Enter a valid 24-hour time such as 18:30.');
    assert.equal(await page.$eval('#ghm-time-from', (field) => (field as HTMLInputElement).value), '07:05');
    // The date filter is still set, so the pins of April are out, and those of 23:59 lie outside
    // 07:05 to 12:00. Nothing is left.
    await submit(page, { '#ghm-time-to': '12:00' });
    assert.equal(await textOf('ghm-empty-title'), 'No points match the current filters');
    assert.ok(await isShown('#ghm-empty'));
  });

  test('shows every kind of pin until the user has chosen some, and then keeps the choice', async (t) => {
    const { page, host, click, open, textOf } = await openHeatMap(t);
    await click('#ghm-pin-types > summary');
    // Man and woman count as one kind, so the four icons make three entries.
    assert.deepEqual(await textsOf(page, '#ghm-pin-type-list label'), ['Person', 'Theft', 'Camera']);
    // Person and camera vanish with case 2, and fire is new. As the user has chosen nothing yet,
    // fire is shown at once.
    host.items = [pin({ iconKey: 'fire' }), ...host.items.filter(({ caseId }) => caseId === 1)];
    await open();
    assert.equal(await textOf('ghm-pin-types-summary'), '2 of 2 selected');
    assert.equal(await textOf('ghm-points'), '3');
    // This click takes fire out and so is the first choice of the user. The siren that comes next
    // therefore stays unselected, and only the two thefts are shown.
    await click('#ghm-pin-type-list input[value="fire"]');
    host.items = [pin({ iconKey: 'siren' }), ...host.items];
    await open();
    assert.equal(await textOf('ghm-pin-types-summary'), '1 of 3 selected');
    assert.equal(await textOf('ghm-points'), '2');
    await click('[data-qel-action="ghm-all-types"]');
    assert.equal(await textOf('ghm-points'), '4');
    // A pin that was locked without a map is left out, but the summary has to say so: of four
    // pins, three are plotted.
    host.items = host.items.map((item) => ({ ...item, lockedWithoutMap: item.iconKey === 'siren' ? 1 : 0 }));
    await open();
    assert.match(
      await textOf('ghm-summary'),
      /^3 plotted points .* 1 pin drawn without a map is left out\.$/,
    );
    await click('[data-qel-action="ghm-no-types"]');
    assert.equal(await textOf('ghm-points'), '0');
  });

  test('tells a failure from an empty map, and forgets everything with the session', async (t) => {
    const { page, host, click, textOf, isShown } = await openHeatMap(t);
    host.fails = true;
    await click('#ghm-refresh');
    assert.match(await textOf('ghm-failure-text'), /^Loading the heat-map data .*busy/);
    // A failed refresh leaves the old points in place and must not pass for an empty map.
    assert.deepEqual([await textOf('ghm-points'), await isShown('#ghm-empty')], ['5', false]);
    host.fails = false;
    host.items = [];
    await click('#ghm-failure button');
    assert.deepEqual([await isShown('#ghm-failure'), await isShown('#ghm-empty')], [false, true]);
    // A map without data has another title than one whose filters match nothing.
    assert.equal(await textOf('ghm-empty-title'), 'No mapped case data yet');

    host.items = [pin({})];
    await click('#ghm-refresh');
    await click('#ghm-time-enabled');
    // The data and the filters must both go, or the next user would see traces of the last one.
    await page.evaluate(() => pageModules.forgetSession());
    assert.deepEqual(
      [await textOf('ghm-points'), await textOf('ghm-top-cases')],
      ['0', 'No cases match the current filters.'],
    );
    assert.equal(await page.$eval('#ghm-time-enabled', (box) => (box as HTMLInputElement).checked), false);
  });

  test('asks for a PDF of what it shows, once at a time', async (t) => {
    const { page, host, click, textOf } = await openHeatMap(t);
    let finish = (_answer: object) => {};
    // A promise runs its function at once, so `finish` is set before the first press. The answer
    // stays pending during both presses, and the second one must not reach the host.
    host.exportAnswer = new Promise((resolve) => {
      finish = resolve;
    });
    const press = () => page.$eval('#ghm-export-pdf-topbar', (button) => (button as HTMLElement).click());
    await press();
    await press();
    finish({ ok: false, reason: 'cancelled' });
    await settled(page);
    assert.equal(host.exported.length, 1);
    const { west = 0, east = 0 } = host.exported[0] ?? {};
    assert.ok(west < BAR.lng && east > MARKET.lng);
    // Cancelling is the user's own decision and brings no message.
    assert.equal((await page.$$('.toast')).length, 0);

    // The loop makes twelve clicks. Zoomed out this far, the page sends null in place of bounds.
    for (let zoom = 13; zoom > 1; zoom--) await page.click('#ghm-zoom-out');
    host.exportAnswer = { ok: false, error: 'The disk is full.' };
    await press();
    assert.equal(await newestToast(page), 'The disk is full.');
    assert.equal(host.exported[1], null);

    await passTime(page, 20_000);
    await click('#ghm-pin-types > summary');
    await click('[data-qel-action="ghm-no-types"]');
    await press();
    assert.equal(await newestToast(page), 'No heat-map points match the current filters.');
    // Without points the page refuses by itself: the host still has only the two earlier requests.
    assert.deepEqual([host.exported.length, await textOf('ghm-points')], [2, '0']);
  });
});
