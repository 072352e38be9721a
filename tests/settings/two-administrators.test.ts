/*
 * Runs two signed-in windows on one workspace and lets them change the same settings in turn. Both
 * windows have the pane or dialog open before the changes under test, so a save that wrote back a
 * whole list or form could undo the other's work. Changes to different entries or fields must both
 * survive, while a change to something that the other has altered or deleted must be refused with
 * a message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { openApp } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, openSignedIn, signIn } from '../signed-in.ts';
import {
  add,
  newestToast,
  openSettings,
  press,
  shownNames,
  storedSetting,
  submit,
  textsOf,
} from './open-settings.ts';

declare const qelApi: QelApi;

test('two administrators change the same lists in turn and lose nothing', async (t) => {
  const { page, workspace } = await openSignedIn(t);
  const { page: other } = await openApp(t, { workspace });
  await signIn(other, ADMIN);

  await t.test('of investigators and teams', async () => {
    await page.evaluate(async () => {
      await qelApi.settingsSet('teams', ['Fraud']);
      // Four links to the team give the "4 members" expected below. The accounts behind these ids
      // needn't exist for the count.
      const members = [2, 3, 4, 5].map((id) => [id, { displayName: `User ${id}`, teamId: 'fraud' }]);
      await qelApi.settingsSet('user_investigator_links', Object.fromEntries(members));
    });
    for (const window of [page, other]) await openSettings(window, 'teams');
    // The windows alternate, so Lou is added on top of Kim and Max on top of Lou, each by the
    // window that didn't make the previous change.
    for (const [window, name] of [
      [page, 'Kim'],
      [other, 'Lou'],
      [page, 'Max'],
    ] as const) {
      await press(window, '#btn-add-investigator');
      await submit(window, { '#stt-name-input': name });
    }
    await press(other, '[aria-label="Remove Kim"]');
    assert.deepEqual(await storedSetting(page, 'investigators'), ['Lou', 'Max']);

    await press(page, '#btn-add-team');
    await submit(page, { '#stt-name-input': 'Arson' });
    await press(other, '[aria-label="Rename Fraud"]');
    await submit(other, { '#stt-name-input': 'Finance' });
    // The name and the count are separate elements whose texts run together, hence "Finance4
    // members".
    assert.deepEqual(await textsOf(other, '#stt-teams-list .list-row-body'), [
      'Finance4 members',
      'Arson0 members',
    ]);
    assert.deepEqual(await findFlaws(other), []);
  });

  await t.test('of an account, whose holder stays dismissed', async () => {
    await openSettings(page, 'users');
    await press(page, '#users-add-btn');
    await submit(page, { '#um-username': 'olaf', '#um-display': 'Olaf', '#um-password': 'temporary-1' });
    await openSettings(other, 'users');
    // Both dialogs are open on the same state of the account before either is saved.
    for (const window of [page, other]) await press(window, '[aria-label="Edit Olaf"]');
    await other.select('#um-active', '0');
    await press(other, '#um-save-btn');
    // This dialog still shows the account as active, but only the name was changed in it. The save
    // must store the new name and leave the account inactive.
    await submit(page, { '#um-display': 'Olaf Ray' });
    const rows = await textsOf(page, '#users-list-wrap .stt-row');
    // The s flag lets the dot match line breaks within the row's text.
    assert.match(rows.find((row) => row?.includes('@olaf')) ?? '', /Olaf Ray.*inactive/s);

    await openSettings(other, 'users');
    for (const window of [page, other]) await press(window, '[aria-label="Edit Olaf Ray"]');
    await submit(other, { '#um-display': 'Olaf Ray-Moss' });
    // Now both change the same field. The second save is refused, and after closing the dialog the
    // list shows the first one's name.
    await submit(page, { '#um-display': 'O. Ray' });
    assert.match(String(await textsOf(page, '#um-error')), /^Another administrator has changed this account/);
    await press(page, '[data-qel-action="users-close-modal"]');
    assert.ok(await page.$('[aria-label="Edit Olaf Ray-Moss"]'));
  });

  await t.test('of one form', async () => {
    for (const window of [page, other]) await openSettings(window, 'storage');
    await other.select('#st-max-filesize', 'Unlimited');
    await press(other, '[data-qel-action="storage-settings-save"]');
    await press(page, '#st-toggle-manifest');
    // This form was opened before the other window chose "Unlimited", so the save must send its
    // own change without the old size.
    await press(page, '[data-qel-action="storage-settings-save"]');
    const { maxFileSize, includeManifest } = Object(await storedSetting(page, 'storage'));
    assert.deepEqual([maxFileSize, includeManifest], ['Unlimited', false]);
  });

  await t.test('of priority tags', async () => {
    await openSettings(page, 'priority-tags');
    await openSettings(other, 'priority-tags');
    await add(page, 'Urgent', 'urg');
    await add(other, 'Later', 'late');
    // A plain click lets no time pass on the clock, so the other window still lists Medium and can
    // try to edit it below.
    await page.click('[aria-label="Delete Medium"]');
    assert.deepEqual(await shownNames(page), ['Critical', 'High', 'Low', 'Urgent', 'Later']);

    await other.click('[aria-label="Edit Medium"]');
    await other.keyboard.type('Still \n');
    assert.match((await newestToast(other)) ?? '', /^Another administrator has changed or deleted/);
  });
});
