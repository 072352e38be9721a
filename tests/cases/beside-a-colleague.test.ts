/*
 * Opens the app for two users and lets the colleague write into the burglary case while the page
 * is being read, selected, typed in or exported. A change is written through the colleague's
 * bridge, then the page either hears of it or deliberately does not yet, and the test checks what
 * the user keeps: scroll place, selection, focus, ticks and typed text. The subtests share one
 * page and one case and run in order, so findings, times and notes of earlier ones are still there
 * in later ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { hear, newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { newestToast, press, textsOf } from '../settings/open-settings.ts';
import { openForTwo } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

test('one reads, selects, types and exports while a colleague works in the same case', async (t) => {
  const { page, colleague } = await openForTwo(t, { dialogs: [newFolder('out')] });
  const { burglary, fraud } = await addSampleCases(page);
  await openCase(page, 'Warehouse');
  const text = async (selector: string) => (await textsOf(page, selector)).join('|');
  /** The colleague's changes, of which the page hears at once. */
  const write = async (...titles: readonly string[]) => {
    // Each call is awaited, so the findings are added in the order given. A title that is given
    // twice makes two findings.
    for (const title of titles) {
      await colleague.evaluate((id, finding) => qelApi.findingsAdd(id, finding), burglary, { title });
    }
  };
  const select = (selector: string) => page.$eval(selector, (one) => getSelection()?.selectAllChildren(one));
  /** Before the page hears of anything. */
  const click = async (selector: string) => {
    await page.click(selector);
    await settled(page);
  };
  const selected = () => page.evaluate(() => getSelection()?.toString().trim());

  await t.test('the Audit Timeline follows only while its top is shown', async () => {
    await press(page, '#nav-timeline');
    // The first match is the title at the top of the feed.
    const newest = () => page.$eval('#tl-feed .tl-title', ({ textContent }) => textContent);
    await write('Tyre marks');
    await hear(page);
    assert.match((await newest()) ?? '', /Tyre marks/);
    assert.ok(await page.$('#tl-snapshot-newer[hidden]'));

    // With an entry open, the feed takes in nothing by itself: Tyre marks stays on top, the entry
    // stays open and the notice of newer entries appears. Only the refresh brings Paint and hides
    // the notice again.
    await press(page, '#tl-feed summary');
    await write('Paint');
    await hear(page);
    assert.match((await newest()) ?? '', /Tyre marks/);
    assert.ok(await page.$('#tl-feed details[open]'));
    assert.ok(await page.$('#tl-snapshot-newer:not([hidden])'));
    await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));
    await press(page, '#tl-refresh');
    assert.match((await newest()) ?? '', /Paint/);
    assert.ok(await page.$('#tl-snapshot-newer[hidden]'));

    // The browser limits the value to what the view can scroll, so the place is read back and
    // compared later, not the 300 that was asked for.
    const scrolled = await page.$eval('#view-timeline', (view) => {
      view.scrollTop = 300;
      return view.scrollTop;
    });
    await write('Glass');
    await hear(page);
    assert.equal(await page.$eval('#view-timeline', (view) => view.scrollTop), scrolled);
  });

  await t.test('selected text stays selected on the dashboard and in Export Preview', async () => {
    for (const [view, word] of [
      ['#nav-dashboard', '#dashboard-figures .figure-label'],
      ['#nav-export-preview', '#exp-report h2'],
    ] as const) {
      await press(page, view);
      await select(word);
      const before = await selected();
      // Without this, two empty selections would count as equal and the check after the change
      // would prove nothing.
      assert.ok(before);
      await write(`Seen from ${view}`);
      await hear(page);
      assert.equal(await selected(), before);
    }
  });

  await t.test('the focus and the line that is read stay where they are', async () => {
    await press(page, '#nav-dashboard');
    await page.focus('#dashboard-cases [data-case-id]');
    await write('Oil');
    await hear(page);
    assert.ok(await page.$('#dashboard-cases :focus'));

    await press(page, '#nav-export-preview');
    // The last line of the last section has other content above it, so it would move if what is
    // added there were not made up for by scrolling.
    const comment = '#exp-workstream section:last-child li';
    const placeOf = () => page.$eval(comment, (line) => Math.round(line.getBoundingClientRect().top));
    await page.$eval(comment, (line) => line.scrollIntoView());
    const before = await placeOf();
    await write('Mud', 'Sand');
    await hear(page);
    // Both places are rounded, which alone can make a difference of one pixel.
    assert.ok(Math.abs((await placeOf()) - before) <= 1);
  });

  await t.test('an export asks about what others have changed, and keeps what was ticked', async () => {
    await passTime(page, 15_000);
    await write('Rope', 'Gloves', 'Gloves');
    // This click does not let the page hear first, so the export itself has to find out that the
    // case has changed.
    await click('[data-qel-action="case-export-package"]');
    assert.equal(await text('#db-modal-title'), 'The case has changed since you saw it');
    // Three findings make two lines: the two called Gloves are counted in one, and it stands above
    // the older Rope.
    assert.match(await text('#db-modal-body'), /^ben: Finding added .*: Gloves \(2 times\)\nben: .*: Rope$/);
    await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));
    await click('#db-modal-confirm');
    // This clears the box. The export is then cancelled, and the box must still be clear when the
    // options are opened again.
    await page.click('#exp-opt-timeline');
    await write('Ladder');
    // The question comes a second time, for what was added while the options were open. It names
    // Ladder alone, because Rope and Gloves were confirmed before.
    await click('#export-options-generate');
    assert.match(await text('#db-modal-body'), /^ben: .*: Ladder$/);
    await click('.db-modal-footer .btn-ghost');
    assert.match(await text('#exp-workstream'), /Ladder/);

    // The user's own changes ask nothing.
    await page.evaluate((id) => qelApi.findingsAdd(id, { title: 'My own' }), burglary);
    await click('[data-qel-action="case-export-package"]');
    assert.equal(await page.$eval('input#exp-opt-timeline', (box) => box.checked), false);
    await write('Saw');
    await click('#export-options-generate');
    await click('#db-modal-confirm');
    assert.match(String(await newestToast(page)), /^Export package created/);
    await page.keyboard.press('Escape');
  });

  await t.test('a date that is being typed gets no hour of the colleague', async () => {
    await press(page, '#nav-case');
    const times = (patch: object) =>
      colleague.evaluate((id, given) => qelApi.caseUpdate(id, given), burglary, patch);
    await times({ incidentStartAt: '' });
    await hear(page);
    // Setting a value from code fires no events, so the two that typing would cause are sent by
    // hand. They bubble, so that a listener further up hears them too.
    const enter = async (id: string, value: string) => {
      await page.$eval(
        `input#case-incident-start-${id}`,
        (field, typed) => {
          field.value = typed;
          for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
        },
        value,
      );
      await settled(page);
    };
    await enter('date', '2020-03-04');
    await times({ incidentStartAt: '2020-02-01T09:15:00' });
    await hear(page);
    const shown = () =>
      page.$$eval('#case-incident-start-date, #case-incident-start-time', (fields) =>
        fields.map((field) => (field as HTMLInputElement).value),
      );
    // The hour stays empty. If 09:15 were filled in, the user's 4 March would be joined with the
    // colleague's hour into a time that nobody has chosen.
    assert.deepEqual(await shown(), ['2020-03-04', '']);
    await enter('time', '22:00');
    // Completing the date does not overwrite the colleague's value unasked: the toast names what
    // is stored now, and the fields keep what was typed.
    assert.match(
      String(await newestToast(page)),
      /The case's incident start is now “Feb 01, 2020, 09:15” \(ben, /,
    );
    assert.deepEqual(await shown(), ['2020-03-04', '22:00']);

    await page.click('#case-facts summary');
    await page.click('#case-incident-start-time', { count: 3 });
    await page.keyboard.type('22:00'); // Decided again.
    await page.keyboard.press('Tab');
    await settled(page);
    // Typing the hour a second time, with the colleague's value known, stores the user's date and
    // hour in place of 2020-02-01T09:15:00.
    const { incidentStartAt } = (await page.evaluate((id) => qelApi.caseGetBundle(id), burglary))?.case ?? {};
    assert.equal(incidentStartAt, '2020-03-04T22:00:00');
  });

  await t.test(
    'who types in the same note as a colleague is told so once, and of each line that stands twice',
    async () => {
      await press(page, '#nav-case');
      await page.focus('#intake-editor');
      const merge = async (theirs: string) => {
        // The colleague's text is stored before the user types, so the save that follows the
        // typing meets a note that has changed.
        await colleague.evaluate((id, intake) => qelApi.notesUpdate(id, { intake }), burglary, theirs);
        await page.keyboard.type(' Mine');
        await passTime(page, 500);
        return text('.toast');
      };
      assert.match(await merge('<p>One</p>'), /It now holds both texts/);
      // The first toast has to be gone by now, so that the empty text below means that no second
      // one was shown.
      await passTime(page, 10_000);
      assert.equal(await merge('<p>Two</p>'), '');
      assert.match(await text('#intake-editor'), /Two/);
      assert.match(await text('#intake-editor'), /Mine/);
      for (const word of ['Yours', 'Ours']) {
        await settled(page);
        const notes = await page.evaluate(async (id) => (await qelApi.caseGetBundle(id))?.notes, burglary);
        // The colleague rewrites the user's own words, so both change the same line: every “Mine”
        // in the stored note becomes “Yours”, or “Ours” in the second round, while the user types
        // one more. Unlike the plain merge, this is told in both rounds.
        assert.match(await merge(notes?.intake.replaceAll('Mine', word) ?? ''), /Both versions are kept/);
        await passTime(page, 10_000);
      }
    },
  );

  await t.test('a click counts although its row is redrawn before the release', async () => {
    const pressDuring = async (selector: string, change: () => Promise<unknown>) => {
      await passTime(page, 15_000);
      // Press and release are sent apart and the pointer stays where it is, so the change can
      // redraw or move the row between them.
      await page.hover(selector);
      await page.mouse.down();
      await change();
      await passTime(page, 60_000); // The page looks at least once a minute.
      await page.mouse.up();
      await settled(page);
    };
    const people = (await page.evaluate((id) => qelApi.caseGetBundle(id), burglary))?.case.people ?? [];
    // The place counts in the list as it was read above, which is not read again after a removal.
    const remove = (place: number) =>
      colleague.evaluate(
        (id, person) => qelApi.casePersonRemove(id, person),
        burglary,
        people[place]?.id ?? 0,
      );

    await press(page, '#nav-case');
    if (await page.$('.right-collapsed')) await page.click('[data-qel-action="toggle-case-right-panel"]');
    // The third person is pressed while the first one is removed. The details must be those of the
    // person who was pressed, whatever is under the pointer at the release.
    await pressDuring(`#pa-${people[2]?.id}`, () => remove(0));
    assert.equal(await page.$eval('input#pa-detail-firstName', ({ value }) => value), people[2]?.firstName);
    await page.keyboard.press('Escape');
    // Here the pressed person is the one who is removed, so the release must open nothing, not
    // even a neighbour.
    await pressDuring(`#pa-${people[1]?.id}`, () => remove(1));
    assert.equal(await page.$('#pa-detail'), null);

    await press(page, '#nav-dashboard');
    await pressDuring(`#dashboard-cases [data-case-id="${fraud}"]`, () => write('Key'));
    assert.match(await text('.sidebar-case'), /Invoice fraud/);
  });
});
