/*
 * Checks the lists in which cases are found: the open cases and the recent ones on the dashboard,
 * and All Cases with its search and filters. It reads the visible texts of the page and compares
 * them with three sample cases. The subtests share that page, so the order in which cases were
 * opened, and the archiving of the fraud case, carry over into later ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

/**
 * Hidden elements are left out, so a text that is in the page but not shown cannot satisfy a
 * check.
 */
const textsOf = (page: Page, selector: string) =>
  page.$$eval(selector, (all) =>
    all.filter((one) => one.checkVisibility()).map((one) => one.textContent?.trim()),
  );
/**
 * The title stands in the second column of both tables.
 */
const titles = (page: Page, table: string) => textsOf(page, `${table} td:nth-child(2)`);

const BURGLARY = 'Warehouse burglary, Harbour Road 18';
const FRAUD = 'Invoice fraud, Talvik Shipping';
const ACCIDENT = 'Forklift near miss at the loading bay';

test('the lists of cases', async (t) => {
  const { page } = await openSignedIn(t);
  assert.deepEqual(await textsOf(page, '#view-dashboard h2'), ['No cases yet']);
  const { burglary, fraud } = await addSampleCases(page);

  await t.test('the dashboard shows what is open, sorted as the user wants it', async () => {
    await page.click('#nav-dashboard');
    await settled(page);
    assert.deepEqual(await textsOf(page, '.figure-value'), ['3', '3', '0', '2']);
    assert.deepEqual(await titles(page, '#dashboard-cases'), [ACCIDENT, FRAUD, BURGLARY]);
    const sortByPriority = () => page.click('[data-column="priority"]');
    // The first press sorts by priority and the second turns the order round. The turned order
    // equals the one at the start, so it is the list in between that shows that sorting works.
    await sortByPriority();
    assert.deepEqual(await titles(page, '#dashboard-cases'), [BURGLARY, FRAUD, ACCIDENT]);
    await sortByPriority();
    assert.deepEqual(await titles(page, '#dashboard-cases'), [ACCIDENT, FRAUD, BURGLARY]);
  });

  await t.test('a row opens its case, with the keyboard too, and the dashboard remembers it', async () => {
    // The last row is the burglary, as the list was left sorted above.
    await page.focus('#dashboard-cases tr:last-child');
    await page.keyboard.press('Enter');
    await page.waitForSelector('#view-case.active');
    await openCase(page, 'Invoice');
    await page.click('#nav-dashboard');
    await settled(page);
    // The case opened last comes first. The accident is missing because it has not been opened,
    // and only the current case is marked as active.
    assert.deepEqual(await textsOf(page, '#dash-recent-list .list-row-title'), [FRAUD, BURGLARY]);
    assert.deepEqual(await textsOf(page, '#dash-recent-list .active .list-row-title'), [FRAUD]);
  });

  await t.test('all cases are searched as they are typed', async () => {
    await page.click('#nav-cases');
    await page.waitForFunction(() => document.querySelectorAll('#allcases-tbody tr').length === 3);
    // The first word stands in no title, so the search looks at more than titles. The space before
    // “talvik” does not matter, and search and priority must both match: with CRIT the same word
    // finds nothing.
    for (const [search, priority, found, count] of [
      ['kessler', '', [BURGLARY], '1 current case · 0 archived excluded'],
      [' talvik', 'MED', [FRAUD], '1 current case · 0 archived excluded'],
      ['talvik', 'CRIT', [], '0 current cases · 0 archived excluded'],
    ] as const) {
      await page.select('#ac-priority', priority);
      await page.click('#allcases-search', { count: 3 });
      await page.keyboard.type(search);
      assert.deepEqual(await titles(page, '#allcases-tbody'), found);
      assert.equal((await textsOf(page, '#allcases-count'))[0], count);
    }
    // The filters are cleared again, because the next subtest expects the list to be limited by
    // its status alone.
    await page.select('#ac-priority', '');
    await page.click('#allcases-search', { count: 3 });
    await page.keyboard.press('Delete');
  });

  await t.test('archived cases are listed apart', async () => {
    await page.evaluate(async (id) => {
      // The case is closed first, since only a closed case can be archived.
      await qelApi.caseUpdate(id, { status: 'Closed' });
      await qelApi.caseArchive(id);
    }, fraud);
    await page.select('#ac-status', 'Archived');
    await page.waitForFunction(
      () => document.getElementById('allcases-count')?.textContent === '1 archived case',
    );
    assert.deepEqual(await titles(page, '#allcases-tbody'), [FRAUD]);
    await page.select('#ac-status', '');
    await page.waitForFunction(() =>
      document.getElementById('allcases-count')?.textContent?.includes('1 archived excluded'),
    );
    await page.click('#nav-dashboard');
    await settled(page);
    // The label and the number are separate on the page, but their texts are joined without a
    // space.
    assert.deepEqual((await textsOf(page, '.status-line')).at(-1), 'Archived1 case');
  });

  await t.test('everything can be read, in a small window too', async () => {
    // A name of 96 letters without a space cannot be wrapped between words, which makes it a hard
    // test for the layout.
    const investigator = 'Wolfeschlegelsteinhausen'.repeat(4);
    await page.evaluate((id, name) => qelApi.caseUpdate(id, { investigator: name }), burglary, investigator);
    // The case view shows the current case, so the one with the long name is opened and its facts
    // unfolded before the views are visited.
    await openCase(page, 'Warehouse');
    await page.click('#case-facts summary');
    for (const width of [1100, 1360]) {
      await page.setViewport({ width, height: 700 });
      for (const view of ['dashboard', 'case', 'cases']) {
        await page.click(`#nav-${view}`);
        await settled(page);
        // The message names the view and the width, such as “case, 1100”, since the same check
        // runs six times.
        assert.deepEqual(await findFlaws(page), [], `${view}, ${width}`);
      }
    }
  });
});
