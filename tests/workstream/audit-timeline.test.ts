/*
 * Leads one signed-in page through the Audit Timeline in a chain of subtests. Log rows of known
 * age are written straight into the database, so the counts that the page should show can be
 * worked out beforehand. The subtests hand on the filter, the period, the typed text and the open
 * case to the next, so their order is fixed and one of them alone would fail. The helpers `press`
 * and `key` wait until the page has settled, so that what is read afterwards is the answer and not
 * the state before it.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { inDatabase } from '../evidence/stored-items.ts';
import { newFolder, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { openSignedIn } from '../signed-in.ts';
import { daysAgo, storeLogs } from './stored-logs.ts';

declare const qelApi: QelApi;

/**
 * Would turn into an image element if a field of a row were inserted as HTML.
 */
const MARKUP = '<img src=x onerror=alert(1)>';
const dateOf = (days: number) => daysAgo(days).slice(0, 10);

test('the Audit Timeline', async (t) => {
  const pdf = join(newFolder('out'), 'timeline.pdf');
  // The fixed time zone keeps the page's days in step with `dateOf`, whatever zone the machine
  // has. The dialog answers are used up in order by the last subtest: cancelled, a path that is
  // not absolute, and a usable one.
  const { page, workspace } = await openSignedIn(t, {
    environment: { TZ: 'UTC' },
    dialogs: [null, 'no-folder.pdf', pdf],
  });
  const { accident, fraud } = await addSampleCases(page);
  const task = (days: number, message = 'Task added') => ({
    case_id: accident,
    ts: daysAgo(days),
    category: 'Task',
    message,
  });
  // 260 + 20 + 1 = 281 tasks lie in the period shown at first, which is more than a page of 250.
  // The one from 100 days ago lies outside it and appears when the period is widened. The finding
  // is kept out of these counts by the task filter.
  storeLogs(workspace, [
    ...Array.from({ length: 260 }, () => task(3)),
    ...Array.from({ length: 20 }, () => task(5)),
    task(10),
    task(100),
    {
      ...task(2, MARKUP),
      category: 'Finding',
      actor: MARKUP,
      meta_json: JSON.stringify({ note: `${MARKUP}\u202e` }),
    },
  ]);

  const text = (selector: string) => page.$eval(selector, (one) => one.textContent?.trim() ?? '');
  const fieldValue = (id: string) => page.$eval(`#${id}`, (field) => (field as HTMLInputElement).value);
  // Takes the number at the end of the label: '… records 251–281 of 281' gives '281'. The result
  // is a string, or undefined if the label ends otherwise.
  const total = async () => /(\d+)( records)?$/.exec(await text('#tl-page-label'))?.[1];
  const typedDates = async () => [await fieldValue('tl-date-from'), await fieldValue('tl-date-to')];
  // Sets the fields directly, From before To, which fires none of the events of real typing.
  const typeDates = (from: string, to: string) =>
    page.$$eval(
      '#tl-window-form input',
      (fields, dates) => fields.map((field, at) => (field.value = dates[at] ?? '')),
      [from, to],
    );
  const press = async (selector: string) => {
    await page.click(selector);
    await settled(page);
  };
  const key = async (name: 'Escape' | 'ArrowLeft' | 'Enter' | 'Home') => {
    await page.keyboard.press(name);
    await settled(page);
  };
  const barOf = (days: number) => `.tl-bar[data-from="${dateOf(days)}"]`;
  // Polls until the line lies strictly inside the day's bar. A missing line or bar counts as not
  // yet there.
  const readingLineIsOn = (days: number) =>
    page.waitForFunction(
      (selector) => {
        const [line, bar] = ['.tl-reading-line', selector].map((one) =>
          document.querySelector(one)?.getBoundingClientRect(),
        );
        return line && bar && line.left > bar.left && line.right < bar.right;
      },
      {},
      barOf(days),
    );
  await openCase(page, 'Forklift');
  await press('#nav-timeline');

  await t.test('markup and direction controls in a row stay text', async () => {
    // Leaves the one finding, so the selectors below, which take the first match, mean that row.
    await press('[data-feed-filter="findings"]');
    await press('#tl-feed summary');
    // U+202E would reverse the display of the text after it, so the page has to spell it out as
    // `[U+202E]`.
    assert.deepEqual(
      [await text('.tl-title'), await text('.tl-summary'), await page.$('#tl-feed img')],
      [MARKUP, `${MARKUP}[U+202E]`, null],
    );
    await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));
  });

  await t.test(
    'pages and filters keep to one snapshot until Refresh; the reading line follows the feed',
    async () => {
      // Stored after the page took its snapshot: the count stays at 281 through filter and paging,
      // and becomes 282 with Refresh.
      storeLogs(workspace, [task(4, 'Written later')]);
      await press('[data-feed-filter="tasks"]');
      await press('.tl-coverage [data-tl-page="next"]');
      assert.equal(await text('#tl-page-label'), 'Page 2 of 2 · records 251–281 of 281');
      // The newest come first, so page 1 takes 250 of the 260 tasks of day 3. The other 10, the 20
      // of day 5 and the one of day 10 make 31 records on three days.
      assert.equal(await page.$$eval('.tl-day', (days) => days.length), 3);
      assert.ok(await page.$('#tl-feed:focus'));
      await readingLineIsOn(3);
      await page.$eval('#view-timeline', (view) => view.scrollTo(0, view.scrollHeight));
      await readingLineIsOn(5);
      await press('#tl-refresh');
      assert.equal(await text('#tl-page-label'), 'Page 1 of 2 · records 1–250 of 282');
      assert.ok(await page.$('#tl-refresh:focus'));
    },
  );

  await t.test('a window is chosen on the chart by drag or by key', async () => {
    await page.hover(barOf(4));
    await page.mouse.down();
    await page.hover(barOf(10));
    await page.mouse.up();
    await settled(page);
    // The drag went from the later day to the earlier, yet From is the earlier one. The window
    // holds 1 + 20 + 1 = 22 tasks, of days 4, 5 and 10.
    assert.deepEqual([await typedDates(), await total()], [[dateOf(10), dateOf(4)], '22']);
    // Enter narrows the window to the day where the drag ended, day 10, with its single task.
    await key('Enter');
    assert.match(await text('#tl-window-label'), / · 1 event$/);
    await page.keyboard.down('Shift');
    await key('ArrowLeft');
    await key('ArrowLeft');
    await key('Home');
    await page.keyboard.up('Shift');
    // With Shift held, the keys move From back to day 12 while To stays on day 10.
    assert.deepEqual(await typedDates(), [dateOf(12), dateOf(10)]);
    // Now Enter takes day 12 alone, which has no task.
    await key('Enter');
    assert.match(await text('#tl-status'), /^No tasks activity between /);
    await key('Escape');
    assert.deepEqual([await typedDates(), await total()], [['', ''], '282']);
  });

  await t.test('in a low window, nothing covers the field that gets the focus', async () => {
    await page.setViewport({ width: 640, height: 400 });
    // The end of the feed is scrolled into view first, so focusing has to bring the field back.
    // `elementFromPoint` gives the topmost element there, which would be another one if something
    // covered the field.
    const isInSight = await page.$eval('#tl-annotation-input', (field) => {
      document.querySelector('#tl-feed')?.scrollIntoView({ block: 'end' });
      (field as HTMLInputElement).focus();
      const { left, top } = field.getBoundingClientRect();
      return document.elementFromPoint(left + 9, top + 9) === field;
    });
    assert.ok(isInSight);
    await page.setViewport(null);
  });

  await t.test('typed dates survive an answer, are checked, and may widen the period', async () => {
    await page.focus('#tl-date-to');
    // Day 90 is later than day 110, so From lies after To. Refresh must keep such dates, and Apply
    // must refuse them.
    await typeDates(dateOf(90), dateOf(110));
    // A click from a script leaves the focus in the date field, where a real one would move it to
    // the button.
    await page.$eval('button#tl-refresh', (button) => button.click());
    await settled(page);
    assert.deepEqual(await typedDates(), [dateOf(90), dateOf(110)]);
    await press('#tl-date-apply');
    assert.equal(await text('#tl-status'), 'Choose a valid From and To date.');
    await typeDates(dateOf(110), dateOf(90));
    await press('#tl-date-apply');
    // The window holds the task from 100 days ago. It lies outside the earlier period, so the
    // period changes to `all`.
    assert.deepEqual(
      [await fieldValue('tl-range-select'), await text('#tl-activity-unit'), await total()],
      ['all', 'per week', '1'],
    );
  });

  await t.test('a failed load can be retried', async () => {
    // Makes the next query fail without losing a row; renaming the table back lets the retry
    // succeed.
    inDatabase(workspace, (db) => db.exec('ALTER TABLE logs RENAME TO away'));
    await press('#tl-refresh');
    assert.match(await text('#tl-status'), /^Audit Timeline could not be loaded\. .+Retry$/);
    assert.equal(await page.$('.tl-event'), null);
    inDatabase(workspace, (db) => db.exec('ALTER TABLE away RENAME TO logs'));
    await press('#tl-status button');
    assert.deepEqual([await text('#tl-status'), await total()], ['', '1']);
  });

  await t.test(
    'another case keeps the period and the filter, but not the window or the annotation',
    async () => {
      // Typed but not submitted, so the other case must show an empty field.
      await page.type('#tl-annotation-input', 'About the forklift');
      await press('#nav-cases');
      await openCase(page, 'Invoice');
      await press('#nav-timeline');
      assert.ok(await page.$('#tl-window-chip[hidden]'));
      assert.ok(await page.$('[data-feed-filter="tasks"][aria-pressed="true"]'));
      assert.deepEqual(
        [await fieldValue('tl-range-select'), await fieldValue('tl-annotation-input')],
        ['all', ''],
      );
    },
  );

  await t.test(
    'an annotation is stored once, however often it is submitted, and a refused one stays',
    async () => {
      await press('[data-feed-filter="manual"]');
      await page.type('#tl-annotation-input', ' Called the bank ');
      // Both submissions happen in one go, before an answer to the first can arrive, and still the
      // total must be 1.
      await page.$eval('form#tl-annotation-form', (form) => [form.requestSubmit(), form.requestSubmit()]);
      await settled(page);
      assert.deepEqual(
        [
          await total(),
          await text('.tl-title'),
          await text('.tl-summary'),
          await fieldValue('tl-annotation-input'),
        ],
        ['1', 'Timeline annotation added', 'Called the bank', ''],
      );
      // Closed in the database and then archived through the bridge, while the timeline stays open
      // with its form.
      inDatabase(workspace, (db) => db.prepare("UPDATE cases SET status = 'Closed' WHERE id = ?").run(fraud));
      await page.evaluate((id) => qelApi.caseArchive(id), fraud);
      await page.type('#tl-annotation-input', 'Too late');
      await key('Enter');
      assert.match(await text('.toast.error'), /^Adding the annotation failed: Archived cases are read-only/);
      assert.equal(await fieldValue('tl-annotation-input'), 'Too late');
    },
  );

  // The unsaved text is the 'Too late' that the refusal above left in the field.
  await t.test('one that was not added is lost only after a question that names it', async () => {
    const question = async () => {
      await page.waitForSelector('#db-modal');
      const body = await text('#db-modal-body');
      await press('#db-modal .btn-ghost');
      return body;
    };
    const lost = /lost.*: a timeline annotation that was not added\.$/;
    // Without `runBeforeUnload` the page would close at once and could not ask.
    await page.close({ runBeforeUnload: true });
    assert.match(await question(), lost);
    await page.click('#nav-logout');
    assert.match(await question(), lost);
    // A space alone counts as no annotation, so this question must not speak of a loss.
    await page.$eval('input#tl-annotation-input', (field) => (field.value = ' '));
    await page.click('#nav-logout');
    assert.doesNotMatch(await question(), /lost/);
  });

  await t.test('the PDF button is silent when cancelled, and tells a failure and a success', async () => {
    const button = '[data-qel-action="print-timeline-pdf"]';
    await press(button);
    assert.equal(await page.$('#db-modal'), null);
    await press(button);
    assert.match(await text('#db-modal'), /Choose an absolute export destination/);
    await press('#db-modal-confirm');
    await press(button);
    assert.match(await text('#toast-container'), /Timeline PDF exported and verified\./);
    // In `latin1` each byte becomes one character, so this compares the first four bytes with the
    // mark that begins a PDF.
    assert.equal(readFileSync(pdf, 'latin1').slice(0, 4), '%PDF');
  });
});
