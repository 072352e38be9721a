/*
 * Opens one session with a log of an event a minute and two clips, and works it with mouse and
 * keys as a user would. What happened is read from the page, as the playhead's clock and the
 * active row, from the messages that the page has sent, and from the database. The subtests share
 * all of this and run in order: an open drawer, typed text, a set refusal or the chosen tab is
 * often the starting point of the next one. Times are compared as minutes after START.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { KeyInput, Page } from 'puppeteer-core';
import { passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { newestToast } from '../settings/open-settings.ts';
import { openRecon } from './open-recon.ts';

const MINUTE = 60_000;
const START = Date.UTC(2026, 2, 4, 20);
/**
 * Minute 50 is 2026-03-04T20:50:00.000Z.
 */
const isoAt = (minute: number) => new Date(START + minute * MINUTE).toISOString();

/** One event a minute for 101 minutes, two of them in the minute 60, and one without a time. */
const LOG = [
  'Event Time,Event Type,Description,Door,Cardholder',
  'unknown,Manual entry,,,',
  ...Array.from({ length: 101 }, (_, minute) => `${isoAt(minute)},Event ${minute},,Gate,<b>Kim</b>`),
  `${isoAt(60)},Second event 60,,Gate,`,
  `${isoAt(61)},Note,"Two\nlines","Gate\nNorth",`,
].join('\n');

const activeEvent = (page: Page) =>
  page.evaluate(() =>
    document.querySelector('.recon-feed-row.is-active .recon-feed-type')?.textContent?.trim(),
  );

/** Minutes after the first event. */
async function playhead(page: Page): Promise<number> {
  const text = await page.$eval('#recon-playhead-time', ({ textContent }) => textContent ?? '');
  // The clock shows local time without a date, so it is read as a time on START's own day. In UTC,
  // 20:50:30 gives 50.5.
  const time = new Date(START);
  const [hours = 0, minutes = 0, seconds = 0] = text.split(':').map(Number);
  time.setHours(hours, minutes, 0, seconds * 1000);
  return (time.getTime() - START) / MINUTE;
}

/**
 * Gives a point at a share of the element's width and half of its height, in the coordinates of
 * the mouse. It is measured anew at each call, as the timeline and the list move.
 */
async function pointOf(page: Page, selector: string, share = 0.5) {
  const box = await (await page.waitForSelector(selector))?.boundingBox();
  assert.ok(box, selector);
  return { x: box.x + share * box.width, y: box.y + box.height / 2 };
}

async function drag(page: Page, from: { x: number; y: number }, by: { x?: number; y?: number }) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // Three steps, so that the page sees the pointer travel and not just arrive.
  await page.mouse.move(from.x + (by.x ?? 0), from.y + (by.y ?? 0), { steps: 3 });
  await page.mouse.up();
  await settled(page);
}

/**
 * Finds the one clip with a start. Yard has none until the end, so its bar is of the other kind.
 */
const bar = '.recon-clip-bar:not(.recon-clip-bar--unplaced)';

const clip = (label: string) => ({
  ...{ label, filePath: `${label}.mp4`, originalName: `${label}.mp4`, importedFrom: '' },
  ...{ fileSize: 1, fileHash: '', durationMs: 10 * MINUTE },
});

test('the timeline, its list of events and the clips', async (t) => {
  const { page, db, sent, refusals, holds } = await openRecon(t, {
    log: LOG,
    prepare(given) {
      // Gate lies from minute 50 to 60 and Yard stays without a time. The tag in the label must be
      // shown as text.
      const [gate = 0] = given.addReconClips(1, [clip('Gate <i>'), clip('Yard')], 'Ada');
      given.updateReconClip(gate, { clipStartAt: isoAt(50), clipEndAt: isoAt(60) }, 'Ada');
    },
  });
  // Rounded to minutes, as a pixel on the lane is a good part of one.
  const shown = async () => [Math.round(await playhead(page)), await activeEvent(page)];
  // The messages are never cleared, so this gives the changes of that kind since the session was
  // opened, the oldest first.
  const patches = (verb: string) =>
    sent.flatMap((one) => (one.verb === verb && 'patch' in one.payload ? [one.payload.patch] : []));
  async function press(selector: string): Promise<void> {
    await page.click(selector);
    await settled(page);
  }

  await t.test('a session opens as a whole, and a click brings its time to the middle', async () => {
    assert.deepEqual(await shown(), [50, 'Event 50']);
    // With minute 50 in the middle the lane reaches from -5 to 105, so 0.7 of its width is -5 + 77
    // = 72.
    const { x, y } = await pointOf(page, '#recon-lane', 0.7);
    await page.mouse.click(x, y);
    await settled(page);
    assert.deepEqual(await shown(), [72, 'Event 72']); // The lane shows 110 minutes.
  });

  await t.test('the content follows the pointer, and the list the playhead', async () => {
    // Undoes the move of the last subtest, so that minute 50 is in the middle again.
    await press('[data-qel-action="recon-fit"]');
    const from = await pointOf(page, '#recon-ruler');
    await drag(page, from, { x: 104 }); // A tenth of the 110 minutes, less a bit.
    // Dragging to the right brings earlier times to the middle: 50 less 10.
    assert.deepEqual(await shown(), [40, 'Event 40']);
    const [list, row] = await Promise.all([
      pointOf(page, '#recon-feed'),
      pointOf(page, '.recon-feed-row.is-active'),
    ]);
    // The chosen row has to be brought up into the upper half of the list.
    assert.ok(row.y < list.y);
  });

  await t.test('the wheel zooms around the playhead', async () => {
    const widthOfClip = () =>
      page.$eval(
        '.recon-clip-bar:not(.recon-clip-bar--unplaced)',
        (bar) => bar.getBoundingClientRect().width,
      );
    const [width, before] = [await widthOfClip(), await shown()];
    const { x, y } = await pointOf(page, '#recon-lane');
    await page.mouse.move(x, y);
    await page.mouse.wheel({ deltaY: -120 });
    await settled(page);
    // One notch of the wheel makes everything a quarter wider. Two decimals leave room for parts
    // of a pixel.
    assert.equal(((await widthOfClip()) / width).toFixed(2), '1.25');
    assert.deepEqual(await shown(), before);
  });

  await t.test(
    'a row brings its time to the middle, and a drag of the list the time at its top',
    async () => {
      const row = await pointOf(page, '.recon-feed-row:nth-child(5)');
      const label = await page.$eval('.recon-feed-row:nth-child(5) .recon-feed-type', (cell) =>
        cell.textContent?.trim(),
      );
      await page.mouse.click(row.x, row.y);
      await settled(page);
      assert.equal(await activeEvent(page), label);
      const [before] = await shown();
      await drag(page, await pointOf(page, '#recon-feed'), { y: -120 });
      // The list was pulled up by three rows, which are a minute apart.
      assert.deepEqual(await shown(), [Number(before) + 3, `Event ${Number(before) + 3}`]);
    },
  );

  await t.test('a double click chooses the row of its first press', async () => {
    // The third row after the active one.
    const row = '.recon-feed-row.is-active + * + * + .recon-feed-row';
    const [before] = await shown();
    const { x, y } = await pointOf(page, row);
    await page.mouse.click(x, y);
    await settled(page); // Another row is under the pointer now.
    await page.mouse.move(x + 3, y + 3); // A hand is never quite still.
    // The second press falls on whatever row the list has moved there. It must neither choose that
    // row nor count as a drag, so the result stays at 3 rows on.
    await page.mouse.down();
    await page.mouse.move(x + 2, y + 2);
    await page.mouse.up();
    await settled(page);
    assert.deepEqual(await shown(), [Number(before) + 3, `Event ${Number(before) + 3}`]);
  });

  await t.test('the keys go through events of the same time, and pass over those without one', async () => {
    await page.type('#recon-fsearch', '60');
    await settled(page);
    // Without this the letters would be typed into the search field.
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    const seen: unknown[] = [];
    for (const key of ['h', 'h', 'l', 'l'] as const) {
      await page.keyboard.press(key);
      await settled(page);
      seen.push(await activeEvent(page));
    }
    // h goes back and l goes on, and at either end the choice stays. The last step but one moves
    // between two events of minute 60, which a search for a later time would miss.
    assert.deepEqual(seen, ['Event 60', 'Event 60', 'Second event 60', 'Second event 60']);
    // Setting the value by script raises no event, so the page is told of it by hand.
    await page.$eval('#recon-fsearch', (field) => {
      (field as HTMLInputElement).value = '';
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  });

  await t.test('a correction sends only what the user has changed', async () => {
    const corrected = '.recon-feed-row.is-active + * + * + .recon-feed-row button';
    await page.waitForSelector(corrected); // The list is drawn in the frame after the search was emptied.
    assert.match(
      await page.$eval(corrected, ({ ariaLabel }) => `${ariaLabel}`),
      /^Correct event: .*\d:\d\d.* \w/,
    );
    await press(corrected);
    // The log has a line break between the two words, which a one-line field drops. The field
    // therefore differs from the record although nobody has touched it.
    assert.equal(
      await page.$eval('#recon-edit-device', (field) => (field as HTMLInputElement).value),
      'GateNorth',
    );
    await page.type('#recon-edit-person', 'Lee');
    await press('#recon-drawer .btn-primary');
    // The device must not be sent, in spite of that difference. The former value goes along as the
    // one that is expected to be stored.
    assert.deepEqual(patches('eventUpdate'), [{ person: 'Lee', expected: { person: '' } }]);
    assert.match(String(await newestToast(page)), /Event correction saved/);
  });

  const typedPerson = () => page.$eval('#recon-edit-person', (field) => (field as HTMLInputElement).value);

  await t.test('a refused correction stays in its drawer', async () => {
    // It is not taken back later, so any correction saved further down would be refused as well.
    refusals.eventUpdate = 'Reconstruction event not found';
    await press('.recon-feed-row.is-active button');
    await page.type('#recon-edit-person', 'Moe');
    await press('#recon-drawer .btn-primary');
    assert.match(String(await newestToast(page)), /Reconstruction event not found/);
    // A match and not an equality, as the typing adds to what the field already holds.
    assert.match(await typedPerson(), /Moe/);
  });

  await t.test(
    'another event or tab drops a correction only after a question, another view never',
    async () => {
      for (const elsewhere of ['.recon-feed-row.is-active + .recon-feed-row button', '#recon-tab-clips']) {
        await page.focus(elsewhere); // The drawer covers the list.
        await page.keyboard.press('Enter');
        await settled(page);
        // Declines the question, so the drawer and its text have to stay for the next round.
        await press('#db-modal .btn-ghost');
        assert.match(await typedPerson(), /Moe/);
      }
      // No question is answered on this way out and back, yet the text must still be there.
      await press('#nav-cases');
      await press('#nav-recon');
      assert.match(await typedPerson(), /Moe/);
      await press('#recon-tab-align');
      await press('#db-modal-confirm');
      assert.equal(await page.$('#recon-edit-person'), null);
    },
  );

  await t.test('a click on a clip’s bar opens its drawer, and moves nothing', async () => {
    await press('[data-qel-action="recon-fit"]');
    const before = await playhead(page);
    // Three pixels still count as a click. As a drag they would move the clip or the timeline.
    await drag(page, await pointOf(page, bar, 0.3), { x: 3 }); // A hand is never quite still.
    assert.equal(await page.$eval('#recon-drawer-title', ({ textContent }) => textContent), 'Gate <i>');
    // The playhead is compared unrounded here, and no change of a clip may have been sent so far.
    assert.deepEqual([await playhead(page), patches('clipUpdate')], [before, []]);
  });

  await t.test(
    'and asks nothing about what is typed there; another clip does, and changes nothing',
    async () => {
      const place = () => page.$eval('#recon-drawer [title^="Set start"]', ({ textContent }) => textContent);
      const text = await place();
      assert.match(String(text), /^Place at Playhead \(03\/04 [\d:]{8}\)$/);
      // The field gets its focus by script, with the caret in front, so the text lands before the
      // label.
      await page.type('#recon-clip-label', '2nd ');
      // The bar belongs to the clip whose drawer is open, so there is nothing to lose and nothing
      // to ask.
      await drag(page, await pointOf(page, bar, 0.3), {});
      assert.equal(await page.$('#db-modal'), null);
      // Clicked by script, which works wherever the bar lies and whatever covers it.
      await page.$eval('.recon-clip-bar--unplaced', (button) => (button as HTMLElement).click());
      await settled(page);
      await press('#db-modal .btn-ghost');
      const label = await page.$eval('#recon-clip-label', (field) => (field as HTMLInputElement).value);
      // The button names the playhead's time, so an equal text shows that the declined change
      // hasn't moved the playhead either.
      assert.deepEqual([label, await place()], ['2nd Gate <i>', text]);
      await press('[data-qel-action="recon-drawer-close"]');
      await press('#db-modal-confirm');
    },
  );

  await t.test('a dropped clip is stored where it lies; a refused one goes back', async () => {
    const from = await pointOf(page, bar, 0.3);
    await drag(page, from, { x: 208 }); // Two tenths of 110 minutes.
    // The first change of a clip in the whole test, as the subtests before it have sent none.
    const [patch] = patches('clipUpdate') as { clipStartAt: string; clipEndAt: string }[];
    assert.ok(patch);
    // The clip began at minute 50 and was dragged by 20.
    assert.equal(Math.round((Date.parse(patch.clipStartAt) - START) / MINUTE), 70);
    assert.equal(Date.parse(patch.clipEndAt) - Date.parse(patch.clipStartAt), 10 * MINUTE);
    assert.equal(db.getReconClip(1)?.clipStartAt, patch.clipStartAt);
    assert.match(
      String(await newestToast(page)),
      /^Clip repositioned: Gate <i> begins at 03\/04 [\d:]{8}\.$/,
    );
    // The first entry of the case's log is that of this move, and holds the start before and after
    // it.
    const [moved] = db.getCaseBundle(1)?.logs ?? [];
    const { clipStartAt } = JSON.parse(moved?.meta_json ?? '{}');
    assert.deepEqual(clipStartAt, { before: isoAt(50), after: patch.clipStartAt });

    refusals.clipUpdate = 'Archived cases are read-only.';
    await press('#recon-tab-clips');
    await press('[data-qel-action="recon-show-clip"][data-clip-id="1"]');
    const startField = () => page.$eval('#recon-clip-start', (field) => (field as HTMLInputElement).value);
    const [stored, time] = [await pointOf(page, bar), await startField()];
    // Done by hand and not with drag, because the field has to be read while the button is still
    // down.
    await page.mouse.move(stored.x, stored.y);
    await page.mouse.down();
    await page.mouse.move(stored.x - 100, stored.y, { steps: 3 });
    // The drawer follows the bar during the drag, before anything is stored.
    assert.notEqual(await startField(), time);
    await page.mouse.up();
    assert.match(String(await newestToast(page)), /Archived cases are read-only/);
    // After the refusal both the bar and the field must show the stored start again.
    assert.deepEqual([await pointOf(page, bar), await startField()], [stored, time]);
    await press('[data-qel-action="recon-drawer-close"]');
  });

  await t.test('a video that doesn’t tell its length keeps the one that was typed', async () => {
    delete refusals.clipUpdate;
    // Written past the page, which learns of it when it next reads the clips.
    db.updateReconClip(1, { durationMs: 0 }, 'Ada');
    await press('[data-qel-action="recon-pin-clip"][data-clip-id="1"]'); // Reads the clips again.
    await press('[data-qel-action="recon-show-clip"][data-clip-id="1"]');
    await press('[data-qel-action="recon-fit"]');
    // Leaves an unreadable start in the field. The button below must replace it with the
    // playhead's time, and the drawer must then close without a question.
    await page.type('#recon-clip-start', '1');
    await press('#recon-drawer [title^="Set start"]');
    const { clipStartAt, clipEndAt } = db.getReconClip(1) ?? {};
    // The video's length is 0, so the end can't be worked out from it. The 10 minutes between the
    // stored start and end have to be kept.
    assert.equal(Date.parse(clipEndAt ?? '') - Date.parse(clipStartAt ?? ''), 10 * MINUTE);
    await press('[data-qel-action="recon-drawer-close"]');
    assert.equal(await page.$('#db-modal'), null);
    await press('#recon-tab-align');
  });

  await t.test('a label that a colleague has given a clip is replaced only once it was seen', async () => {
    await press('#recon-tab-clips');
    await press('[data-qel-action="recon-show-clip"][data-clip-id="1"]');
    await page.type('#recon-clip-label', 'The ');
    // The page still shows the old label at this moment, so the user hasn't seen the new one.
    db.updateReconClip(1, { label: 'Dock' }, 'Ben');
    await press('#recon-drawer .btn-primary');
    // The first attempt is answered with the colleague's label and stores nothing; the second one,
    // made with that knowledge, goes through.
    assert.match(String(await newestToast(page)), /^The clip's label is now “Dock” \(Ben, /);
    await press('#recon-drawer .btn-primary');
    assert.equal(db.getReconClip(1)?.label, 'The Gate <i>');
    // Puts the label back, as a later subtest compares the bar's hint with it.
    db.updateReconClip(1, { label: 'Gate <i>' }, 'Ada');
    await press('[data-qel-action="recon-pin-clip"][data-clip-id="1"]'); // Reads the clips again.
    await press('#recon-tab-align');
  });

  await t.test('everything can be read, in both themes', async () => {
    await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));
  });

  await t.test('× on a drawer that is being saved loses nothing, and asks nothing', async () => {
    let answer = () => {};
    // Holds back the reply to the save until answer is called. The promise runs its function at
    // once, so answer is set before the first click.
    holds.clipUpdate = new Promise((resolve) => {
      answer = resolve;
    });
    await press('#recon-tab-clips');
    await press('[data-qel-action="recon-show-clip"][data-clip-id="2"]');
    await page.type('#recon-clip-label', 'Back ');
    // Clicked directly, as press would wait for the page to settle while the save is meant to be
    // under way when the drawer is closed.
    await page.click('#recon-drawer .btn-primary');
    await page.click('[data-qel-action="recon-drawer-close"]');
    answer();
    await settled(page);
    assert.deepEqual([db.getReconClip(2)?.label, await page.$('#db-modal')], ['Back Yard', null]);
    assert.equal(await page.$eval('#recon-drawer', (drawer) => drawer.checkVisibility()), false);
    await passTime(page, 15_000); // The toasts covered the tabs.
  });

  await t.test('during playback, where clips can’t be dragged, no hint says so', async () => {
    const hint = () => page.$eval(bar, (element) => (element as HTMLElement).title);
    assert.match(await hint(), /drag to reposition/);
    await press('#recon-tab-playback');
    assert.equal(await hint(), 'Gate <i>');
  });

  await t.test('after a click the keys play; a control that was reached with Tab keeps its own', async () => {
    const [pen, close] = ['.recon-feed-row.is-active button', '[data-qel-action="recon-drawer-close"]'];
    // The title of the play button tells the state: Pause means that it plays. Tab and Shift+Tab
    // lead back to the same control, now reached by keyboard, so the arrow changes the tab and
    // Space presses the button. The last two rows rely on the second one having moved to Trim
    // Time.
    for (const { clicks, keys, outcome } of [
      { clicks: ['#recon-tab-align'], keys: 'ArrowRight Space', outcome: 'Pause, Align Logs' },
      { clicks: ['#recon-tab-align'], keys: 'Tab Shift+Tab ArrowRight', outcome: 'Play, Trim Time' },
      { clicks: [pen, close], keys: 'Space', outcome: 'Pause, Trim Time' },
      { clicks: [pen, close], keys: 'Tab Shift+Tab Space', outcome: 'Play, Trim Time, drawer' },
    ]) {
      for (const control of clicks) await press(control);
      for (const key of keys.split(' ')) {
        if (key.startsWith('Shift+')) await page.keyboard.down('Shift');
        await page.keyboard.press(key.replace('Shift+', '') as KeyInput);
        // Letting go of Shift does no harm after a key that was pressed without it.
        await page.keyboard.up('Shift');
        await settled(page);
      }
      const now = await page.evaluate(() => {
        const tab = document.querySelector('#view-recon [aria-selected="true"]')?.textContent;
        const drawer = document.getElementById('recon-drawer')?.checkVisibility() && 'drawer';
        // A closed drawer gives false or undefined, which the filter drops from the text.
        return [document.getElementById('recon-play-btn')?.title, tab, drawer].filter(Boolean).join(', ');
      });
      assert.equal(now, outcome, `${clicks.join(', ')}, ${keys}`);
      // Stops the clock again, as the next row expects to start from a standstill.
      if (now.startsWith('Pause')) await page.keyboard.press('Space');
    }
    // The last row has opened the drawer with Space.
    await press(close);
  });

  await t.test('the clock stops when the view is left, also from the first tab', async () => {
    await press('#recon-tab-sources');
    await page.keyboard.press('Space');
    const playButton = () => page.$eval('#recon-play-btn', (button) => (button as HTMLElement).title);
    assert.equal(await playButton(), 'Pause');
    await press('#nav-cases');
    // The button is still in the document while another view is shown, so its title tells whether
    // the clock runs on.
    assert.equal(await playButton(), 'Play');
  });
});
