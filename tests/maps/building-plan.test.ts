/*
 * Plays one long scene in the opened app: a case with a path, a van that follows it and a door
 * pin, then a building plan that is imported, turned, moved and saved. After that it plays the
 * scene, locks the view, exports a PDF and lifts the lock again. The plan is judged by its pixels:
 * the page draws a picture with two coloured rooms, and the canvas is later searched for these
 * colours to learn where the plan lies. The steps build on each other, so each one needs the state
 * that the step before has left.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { takePictures } from '../pictures.ts';
import { savePdfPictures } from '../reports/printed-pdf.ts';
import { fill, newestToast } from '../settings/open-settings.ts';
import { openSignedIn } from '../signed-in.ts';
import { openMapGateway } from './test-gateway.ts';

declare const qelApi: QelApi;

const WIDTH = 1600;

/** A floor plan, red on its left and blue on its right, with the EXIF mark of a phone that was held upright. */
async function drawFloorPlan(page: Page): Promise<Buffer> {
  // The callback runs inside the page, which has a canvas to draw on. It can't see the constants
  // of this module, so the width is handed over as an argument.
  const data = await page.evaluate((width) => {
    const canvas = Object.assign(document.createElement('canvas'), { width, height: width / 2 });
    const painter = canvas.getContext('2d') as CanvasRenderingContext2D;
    painter.fillStyle = '#fff';
    painter.fillRect(0, 0, width, width / 2);
    painter.lineWidth = 12;
    // Red fills x 100 to 300 and blue x 1300 to 1500, so their middles lie at 200 and 1400: 1200
    // pixels apart and equally far from the middle of the picture at 800. The drag further down
    // relies on both facts.
    for (const [room, colour] of ['#f00', '#00f'].entries()) {
      painter.fillStyle = colour;
      painter.fillRect(100 + 1200 * room, 300, 200, 200);
      painter.strokeRect(20 + 780 * room, 20, 780, 760);
    }
    return canvas.toDataURL('image/jpeg').split(',')[1] ?? '';
  }, WIDTH);
  const jpeg = Buffer.from(data, 'base64');
  const turned = Buffer.from(
    'ffe100224578696600004d4d002a00000008000101120003000000010006000000000000',
    'hex',
  );
  // A JPEG begins with a marker of two bytes, and the extra segment has to follow directly after
  // it. Put anywhere before that, it would make the file unreadable as a JPEG.
  return Buffer.concat([jpeg.subarray(0, 2), turned, jpeg.subarray(2)]);
}

/** The middles of the red and the blue room on the canvas, in layout pixels. */
function findRooms() {
  // This function is sent into the page as source text, so it may use nothing from this module,
  // only what the page itself has.
  const canvas = document.querySelector('#maps-items') as HTMLCanvasElement;
  const { data, width } = (canvas.getContext('2d') as CanvasRenderingContext2D).getImageData(
    0,
    0,
    canvas.width,
    canvas.height,
  );
  const middleOf = (isWanted: (red: number, green: number, blue: number) => boolean) => {
    let [x, y, count] = [0, 0, 0];
    for (let at = 0; at < data.length; at += 4) {
      const [red = 0, green = 0, blue = 0] = data.subarray(at, at + 3);
      // The strict limits leave out pixels at the rooms' edges where colours blend, and the fourth
      // byte leaves out what is hardly opaque.
      if (!isWanted(red, green, blue) || (data[at + 3] ?? 0) < 100) continue;
      // There are four bytes to a pixel, so `at / 4` counts pixels row by row. With a canvas 1000
      // pixels wide, pixel 2500 lies at x 500 in row 2.
      x += (at / 4) % width;
      y += Math.floor(at / 4 / width);
      count++;
    }
    // The canvas may have more pixels than the layout, hence the division by the ratio. Without a
    // single match x and y are NaN, which the test of `count` below keeps from being used.
    return { x: x / count / devicePixelRatio, y: y / count / devicePixelRatio, count };
  };
  const rooms = [
    middleOf((red, green, blue) => red > 240 && green < 20 && blue < 20),
    middleOf((red, green, blue) => blue > 240 && green < 20 && red < 20),
  ] as const;
  // The answer is false until both rooms have more than 100 pixels in sight. So the same function
  // serves as a condition to wait for and as a measurement.
  return rooms.every(({ count }) => count > 100) && rooms;
}

test('an investigator aligns a plan, plays the scene, and locks and exports what the screen shows', async (t) => {
  const { environment } = await openMapGateway(t);
  const folder = newFolder('plan');
  const [photo, pdf] = [join(folder, 'plan.jpg'), join(folder, 'notes.pdf')];
  // The two dialog answers are used in this order: the picture for the import, then the PDF for
  // the export at the end.
  const { page } = await openSignedIn(t, { role: 'investigator', dialogs: [[photo], [pdf]], environment });
  // The picture can be written only now, because drawing it needs the opened page. It must be on
  // the disk before the import is clicked.
  writeFileSync(photo, await drawFloorPlan(page));
  await page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ autoCaseNumber: true, title: 'Warehouse burglary' });
    // The spread comes last, so an item may replace the common place, as the door does with its
    // longitude.
    const add = (item: object) => qelApi.caseMapItemAdd(caseId, { lat: 49.28, lng: -123.12, ...item });
    const pathPoints = [
      { lat: 49.28, lng: -123.121 },
      { lat: 49.281, lng: -123.119 },
      { lat: 49.2815, lng: -123.119 },
    ];
    const { id: person } = await qelApi.casePersonAdd(caseId, {
      firstName: 'Ingrid',
      lastName: 'Holm',
      phone: '070 555',
    });
    // The path comes first because the van refers to it by its id.
    const path = await add({ type: 'path', label: 'Escape route', pathPoints });
    await add({
      label: 'Grey van',
      iconKey: 'vehicle',
      motionPathId: path.id,
      motionSpeed: 'vehicle-fast',
      linkedEntity: { type: 'person', id: person },
    });
    await add({ label: 'Door', lng: -123.122 });
  });
  const picture = (name: string) => takePictures(page, `build/pictures/maps/${name}`);
  const textOf = (selector: string) => page.$eval(selector, ({ textContent }) => textContent);
  const click = async (selector: string) => {
    await page.click(selector);
    await settled(page);
  };
  // Two animation frames pass before measuring, so that a drawing which was asked for in the first
  // is on the canvas.
  const rooms = async () => {
    await page.evaluate(
      () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
    );
    return (await page.evaluate(findRooms)) || assert.fail('The plan is not in sight.');
  };
  await page.setViewport({ width: 1300, height: 800 });
  await click('#nav-cases');
  await click('#allcases-tbody [data-case-id]');
  await click('#nav-maps');
  await passTime(page, 500);

  await click('#maps-plan-menu');
  await fill(page, { '#maps-plan-name-input': 'Ground floor' });
  await click('#maps-plan-import');
  await page.waitForFunction(() =>
    document.querySelector('#maps-plan-status')?.textContent?.endsWith('Saved'),
  );
  await page.waitForFunction(findRooms);
  const [red, blue] = await rooms();
  // In the stored pixels red lies left of blue at the same height, and the plan must show that in
  // spite of its EXIF mark. A quarter turn would put one room above the other.
  assert.ok(red.x < blue.x && Math.abs(red.y - blue.y) < 2, 'The plan is turned or squeezed.');
  await picture('plan');
  assert.deepEqual(await findFlaws(page), []);

  // The handle at the middle of the right side is pulled to below the centre: a quarter turn.
  const canvas = await page.$eval('#maps-items', (element) => element.getBoundingClientRect().toJSON());
  // The mouse counts from the corner of the window and the measurements from the corner of the
  // canvas.
  const inWindow = (x: number, y: number) => [canvas.left + x, canvas.top + y] as const;
  const drag = async (from: readonly [number, number], to: readonly [number, number]) => {
    await page.mouse.move(...from);
    await page.mouse.down();
    await page.mouse.move(...to, { steps: 4 });
    await page.mouse.up();
    await settled(page);
  };
  const centre = { x: (red.x + blue.x) / 2, y: red.y };
  // The rooms are 1200 of the picture's 1600 pixels apart. If they are 300 apart on the screen,
  // the plan is 400 wide and this gives 200, the way from the centre to the handle.
  const half = ((blue.x - red.x) * WIDTH) / 2 / 1200;
  // The handle ends at half its former distance from the centre, so the plan is also shrunk to
  // half its size. The second drag starts inside the plan and shifts it by 50 to the left and 40
  // up.
  await drag(inWindow(centre.x + half, centre.y), inWindow(centre.x, centre.y + half / 2));
  await drag(inWindow(centre.x + 30, centre.y), inWindow(centre.x - 20, centre.y - 40));
  assert.match((await textOf('#maps-plan-status')) ?? '', /Unsaved changes$/);
  const [turnedRed, turnedBlue] = await rooms();
  // After the quarter turn both rooms lie on one vertical line, 50 pixels left of the old centre,
  // with blue below red at half the former distance.
  const offsets = [
    turnedRed.x - (centre.x - 50),
    turnedBlue.x - (centre.x - 50),
    turnedBlue.y - turnedRed.y - (blue.x - red.x) / 2,
  ];
  assert.ok(
    offsets.every((offset) => Math.abs(offset) < 2),
    `Off by ${offsets} pixels`,
  );
  // Locking is refused while the plan has unsaved changes; saving then makes the second revision,
  // after the one from the import.
  await click('#maps-lock-view');
  assert.match((await newestToast(page)) ?? '', /^Save the building plan changes/);
  await click('#maps-plan-save');
  assert.equal(await textOf('#maps-plan-card-meta'), 'Geographic overlay · R02');
  await picture('plan-turned');

  await click('#maps-plan-focus');
  // In focus the turned plan is shown upright again, red on the left. The second click on the same
  // button leaves the focus.
  const [uprightRed, uprightBlue] = await rooms();
  assert.ok(uprightRed.x < uprightBlue.x && Math.abs(uprightRed.y - uprightBlue.y) < 2);
  await picture('plan-focus');
  await click('#maps-plan-focus');
  await page.setViewport({ width: 888, height: 640 });
  assert.deepEqual(await findFlaws(page), []);
  await picture('plan-small');
  await page.setViewport({ width: 1300, height: 800 });
  await click('#maps-plan-popover-close');

  await click('#maps-fit-items');
  await click('#maps-play');
  await passTime(page, 2500);
  await page.waitForFunction(
    () => document.querySelector<HTMLButtonElement>('#maps-pause')?.disabled === false,
  );
  await click('#maps-pause');
  assert.equal(await textOf('#maps-play'), 'Resume');
  // Pausing disables the very button that had the focus, so the focus has to move on to a button
  // that still works.
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'maps-play', 'Pause is disabled');
  await picture('playback');
  await click('#maps-play');
  await passTime(page, 3000);
  await page.waitForFunction(() => document.querySelector('#maps-play')?.textContent === 'Replay');

  await page.click('#maps-lock-view');
  // Waiting for either outcome ends the wait at once when locking fails, and the next assertion
  // then shows the message.
  await page.waitForFunction(
    () => /export view locked|Failed/.test(document.querySelector('#toast-container')?.textContent ?? ''),
    { timeout: 120_000 },
  );
  assert.equal(await newestToast(page), 'Incident map export view locked');
  await passTime(page, 6000);
  assert.doesNotMatch((await textOf('#maps-status-strip')) ?? '', /drag/);
  await picture('locked');
  await click('#maps-item-list .list-row:nth-child(2)');
  assert.match((await textOf('#maps-record-popover-content')) ?? '', /Ingrid/);
  await picture('record');
  assert.deepEqual(await findFlaws(page), []);
  await page.keyboard.press('Escape');

  await page.click('#maps-export-report-pdf-topbar');
  await page.waitForSelector('.toast > button', { timeout: 120_000 });
  assert.equal(await newestToast(page), 'Incident-map PDF saved');
  savePdfPictures(readFileSync(pdf), 'build/pictures/maps/notes');

  await page.evaluate(async () => {
    // The lock is lifted over the bridge and not with the button, so the page has to learn of it
    // before the pin tool can work again.
    const [one] = await qelApi.casesList();
    await qelApi.caseMapStateSet(one?.id ?? 0, { workspaceId: null, locked: false }); // By somebody else.
  });
  await click('#maps-mode-grid [data-mode="pin"]');
  await click('#maps-mode-grid [data-mode="pin"]');
  assert.match((await textOf('#maps-status-strip')) ?? '', /drop a pin/);
});
