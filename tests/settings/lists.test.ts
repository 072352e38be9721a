/*
 * Edits the shared lists in the settings of the real application, first as an administrator and
 * then as an investigator. Most checks compare the rows on screen or the stored setting after an
 * action, including quick double actions, a frozen host, a failing write and stored values of the
 * wrong shape. The administrator's parts share one application and one workspace and run in order,
 * so later parts count on entries that earlier ones left behind. The last test signs in with
 * another role to see what stays locked.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { dragOnto } from '../drag.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, addUser, shareApp, signIn, signOut } from '../signed-in.ts';
import { add, newestToast, openSettings, shownNames, storedSetting } from './open-settings.ts';

declare const qelApi: QelApi;

/**
 * Spreading the administrator's account means that the investigator signs in with the same
 * password.
 */
const INVESTIGATOR = {
  ...ADMIN,
  username: 'ida',
  displayName: 'Ida Noddack',
  role: 'investigator',
} as const;
const workspace = newFolder('workspace');
// The account is added before any application opens the workspace, so it is there when the second
// test signs in.
await addUser(workspace, INVESTIGATOR);
const open = shareApp({ workspace });

test('an administrator edits the lists', async (t) => {
  const { page, process: host } = await open();

  await t.test('two quick deletions both hold, and a double click deletes one row', async () => {
    await openSettings(page, 'priority-tags');
    await add(page, 'Urgent', 'urg');
    // Both buttons are clicked within one call in the page, so the second click comes before the
    // host can have answered the first. If each deletion started from the same old list, one of
    // the two tags would return.
    await page.$$eval('[aria-label="Delete Urgent"], [aria-label="Delete Medium"]', (buttons) => {
      for (const button of buttons) (button as HTMLElement).click();
    });
    assert.deepEqual(await shownNames(page), ['Critical', 'High', 'Low']);
    // After the first click the next row may move up under the pointer. The second click must not
    // delete it, so High has to remain.
    await page.click('[aria-label="Delete Critical"]', { count: 2, delay: 100 });
    assert.deepEqual(await shownNames(page), ['High', 'Low']);
  });

  await t.test('by dragging a row and editing one', async () => {
    const [high, low] = await page.$$('#priority-tag-list .stt-list-row');
    // Failing right here when a row is missing gives a clear error, and it also tells the compiler
    // that both handles exist.
    await dragOnto(high ?? assert.fail(), low ?? assert.fail());
    assert.deepEqual(await shownNames(page), ['Low', 'High']);
    await page.click('[aria-label="Edit Low"]');
    assert.deepEqual(await findFlaws(page), []);
    // The text lands in front of the present name, which turns "Low" into "Very Low". The code
    // stays LOW, since renaming a tag must not detach it from what already uses the code.
    await page.keyboard.type('Very \n');
    assert.deepEqual(await storedSetting(page, 'priority_tags'), [
      { label: 'Very Low', code: 'LOW', color: 'muted' },
      { label: 'High', code: 'HIGH', color: 'amber' },
    ]);
    assert.equal(await page.evaluate(() => document.activeElement?.ariaLabel), 'Edit Very Low');
    assert.deepEqual(await findFlaws(page), []);
  });

  await t.test('and types nothing into an entry that is being stored', async () => {
    await openSettings(page, 'locations');
    await page.click('.stt-pane.active .btn-primary');
    await page.keyboard.type('BR9');
    await page.type('#taxonomy-name', 'Branch');
    // The stopped process can't answer, which holds the write open for as long as the test needs.
    // It must be continued afterwards, or the dialog would wait for its answer without end.
    host.kill('SIGSTOP');
    await page.click('#db-modal-confirm');
    await page.type('#taxonomy-name', ' lost');
    assert.equal(await page.$eval('#taxonomy-name', (field) => (field as HTMLInputElement).value), 'Branch');
    host.kill('SIGCONT');
    await page.waitForSelector('#db-modal', { hidden: true });
  });

  await t.test('a new case type is offered at once, and its cases are counted', async () => {
    await passTime(page, 10_000);
    await openSettings(page, 'case-types');
    await add(page, 'Arson');
    // The form for new cases offers the type without a reload of the page.
    assert.ok(await page.$('#ac-type option[value="Arson"]'));
    await page.evaluate(() => qelApi.caseCreate({ title: 'Fire', type: 'Arson', autoCaseNumber: true }));
    await openSettings(page, 'case-types');
    assert.ok(await page.$('#case-type-list tr:last-child [title="1 case using this case type"]'));
  });

  await t.test('a place whose code cases still bear is no other place', async () => {
    await page.evaluate(() =>
      qelApi.caseCreate({ title: 'Flood', locationCode: 'WH', autoCaseNumber: true }),
    );
    await openSettings(page, 'locations');
    await page.click('[aria-label="Delete Warehouse"]');
    // The code typed in small letters still meets the WH that one case carries from the deleted
    // Warehouse. The page therefore asks first, and the new location joins the list only after the
    // confirmation.
    await add(page, 'wh', 'White House', 'North');
    assert.match(
      await page.$eval('#db-modal-body', ({ textContent }) => textContent ?? ''),
      /^1 case and 0 files bear it from an earlier location/,
    );
    assert.equal((await shownNames(page)).includes('White House'), false);
    await page.click('#db-modal-confirm');
    assert.equal((await shownNames(page)).at(-1), 'White House');
    await openSettings(page, 'case-types');
  });

  await t.test('a failed write is reported, and the dialog keeps its text', async () => {
    // A second connection to the same file installs a trigger that aborts inserts into the
    // settings. It is dropped before the retry, so that the same entry can then be stored.
    const db = new Database(join(workspace, 'qel-data', 'qel.sqlite'));
    db.exec("CREATE TRIGGER jam BEFORE INSERT ON settings BEGIN SELECT RAISE(ABORT, 'Disk full.'); END");
    await add(page, 'Theft');
    db.exec('DROP TRIGGER jam').close();
    assert.match((await newestToast(page)) ?? '', /^Saving the case type failed/);
    assert.equal((await shownNames(page)).at(-1), 'Arson');
    // Enter alone is enough for the retry, because the dialog still holds "Theft".
    await page.keyboard.press('Enter');
    assert.equal((await shownNames(page)).at(-1), 'Theft');
  });

  await t.test('whatever is stored under any key', async () => {
    const failures: unknown[] = [];
    page.on('pageerror', (error) => failures.push(error));
    page.on('console', (message) => /failed\./.test(message.text()) && failures.push(message.text()));
    // Each value is written under nearly all keys in turn: a number, null, an object with fields
    // of wrong types, and a list of broken entries. The color "constructor" is a name that plain
    // objects inherit, so a careless lookup would find a function there.
    for (const value of [
      7,
      null,
      { 1: { displayName: {} }, digits: 1e12, separator: [], templateOrder: 'x', lastDownloadedInstaller: 7 },
      [null, 7, [], { code: {}, label: ['x'] }, { code: 1, color: 'constructor' }],
    ]) {
      await page.evaluate(async (odd) => {
        const keys = Object.keys(await qelApi.settingsGet()).filter((key) => key !== 'retention');
        for (const key of keys) await qelApi.settingsSet(key, odd);
      }, value);
      await page.click('#nav-cases'); // Entering Settings reads the stored values.
      await openSettings(page, 'case-types');
      // Each visible tab is opened, because a pane may stumble over a bad value only when it is
      // drawn.
      for (const tab of await page.$$('.stt-nav-item:not([hidden])')) await tab.click();
      await settled(page);
    }
    assert.deepEqual(failures, []);
  });
});

test('another role reads the shared settings and changes only its own', async () => {
  const { page } = await open();
  await signOut(page);
  await signIn(page, INVESTIGATOR);
  for (const tab of ['locations', 'storage'] as const) {
    await openSettings(page, tab);
    // Collects the controls that are visible and still usable. Returning their markup makes a
    // failure show which ones they are.
    const usable = await page.$$eval(
      '.stt-pane.active :is(button, input, select, [draggable="true"])',
      (controls) =>
        controls
          .filter((one) => one.checkVisibility() && !one.matches(':disabled, [aria-disabled="true"]'))
          .map((one) => one.outerHTML),
    );
    assert.deepEqual(usable, [], tab);
    assert.ok(await page.$('.stt-pane.active [data-admin-readonly-banner]:not([hidden])'));
    assert.deepEqual(await findFlaws(page), []);
  }
  // A disabled button could be enabled by other means, so the test does that itself. The action
  // behind it must check the role on its own and refuse.
  await page.$eval('button[data-qel-action="storage-browse-evidence-root"]', (button) => {
    button.disabled = false;
    button.click();
  });
  assert.equal(await newestToast(page), 'Only administrators can change workstation settings.');

  // Appearance belongs to the user and not to the workstation, so here the same role may change
  // and store values.
  await openSettings(page, 'appearance');
  await page.click('[data-theme-mode="light"]');
  await page.click('#toggle-compact-cases');
  assert.deepEqual(
    [await storedSetting(page, 'theme'), await storedSetting(page, 'compact_cases')],
    ['light', true],
  );
});
