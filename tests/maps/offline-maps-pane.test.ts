/*
 * Drives the settings pane for offline maps in two ways. The first test runs the app with packages
 * on disk and dialogs answered in advance, and follows one map from loading to removal. The second
 * puts a fake host behind the page and hands it one status after another, so that states such as a
 * broken map need no real files. Both compare what readPane returns: the three lines of text, the
 * buttons that are visible and enabled, and the position of the switch.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { newFolder, passTime, settled } from '../open-app.ts';
import { openPageWith } from '../page/fake-host.ts';
import { openWorkspace, signedIn } from '../page/fake-workspace.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { newestToast, openSettings } from '../settings/open-settings.ts';
import { ADMIN, openSignedIn, signIn } from '../signed-in.ts';
import { TEST_KEYS, writeMapPackage } from './map-package.ts';

/**
 * The order fixes what the first, second and third line mean in the tests. The list is passed to
 * the page as an argument, since a function that runs there can't see this constant.
 */
const IDS = ['summary', 'details', 'status'];

/** The three lines that describe the map, and the buttons that can be pressed. */
const readPane = (page: Page) =>
  page.evaluate(
    (ids) => ({
      lines: ids.map((id) => document.getElementById(`offline-maps-${id}`)?.textContent),
      buttons: [...document.querySelectorAll<HTMLButtonElement>('#stt-pane-maps .btn')]
        .filter((button) => button.checkVisibility() && !button.disabled)
        .map(({ id }) => id.replace('offline-maps-', '')),
      isOn: document.getElementById('offline-maps-enabled')?.ariaChecked,
    }),
    IDS,
  );

async function press(page: Page, name: string): Promise<void> {
  await passTime(page, 10_000); // Toasts cover the buttons.
  await page.click(`#offline-maps-${name}`);
  await settled(page);
}

/**
 * The key file is written before the app starts, because the app gets its path through the
 * environment it is started with.
 */
async function openMapsPane(t: TestContext) {
  const folder = newFolder('packages');
  const keys = join(folder, 'keys.json');
  writeFileSync(keys, JSON.stringify(TEST_KEYS));
  const app = await openSignedIn(t, { environment: { KESTRUNE_MAP_KEYS: keys } });
  await openSettings(app.page, 'maps');
  return { ...app, folder };
}

test('an administrator loads a map, uses it, reads its notices and removes it', async (t) => {
  const { page, folder, answerDialogs, shownDialogs } = await openMapsPane(t);
  const none = ['No map loaded', 'Load a QEL map package to use maps without an internet connection.'];
  assert.deepEqual(await readPane(page), {
    lines: [...none, 'Online maps enabled · No map loaded'],
    buttons: ['load', 'remove'],
    isOn: 'false',
  });
  await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));

  writeFileSync(join(folder, 'half.qelmap'), 'half a download');
  // Each press of the load button uses up one answer: a closed dialog, then a broken file, then a
  // good package.
  answerDialogs(null, join(folder, 'half.qelmap'), await writeMapPackage(join(folder, 'a.qelmap')));
  await press(page, 'load');
  assert.equal(await page.$('.toast'), null, 'a closed dialog needs no notice');
  await press(page, 'load');
  assert.equal(await newestToast(page), 'Select a supported QEL map package.');
  await press(page, 'load');
  assert.equal(await newestToast(page), 'Map loaded.');
  // The package is so small that its size is shown as 0 GB.
  const loaded = ['Test world · 1.0', 'Map data: 2026-08-21 · 0 GB'];
  assert.deepEqual(await readPane(page), {
    lines: [...loaded, 'Ready · Online maps enabled'],
    buttons: ['load', 'notices', 'remove'],
    isOn: 'false',
  });

  await press(page, 'enabled');
  const { lines, isOn } = await readPane(page);
  assert.deepEqual([lines, isOn], [[...loaded, 'Ready · Offline maps enabled'], 'true']);
  await press(page, 'notices');
  // The attribution comes from the manifest, and the words about the public domain from a licence
  // file in the package.
  assert.match(JSON.stringify(shownDialogs().at(-1)), /Loaded map notices.*Made for tests.*public domain/);

  // The first press is cancelled and must leave the map in use. The second removes it, and the
  // switch goes back to off although it was on.
  answerDialogs('Cancel', 'Remove map files');
  await press(page, 'remove');
  assert.equal((await readPane(page)).isOn, 'true');
  await press(page, 'remove');
  assert.deepEqual(await readPane(page), {
    lines: [...none, 'Online maps enabled · No map loaded'],
    buttons: ['load', 'remove'],
    isOn: 'false',
  });
});

/**
 * The size is shown in decimal units as 1.23 GB; in units of 1024 it would come to 1.15.
 */
const MAP = { name: 'Europe', version: '2026.10', dataDate: '2026-10-01', size: 1_234_567_890 };
const READY = { ok: true, enabled: true, ready: true, busy: false, digest: 'a', map: MAP };
const NONE = { ok: true, enabled: false, ready: false, busy: false, digest: null, map: null };
const BROKEN = { ...NONE, ok: false, digest: 'a', error: 'A map file failed its integrity check.' };

/**
 * The middle columns are the first and third line of the pane. While a load runs, the status line
 * shows its progress, 199 of 300 as 66%, and only the notices can be opened. A cleanup warning
 * takes the place of the status but blocks no button. With offline maps enabled but no map loaded,
 * the line must not claim that online maps are in use.
 */
const STATES: [status: object, summary: string, state: string, buttons: string[]][] = [
  [NONE, 'No map loaded', 'Online maps enabled · No map loaded', ['load', 'remove']],
  [{ ...NONE, enabled: true }, 'No map loaded', 'No map loaded', ['load', 'remove']],
  [READY, 'Europe · 2026.10', 'Ready · Offline maps enabled', ['load', 'notices', 'remove']],
  [
    { ...READY, busy: true, progress: { done: 199, total: 300 } },
    'Europe · 2026.10',
    'Loading map… 66%',
    ['notices'],
  ],
  [
    { ...READY, cleanupWarning: 'An older map is still in use.' },
    'Europe · 2026.10',
    'An older map is still in use.',
    ['load', 'notices', 'remove'],
  ],
  [BROKEN, 'Loaded map unavailable', `Online maps enabled. ${BROKEN.error}`, ['load', 'remove']],
  [
    { ...BROKEN, enabled: true, recoveryNeeded: true },
    'Map selection unavailable',
    BROKEN.error,
    ['load', 'recover', 'remove'],
  ],
];

test('the pane says what holds in every state, and offers what can be done', async (t) => {
  // Stays open until the test resolves it, so that the pane can be read while it waits for its
  // first status.
  const verification = Promise.withResolvers<object>();
  let status: object = verification.promise;
  const answers = openWorkspace({ 'maps:getStatus': () => status });
  const { page } = await openPageWith(t, answers);
  await signIn(page, ADMIN);
  await page.click('#nav-settings');
  await page.click('#stt-nav-maps');
  assert.deepEqual((await readPane(page)).lines, ['Checking the loaded map…', '', '']);
  verification.resolve(NONE);
  // The fake host looks up the status at each call, so it is replaced before the pane is opened
  // again.
  for (const [given, summary, state, buttons] of STATES) {
    status = given;
    await openSettings(page, 'maps');
    const shown = await readPane(page);
    assert.deepEqual([shown.lines[0], shown.lines[2], shown.buttons], [summary, state, buttons]);
  }
  // The last state of the loop has no map, so the second line holds the hint about loading one.
  assert.match((await readPane(page)).lines[1] ?? '', /without an internet connection/);
  status = READY;
  await openSettings(page, 'maps');
  assert.equal((await readPane(page)).lines[1], 'Map data: 2026-10-01 · 1.23 GB');

  // The role comes from the host's answer and not from the account typed in, so ADMIN signs in as
  // a viewer on the next page.
  answers['auth:login'] = () => signedIn({ role: 'viewer' });
  const other = await openPageWith(t, answers);
  await signIn(other.page, ADMIN);
  await openSettings(other.page, 'maps');
  assert.deepEqual((await readPane(other.page)).buttons, ['notices']);
  await press(other.page, 'enabled');
  // For a viewer, a click on the switch must not even reach the host.
  assert.deepEqual(
    other.asked.filter((channel) => channel === 'maps:setEnabled'),
    [],
  );
});
