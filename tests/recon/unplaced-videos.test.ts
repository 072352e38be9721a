/*
 * Follows three copies of one recording from being added without a time to being placed by
 * dragging, by a colleague, by the playhead and by typing. What the page shows is compared with
 * the clipStartAt that qelApi returns, where null means not placed. The steps share one session
 * and rely on clip ids 1 to 3 in the order of adding, so they have to stay in sequence. The last
 * part switches the page's time zone, which changes how typed times are read from there on.
 */
import assert from 'node:assert/strict';
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { noFfmpeg } from '../lacking.ts';
import { newFolder, settled } from '../open-app.ts';
import { fill, press, textsOf } from '../settings/open-settings.ts';
import { openForTwo } from '../signed-in.ts';
import { makeRecording } from './recordings.ts';

declare const qelApi: QelApi;

const GIVEN = '2026-03-04T20:00:00.000Z';
const PLACE = '#recon-drawer [title^="Set start"]';

test('a video has no time until somebody gives it', { skip: noFfmpeg }, async (t) => {
  const gate = makeRecording(newFolder('videos'), 'plain.mp4');
  const yard = join(newFolder('videos'), 'yard.mp4');
  copyFileSync(gate, yard);
  const hall = join(newFolder('videos'), 'hall.mp4');
  copyFileSync(gate, hall);
  // The first "add" gives clips 1 and 2 in one go, the second gives clip 3.
  const { page, colleague } = await openForTwo(t, { dialogs: [[gate, yard], [hall]] });
  await page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ title: 'Night', autoCaseNumber: true });
    await qelApi.reconSessionCreate(caseId, {});
  });
  for (const control of ['#nav-cases', '[data-case-id="1"]', '#nav-recon', '#recon-tab-clips']) {
    await press(page, control);
  }
  await press(page, '[data-qel-action="recon-add-clip"]');
  const places = () => textsOf(page, '#recon-clip-list .list-row-meta');
  const times = async () =>
    (await page.evaluate(() => qelApi.reconClipList(1))).map(({ clipStartAt }) => clipStartAt);
  const NOT_PLACED = 'Not placed - click to configure';
  assert.deepEqual([await places(), await times()], [Array(2).fill(NOT_PLACED), [null, null]]);

  // It can be played and dragged all the same.
  assert.match((await textsOf(page, '.recon-pane-badge--time')).join(), /^Not placed · 00:00:00/);
  const bar = await (await page.$('#recon-clip-track > :nth-child(2)'))?.boundingBox();
  assert.ok(bar);
  // Grabs the second bar just inside its left edge and drags it 62 pixels to the left. The
  // intermediate steps send several move events, as a real drag does.
  await page.mouse.move(bar.x + 2, bar.y + 10);
  await page.mouse.down();
  await page.mouse.move(bar.x - 60, bar.y + 10, { steps: 3 });
  await page.mouse.up();
  await settled(page);
  // Only whether a time exists is checked, because its value depends on the scale of the track.
  assert.deepEqual((await times()).map(Boolean), [false, true]);

  // Nobody has set the playhead yet.
  await press(page, '[data-qel-action="recon-show-clip"][data-clip-id="1"]');
  await press(page, PLACE);
  // Unchanged: the drag has placed clip 2 but does not count as setting the playhead, so the
  // button has no time to give to clip 1.
  assert.deepEqual((await times()).map(Boolean), [false, true]);

  // A colleague gives its time while its drawer is open.
  const start = () => page.$eval('#recon-clip-start', (field) => (field as HTMLInputElement).value);
  assert.equal(await start(), '');
  // Only the label is edited, while the start field stays empty as it was when the drawer opened.
  // Saving must not write that emptiness over the time the colleague has stored meanwhile.
  await page.type('#recon-clip-label', 'Gate ');
  await colleague.evaluate((clipStartAt) => qelApi.reconClipUpdate(1, { clipStartAt }), GIVEN);
  await press(page, '#recon-drawer .btn-primary');
  assert.ok((await times()).includes(GIVEN));
  assert.ok(!(await places()).includes(NOT_PLACED));

  // Opened and played at a time that nobody has chosen, a video is placed where the playhead was set before.
  await press(page, '[data-qel-action="recon-add-clip"]');
  await press(page, '[data-qel-action="recon-drawer-close"]');
  const startOfHall = () =>
    page.evaluate(async () => (await qelApi.reconClipList(1)).find(({ id }) => id === 3)?.clipStartAt);
  const playhead = () => page.$eval('#recon-playhead-time', ({ textContent }) => textContent);
  // Waits until the playhead shows something other than the given text, checking on every
  // animation frame. Without it, the next reading could still return the old time.
  const leaves = (time: string | null) =>
    page.waitForFunction(
      (before) => document.getElementById('recon-playhead-time')?.textContent !== before,
      { polling: 'raf' },
      time,
    );
  const before = await playhead();
  await page.mouse.click(bar.x - 200, bar.y - 40);
  await leaves(before);
  // The only time that the user has picked. Opening clip 3 and playing it move the playhead twice
  // more, but the button must fall back to this one.
  const chosen = await playhead();
  await press(page, '[data-qel-action="recon-show-clip"][data-clip-id="3"]');
  await leaves(chosen);
  const opened = await playhead();
  await press(page, '#recon-play-btn');
  await leaves(opened);
  await press(page, '#recon-play-btn');
  await press(page, PLACE);
  // Characters 11 to 22 of an ISO string are its time of day, such as 20:00:00.000, in the same
  // form as the playhead's text. This holds while the page's clock is on UTC, before the time zone
  // is changed below.
  assert.equal((await startOfHall())?.slice(11, 23), chosen);
  assert.equal(await playhead(), chosen);

  // Typed without an offset, a time is one of this computer's clock.
  await fill(page, { '#recon-clip-start': '2026-03-04 22:14:02' });
  await press(page, '#recon-drawer .btn-primary');
  assert.equal(await startOfHall(), '2026-03-04T22:14:02.000Z');

  // A corrected date gets its own offset, but one that is typed stays.
  await page.emulateTimezone('America/Los_Angeles');
  // Opens the drawer anew for each change, so that the start field is filled from the stored time
  // before "type" edits it.
  const storeStart = async (type: () => Promise<void>) => {
    await press(page, '[data-qel-action="recon-show-clip"][data-clip-id="3"]');
    await type();
    await press(page, '#recon-drawer .btn-primary');
    return startOfHall();
  };
  // Prepares a winter date: Los Angeles is at -08:00 in December and at -07:00 in July.
  await storeStart(() => fill(page, { '#recon-clip-start': '2026-12-12 22:14:02' }));
  const withMonth = async () => {
    // Selects the two digits of the month, so that typing replaces "12" with "07" and leaves the
    // rest of the field alone.
    await page.$eval('#recon-clip-start', (field) => (field as HTMLInputElement).setSelectionRange(5, 7));
    await page.type('#recon-clip-start', '07');
  };
  // 22:14:02 at July's -07:00 is 05:14:02 UTC on the next day. Keeping December's offset would
  // give 06:14:02.
  assert.equal(await storeStart(withMonth), '2026-07-13T05:14:02.000Z');
  const whole = () => fill(page, { '#recon-clip-start': '2026-07-12 22:14:02 -08:00' });
  // The same July evening with -08:00 typed out is stored an hour later, at 06:14:02 UTC.
  assert.equal(await storeStart(whole), '2026-07-13T06:14:02.000Z');
});
