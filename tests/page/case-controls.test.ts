/*
 * Checks three controls of the case and settings views: tabs, tags and the theme switch. Each test
 * opens its own page, signs in and has `draw` replace the content of the views with a small piece
 * of markup, whose data attributes connect it to the page's own handlers. Handlers passed to
 * `openPageTools` stand in for the channels that save, and record what arrives. The tests then
 * compare what the user sees with what was sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { settled } from '../open-app.ts';
import { openPageTools } from './open-page-tools.ts';

/** Fills the case's view with the parts of the workspace that the test needs. */
const draw = (page: Page, markup: string) =>
  page.evaluate((html) => {
    // Emptying every view first keeps other tabs and fields out of the way, since `shown` looks
    // for selected tabs in the whole document.
    tools.switchView('case');
    for (const view of document.querySelectorAll('.view')) view.innerHTML = '';
    const view = document.getElementById('view-case');
    if (view) view.innerHTML = `<div class="case-workspace">${html}</div>`;
  }, markup);

/**
 * Makes a tab and its pane for each name in a list separated by spaces. The field in a pane
 * carries the name as its label, so a visible field tells which pane is open.
 */
const tabsOf = (action: string, prefix: string, pane: string, names: string) =>
  names
    .split(' ')
    .map(
      (name) => `
        <button role="tab" id="${prefix}-${name}" data-qel-action="${action}" data-${action}="${name}">${name}</button>
        <div id="${pane}-${name}"><input aria-label="${name}"></div>`,
    )
    .join('');

test('the tabs of a case', async (t) => {
  const { page, signInAs } = await openPageTools(t);
  await signInAs('investigator');
  await draw(
    page,
    tabsOf('center-tab', 'ctab', 'center', 'notes coc evidence loss') +
      tabsOf('notes-tab', 'ntab', 'npane', 'intake investigation conclusion statements'),
  );
  // Reads the state as a user would meet it: fields that are really visible, the tabs marked as
  // selected, and whether the right side is folded.
  const shown = () =>
    page.evaluate(() => ({
      panes: [...document.querySelectorAll('#view-case input')]
        .filter((field) => field.checkVisibility())
        .map(({ ariaLabel }) => ariaLabel),
      tabs: [...document.querySelectorAll('[aria-selected="true"]')].map(({ textContent }) => textContent),
      isFolded: document.querySelector('.case-workspace')?.classList.contains('right-collapsed'),
    }));

  await page.click('#ntab-intake');
  // Each row goes on from the state the row before has left. `coc` folds the right side and `loss`
  // unfolds it again, but once the statements are open, going to `evidence` leaves it folded.
  for (const [tab, notes, isFolded] of [
    ['coc', 'intake', true],
    ['loss', 'intake', false],
    ['coc', 'intake', true],
    ['notes', 'statements', true], // The statements need the room, and keep it.
    ['coc', 'statements', true],
    ['evidence', 'statements', true],
  ] as const) {
    await page.click(`#ctab-${tab}`);
    if (notes === 'statements') await page.click('#ntab-statements');
    assert.deepEqual(await shown(), { panes: [tab, notes], tabs: [tab, notes], isFolded }, tab);
  }
  await page.focus('#center-evidence input');
  // A click from a script does not move the focus, as one with the mouse would. So the focus can
  // leave the field only because its pane is hidden.
  await page.evaluate(() => document.getElementById('ctab-notes')?.click());
  assert.equal(await page.evaluate('document.activeElement === document.body'), true);
});

test('the tags of a case', async (t) => {
  const sent: unknown[] = [];
  // While this holds a text, the handler below refuses with it, after it has recorded the call.
  let refusal = '';
  const { page, signInAs } = await openPageTools(t, {
    'caseTags:set': ({ caseId, tags }) => {
      sent.push([caseId, tags]);
      if (refusal) throw new Error(refusal);
      return { ok: true };
    },
  });
  await signInAs('investigator');
  await draw(
    page,
    `<div class="tags-field" id="tags-field" data-qel-action="focus-tag-input">
       <input id="tag-input" aria-label="Add tag" data-qel-keydown="tag-input">
     </div><span id="refs-saved" hidden>Saved</span>`,
  );
  const drawTags = (caseId: number, ...tags: string[]) =>
    page.evaluate((id, stored) => tools.qelTagChipsUi.draw(id, stored), caseId, tags);
  // Sends what is waiting now, and tells whether it was saved.
  const save = () => page.evaluate(() => tools.qelTagChipsUi.flush());
  const saysSaved = () => page.$eval('#refs-saved', (sign) => sign.checkVisibility());
  const chips = () => page.$$eval('.tag-chip', (all) => all.map(({ textContent }) => textContent));
  await drawTags(7, 'night shift', 'white van');

  await page.click('#tags-field');
  // The last comma finishes the tag and the space before it is dropped, while the comma at the
  // start stays part of the text. The angle brackets must show up as text, not as markup.
  await page.keyboard.type(', <b>seized</b> ,');
  assert.deepEqual(await chips(), ['night shift', 'white van', ', <b>seized</b>']);
  // In an empty field, Backspace takes away the last tag, which is the one just typed.
  await page.keyboard.press('Backspace');
  await page.keyboard.type('urgent');
  await page.keyboard.press('Enter');
  // Clicks the first remove button on the page, the one of `night shift`.
  await page.click('.tag-remove');
  assert.equal(await saysSaved(), false);
  assert.equal(await save(), true);
  // The changes go out in one call, as additions and removals instead of the whole list. The tag
  // that was typed and taken back is among the removals.
  assert.deepEqual(sent, [[7, { add: ['urgent'], remove: [', <b>seized</b>', 'night shift'] }]]);
  assert.equal(await saysSaved(), true);

  refusal = 'Case is view-only.';
  // Takes away `urgent`, and the refusal leaves this removal unsaved.
  await page.keyboard.press('Backspace');
  assert.equal(await save(), false);
  const toast = await page.waitForSelector('.toast.error');
  assert.match(
    (await toast?.evaluate(({ textContent }) => textContent ?? '')) ?? '',
    /^Saving tags failed: Case is view-only\.$/,
  );
  await drawTags(8, 'urgent');
  assert.deepEqual(await chips(), ['urgent']);
  // The stored tags still include `urgent`, but the removal that could not be saved is applied on
  // top of them, even after another case was drawn in between.
  await drawTags(7, 'white van', 'urgent');
  assert.deepEqual(await chips(), ['white van'], 'what could not be saved is still there');
  // The refusal is still in force, so the save can succeed only because the change has been given
  // up in the dialog.
  await page.click('#db-modal-confirm');
  assert.equal(await save(), true, 'until its user gives it up');
});

test('the theme is the user’s own, and the page keeps it until they sign in', async (t) => {
  const saved: unknown[] = [];
  const { page, signInAs } = await openPageTools(t, {
    'settings:userPrefsSet': ({ key, value }) => {
      saved.push([key, value]);
      return { ok: true };
    },
  });
  await signInAs('viewer');
  await draw(
    page,
    `<button class="stt-theme-swatch" data-qel-action="set-theme" data-theme-mode="dark">Dark</button>
     <button class="stt-theme-swatch" data-qel-action="set-theme" data-theme-mode="light">Light</button>
     <button role="switch" id="toggle-compact-cases" data-qel-action="toggle-compact-cases">Compact</button>
     <table id="allcases-table"></table>`,
  );
  const ground = () => page.evaluate('getComputedStyle(document.body).backgroundColor');
  const dark = await ground();
  // The second press changes nothing, and the list below shows that it is not saved again either.
  for (let presses = 0; presses < 2; presses += 1) await page.click('[data-theme-mode="light"]');
  await page.click('#toggle-compact-cases');
  const light = await ground();
  assert.notEqual(light, dark);
  assert.equal(await page.$eval('[aria-pressed="true"]', ({ textContent }) => textContent), 'Light');
  assert.equal(await page.$eval('#allcases-table', ({ className }) => className), 'compact');
  await settled(page);
  assert.deepEqual(saved, [
    ['theme', 'light'],
    ['compact_cases', true],
  ]);
  // Nobody signs in after the reload, so the light ground has to come from what the page itself
  // has kept.
  await page.reload();
  assert.equal(await ground(), light);
});
