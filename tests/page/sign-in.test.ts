/*
 * Drives the sign-in screens of the running application with key presses and clicks, and checks
 * what the page and the disk then hold. The helpers wait for a screen or a message, or type into
 * whatever field has the focus, so a step types only after the screen it needs is there. The first
 * test is one long story: each stage relies on the account, the codes or the password that the
 * stage before has left. The others start from a workspace shared by two workstations or from a
 * damaged file.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { newFolder, openApp, passTime } from '../open-app.ts';
import { ADMIN, addUser, signOut } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';

const showsScreen = (page: Page, name: string) => page.waitForSelector(`#auth-screen-${name}:not([hidden])`);
const showsDashboard = (page: Page) => page.waitForSelector('#view-dashboard.active');

/** Waits for a new message and returns its text. */
async function nextMessage(page: Page, kind: 'error' | 'success' = 'error'): Promise<string> {
  // Leaves out a banner marked `is-spent`, so that the text of an earlier attempt is not taken for
  // the answer to this one.
  const banner = await page.waitForSelector(`#auth-${kind}:not([hidden], .is-spent)`);
  return banner?.evaluate((element) => element.textContent) ?? '';
}

/** Types one text after the other; Enter moves to the next field, and submits in the last one. */
async function fillIn(page: Page, ...texts: readonly string[]): Promise<void> {
  // Nothing here sets the focus: the texts land where the page has put it, and must come in the
  // order of the fields.
  for (const text of texts) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  }
}

const readCodes = (page: Page): Promise<string[]> =>
  page.$$eval('#auth-codes-grid > li', (codes) => codes.map((code) => code.textContent ?? ''));

test('a new user sets up the application, keeps the codes, and comes back with one of them', async (t) => {
  const file = join(newFolder('codes'), 'my codes.txt');
  const { page, shownDialogs } = await openApp(t, { dialogs: [file] });
  await showsScreen(page, 'setup');
  // The name goes in with spaces around it and a capital, and has to match a plain "ada" later on.
  // The last text lacks one character of the password, so this first attempt is refused.
  await fillIn(page, ' Ada ', 'Ada Lovelace', 'engine-1843', 'engine-184');
  assert.equal(await nextMessage(page), 'Passwords do not match.');
  // One text is enough, because after the refusal the focus has to be in the field of the repeated
  // password, ready for a new text.
  await fillIn(page, 'engine-1843');

  await showsScreen(page, 'codes');
  const codes = await readCodes(page);
  assert.equal(new Set(codes).size, 5);
  // A double click must still open a single dialog; the count of shown dialogs below checks that.
  await page.click('#auth-codes-download', { count: 2 });
  // A file can exist before its content is written, so the wait also asks for a length above zero.
  await waitFor('the saved codes', () => existsSync(file) && readFileSync(file).length);
  await page.click('#auth-codes-done');
  await showsDashboard(page);
  assert.equal(shownDialogs().length, 1);
  const [heading, line, advice, ...rest] = readFileSync(file, 'utf8').split('\n');
  assert.deepEqual([heading, line], ['Kestrune - Recovery Codes', '='.repeat(37)]);
  assert.equal(advice, 'Keep these codes somewhere safe. Each code can only be used once.');
  // After the advice come an empty line, the five codes, another empty line and the date.
  // `slice(0, -1)` takes off the date, which is matched by its pattern instead.
  assert.deepEqual(rest.slice(0, -1), ['', ...codes, '']);
  assert.match(rest.at(-1) ?? '', /^Generated: \w{3} \d\d, \d{4}, \d\d:\d\d:\d\d$/);

  await signOut(page);
  await page.click('#auth-goto-recovery');
  // The third code is typed in lower case with spaces for its dashes, and must be accepted all the
  // same.
  await fillIn(page, 'ada', (codes[2] ?? '').toLowerCase().replaceAll('-', ' '));
  await showsScreen(page, 'changepw');
  await fillIn(page, 'difference-1822', 'difference-1822');
  await passTime(page, 2000); // The message of success shows for a moment.
  await showsScreen(page, 'codes');
  await page.waitForSelector('#auth-codes-skip:not([hidden])');
  const offer = await page.$eval('#auth-codes-renew-message', (message) => message.textContent);
  // Five codes less the one just used leave four.
  assert.match(offer ?? '', /^4 unused recovery codes remain\./);
  await page.click('#auth-codes-generate');
  await page.waitForSelector('#auth-codes-done', { visible: true });
  // Keeps those new codes that were also in the first set; an empty result shows that none was
  // carried over.
  assert.deepEqual(
    (await readCodes(page)).filter((code) => codes.includes(code)),
    [],
  );
  await page.click('#auth-codes-done');
  await showsDashboard(page);

  await signOut(page);
  await t.test('behind the sign-in screen nothing can be reached', async () => {
    const reached = new Set();
    // Eight presses are more than the four ids expected, so a control behind the screen would turn
    // up as an extra id.
    for (let press = 0; press < 8; press++) {
      await page.keyboard.press('Tab');
      reached.add(await page.evaluate('document.activeElement.id'));
    }
    assert.deepEqual([...reached].sort(), [
      'auth-goto-recovery',
      'auth-login-btn',
      'auth-login-pass',
      'auth-login-user',
    ]);
  });

  await page.focus('#auth-login-user');
  // The password from before the recovery must no longer work.
  await fillIn(page, 'ada', 'engine-1843');
  assert.equal(await nextMessage(page), 'Invalid username or password.');
  await fillIn(page, 'difference-1822');
  await showsDashboard(page);
});

test('of two workstations that set up one workspace, the slower one goes on to the sign-in', async (t) => {
  const first = await openApp(t);
  const second = await openApp(t, { workspace: first.workspace });
  // Both pages must show the setup before either finishes it, or the second would not be the
  // slower one.
  for (const { page } of [first, second]) await showsScreen(page, 'setup');
  await fillIn(first.page, 'ada', 'Ada Lovelace', 'engine-1843', 'engine-1843');
  await showsScreen(first.page, 'codes');
  await fillIn(second.page, 'grace', 'Grace Hopper', 'compiler-1952', 'compiler-1952');
  await showsScreen(second.page, 'login');
  assert.equal(await nextMessage(second.page), 'Setup already completed.');
  await fillIn(second.page, 'ada', 'engine-1843');
  await showsDashboard(second.page);
});

test('where the user accounts cannot be read, the page says what to do', async (t) => {
  const workspace = newFolder('workspace');
  mkdirSync(join(workspace, 'qel-data'));
  writeFileSync(join(workspace, 'qel-data/qel-auth.sqlite'), 'damaged');
  const { page } = await openApp(t, { workspace });
  const notice = await page.waitForSelector('#db-modal');
  const text = await notice?.evaluate((dialog) => dialog.textContent);
  assert.match(text ?? '', /could not read the user accounts.*Restart QEL.*support/s);
});

test('an administrator goes on with an empty workspace after a damaged database', async (t) => {
  const workspace = newFolder('workspace');
  await addUser(workspace, ADMIN);
  // Here the file with the accounts stays intact, so the administrator can still sign in and be
  // asked what to do.
  writeFileSync(join(workspace, 'qel-data/qel.sqlite'), 'damaged');
  const { page } = await openApp(t, { workspace });
  await fillIn(page, ADMIN.username, ADMIN.password);
  const notice = await page.waitForSelector('#db-modal');
  assert.match((await notice?.evaluate((dialog) => dialog.textContent ?? '')) ?? '', /_corrupt_db/);
  await page.click('#db-modal-confirm');
  await showsDashboard(page);
});
