/*
 * Drives the Incident Map with a real mouse and keyboard and compares what the page shows with
 * what its database holds. Each test opens its own map, often after `prepare` has filled the
 * database, and reads the stored items with `items()`. `pointAt` turns a place on the canvas into
 * coordinates, and `labelAt` tells what is drawn at a place, so drawing and storing can be checked
 * apart. A test sets `host.hold` to make the host refuse a change, by throwing, or answer it late,
 * by a promise. A hold stays in force until the test replaces it.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { PLACEMENT } from '../../app/src/ipc/maps/test-map-workspace.ts';
import type { MapPoint } from '../../app/src/shared/cases/map-records.ts';
import { MAP_DEFAULT_VIEW } from '../../app/src/shared/maps/fitted-view.ts';
import { createMapFrame } from '../../app/src/shared/maps/map-frame.ts';
import { metersBetweenLatLng, worldWidth } from '../../app/src/shared/maps/projection.ts';
import { passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { takePictures } from '../pictures.ts';
import { fill, newestToast, press, textsOf } from '../settings/open-settings.ts';
import { type IncidentMap, openIncidentMap, type Place } from './open-incident-map.ts';

/** Rounded to centimetres, which is finer than a pixel. */
const rounded = (value: number) => Math.round(value * 1e6) / 1e6;
/**
 * Makes items, corners and computed places comparable: only the two coordinates remain, rounded,
 * so that tiny differences in the arithmetic don't count.
 */
const pointOf = ({ lat, lng }: { lat: number; lng: number }) => [rounded(lat), rounded(lng)];
const openPopovers = ({ page }: IncidentMap) =>
  page.$$eval('[popover]', (all) => all.filter((one) => one.matches(':popover-open')).map(({ id }) => id));

/**
 * Describes a plan's picture for the tests that publish a plan directly in the database. The size
 * of 4 by 3 matches the factor 0.75 with which the zoom of a plan is computed further down.
 */
const PLAN_SOURCE = {
  sourceOriginalName: 'roof.png',
  sourceRelativePath: 'map-plans/case-1/p/roof.png',
  sourceSha256: 'a'.repeat(64),
  sourceSizeBytes: 9,
  sourceMime: 'image/png',
  sourceWidthPx: 4,
  sourceHeightPx: 3,
};

describe('the Incident Map', () => {
  test('stores each drawing as it was drawn, and goes on in the right tool', async (t) => {
    const map = await openIncidentMap(t);
    const { page, items, pointAt, choose } = map;
    // A circle, box or arrow leaves its tool active for the next one, while a field of view hands
    // over to the cursor.
    const drawings: [mode: string, next: string, label: string][] = [
      ['circle', 'circle', 'Circle 1'],
      ['rect', 'rect', 'Box 1'],
      ['arrow', 'arrow', 'Arrow 1'],
      ['fov', 'select', 'Field of View 1'],
    ];
    const [from, to]: [Place, Place] = [
      [100, 150],
      [260, 240],
    ];
    for (const [mode, next, label] of drawings) {
      await choose(mode);
      await map.drag(from, to);
      // New items are added at the end, so the last one is the one just drawn.
      const item = items().at(-1);
      assert.deepEqual(
        [item?.type, item?.label, item && pointOf(item)],
        [mode, label, pointOf(pointAt(from))],
      );
      if (mode === 'circle') {
        // A circle stores its centre and a radius in metres, not the point where the mouse was
        // released. The other shapes store that point as their second one.
        const radius = metersBetweenLatLng(pointAt(from), pointAt(to));
        assert.equal(Math.round(item?.radiusM ?? 0), Math.round(radius));
      } else {
        assert.deepEqual([rounded(item?.lat2 ?? 0), rounded(item?.lng2 ?? 0)], pointOf(pointAt(to)));
      }
      assert.equal(await page.$eval('#maps-canvas', (canvas) => canvas.getAttribute('data-mode')), next);
    }

    await choose('rect');
    // The way is 6 by 8 pixels, so 10 in a straight line, and still counts as a click that
    // slipped.
    await map.drag([300, 300], [306, 308]);
    assert.equal(items().length, 4, 'A press that hardly moves draws nothing.');

    await choose('pin');
    await fill(page, { '#maps-label-input': '  Entry point ' });
    await page.select('#maps-icon-select', 'theft');
    await map.click([400, 120]);
    const pin = items().at(-1);
    // The label loses the spaces around it, and the chosen icon decides both the category and the
    // weight.
    assert.deepEqual(
      [pin?.label, pin?.iconKey, pin?.category, pin?.weight, pin && pointOf(pin)],
      ['Entry point', 'theft', 'theft', 1.35, pointOf(pointAt([400, 120]))],
    );

    await choose('path');
    const corners: Place[] = [
      [350, 400],
      [420, 450],
      [500, 430],
    ];
    for (const corner of corners) await map.click(corner);
    // A path has no fixed number of corners, so it takes the Enter key or the button used below to
    // end it.
    await page.keyboard.press('Enter');
    await settled(page);
    assert.deepEqual(items().at(-1)?.pathPoints.map(pointOf), corners.map(pointAt).map(pointOf));
    assert.deepEqual(await textsOf(page, '#maps-item-list .list-row-title'), [
      'Circle 1',
      'Box 1',
      'Arrow 1',
      'Field of View 1',
      'Entry point',
      'Path 1',
    ]);
    await page.click('#maps-label-input'); // Its automatic label is selected.
    await page.keyboard.type('Escape route');
    // Typing is stored without a button, after a short pause.
    await passTime(page, 400);
    assert.equal(items().at(-1)?.label, 'Escape route');

    await choose('path');
    // The events are made by hand, so there is no real pointer to capture and the canvas's method
    // is replaced; otherwise it would throw.
    await page.$eval('#maps-items', (element) => {
      element.setPointerCapture = () => {}; // The browser knows of no such pointer.
      const { left, top } = element.getBoundingClientRect();
      // This makes 201 presses, one more than allowed. Each lies one pixel to the right of the
      // last and changes its height by one, so no two fall on the same spot. The last is refused,
      // and the 200 before it are kept.
      for (let point = 0; point <= 200; point++) {
        const at = { clientX: left + 50 + point, clientY: top + 300 + (point % 2) };
        element.dispatchEvent(new PointerEvent('pointerdown', { ...at, isPrimary: true, button: 0 }));
      }
    });
    assert.match((await newestToast(page)) ?? '', /^A path has at most 200 points\./);
    await page.click('#maps-finish-path');
    await settled(page);
    assert.equal(items().at(-1)?.pathPoints.length, 200);
  });

  test('an item is moved by as much as the pointer, and returns when the host refuses', async (t) => {
    const map = await openIncidentMap(t, {
      prepare: (db) => {
        const { lat, lng } = MAP_DEFAULT_VIEW;
        db.addMapItem(
          1,
          { type: 'rect', label: 'Yard', lat, lng, lat2: lat - 0.002, lng2: lng + 0.004 },
          'Ada',
        );
      },
    });
    const { page, items, host, choose } = map;
    // The fitted view differs from the default one, but not the box's place relative to the pointer.
    const box = await findBox(map);
    const [before] = items();
    await choose('select');
    await map.drag(box, [box[0] + 60, box[1] + 40]);
    assert.equal(await map.labelAt([box[0] + 60, box[1] + 40]), 'Yard');
    assert.equal(await newestToast(page), 'Map item moved');
    const [moved] = items();
    // The difference between the two latitudes is the box's height. It stays the same only if both
    // corners were moved by the same amount.
    const height = (item = before) => rounded((item?.lat ?? 0) - (item?.lat2 ?? 0));
    assert.equal(height(moved), height(before));
    assert.notEqual(moved?.lat, before?.lat);

    // Ben's change goes straight into the database, and the page isn't told. Its next move thus
    // starts from an old state and must be refused, or it would overwrite what Ben has stored.
    const corrected = { lng: (moved?.lng ?? 0) + 0.00001 };
    map.db.updateMapItem(1, moved?.id ?? 0, corrected, 'Ben');
    await map.drag([box[0] + 60, box[1] + 40], box);
    assert.match((await newestToast(page)) ?? '', /^“Yard” has been moved \(Ben, /);
    const [now] = items();
    assert.equal(now?.lng, corrected.lng);

    // Here the move is refused by an error. The box has to jump back on the screen, and the
    // database must stay as it was.
    host.hold = () => {
      throw new Error('The database is busy.');
    };
    await map.drag([box[0] + 60, box[1] + 40], [box[0], box[1] + 150]);
    assert.equal(await newestToast(page), 'Unable to move the map item.');
    assert.equal(await map.labelAt([box[0] + 60, box[1] + 40]), 'Yard');
    assert.deepEqual(items(), [now]);
  });

  test('Escape during a drag puts back what was dragged, and what was selected looks like the others again', async (t) => {
    const { lat, lng } = MAP_DEFAULT_VIEW;
    const map = await openIncidentMap(t, {
      prepare: (db) => db.addMapItem(1, { label: 'Door', iconKey: 'theft', lat, lng }, 'Ada'),
    });
    const { page, items, choose } = map;
    const before = items();
    const { width, height } = await page.$eval('#maps-items', (one) => one.getBoundingClientRect().toJSON());
    // The pin is the only item, so the map opens with it in the middle of the canvas.
    const door: Place = [width / 2, height / 2];
    const away: Place = [width / 2 + 90, height / 2 + 60];
    // With the three tools the same gesture would move the pin, move the map or draw a box. After
    // a cancelled drag none of that may remain, so the pin must be found at its old place and
    // nowhere near the pointer.
    const drags: [mode: string, from: Place][] = [
      ['select', door],
      ['pan', [80, 200]],
      ['rect', [80, 200]],
    ];
    for (const [mode, from] of drags) {
      await choose(mode);
      await map.drag(from, away, { isCancelled: true });
      assert.deepEqual([await map.labelAt(door), await map.labelAt(away)], ['Door', ''], mode);
    }
    assert.deepEqual(items(), before);

    const picture = () =>
      page.$eval('#maps-items', async (canvas) => {
        // The picture is read after two frames, when the last change has been drawn.
        for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
        return (canvas as HTMLCanvasElement).toDataURL();
      });
    await choose('select');
    await map.click([80, 200]);
    // Fitting the items before both pictures gives them the same view, so a difference comes from
    // the selection alone.
    await page.click('#maps-fit-items');
    const unselected = await picture();
    await map.click(door);
    await page.click('#maps-fit-items');
    // The comparison is done inside `assert.ok`, as a failing `assert.equal` would print two whole
    // pictures as text.
    assert.ok((await picture()) !== unselected);
    await map.click([80, 200]);
    assert.ok((await picture()) === unselected, 'The pin still looks selected.');
  });

  test('the map moves as far as the pointer, also where its ground is drawn slowly', async (t) => {
    const { lat, lng } = MAP_DEFAULT_VIEW;
    const map = await openIncidentMap(t, {
      prepare: (db) => db.addMapItem(1, { label: 'Door', lat, lng }, 'Ada'),
    });
    const { page } = map;
    const { width, height } = await page.$eval('#maps-items', (one) => one.getBoundingClientRect().toJSON());
    await map.choose('pan');
    // The ground must have its canvas before the clock is changed, or no slow drawing of it would
    // be tested.
    await page.waitForSelector('#maps-tile-layer canvas');
    await page.evaluate(() => {
      // The bound copy is needed because the clock's method fails when it is called without its
      // object. The first call adds nothing, the second 100 ms and the third 200 ms, so any two
      // readings are at least 100 ms apart.
      const now = performance.now.bind(performance);
      let calls = 0;
      performance.now = () => now() + 100 * calls++; // Each frame seems to take 100 ms.
    });
    let door: Place = [width / 2, height / 2];
    // Each drag starts at the same place beside the pin, and only the distance counts. The pin's
    // expected place adds up: 140 and 20 from the start, then -60 and 140, then 90 and 40.
    for (const [x, y] of [
      [140, 20],
      [-200, 120],
      [150, -100],
    ] as const) {
      const to: Place = [door[0] + x, door[1] + y];
      await map.drag([100, 200], [100 + x, 200 + y]);
      // The old place must be empty as well, otherwise a drawing left behind would go unnoticed.
      assert.deepEqual([await map.labelAt(to), await map.labelAt(door)], ['Door', ''], `${x}, ${y}`);
      door = to;
    }
  });

  test('nothing lands in another case, and nothing typed is lost, however late the host answers', async (t) => {
    const map = await openIncidentMap(t);
    const { page, items, host, choose } = map;
    // An empty function until the host is asked; from then on it lets the pending answer through.
    // Calling it too early would do nothing, and the answer would stay held.
    let release = () => {};
    host.hold = () =>
      new Promise<void>((resolve) => {
        release = resolve;
      });
    /** Like `map.click`, but without waiting for the answer. */
    const drop = async (place: Place) => {
      await choose('pin');
      await page.mouse.click(...map.inWindow(place));
    };
    await drop([200, 200]);
    // The label is typed before the host has confirmed the pin. The late answer brings the
    // automatic label, which must not replace the typed one.
    await fill(page, { '#maps-label-input': 'Tool found' });
    release();
    await settled(page);
    assert.equal(
      await page.$eval('#maps-label-input', (field) => (field as HTMLInputElement).value),
      'Tool found',
    );
    // With nothing to wait for, the host answers at once again, so the typed label can be stored
    // after its pause.
    host.hold = () => undefined;
    await passTime(page, 400);
    assert.deepEqual(
      items().map(({ label }) => label),
      ['Tool found'],
    );
    await map.click([200, 190]); // Opens its editor.

    host.hold = () =>
      new Promise<void>((resolve) => {
        release = resolve;
      });
    await drop([250, 250]);
    // Choosing the tool again while the second pin is pending makes the field belong to the next
    // pin. So the pending one gets its automatic label, and "Camera 2" goes to the one that is
    // dropped after it.
    await choose('pin');
    await fill(page, { '#maps-label-input': 'Camera 2' });
    release();
    await settled(page);
    host.hold = () => undefined;
    await map.click([350, 250]);
    assert.deepEqual(
      items().map(({ label }) => label),
      ['Tool found', 'Pin 1', 'Camera 2'],
    );

    host.hold = () =>
      new Promise<void>((resolve) => {
        release = resolve;
      });
    // The case is changed while the fourth pin still waits for its answer. The pin belongs to the
    // case in which it was dropped.
    await drop([300, 300]);
    await page.evaluate(() => pageModules.perform('setActiveCase', 2));
    await page.waitForFunction(
      () => document.querySelector('#maps-selection-summary')?.textContent === '0 items on map',
    );
    release();
    await settled(page);
    // The answer arrives when case 2 is already open. The pin must be stored in case 1, which then
    // has four, and case 2 must neither store nor show it.
    assert.deepEqual([items(1).length, items(2).length], [4, 0]);
    // The whole markup of the view is searched, so that nothing of the first case remains in
    // hidden parts or attributes either.
    assert.doesNotMatch(await page.$eval('#view-maps', (view) => view.outerHTML), /Tool found/);
    assert.equal(
      await page.$eval('#maps-selection-summary', ({ textContent }) => textContent),
      '0 items on map',
    );
  });

  test('a refused edit stays until it is stored or discarded, and keeps its map open', async (t) => {
    const map = await openIncidentMap(t, {
      prepare(db) {
        db.addMapItem(1, { label: 'Door', lat: 49.28, lng: -123.12 }, 'Ada');
        db.createMapWorkspace(1, { name: 'Second floor', actor: 'Ada' });
      },
    });
    const { page, items, host } = map;
    const banner = () => page.$eval('#maps-draft-recovery-message', ({ textContent }) => textContent ?? '');
    // The second map was created last and is the last in the list; its value is needed to switch
    // to it.
    const second = await page.$eval('#maps-workspace-select option:last-child', (option) =>
      option.getAttribute('value'),
    );
    await page.click('#maps-item-list .list-row');
    // Escape closes the editor that the click has opened, but the pin stays selected, so its label
    // can be edited.
    await page.keyboard.press('Escape');
    host.hold = () => {
      throw new Error('Unlock the Incident Map before changing map items.');
    };
    await page.type('#maps-label-input', ' B');
    await passTime(page, 400);
    // The banner has to name the case, the item and the reason, since the user may have moved on
    // when the refusal comes.
    assert.match(await banner(), /Case Warehouse burglary, .*, Door B: Save failed: Unlock the Incident Map/);
    // Switching would drop the edit that is not stored yet, so the map stays and the field keeps
    // its text.
    await page.select('#maps-workspace-select', second ?? '');
    await settled(page);
    assert.equal(
      await page.$eval('#maps-label-input', (field) => (field as HTMLInputElement).value),
      'Door B',
    );

    let refuse = () => {};
    // The function given to the promise runs at once, so `refuse` is ready before the retry
    // starts. Until it is called, the retry stays under way.
    const answer = new Promise((_, reject) => {
      refuse = () => reject(new Error('The database is busy.'));
    });
    host.hold = () => answer;
    await page.click('#maps-draft-retry');
    assert.match(await banner(), /Retrying this save\./);
    const isDimmed = () => page.$eval('#maps-draft-discard', ({ ariaDisabled }) => ariaDisabled);
    // While a retry is under way its edit can't be discarded, as the host might still store it.
    // Once the answer is there, the button works again.
    assert.equal(await isDimmed(), 'true');
    refuse();
    await settled(page);
    assert.match(await banner(), /The database is busy\./);
    assert.equal(await isDimmed(), null);

    await page.click('#maps-draft-discard');
    await page.click('#db-modal-confirm');
    await settled(page);
    assert.equal(await page.$eval('#maps-label-input', (field) => (field as HTMLInputElement).value), 'Door');
    host.hold = () => undefined;
    // The host would accept the edit now. If a retry were still planned, the discarded label would
    // turn up in the database during this time.
    await passTime(page, 15_000);
    assert.deepEqual(
      items().map(({ label }) => label),
      ['Door'],
    );

    // With nothing left to store, the same switch that was refused before goes through, and the
    // pin of the first map is no longer listed.
    await page.select('#maps-workspace-select', second ?? '');
    await settled(page);
    assert.equal(await newestToast(page), 'Incident Map switched to Second floor');
    assert.deepEqual(await textsOf(page, '#maps-item-list .list-row'), []);
  });

  test('a pin that is dropped on a path follows it if the user wants, and returns when it is unlinked', async (t) => {
    const map = await openIncidentMap(t);
    const { page, items, choose } = map;
    await choose('path');
    for (const corner of [
      [100, 300],
      [500, 300],
    ] as const)
      await map.click(corner);
    await page.keyboard.press('Enter');
    await settled(page);
    await choose('pin');
    await page.select('#maps-icon-select', 'vehicle');
    await map.click([300, 100]);
    await choose('select');
    // The pin ends 10 pixels above the line, which is close enough for the map to ask whether it
    // shall follow the path.
    await map.drag([300, 100], [300, 290]);
    await press(page, '.db-modal-footer .btn-ghost');
    // Whoever declines gets an ordinary move: the pin lies where it was dropped and has no path.
    const [, dropped] = items();
    assert.deepEqual(
      [dropped?.motionPathId, dropped && pointOf(dropped)],
      [null, pointOf(map.pointAt([300, 290]))],
    );
    // A short drag close to the path asks again. This time the pin is linked, jumps to the start
    // of the path and gets a speed that suits its vehicle icon.
    await map.drag([300, 290], [306, 290]);
    await press(page, '#db-modal-confirm');
    const [path, van] = items();
    assert.deepEqual(
      [van?.motionPathId, van?.motionSpeed, van && pointOf(van)],
      [path?.id, 'vehicle-medium', path && pointOf(path)],
    );

    // Halfway along the line there is only the path, so the click opens the path's editor and not
    // that of the pin.
    await map.click([400, 300]);
    assert.deepEqual(await openPopovers(map), ['maps-path-popover']);
    await fill(page, { '#maps-motion-delay-input': '301' });
    await page.click('#maps-motion-save');
    await settled(page);
    // The field takes seconds and the database holds milliseconds. 301 is over the limit and is
    // stored as 300 seconds.
    assert.equal(items()[1]?.motionDelayMs, 300_000);
    assert.deepEqual(await openPopovers(map), []);

    await map.click([400, 300]);
    await press(page, '#maps-motion-unlink');
    const [, unlinked] = items();
    // Unlinked, the pin goes back to where it was dropped before it was linked, not to the start
    // of the path.
    assert.deepEqual(
      [unlinked?.motionPathId, unlinked && pointOf(unlinked)],
      [null, pointOf(map.pointAt([306, 290]))],
    );

    await map.drag([306, 290], [312, 290]);
    await press(page, '#db-modal-confirm');
    // Deleting the path must not delete the pin that follows it. The pin is left as the only item,
    // at the place of its last drop.
    await map.click([400, 300]);
    await press(page, '[data-qel-action="maps-delete-selected"]');
    await press(page, '#db-modal-confirm');
    assert.deepEqual(items().map(pointOf), [pointOf(map.pointAt([312, 290]))]);
  });

  test('a pin finds its record among many', async (t) => {
    const map = await openIncidentMap(t, {
      prepare(db) {
        db.addMapItem(1, { label: 'Door', lat: 49.28, lng: -123.12 }, 'Ada');
        for (let number = 1; number <= 150; number++) {
          db.addCasePerson(1, { firstName: 'Ana', lastName: `Witness ${number}` }, 'Ada');
        }
      },
    });
    const { page, items } = map;
    await page.focus('#maps-item-list .list-row');
    await page.keyboard.press('Enter');
    const offered = await textsOf(page, '#maps-link-record-select option');
    // The list offers 100 of the 150 persons, one line that tells of the other 50, and one more
    // entry.
    assert.deepEqual([offered.length, offered.at(-1)], [102, '50 more: use the search']);
    // This person is looked for because the last names are beyond the part that is offered. The
    // search pays no heed to capital letters.
    await page.type('#maps-link-search', 'witness 149');
    await press(page, '#maps-link-save');
    assert.equal(items()[0]?.linkedEntityLabel, 'WITNESS 149 Ana');
    assert.deepEqual(await textsOf(page, '#maps-link-record-select :checked'), ['WITNESS 149 Ana']);

    await page.focus('#maps-item-list .list-row');
    await page.keyboard.press('Enter');
    await page.focus('#maps-link-record-select');
    // Space opens the list of the select inside the popover. Both would react to Escape, and only
    // the inner one may close at first.
    await page.keyboard.press('Space');
    await page.keyboard.press('Escape');
    assert.deepEqual(await openPopovers(map), ['maps-link-popover'], 'Escape closes only the open list.');
    await page.keyboard.press('Escape');
    assert.deepEqual(await openPopovers(map), []);
  });

  test('the list, the editors and the keys work without a mouse, and only on the map', async (t) => {
    const map = await openIncidentMap(t, {
      prepare(db) {
        db.addMapItem(1, { label: 'Door', lat: 49.28, lng: -123.12 }, 'Ada');
        // The second point lies north of the camera, and the angle starts at 60 degrees, so the
        // stored 180 can only come from the editor.
        const fov = { type: 'fov', label: 'Camera 2', lat: 49.28, lng: -123.12, lat2: 49.281, lng2: -123.12 };
        db.addMapItem(1, { ...fov, fovAngleDeg: 60 }, 'Ada');
      },
    });
    const { page, items } = map;
    await page.focus('#maps-item-list .list-row');
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    assert.deepEqual(await openPopovers(map), ['maps-fov-popover']);
    await page.keyboard.press('Tab'); // The close button.
    await page.keyboard.press('Tab');
    // Reaching the field with Tab selects its content, so the typed number replaces the old one.
    // 250 is over the limit and becomes 180.
    await page.keyboard.type('250');
    await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    await settled(page);
    assert.equal(items()[1]?.fovAngleDeg, 180);
    // After saving, the focus returns to the row of the edited item, so that the keyboard user can
    // go on from there.
    assert.match(await page.evaluate(() => document.activeElement?.textContent ?? ''), /^Camera 2/);

    await page.focus('#maps-label-input');
    // In a text field Delete belongs to the text, and in an open list it has no meaning for the
    // map. Neither may bring up the question whether to delete the item.
    await page.keyboard.press('Delete');
    await page.focus('#maps-workspace-select');
    await page.keyboard.press('Space');
    await page.keyboard.press('Delete'); // In the open list.
    await settled(page);
    assert.equal(await page.$('#db-modal'), null);
    await page.keyboard.press('Escape');
    // The focus goes to the first row, the door, but the key deletes the selected item, and that
    // is still the camera.
    await page.focus('#maps-item-list .list-row');
    await page.keyboard.press('Delete');
    await page.keyboard.press('Delete'); // Behind the question, the key has no meaning.
    await page.focus('#db-modal-confirm');
    await page.keyboard.press('Enter');
    await settled(page);
    assert.deepEqual(
      items().map(({ label }) => label),
      ['Door'],
    );
    // The row of the deleted item is gone, so the focus has to land on one that remains.
    assert.match(await page.evaluate(() => document.activeElement?.textContent ?? ''), /^Door/);

    await map.choose('path');
    for (const corner of [
      [100, 300],
      [500, 300],
    ] as const)
      await map.click(corner);
    // The path has two corners and could be finished. Enter must not do so from another page, so
    // the door stays the only item.
    await page.click('#nav-cases');
    await page.keyboard.press('Enter');
    await settled(page);
    assert.equal(items().length, 1);
  });

  test('an unfinished path outlives a refusal and a lock of the workstation, but not its user', async (t) => {
    const map = await openIncidentMap(t);
    const { page, items, host } = map;
    // Signing in closes the open case, so it is opened again each time before the map is used.
    const signInAs = async (role: 'admin' | 'investigator') => {
      await page.evaluate((as) => pageModules.signInAs(as), role);
      await map.openCase(1);
    };
    await signInAs('admin');
    await map.choose('path');
    const corners: Place[] = [
      [100, 300],
      [300, 300],
      [300, 400],
    ];
    for (const corner of corners) {
      // Changing to another tool and back must neither finish the path nor drop its corners.
      await map.choose('pan'); // Between two corners, the map may be moved.
      await map.choose('path');
      await map.click(corner);
    }
    host.hold = () => {
      throw new Error('Archived cases are read-only. Restore the case before making changes.');
    };
    await page.keyboard.press('Enter');
    await settled(page);
    assert.match((await newestToast(page)) ?? '', /^Archived cases are read-only/);
    // Looks at a single canvas pixel at the first corner. If it isn't fully transparent, the
    // refused path is still drawn and can be finished later.
    const isCornerDrawn = await page.$eval('#maps-items', (element) => {
      const { devicePixelRatio: ratio } = window;
      const painter = (element as HTMLCanvasElement).getContext('2d');
      return painter?.getImageData(100 * ratio, 300 * ratio, 1, 1).data[3] !== 0;
    });
    assert.ok(isCornerDrawn);

    host.hold = () => undefined;
    // The same user signs in again, as after a lock of the workstation, and can finish the path
    // with all three corners.
    await signInAs('admin');
    await page.click('#maps-finish-path');
    await settled(page);
    assert.equal(items()[0]?.pathPoints.length, 3);

    await map.choose('path');
    await map.click([200, 200]);
    // Another user must not inherit the corner that was begun, so the buttons for finishing a path
    // are hidden.
    await signInAs('investigator');
    assert.equal(await page.$eval('#maps-path-actions', (actions) => actions.checkVisibility()), false);
  });

  test('a drawing tool draws on a plan whose settings are open, and the cursor moves the plan', async (t) => {
    const { lat, lng } = MAP_DEFAULT_VIEW;
    // The plan is placed by its centre and the middle of one edge, here 0.01 degrees to the east,
    // which makes it 0.02 degrees wide.
    const centre = { centerLat: lat, centerLng: lng, edgeLat: lat, edgeLng: lng + 0.01 };
    const map = await openIncidentMap(t, {
      prepare(db) {
        const placement = { ...PLACEMENT, ...centre, maxZoom: 16 };
        db.publishMapPlanRevision(1, { planId: 'p', placement, source: PLAN_SOURCE, actor: 'Ada' });
      },
    });
    const { page, items } = map;
    const status = () => page.$eval('#maps-plan-status', ({ textContent }) => textContent ?? '');
    // The map has no items, but a plan is something to see, so the notice for an empty map stays
    // away.
    assert.equal(await page.$eval('#maps-empty-overlay', (notice) => notice.checkVisibility()), false);
    await page.click('#maps-plan-menu');
    await map.choose('pin');
    // The click hits the plan while its settings are open. The chosen tool has priority: it drops
    // a pin, and the plan stays unchanged.
    await map.click([200, 300]);
    assert.equal(items().length, 1);
    assert.match(await status(), /Saved$/);
    await map.choose('select');
    // A cancelled drag of the plan leaves no change to be saved; the same drag without Escape
    // does.
    await map.drag([200, 350], [230, 350], { isCancelled: true });
    assert.match(await status(), /Saved$/);
    await map.drag([200, 350], [230, 350]);
    assert.match(await status(), /Unsaved changes$/);
    // `void` drops the promise of the change of case. Without it, `evaluate` would wait for an
    // answer to the question that the test gives only afterwards, and both would wait for ever.
    const openOtherCase = () => page.evaluate(() => void pageModules.perform('setActiveCase', 2));
    const clickOn = (selector: string) => () => page.click(selector);
    // Closing the settings, importing another plan and changing the case would each lose the
    // changes. Each has to ask first, and declining keeps the changes unsaved and in place.
    for (const leave of [clickOn('#maps-plan-menu'), clickOn('#maps-plan-import'), openOtherCase]) {
      await leave();
      await page.waitForSelector('#db-modal-title');
      assert.deepEqual(await textsOf(page, '#db-modal-title'), ['Discard the building plan changes?']);
      await press(page, '.db-modal-footer .btn-ghost');
      assert.match(await status(), /Unsaved changes$/);
    }
    await page.click('#maps-plan-menu');
    await press(page, '#db-modal-confirm');
    await press(page, '#maps-item-list .list-row');
    await page.keyboard.press('Escape');
    await page.click('#maps-plan-menu');
    // Discarding the changes and closing the settings must not take the plan itself away; opening
    // them again finds it at this place.
    assert.equal(await map.labelAt([60, 300]), 'Move building plan', 'The plan is still drawn.');
  });

  const plans = [
    ['an interior plan', 'interior'],
    ['without map data, an overlay', 'geographic'],
  ] as const;
  for (const [name, viewMode] of plans) {
    test(`${name} stays in sight when a pin is chosen in the list`, async (t) => {
      const { lat, lng } = MAP_DEFAULT_VIEW;
      const [door, window] = [
        { label: 'Door', lat, lng },
        { label: 'Window', lat, lng: lng + 0.0012 },
      ];
      // Both pins lie on the plan, the window 0.0012 degrees east of the door. The plan reaches
      // 0.005 degrees to either side of its centre, which is the door.
      const map = await openIncidentMap(t, {
        prepare(db) {
          const centre = { centerLat: lat, centerLng: lng, edgeLat: lat, edgeLng: lng + 0.005 };
          const placement = { ...PLACEMENT, ...centre, viewMode, minZoom: 2, maxZoom: 19 };
          db.publishMapPlanRevision(1, { planId: 'p', placement, source: PLAN_SOURCE, actor: 'Ada' });
          for (const pin of [door, window]) db.addMapItem(1, pin, 'Ada');
        },
      });
      const { page } = map;
      const canvas = await page.$eval('#maps-items', (element) => element.getBoundingClientRect().toJSON());
      // The plan is 0.01 of the world's 360 degrees wide, here in pixels at zoom 0.
      const planWidth = (2 * 0.005 * worldWidth(0)) / 360;
      // Each zoom level doubles the size, so the logarithm turns a factor into levels. If the
      // canvas were 1024 times as large as the plan at zoom 0, the plan would fit at zoom 10. The
      // tighter of width and height decides.
      const whole = Math.log2(Math.min(canvas.width / planWidth, canvas.height / (0.75 * planWidth)));
      /** Finds the pin where it lies while the map shows this place at this zoom. */
      const seen = ({ label, ...pin }: typeof door, centre: MapPoint, zoom: number) => {
        // A frame computed apart from the page tells where the pin must lie, and the page is then
        // asked what is there. It looks 10 pixels above the point, where the pin's symbol is
        // drawn.
        const { x, y } = createMapFrame({ ...centre, zoom }, canvas).toScreen(pin);
        return map.labelAt([x, y - 10]).then((found) => found === label);
      };
      const choose = async (row: number) => {
        await press(page, `#maps-item-list .list-row:nth-child(${row})`);
        await page.keyboard.press('Escape');
      };
      // An interior plan never lies on map data. For the overlay, the map data has to be switched
      // off first to get the same behaviour.
      if (viewMode === 'geographic') await map.notify('maps:changed', { enabled: false, hasGateway: false });
      await choose(1);
      // The door was chosen and is in the middle, so it is the other pin that proves the zoom: at
      // any other zoom it would lie elsewhere.
      assert.ok(await seen(window, door, whole + 1), 'The plan is twice as large as it fits.');
      await press(page, '#maps-zoom-in');
      await choose(2);
      assert.ok(await seen(door, window, whole + 2), 'Whoever has zoomed in stays as close.');
      await press(page, '#maps-fit-items');
      // Fitting goes back from the closer zoom and centres on the point halfway between the pins,
      // 0.0006 degrees from each.
      assert.ok(await seen(door, { lat, lng: lng + 0.0006 }, whole + 1));
      if (viewMode === 'interior') return;
      // With a gateway the plan lies on a map again and no longer limits how close a chosen pin is
      // shown.
      await map.notify('maps:changed', { enabled: false, hasGateway: true });
      await choose(1);
      assert.ok(!(await seen(window, door, whole + 1)), 'On a map, a pin is shown as close as ever.');
    });
  }

  test('a viewer can look at everything and change nothing', async (t) => {
    const map = await openIncidentMap(t, {
      role: 'viewer',
      prepare: (db) => db.addMapItem(1, { label: 'Door', lat: 49.28, lng: -123.12 }, 'Ada'),
    });
    const { page, items, host } = map;
    // Any change that gets as far as the host fails the test, even if the host would have refused
    // it.
    host.hold = () => assert.fail('A viewer may send no change.');
    const before = items();
    assert.deepEqual(
      await page.$$eval('#maps-mode-grid > button', (all) =>
        all.filter((one) => one.checkVisibility()).map((one) => one.textContent),
      ),
      ['Cursor', 'Pan'],
    );
    await page.click('#maps-item-list .list-row');
    await page.keyboard.press('Escape');
    // Tries one after another what would move, rename and delete an item, then lets enough time
    // pass for typing to be stored.
    await map.drag([308, 306], [400, 400]);
    await page.type('#maps-label-input', 'x');
    await page.keyboard.press('Delete');
    await passTime(page, 400);
    assert.deepEqual(items(), before);
  });

  test('looks right with hostile texts, in both themes and in the smallest window', async (t) => {
    const map = await openIncidentMap(t, {
      prepare(db) {
        // The labels bring a text of 240 characters, markup that would run a script if it were
        // inserted as HTML, a script written from right to left, and several others that need
        // their own fonts.
        const labels = [
          'Long '.repeat(48),
          '<img src=x onerror=alert(1)>',
          'مدخل المستودع رقم ٣',
          '倉庫の裏口',
          'गोदाम का दरवाज़ा',
          'Склад, ворота Б',
        ];
        labels.forEach((label, index) => {
          db.addMapItem(1, { label, lat: 49.28 + index * 0.001, lng: -123.12, note: label }, 'Ada');
        });
        const text = { type: 'text', label: 'Lights were out', note: 'Since 21:58, says the guard' };
        db.addMapItem(1, { ...text, lat: 49.282, lng: -123.125 }, 'Ada');
      },
    });
    const { page } = map;
    assert.deepEqual(await findFlaws(page), []);
    await takePictures(page, 'build/pictures/maps/items');
    // The second row is the one with the markup, so its editor is checked with that text too.
    await page.click('#maps-item-list .list-row:nth-child(2)');
    assert.deepEqual(await findFlaws(page), []);
    await takePictures(page, 'build/pictures/maps/link');
  });
});

/** A place on the left side of the only box. */
async function findBox(map: IncidentMap): Promise<Place> {
  // Looks from left to right in steps of 8 pixels along one line, so the first hit lies near the
  // left border of the box. The box must cross the height 300, and it must be at least 8 pixels
  // wide to be found for certain.
  for (let x = 10; x < 600; x += 8) if (await map.labelAt([x, 300])) return [x, 300];
  throw new Error('No box is in sight.');
}
