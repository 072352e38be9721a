/*
 * Runs the database settings against the real application and its real files. The first test turns
 * encryption on, signs out, unlocks the database at the next sign-in and turns encryption off
 * again. The second makes a backup, restores it, follows the application through its restart and
 * resets the workspace. Cases with known titles serve as the measure: the list of titles shows
 * which state of the database is in use. Each test is one long chain, so its steps depend on the
 * ones before.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { pageAfterRelaunch } from '../relaunched-app.ts';
import { ADMIN, shareApp, signIn, signOut } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { newestToast, openSettings, press, textsOf } from './open-settings.ts';

/**
 * The object exists only in the page. Functions that use it must be passed to evaluate, where they
 * can't see variables of the test unless these are given as arguments.
 */
declare const qelApi: QelApi;

const open = shareApp();

/**
 * The blanks at both ends belong to the passphrase. Trimming it anywhere would make the attempt
 * without them succeed, and that attempt is expected to fail.
 */
const PASSPHRASE = ' correct horse ';
const textOf = (page: Page, id: string) => page.$eval(`#${id}`, ({ textContent }) => textContent);
const addCase = (page: Page, title: string) =>
  page.evaluate((name) => qelApi.caseCreate({ title: name, autoCaseNumber: true }), title);
const titles = (page: Page) =>
  page.evaluate(async () => (await qelApi.casesList()).map(({ title }) => title));

test('an administrator encrypts the database by keyboard, unlocks it at the next sign-in, and decrypts it', async () => {
  const { page, process: host } = await open();
  await addCase(page, 'Night round');
  await openSettings(page, 'database');
  // Matching the process id of the running host shows that the pane reports the live process.
  assert.match(await textOf(page, 'db-maintenance-details'), new RegExp(` - PID ${host.pid}, .*, alive, `));
  assert.deepEqual(await findFlaws(page), []);

  await page.focus('#db-encryption-enable-btn');
  await page.keyboard.press('Enter');
  assert.deepEqual(await findFlaws(page), []);
  // "short" is refused for its 5 characters, and the dialog stays open for another entry.
  await page.keyboard.type('short\n');
  assert.match((await newestToast(page)) ?? '', /is 5 characters long/);
  await page.keyboard.type(PASSPHRASE); // Replaces the selected text.
  await page.keyboard.press('Tab');
  await page.keyboard.type(`${PASSPHRASE}\n`);
  await waitFor('the encryption', async () => (await textOf(page, 'db-encryption-status-text')) === 'On');
  assert.equal(await page.$('#db-modal'), null);
  assert.deepEqual(await findFlaws(page), []);
  // The case is read back after the encryption, to show that its data came through the conversion.
  assert.deepEqual(await titles(page), ['Night round']);

  await signOut(page);
  await page.type('#auth-login-user', ADMIN.username);
  await page.type('#auth-login-pass', `${ADMIN.password}\n`);
  // The account's password alone isn't enough now: an extra screen asks for the passphrase before
  // the dashboard opens.
  await page.waitForSelector('#auth-screen-dbunlock:not([hidden])');
  assert.deepEqual(await findFlaws(page), []);
  await page.keyboard.type(`${PASSPHRASE.trim()}\n`);
  await page.waitForSelector('#auth-error:not([hidden])');
  assert.equal(await textOf(page, 'auth-error'), 'The database passphrase is incorrect.');
  await page.keyboard.type(`${PASSPHRASE}\n`);
  await page.waitForSelector('#view-dashboard.active');
  assert.deepEqual(await titles(page), ['Night round']);

  await openSettings(page, 'database');
  await press(page, '#db-encryption-disable-btn');
  await page.keyboard.type('wrong horse\n');
  assert.match((await newestToast(page)) ?? '', /^Disabling database encryption failed: /);
  // The refused passphrase is selected, so that this replaces it.
  await page.keyboard.type(`${PASSPHRASE}\n`);
  await waitFor('the decryption', async () => (await textOf(page, 'db-encryption-status-text')) === 'Off');
  // The disable button has served its purpose, so the focus passes to the button that is now on
  // offer.
  assert.equal(await page.evaluate('document.activeElement.id'), 'db-encryption-enable-btn');
});

test('an administrator makes a backup, restores it, and resets the workspace', async (t) => {
  const file = join(newFolder('backup'), 'backup.zip');
  const app = await open();
  const { page, answerDialogs } = app;
  const { caseId } = await addCase(page, 'Night round');
  const original = join(newFolder('original'), 'van.txt');
  writeFileSync(original, 'a white van');
  // File dialogs are answered by the test. The answer has to be set before the action that opens
  // the dialog, and null stands for a cancelled one.
  answerDialogs([original]);
  await page.evaluate((id) => qelApi.evidenceAdd(id), caseId);
  await openSettings(page, 'database');
  await press(page, '#db-backup-readiness-btn');
  assert.match(await textOf(page, 'db-backup-readiness-status'), /^No blockers found in 1 original\./);

  answerDialogs(null);
  await press(page, '#db-backup-btn');
  // A cancelled dialog leaves no trace: no toast, no progress row and no time of a last backup.
  assert.deepEqual([await page.$('.toast'), await page.$('.operation-row')], [null, null]);
  assert.equal(await textOf(page, 'db-last-backup-time'), 'Never');
  answerDialogs(file);
  await press(page, '#db-backup-btn');
  assert.equal(await newestToast(page), 'Backup saved successfully');
  assert.ok(existsSync(file));
  const backupTime = await textOf(page, 'db-last-backup-time');
  assert.match(backupTime, /^\w{3} \d\d, \d{4}, \d\d:\d\d$/);
  assert.equal(await textOf(page, 'db-backup-btn'), 'Done');
  // The button says "Done" only for a while, and moving the clock by 1800 milliseconds brings its
  // usual text back.
  await passTime(page, 1800);
  assert.equal(await textOf(page, 'db-backup-btn'), 'Backup Now');
  await openSettings(page, 'about');
  await openSettings(page, 'database');
  assert.equal(await textOf(page, 'db-last-backup-time'), backupTime);

  // This case is created after the backup. Its absence after the restore proves that the content
  // came from the backup file and not from the current database.
  await addCase(page, 'Added later');
  answerDialogs(file);
  await press(page, '#db-restore-btn');
  assert.deepEqual(await findFlaws(page), []);
  await page.click('#db-modal-confirm');
  await settled(page);
  assert.match(
    await textOf(page, 'db-modal-body'),
    /^Safety note: The replaced workspace \(\d+ KB\) is kept /,
  );
  assert.deepEqual(await findFlaws(page), []);
  await page.keyboard.press('Enter');
  assert.equal(await newestToast(page), 'Restore complete - restarting app...');
  void passTime(page, 900).catch(() => {}); // The page goes away meanwhile.

  const next = await pageAfterRelaunch(t, app);
  // The folder for damaged databases is made by hand, with one dated entry, so that the question
  // before the reset has a reason to mention it.
  const damaged = join(app.workspace, 'qel-data', '_corrupt_db');
  mkdirSync(join(damaged, '2026-03-05'), { recursive: true });
  await signIn(next, ADMIN);
  assert.deepEqual(await titles(next), ['Night round']);
  await openSettings(next, 'database');
  await press(next, '#db-reset-btn');
  const question = await textOf(next, 'db-modal-body');
  // The earlier restore left the replaced workspace in this folder. The reset must say that it
  // stays, and the pattern accepts the path separators of both kinds of system.
  assert.match(question, /stay, with their evidence, in .*[/\\]db_restore\. /);
  assert.ok(question.endsWith(` databases stay in ${damaged}.`), question);
  await press(next, '#db-modal-confirm');
  assert.deepEqual(await textsOf(next, '#db-modal-title'), ['Final confirmation - Reset Database']);
  // The wait for the navigation begins together with the click. Started afterwards, it could miss
  // a reload that is already over.
  await Promise.all([next.waitForNavigation(), next.click('#db-modal-confirm')]);
  await signIn(next, ADMIN);
  assert.deepEqual(await titles(next), []);
  // Closing the page ends the restarted application, and the test waits until it has really gone.
  await next.close();
  await app.ended;
});
