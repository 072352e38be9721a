/*
 * Drives the settings panes for file naming, accounts, branding, case numbering and the user's own
 * password through the page, and checks the outcome in the page, in the host's stored settings and
 * on disk. The administrator's steps share one signed-in page and one workspace, so they run in
 * order and each starts from what the earlier ones left. The viewer's test opens an app of its
 * own. Text typed without naming a field goes wherever the page has put the focus, so these tests
 * also check the handling of focus.
 */
import assert from 'node:assert/strict';
import { appendFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { dragOnto } from '../drag.ts';
import { newFolder, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, addUser, openSignedIn } from '../signed-in.ts';
import { fill, newestToast, openSettings, press, storedSetting, textsOf } from './open-settings.ts';

declare const qelApi: QelApi;

test('an administrator', async (t) => {
  const workspace = newFolder('workspace');
  await addUser(workspace, { ...ADMIN, username: 'otto', displayName: 'Otto Hahn', role: 'officer' });
  const { page, answerDialogs } = await openSignedIn(t, { workspace });
  const textOf = async (selector: string) => (await textsOf(page, selector)).join('|');

  await t.test('reorders the file name, and the order counts once it is saved', async () => {
    await openSettings(page, 'file-naming');
    assert.deepEqual(await findFlaws(page), []);
    await fill(page, { '#fn-def-initials': 'mk' });
    await press(page, '#fn-toggle-time');
    await press(page, '#fn-toggle-loccase-join');
    // The parts are taken by position: the first draggable one is the location, the eighth the
    // initials. A change in the default order of the template breaks this line first.
    const [location, , , , , , , initials] = await page.$$('#fn-template-preview [draggable]');
    await dragOnto(initials ?? assert.fail(), location ?? assert.fail());
    // The preview shows three changes at once: the initials lead, "Loc_Case" has become "LocCase",
    // and the four digits of the time are gone. It expects AL, not the "mk" just typed as the
    // default initials.
    assert.match(await textOf('#fn-preview'), /^AL_LocCase_\d{8}_\{DESCRIPTION\}_CRIT_PUB\.EXT$/);
    // Object() turns a missing setting into an empty object, so that the read gives undefined
    // instead of throwing.
    const firstPart = async () => Object(await storedSetting(page, 'file_naming')).templateOrder?.[0];
    // The host's value is read before the save too, since the preview alone can't tell a draft
    // from a stored order.
    assert.notEqual(await firstPart(), 'initials');
    await press(page, '[data-qel-action="file-naming-save"]');
    assert.equal(await firstPart(), 'initials');

    await press(page, '[data-qel-action="file-naming-reset"]');
    await press(page, '#db-modal-confirm');
    assert.match(await textOf('#fn-preview'), /^Loc_Case_\d{8}_\d{4}_/);
  });

  await t.test('edits and deletes an account, and the roster follows', async () => {
    await page.evaluate(() => qelApi.settingsSet('investigators', ['Otto Hahn', 'Kim']));
    await page.evaluate(() => qelApi.settingsSet('teams', ['Fraud']));
    await openSettings(page, 'users');
    await press(page, '[aria-label="Edit Otto Hahn"]');
    assert.deepEqual(await findFlaws(page), []);
    // "short" has 5 characters where 8 are needed, so this save must stop at the password.
    await fill(page, { '#um-display': 'Otto Frisch', '#um-reset-pw': 'short' });
    await press(page, '#um-save-btn');
    assert.equal(await textOf('#um-error'), 'Password must be at least 8 characters.');

    await fill(page, { '#um-reset-pw': 'long-enough' });
    // The team is chosen while it still exists. It is then removed behind the open form, so the
    // save succeeds for the password and the profile and fails only for the investigator
    // association.
    await page.select('#um-team', 'fraud');
    await page.evaluate(() => qelApi.settingsSet('teams', [])); // As another administrator might.
    await press(page, '#um-save-btn');
    assert.match(await textOf('#um-error'), /^Password changed\. Profile saved\. Investigator association/);
    // The same save again now stops at the team, which is no longer configured. Choosing the empty
    // entry below lets it through.
    await press(page, '#um-save-btn');
    assert.equal(await textOf('#um-error'), 'Select a configured team.');
    await page.select('#um-team', '');
    await press(page, '#um-save-btn');
    // The linked account replaces the plain entry with its former name, "Otto Hahn", while Kim,
    // who has no account here, stays.
    assert.deepEqual(await storedSetting(page, 'investigators'), ['Kim']);
    // The links are keyed by account id, and 2 is Otto's.
    assert.equal(Object(await storedSetting(page, 'user_investigator_links'))[2].displayName, 'Otto Frisch');

    await press(page, '[aria-label="Delete Otto Frisch"]');
    await press(page, '#db-modal-confirm');
    assert.deepEqual(await storedSetting(page, 'user_investigator_links'), {});
    assert.equal(await textOf('#users-list-wrap .list-row-title'), ADMIN.displayName);
  });

  await t.test(
    'keeps the stored logo when an upload is refused, and is told when it is damaged',
    async () => {
      const logo = join(newFolder('logo'), 'logo.svg');
      // Each call overwrites the same file, and the dialog's answer is set before the press
      // because the press opens the dialog.
      async function upload(content: string): Promise<void> {
        writeFileSync(
          logo,
          `<svg xmlns="http://www.w3.org/2000/svg" width="440" height="176">${content}</svg>`,
        );
        answerDialogs([logo]);
        await press(page, '#branding-upload-btn');
      }
      await openSettings(page, 'branding');
      assert.ok(await page.$('#branding-remove-btn:disabled'));
      // The empty drawing is accepted and becomes the stored logo. The two uploads after it, one
      // with a script and one with an unclosed element, must be refused without replacing it.
      await upload('');
      await upload('<script/>');
      assert.equal(await textOf('#branding-status'), 'SVG logo contains unsupported embedded content.');
      await upload('<g>');
      assert.match(
        await textOf('#branding-status'),
        /^SVG logo cannot be drawn: it must be well-formed XML /,
      );
      assert.match(await textOf('#branding-meta'), /^Current source: Custom logo .* 440 x 176$/);
      assert.deepEqual(await findFlaws(page), []);
      // The path goes straight over the bridge with no dialog before it, and the host refuses it.
      // A success would give an empty string here, which fails the match.
      const unpicked = await page.evaluate((filePath) => qelApi.brandingUpload({ filePath }), logo);
      assert.match(unpicked.ok ? '' : unpicked.error, /^Choose the logo through/);

      const folder = join(workspace, 'qel-data', 'branding');
      // One space after the end tag leaves the SVG well-formed but changes its bytes, so only the
      // integrity hash can reveal it.
      appendFileSync(join(folder, readdirSync(folder).find((name) => name.endsWith('.svg')) ?? ''), ' ');
      await openSettings(page, 'branding');
      assert.match(await textOf('#branding-status'), /^Stored logo is not active: .* integrity hash\.$/);
      await press(page, '#branding-restore-btn');
      assert.deepEqual(readdirSync(folder), []);

      // The log is read from the database file itself. Only the one accepted upload and the
      // removal may appear in it, not the two refused uploads.
      const { db } = openQelDb({ dbPath: join(workspace, 'qel-data', 'qel.sqlite') });
      const audit = db.prepare(
        "SELECT actor || ': ' || message FROM logs WHERE message LIKE '%branding%' ORDER BY id",
      );
      // With pluck, each row is the bare text of its single column. The database is closed before
      // the assertion, so a failure doesn't leave it open.
      const rows = audit.pluck().all();
      db.close();
      assert.deepEqual(rows, ['ada: Custom report branding uploaded', 'ada: Custom report branding removed']);
    },
  );

  await t.test('a save of the scheme does not choose the next number that the form shows', async () => {
    await openSettings(page, 'case-numbering');
    await press(page, '[data-qel-action="case-numbering-reset"]');
    await press(page, '#db-modal-confirm');
    // This case takes number 0001 of the default scheme, so the pane must offer 0002 when it is
    // opened again.
    await page.evaluate(() => qelApi.caseCreate({ title: 'First', autoCaseNumber: true }));
    await press(page, '#nav-cases');
    await openSettings(page, 'case-numbering');
    assert.match(String(await textsOf(page, '#cn-preview')), /^CASE-\d{4}-0002$/);
    await fill(page, { '#cn-prefix': 'NEW' });
    await settled(page);
    // A new prefix starts a count of its own, hence 0001. The save must leave that preview as it
    // is, since no case has used the new scheme yet.
    assert.match(String(await textsOf(page, '#cn-preview')), /^NEW-\d{4}-0001$/);
    await press(page, '[data-qel-action="case-numbering-save"]');
    assert.match(String(await textsOf(page, '#cn-preview')), /^NEW-\d{4}-0001$/);
  });
});

test('a viewer changes their own password and renews their recovery codes', async (t) => {
  const { page, user } = await openSignedIn(t, { role: 'viewer' });
  await openSettings(page, 'users');
  await fill(page, {
    '#users-cpw-old': user.password,
    '#users-cpw-new': 'new-secret',
    '#users-cpw-confirm': 'other',
  });
  // The focus is still in the confirmation, the last field filled, so Enter submits the form.
  await page.keyboard.press('Enter');
  assert.deepEqual(await textsOf(page, '#db-modal-title'), ['Passwords do not match.']);
  // Enter closes the message. The focus must then be back in the confirmation with "other"
  // selected or cleared, or the next text would be added to it and the passwords would differ
  // again.
  await page.keyboard.press('Enter');
  await page.keyboard.type('new-secret\n');
  assert.equal(await newestToast(page), 'Password updated successfully.');

  // This is the old password, which stopped being valid a moment ago, so it serves as the wrong
  // one.
  await page.type('#users-recovery-password', `${user.password}\n`);
  await settled(page);
  assert.deepEqual(await textsOf(page, '#users-recovery-error'), ['Current password is incorrect.']);
  await page.keyboard.type('new-secret\n');
  await settled(page);
  assert.equal((await textsOf(page, '#auth-codes-grid li')).length, 5);
  await press(page, '#auth-codes-done');
  // Closing the codes must give the focus back to the button that creates them, so that a keyboard
  // user doesn't lose their place.
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'users-recovery-generate');
});
