/*
 * Drives the program with keys and clicks from the X server, to see what the browser's own
 * shortcuts and menus would do to it. `openWindow` starts the screen, then the program on it, and
 * the tests send input through the screen but read the results from the page.
 * `assertBrowserStaysHidden` wraps input that must neither open a window or page nor replace the
 * document.
 */
import assert from 'node:assert/strict';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { SaveDialog } from '../../app/src/shell/shell.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { newFolder, openApp, settled } from '../open-app.ts';
import { ADMIN, openSignedIn } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { openRealScreen, type RealScreen } from './real-screen.ts';

/** Link Analysis has one of its own. */
const MENU = '.context-menu:not(#graph-menu)';

/**
 * On Linux this is `false`, so the tests run. Elsewhere it is the reason shown for skipping them.
 */
const options = { skip: process.platform !== 'linux' && 'needs an X server' };

/** F12 is missing because tests start with `--devtools`, which allows it. */
const BROWSER_SHORTCUTS = `
  ctrl+f F3 ctrl+g ctrl+F5 shift+F5 F5 ctrl+u ctrl+p ctrl+shift+p ctrl+s ctrl+o ctrl+h ctrl+j ctrl+t ctrl+shift+n
  F1 F7 F10 F11 ctrl+shift+o ctrl+shift+Delete ctrl+shift+j ctrl+shift+c shift+Escape alt+e alt+Home ctrl+F4 ctrl+w
`
  .trim()
  .split(/\s+/);

async function openWindow(t: TestContext, open: typeof openApp) {
  const screen = await openRealScreen(t);
  const app = await open(t, { isOnScreen: true, environment: screen.environment });
  // Clicks are computed from the window's position and size, and keys go to the window in focus.
  // Input sent before the window manager has placed the window could miss it.
  await app.page.waitForFunction('document.hasFocus() && outerHeight < screen.height && screenX === 0');
  return { ...app, screen };
}

/** After the input, the same document still gets the keys, and no other window or page has opened. */
async function assertBrowserStaysHidden(page: Page, screen: RealScreen, input: () => Promise<unknown>) {
  // Compares window ids, not just their number, so a window that replaces another one is noticed
  // too.
  const look = async () => ({
    windows: await screen.windows(),
    pages: (await page.browser().pages()).length,
  });
  const before = await look();
  // The variable and the listener belong to this document. If the input reloads or replaces it,
  // both are gone, the Pause key is never noted and the wait below fails.
  await page.evaluate(
    `globalThis.lastKey = ''; addEventListener('keyup', ({ key }) => { lastKey = key }, true)`,
  );
  await input();
  await screen.press('Pause');
  await waitFor('a key to reach the same document', () => page.evaluate(`globalThis.lastKey === 'Pause'`));
  await settled(page);
  assert.deepEqual(await look(), before);
}

/**
 * Compares the whole text. An empty `value` is kept, as `??` passes on only null and undefined; an
 * element without `value` is compared by its HTML.
 */
const valueBecomes = (page: Page, selector: string, expected: string) =>
  waitFor(`"${expected}" in ${selector}`, () =>
    page.$eval(
      selector,
      (field, text) => ((field as HTMLInputElement).value ?? field.innerHTML) === text,
      expected,
    ),
  );

/** The open menu's labels: a disabled one in brackets, a separator as "-". */
async function menuEntries(page: Page): Promise<string> {
  // A row without a child node gives "-". For instance, an enabled Undo, a separator and a
  // disabled Cut become "Undo, -, (Cut)".
  await page.waitForSelector(MENU);
  return page.$$eval(`${MENU} > *`, (rows) =>
    rows
      .map(({ firstChild, ariaDisabled }) =>
        ariaDisabled ? `(${firstChild?.textContent})` : (firstChild?.textContent ?? '-'),
      )
      .join(', '),
  );
}

test(
  'shortcuts of the browser do nothing, and recovery codes survive them and are saved privately',
  options,
  async (t) => {
    const { page, screen, answerDialogs, shownDialogs } = await openWindow(t, openApp);
    await page.waitForSelector('#auth-screen-setup:not([hidden])');
    // With no bars around the page, the window is exactly as high as its content.
    assert.equal(await page.evaluate('outerHeight - innerHeight'), 0, 'a warning bar of the browser');
    await assertBrowserStaysHidden(page, screen, () => screen.press(...BROWSER_SHORTCUTS));
    // Reloading is still allowed here, as there are no codes to lose yet. The wait starts before
    // the key is sent, or a quick navigation could be missed.
    await Promise.all([page.waitForNavigation(), screen.press('ctrl+shift+r')]);

    await page.waitForSelector('#auth-setup-user:focus');
    await page.type('#auth-setup-user', ADMIN.username);
    await page.type('#auth-setup-display', ADMIN.displayName);
    await page.type('#auth-setup-pass', ADMIN.password);
    // The line break at the end presses Enter, which submits the form.
    await page.type('#auth-setup-confirm', `${ADMIN.password}\n`);
    const code = await (await page.waitForSelector('#auth-codes-grid li'))?.evaluate(
      (item) => item.textContent,
    );
    // The codes are on the page now, so the reload keys that worked before must leave the document
    // alone. The right click must not open a menu either.
    await assertBrowserStaysHidden(page, screen, async () => {
      await screen.click(page, '#auth-codes-title', 3);
      await screen.press('ctrl+r', 'ctrl+shift+r', ...BROWSER_SHORTCUTS);
    });
    assert.equal(await page.$(MENU), null);

    const file = join(newFolder('codes'), 'codes.txt');
    // The file exists already and others may read it. Creating a file with a strict mode would not
    // change that, so the check below shows that saving also tightens an existing file.
    writeFileSync(file, '', { mode: 0o644 });
    answerDialogs(file);
    await screen.click(page, '#auth-codes-download');
    await waitFor('the saved codes', () => readFileSync(file, 'utf8').includes(String(code)));
    // The mask drops the bits for the type of file and leaves the permissions.
    assert.equal(statSync(file).mode & 0o777, 0o600);
    const { title, defaultPath = '' } = (shownDialogs()[0]?.dialog ?? {}) as SaveDialog;
    assert.equal(title, 'Save Recovery Codes');
    assert.ok(isAbsolute(defaultPath) && defaultPath.endsWith('qel-recovery-codes.txt'), defaultPath);
  },
);

test('the context menu edits and corrects text, by mouse and by keyboard', options, async (t) => {
  const { page, screen } = await openWindow(t, openSignedIn);
  // What the menu holds while nothing is selected, which is why Cut and Copy are in brackets.
  const EDITING = 'Undo, Redo, -, (Cut), (Copy), Paste, Paste and Match Style, Select All';
  await screen.press('ctrl+n');
  const field = `#${await (await page.waitForSelector('.modal input:focus'))?.evaluate(({ id }) => id)}`;
  // One misspelling that has suggestions and one word that has none, for the two forms of the
  // menu.
  await screen.type('teh Talvikqx');
  await valueBecomes(page, field, 'teh Talvikqx');

  // The click lands near the start of the field, so on the first word. The pattern expects six
  // suggestions, "the" and five more.
  await screen.click(page, field, 3);
  assert.match(await menuEntries(page), /^the(, \w+){5}, -, Undo, .*, -, Add "teh" to Dictionary$/);
  await screen.click(page, `${MENU} > :first-child`);
  await valueBecomes(page, field, 'the Talvikqx');

  // End moves the caret to the second word, and the Menu key asks about the word at the caret.
  await screen.press('End', 'Menu');
  assert.equal(await menuEntries(page), `(No suggestions), -, ${EDITING}, -, Add "Talvikqx" to Dictionary`);
  // Up from the top of the menu goes round to its last entry, which adds the word to the
  // dictionary. With the caret unmoved, the next menu therefore has neither suggestions nor that
  // entry.
  await screen.press('Up', 'Return');
  await page.waitForSelector(MENU, { hidden: true });
  await screen.press('shift+F10');
  assert.equal(await menuEntries(page), EDITING);
  await screen.press('Escape'); // Closes the menu, not the dialog.
  await page.waitForSelector(MENU, { hidden: true });

  // Opens the menu by keyboard, picks an entry and waits until the menu is gone, so that the next
  // keys reach the field. A letter goes to an entry that begins with it. Return alone picks Undo,
  // so two steps down lead past Redo and the separator to Cut.
  const choose = async (...keys: string[]) => {
    await screen.press('Menu');
    await page.waitForSelector(MENU);
    await screen.press(...keys, 'Return');
    await page.waitForSelector(MENU, { hidden: true });
  };
  await choose('s'); // Select All
  await choose('Down', 'Down'); // Cut
  await valueBecomes(page, field, '');
  await choose('p'); // Paste
  await valueBecomes(page, field, 'the Talvikqx');
  // Takes back the paste alone, so the field is as empty as after the cut.
  await choose(); // Undo
  await valueBecomes(page, field, '');

  await screen.click(page, '.modal:not([hidden]) select');
  await page.waitForSelector('option:focus');
  await assertBrowserStaysHidden(page, screen, () => screen.press(...BROWSER_SHORTCUTS));
  await screen.press('Escape'); // Closes the list, not the dialog.
  // The focus is back on the field that had the list, so Escape has not reached the dialog.
  await page.waitForSelector('.modal:not([hidden]) select:focus');
});

test('a note takes formats and pasted text, and a dropped file opens nothing', options, async (t) => {
  const { page, screen } = await openWindow(t, openSignedIn);
  await addSampleCases(page);
  await openCase(page, 'Warehouse burglary');
  const note = `#${await page.$eval('.note-pane:not([hidden]) .note-editor', ({ id }) => id)}`;
  await screen.click(page, note);
  // Empties the note, types "on" underlined, copies it, and switches underlining off at the end of
  // the text. What is pasted there without its format must come out as plain text.
  await screen.press('ctrl+a', 'BackSpace', 'ctrl+u', 'o', 'n', 'ctrl+a', 'ctrl+c', 'End', 'ctrl+u', 'Menu');
  await page.waitForSelector(MENU);
  // Two entries begin with P, and each press goes on to the next one, so the second press gets
  // past Paste.
  await screen.press('p', 'p', 'Return'); // Paste and Match Style
  await waitFor('the pasted text', () => page.$eval(note, ({ textContent }) => textContent === 'onon'));
  // Looks only at the first two characters, those typed while underlining was on.
  assert.equal(await page.$eval(`${note} u`, ({ textContent }) => textContent.slice(0, 2)), 'on');

  const session = await page.createCDPSession();
  // Drags this very test file. A browser left to itself would open a dropped file, which would
  // replace the document or add a page.
  const data = { items: [], files: [import.meta.filename], dragOperationsMask: 1 };
  // `effect` becomes `false` if nobody handles the event. The expected "none" therefore means that
  // the page handled it and refused the file.
  await page.evaluate(
    `addEventListener('dragover', (event) => { globalThis.effect = event.defaultPrevented && event.dataTransfer.dropEffect })`,
  );
  await assertBrowserStaysHidden(page, screen, async () => {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await session.send('Input.dispatchDragEvent', { type, x: 100, y: 700, data });
    }
  });
  assert.equal(await page.evaluate('effect'), 'none');
});
