/*
 * Follows a new office from the first start to four working accounts. One application creates the
 * administrator, a team, the accounts, a case number format, a document type and a logo. A second
 * application then opens the same workspace, and each member signs in there in turn and is checked
 * against what the role may see. The order of the members matters, because each one signs out to
 * make room for the next.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { newFolder, openApp, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, signOut } from '../signed-in.ts';
import { fill, newestToast, openSettings, press, submit, textsOf } from './open-settings.ts';

const TEMPORARY = 'temporary-1';
/**
 * The label is the wording expected on screen, and it can differ from the role: an investigator is
 * shown as "Lead Investigator".
 */
const TEAM = [
  { username: 'vera', displayName: 'Vera Rubin', role: 'viewer', label: 'Viewer' },
  { username: 'otto', displayName: 'Otto Hahn', role: 'officer', label: 'Officer' },
  { username: 'ida', displayName: 'Ida Noddack', role: 'investigator', label: 'Lead Investigator' },
  { username: 'grace', displayName: 'Grace Hopper', role: 'admin', label: 'Admin' },
] as const;

/**
 * The temporary password works for one sign-in and then has to be replaced. All accounts take the
 * administrator's password as their new one, so the function suits each account just once.
 */
async function signInFirstTime(page: Page, username: string): Promise<void> {
  await page.waitForSelector('#auth-screen-login:not([hidden])');
  await submit(page, { '#auth-login-user': username, '#auth-login-pass': TEMPORARY });
  await submit(page, { '#auth-cpw-new': ADMIN.password, '#auth-cpw-confirm': ADMIN.password });
  await passTime(page, 5000); // The screen shows its success for a moment.
  await page.waitForSelector('#view-dashboard.active');
}

const isShown = (page: Page, selector: string) => page.$eval(selector, (one) => one.checkVisibility());

test('a new administrator sets up an office of four', async (t) => {
  const { page, workspace, answerDialogs } = await openApp(t);
  await page.waitForSelector('#auth-screen-setup:not([hidden])');
  await submit(page, {
    '#auth-setup-user': ADMIN.username,
    '#auth-setup-display': ADMIN.displayName,
    '#auth-setup-pass': ADMIN.password,
    '#auth-setup-confirm': ADMIN.password,
  });
  // The codes shown after the setup have to be acknowledged before the dashboard opens.
  await press(page, '#auth-codes-done');
  await page.waitForSelector('#view-dashboard.active');

  await openSettings(page, 'teams');
  assert.deepEqual(await textsOf(page, '#stt-investigators-list .list-row-title'), [ADMIN.displayName]);
  await press(page, '#btn-add-team');
  await submit(page, { '#stt-name-input': 'Fraud' });

  await openSettings(page, 'users');
  for (const { username, displayName, role } of TEAM) {
    await press(page, '#users-add-btn');
    await page.select('#um-role', role);
    await page.type('#um-team', 'Fraud');
    if (role === 'viewer') await page.click('#um-case-assignee');
    await submit(page, { '#um-username': username, '#um-display': displayName, '#um-password': TEMPORARY });
  }
  assert.deepEqual(await findFlaws(page), []);

  await openSettings(page, 'case-numbering');
  // The preview shows the rules for the number: "inv-2!" loses its hyphen and exclamation mark and
  // is put in capitals, 40 is padded to four digits, and no year is inserted. The result is
  // INV2-0040.
  await fill(page, { '#cn-prefix': 'inv-2!', '#cn-next-seq': '40' });
  await page.select('#cn-year', 'none');
  await settled(page);
  assert.deepEqual(await textsOf(page, '#cn-preview'), ['INV2-0040']);
  await press(page, '[data-qel-action="case-numbering-save"]');

  await openSettings(page, 'doc-types');
  await press(page, '.stt-pane.active .btn-primary');
  await submit(page, { '#taxonomy-name': 'Bank Statement' });

  await openSettings(page, 'branding');
  const logo = join(newFolder('logo'), 'logo.svg');
  writeFileSync(logo, '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 440 176"/>');
  answerDialogs([logo]);
  await press(page, '#branding-upload-btn');
  assert.equal(await newestToast(page), 'PDF report logo updated.');

  // The first application is still open, so both work on the same workspace at once, and the
  // second must find what the first has stored.
  const { page: other } = await openApp(t, { workspace });
  for (const { username, role, label } of TEAM) {
    await t.test(`the ${role} sees what that role may`, async () => {
      await signInFirstTime(other, username);
      await openSettings(other, 'users');
      const isAdmin = role === 'admin';
      assert.deepEqual(await textsOf(other, '#users-session-info .chip'), [label]);
      assert.deepEqual(
        {
          accounts: (await textsOf(other, '#users-list-wrap .list-row-title')).length,
          addUser: await isShown(other, '#users-add-btn'),
          branding: await isShown(other, '#stt-nav-branding'),
          systemLogs: await isShown(other, '#nav-syslogs'),
          ownPassword: Boolean(await other.$('#users-cpw-old:enabled')),
        },
        {
          accounts: isAdmin ? 5 : 0,
          addUser: isAdmin,
          branding: isAdmin,
          systemLogs: role !== 'viewer',
          ownPassword: true,
        },
      );
      await openSettings(other, 'case-numbering');
      // All roles see the stored format, though only an administrator may edit it.
      assert.deepEqual(await textsOf(other, '#cn-preview'), ['INV2-0040']);
      assert.equal(Boolean(await other.$('#cn-prefix:enabled')), isAdmin);
      await openSettings(other, 'doc-types');
      assert.ok((await textsOf(other, '.stt-pane.active .stt-list-name')).includes('Bank Statement'));
      // The administrator is last in the list, so nobody needs the sign-in screen afterwards.
      if (!isAdmin) await signOut(other);
    });
  }
});
