/*
 * Walks through the Evidence Library in a real page: paging, selection, filters, sorting, dates,
 * search, layout and the way from an item to its case. The items are written straight into the
 * workspace's database, 250 for one case and two for another, so the expected counts follow from
 * these numbers. The subtests share the page and leave filters, search text and the open view
 * behind for the next one, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addSampleCases } from '../cases/sample-cases.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { passTime, tick } from '../page-clock.ts';
import { inContrastTheme } from '../pictures.ts';
import { settled } from '../settled.ts';
import { openSignedIn } from '../signed-in.ts';
import { inDatabase, numberedItems, storeItems } from './stored-items.ts';

test('the Evidence Library', async (t) => {
  // The fixed time zone, two hours ahead of UTC, decides the local day that the date subtest
  // expects.
  const { page, workspace } = await openSignedIn(t, { environment: { TZ: 'Africa/Johannesburg' } });
  const { burglary, fraud } = await addSampleCases(page);
  storeItems(workspace, burglary, numberedItems(250));
  // Both are dated 2020 and end up on the second page. The ledger is a physical item without a
  // path; the invoice has a file, flags, a note and a failed check.
  storeItems(workspace, fraud, [
    { original_name: 'Ledger', item_type: 'physical', path: null, event_at: '2020-09-23' },
    {
      original_name: 'invoice.pdf',
      content: 'paid',
      event_at: '2020-09-23T23:30:00Z',
      flags_json: '["Privileged","Sensitive"]',
      note: 'Paid twice',
      last_verify_result: 'mismatch',
    },
  ]);

  const run = (sql: string) => inDatabase(workspace, (db) => db.exec(sql));
  const text = (selector: string) => page.$eval(selector, (one) => one.textContent?.trim());
  const names = () => page.$$eval('#lib-tbody .list-row-title', (all) => all.map((one) => one.textContent));
  const status = () => text('#lib-page-status');
  const press = async (selector: string) => {
    await page.click(selector);
    await settled(page);
  };
  // Puts the same day into each date field, and an empty string clears them. Setting a value from
  // code fires no event, so the input event is sent by hand.
  const setDates = async (day: string) => {
    await page.$$eval(
      '.lib-dates input',
      (fields, value) => {
        for (const field of fields)
          Object.assign(field, { value }).dispatchEvent(new Event('input', { bubbles: true }));
      },
      day,
    );
    await settled(page);
  };
  await press('#nav-evidence');

  await t.test('a failed Next says so and can be pressed again; the selection spans the pages', async () => {
    assert.equal(await status(), 'Page 1 · 252 matching');
    assert.deepEqual(await findFlaws(page), []);
    await press('#lib-select-all');
    // Takes away a table that the listing reads, so that the next request fails inside the host;
    // renaming it back lets the same button work again.
    run('ALTER TABLE evidence_notes RENAME TO away');
    await press('#lib-next');
    assert.match((await text('#toast-container')) ?? '', /^Loading the evidence library failed/);
    assert.equal(await status(), 'Page 1 · 252 matching');
    run('ALTER TABLE away RENAME TO evidence_notes');
    await press('#lib-next');
    // The first page holds 250 of the 252 items, which leaves two for this one.
    assert.deepEqual([await status(), await names()], ['Page 2 · 252 matching', ['invoice.pdf', 'Ledger']]);
    // A physical item has no file, so it must not be marked as missing.
    assert.equal(await page.$('[title="File not found on disk"]'), null);
    assert.equal((await page.$$('#lib-tbody [title^="Hash mismatch detected"]')).length, 1);
    await press('#lib-tbody .checkbox');
    // Select all took the 250 items of the first page, and the one ticked here makes 251.
    assert.equal(await text('#lib-selected'), '251 selected');
  });

  await t.test('a filter starts at the first page, and a second press takes it back', async () => {
    await press('[data-value="images"]');
    // The total ignores the filter, while the status counts what matches it. The filter also has
    // to lead back from page 2 to page 1.
    assert.deepEqual([await status(), await text('#lib-total')], ['Page 1 · 250 matching', '252']);
    assert.ok(await page.$('[title="File not found on disk"]'));
    await press(`[data-group="caseId"][data-value="${fraud}"]`);
    // The second case has no images, so both filters together match nothing.
    assert.ok(await page.$('#lib-empty:not([hidden])'));
    // Releases the filter and leaves the case filter on, under which the reversed sort puts the
    // ledger before the invoice.
    await press('[data-value="images"]');
    await press('#lib-sort');
    assert.deepEqual(await names(), ['Ledger', 'invoice.pdf']);
    await press('[data-group="caseId"][data-value="all"]');
  });

  // The invoice is stored as 23:30 UTC on 23 September, which is 01:30 on the 24th in
  // Johannesburg. The ledger has just the date of the 23rd and must drop out.
  await t.test('an item is found on the local day that is shown for it', async () => {
    await setDates('2020-09-24');
    assert.deepEqual([await names(), await text('#lib-tbody td.muted')], [['invoice.pdf'], 'Sep 24, 2020']);
    await setDates('');
  });

  await t.test('an answer takes no letter out of the search box', async () => {
    await page.type('#lib-search', 'p');
    // Gives the search for "p" time to start, so that its answer can arrive while the rest is
    // typed. An answer that redrew the box with its old text would lose letters.
    await tick(page, 200);
    await page.keyboard.type('aid');
    await passTime(page, 200);
    assert.equal(await page.$eval('input#lib-search', (box) => box.value), 'paid');
    assert.deepEqual(await names(), ['invoice.pdf']);
  });

  await t.test('names keep their room in a narrow window', async () => {
    // Zooming shrinks the window in CSS pixels: 1280 by 800 becomes 853 by 533 at 150 % and 640 by
    // 400 at 200 %.
    for (const zoom of [1.25, 1.5, 2]) {
      await page.setViewport({ width: Math.floor(1280 / zoom), height: Math.floor(800 / zoom) });
      const width = await page.$eval('#lib-tbody .list-row-title', ({ clientWidth }) => clientWidth);
      assert.ok(width >= 200, `At ${100 * zoom} % a name has ${width} px.`);
    }
    // The window is set back, as the following subtests use the same page.
    await page.setViewport({ width: 1360, height: 900 });
  });

  await t.test('a card opens the details, which lead to the case', async () => {
    await press('#lib-view-grid');
    assert.deepEqual(await findFlaws(page), []);
    // The search for "paid" is still in force, so the first card is the invoice.
    await press('.lib-card');
    // The flags are separate elements, and their texts run together without a space.
    assert.deepEqual(
      [await text('#ev-detail-flags'), await text('#ev-detail-note')],
      ['PrivilegedSensitive', 'Paid twice'],
    );
    assert.deepEqual(await findFlaws(page), []);
    await press('#ev-detail-open-case');
    assert.ok(await page.$('#view-case.active'));
    assert.equal(await text('#case-title-display'), 'Invoice fraud, Talvik Shipping');
  });

  await t.test(
    'at 200 %, all buttons of the top bar are in sight, and the focus never moves the frame',
    async () => {
      await page.setViewport({ width: 640, height: 400 });
      const places = await page.$$eval('#topbar-actions > button', (buttons) =>
        buttons.map((button) => {
          // Focusing a button that is out of sight makes the browser scroll to it, which would
          // shift the whole frame; scrollLeft is read right after to catch that.
          button.focus();
          const { scrollLeft } = document.documentElement;
          return { scrollLeft, isInSight: button.getBoundingClientRect().right <= innerWidth };
        }),
      );
      // Also fixes the number of buttons at three, since a missing one would shorten the list.
      assert.deepEqual(places, Array(3).fill({ scrollLeft: 0, isInSight: true }));
      await page.setViewport({ width: 1360, height: 900 });
    },
  );

  await t.test('each button in a list of files names its file', async () => {
    await press('#ctab-evidence');
    const buttons = await page.$$eval('#ev-list button', (all) => all.map(({ ariaLabel }) => ariaLabel));
    // The count is checked too, because every() is true for an empty list.
    assert.ok(buttons.length > 3 && buttons.every((name) => name?.includes('invoice.pdf')), buttons.join());
  });

  await t.test(
    'in a contrast theme only ticked boxes have a tick, and the current view stands out',
    async () => {
      // Opens the flags, so that the page has both ticked and unticked boxes to compare.
      await press('#ev-list [title="View flags"]');
      await inContrastTheme(page, async () => {
        assert.deepEqual(await findFlaws(page), []);
        const boxes = await page.$$eval('input[type="checkbox"], .checkbox', (all) =>
          all.map((box) => ({
            isTicked: box.matches(':checked, [aria-checked="true"], [aria-pressed="true"] > *'),
            hasTick: getComputedStyle(box, '::before').content !== 'none',
          })),
        );
        // Without both kinds present, the comparison below would prove little.
        assert.deepEqual(new Set(boxes.map(({ isTicked }) => isTicked)), new Set([true, false]));
        assert.ok(
          boxes.every(({ isTicked, hasTick }) => isTicked === hasTick),
          JSON.stringify(boxes),
        );
        const grounds = await page.$$eval('.nav-item', (all) =>
          all.map((one) => getComputedStyle(one).backgroundColor),
        );
        // Two background colours among the navigation items mean that the current one differs from
        // the rest, which all look alike.
        assert.equal(new Set(grounds).size, 2);
      });
    },
  );
});
