/*
 * Checks the updates pane twice over: with the real host, which has no release service, and with a
 * fake host that offers a newer version. The fake host's answers and its record of the last
 * download can be changed while a test runs, which is how a download, a failed installation and a
 * restart are played through. Requests are counted by channel to prove that nothing is asked
 * twice.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { Role } from '../../app/src/shared/channels/define.ts';
import { idleCheck } from '../../app/src/shared/settings/update-status.ts';
import { passTime, settled } from '../open-app.ts';
import { type FakeAnswers, openPageWith } from '../page/fake-host.ts';
import { openWorkspace, signedIn } from '../page/fake-workspace.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, openSignedIn, signIn, signOut } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { newestToast, openSettings, storedSetting } from './open-settings.ts';

/**
 * It throws when the element is missing, so a wrong id fails the test instead of giving null.
 */
const textOf = (page: Page, id: string) => page.$eval(id, ({ textContent }) => textContent);

async function press(page: Page, id: string): Promise<void> {
  await passTime(page, 10_000); // Toasts cover the buttons.
  await page.click(id);
  await settled(page);
}

test('a build without a release service says so, and obeys the preferences', async (t) => {
  const { page } = await openSignedIn(t);
  assert.equal(await page.$('.toast'), null);
  await openSettings(page, 'updates');
  assert.match(await textOf(page, '#upd-status-desc'), /^Updates aren't set up/);
  assert.deepEqual(await findFlaws(page), []);

  await page.select('#upd-channel', 'beta');
  await page.click('#upd-toggle-auto');
  await press(page, '#upd-save-btn');
  assert.equal(await newestToast(page), 'Update preferences saved.');
  await signOut(page);
  await signIn(page, ADMIN);
  await openSettings(page, 'updates');
  // The automatic check is off now, so signing in has checked nothing. Before the change the same
  // pane already reported the missing release service.
  assert.equal(await textOf(page, '#upd-status-text'), 'Ready to check');

  // A check by hand still runs with the automatic one off, and the stored channel shows that it
  // used the new preference, beta.
  await press(page, '#upd-primary-btn');
  assert.match((await newestToast(page)) ?? '', /^Updates aren't set up/);
  const { checkedChannel, autoCheck } = Object(await storedSetting(page, 'updates'));
  assert.deepEqual([checkedChannel, autoCheck], ['beta', false]);
});

/** The page with a host that offers 2.0.0. Its status read answers as after a restart: not ready to download. */
async function openWithOffer(t: TestContext, role: Role) {
  const offer = {
    state: 'update_available',
    updateAvailable: true,
    latestVersion: '2.0.0',
    message: 'Version 2.0.0 is available.',
  };
  // One object is shared with the tests, and each status copies its current content, so a test
  // changes later answers by assigning to it.
  const host = { lastDownloaded: null as object | null };
  const status = (downloadReady: boolean) => ({
    ...host,
    settings: { channel: 'stable', autoCheck: true },
    check: { ...idleCheck('1.0.0', 'windows-x64', 'stable'), ...offer, downloadReady },
  });
  const answers: FakeAnswers = openWorkspace({
    'auth:login': () => signedIn({ role }),
    'updates:checkNow': () => status(true),
    'updates:getStatus': () => status(false),
  });
  const { page, asked } = await openPageWith(t, answers);
  await signIn(page, ADMIN);
  assert.equal(await newestToast(page), 'Update available: Kestrune 2.0.0');
  // The toast of the first check must be gone, both for the clicks that follow and for the later
  // assertion that no second one appears.
  await passTime(page, 10_000);
  await openSettings(page, 'updates');
  return {
    page,
    host,
    answers,
    count: (verb: string) => asked.filter((one) => one === `updates:${verb}`).length,
  };
}

test('an administrator downloads once, and installs when ready', async (t) => {
  const { page, host, answers, count } = await openWithOffer(t, 'admin');
  // The promise keeps the download open for as long as the test needs to press the button again.
  const download = Promise.withResolvers();
  answers['updates:downloadInstaller'] = () => download.promise;
  await page.click('#upd-primary-btn');
  // Waiting for the page to settle would not end here, because the download request stays
  // unanswered.
  await waitFor('the download to begin', () => count('downloadInstaller') === 1);
  // The button still has the focus from the click, so Enter is a second press during the download.
  // The count at the end must still be 1.
  await page.keyboard.press('Enter');
  // The record is set before the answer is released, so any status read after the download already
  // includes the installer.
  host.lastDownloaded = { filePath: 'C:\\Setup.exe', fileName: 'Setup.exe', releaseVersion: '2.0.0' };
  download.resolve(host.lastDownloaded);
  await page.waitForSelector('#db-modal');
  assert.equal(await page.$('.toast'), null, 'the second check announced the same version again');
  // Escape declines the installation for now, and the button must then offer the downloaded
  // installer.
  await page.keyboard.press('Escape');
  assert.match((await newestToast(page)) ?? '', /^Installer is ready/);
  assert.equal(await textOf(page, '#upd-primary-btn'), 'Install Downloaded Update');

  // The host forgets the download and then fails, so the page has to show the error and also read
  // the status again to offer the download once more.
  answers['updates:launchInstaller'] = ({ filePath }) => {
    host.lastDownloaded = null;
    throw new Error(`${filePath} has changed.`);
  };
  await press(page, '#upd-primary-btn');
  await press(page, '#db-modal-confirm');
  assert.equal(await newestToast(page), 'C:\\Setup.exe has changed.');
  assert.equal(await textOf(page, '#upd-primary-btn'), 'Download Update');
  assert.deepEqual([count('downloadInstaller'), count('launchInstaller')], [1, 1]);
});

test('other roles see the offer and can change nothing', async (t) => {
  const { page } = await openWithOffer(t, 'investigator');
  // An empty list of enabled controls covers every button and select in the pane, and a failure
  // names the ids that are open.
  assert.deepEqual(
    await page.$$eval('#stt-pane-updates :is(button, select):enabled', (all) => all.map(({ id }) => id)),
    [],
  );
  for (const id of ['#upd-admin-note', '#stt-updates-badge'])
    assert.ok(await page.$(`${id}:not([hidden])`), id);
});
