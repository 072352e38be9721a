/*
 * Drives the search palette and the shortcuts with real key presses. The subtests share one page
 * and run in order: first without a session, then signed in as an investigator with two cases put
 * into the state, and last with the session ended. `press` plays a combination of keys, while
 * `paletteIsOpen` and `viewOf` read the result from the page. Opening a case is noted in the
 * page's `opened` list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { KeyInput, Page } from 'puppeteer-core';
import type { CaseSummary } from '../../app/src/shared/cases/case-summary.ts';
import { inBothThemes } from '../pictures.ts';
import { findFlaws } from './find-flaws.ts';
import { openPageTools } from './open-page-tools.ts';

/**
 * Holds the keys down in the order given and lets them go in reverse, so `Control+Shift+D` presses
 * D while both others are held. The plus sign separates the keys and cannot be one itself.
 */
async function press(page: Page, keys: string): Promise<void> {
  const all = keys.split('+') as KeyInput[];
  for (const key of all) await page.keyboard.down(key);
  for (const key of all.toReversed()) await page.keyboard.up(key);
}

const paletteIsOpen = (page: Page) =>
  page.$eval('#cmd-palette-overlay', (overlay) => overlay.checkVisibility());
const viewOf = (page: Page) => page.$eval('.view.active', ({ id }) => id);

declare const opened: number[];

test('the keyboard leads everywhere', async (t) => {
  const { page, signInAs } = await openPageTools(t);

  await t.test('but nowhere before a sign-in', async () => {
    // The focus is in the sign-in form, where the palette must stay shut.
    await page.focus('#auth-login-user');
    await press(page, 'Control+k');
    assert.equal(await paletteIsOpen(page), false);
  });

  await signInAs('investigator');
  // Both cases have the same title, so one search finds both and the arrow keys have to tell them
  // apart.
  const found = { title: 'Night shift', status: 'Active', investigator: 'Ada' };
  const cases = [
    { ...found, id: 7, caseNo: 'CASE-7' },
    { ...found, id: 8, caseNo: 'CASE-8' },
  ] as CaseSummary[];
  await page.evaluate((all) => {
    Object.assign(globalThis, { opened: [] });
    tools.state.cases = all;
    // Notes the id of each case that is about to become the active one.
    tools.before('setActiveCase', (caseId) => opened.push(caseId));
    tools.switchView('maps');
    const field = document.createElement('input');
    field.id = 'typing';
    document.getElementById('view-maps')?.append(field);
  }, cases);

  await t.test('from a field, the search opens a case, and the user is back where they were', async () => {
    await page.focus('#typing');
    await press(page, 'Control+k');
    assert.equal(await page.evaluate('document.activeElement.id'), 'cmd-palette-input');
    await inBothThemes(page, async (theme) => assert.deepEqual(await findFlaws(page), [], theme));
    await page.keyboard.type('NIGHT');
    // The typed capitals match `Night shift` in both cases, and these keys end on the second, with
    // id 8.
    for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown', 'Enter']) await press(page, key);
    assert.deepEqual(await page.evaluate(() => opened), [8]);
    assert.equal(await page.evaluate('document.activeElement.id'), 'typing');
    assert.equal(await viewOf(page), 'view-maps');
  });

  await t.test('the search says what it has not found, and closes with its own keys', async () => {
    await press(page, 'Control+k');
    // The spaces and the tag have to come back in the message exactly as typed.
    await page.keyboard.type(' <b>x ');
    assert.equal(
      await page.$eval('#cmd-palette-results', (results) => results.textContent),
      'No results for " <b>x "',
    );
    // With nothing found, Enter must leave the palette open. Had it closed, the next `Control+k`
    // would open it again and the check after it would fail.
    await press(page, 'Enter');
    await press(page, 'Control+k');
    assert.equal(await paletteIsOpen(page), false);
    await press(page, 'Control+k');
    // A click inside the palette keeps it open; one in the corner of the window, beside it, closes
    // it.
    await page.click('#cmd-palette-results');
    assert.equal(await paletteIsOpen(page), true);
    await page.mouse.click(5, 5);
    assert.equal(await paletteIsOpen(page), false);
  });

  await t.test('a click chooses too', async () => {
    await press(page, 'Control+k');
    await page.click('::-p-text(Go to dashboard)');
    assert.equal(await viewOf(page), 'view-dashboard');
  });

  await t.test('shortcuts work where nobody types and no dialog is open', async () => {
    // The subtest before ended on the dashboard, where `Control+d` would leave no trace.
    await page.evaluate(() => tools.switchView('maps'));
    await page.focus('#typing');
    await press(page, 'Control+d');
    assert.equal(await viewOf(page), 'view-maps');
    // A navigation item has the focus now, not a text field, so the shortcuts count.
    await page.focus('#nav-maps');
    // Each row starts from the view the row before has left. The first two change nothing: there
    // is no case, and with Shift held `Control+d` is another combination.
    for (const [keys, view] of [
      ['Control+e', 'view-maps'], // There is no case to export.
      ['Control+Shift+D', 'view-maps'],
      ['Control+,', 'view-settings'],
      ['Control+r', 'view-reports'],
      ['Control+d', 'view-dashboard'],
    ] as const) {
      await press(page, keys);
      assert.equal(await viewOf(page), view, keys);
    }
    await press(page, '?');
    await page.waitForSelector('#db-modal kbd');
    assert.deepEqual(await findFlaws(page), []);
    // The list of shortcuts is an open dialog, so neither key may act: the view stays the
    // dashboard of the last row, and the palette stays shut.
    await press(page, 'Control+r');
    await press(page, 'Control+k');
    assert.deepEqual([await viewOf(page), await paletteIsOpen(page)], ['view-dashboard', false]);
    await press(page, 'Enter');
    assert.equal(await page.$('#db-modal'), null);
  });

  await t.test('the end of a session takes the search and what it lists along', async () => {
    await press(page, 'Control+k');
    await page.evaluate(() => tools.forgetSession());
    assert.equal(await paletteIsOpen(page), false);
    // Hiding the palette is not enough: the results name cases, so they have to be gone from the
    // document too.
    assert.equal(await page.$eval('#cmd-palette-results', (results) => results.textContent), '');
  });
});
