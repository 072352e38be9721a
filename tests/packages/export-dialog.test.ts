/*
 * Drives the export dialog in a page whose host calls are answered by functions of the test, so
 * that an export can be kept waiting, end unverified or fail at will. Case data comes from a
 * database with one case, while export requests are collected in an array and answered by whatever
 * answerExport holds at that moment. The subtests share all this and must run in order: the second
 * takes its request out so that the third finds only its own, and the last expects the job title
 * typed in the second.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { openPageWith } from '../page/fake-host.ts';
import { openWorkspace, signedIn } from '../page/fake-workspace.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { fill, newestToast, press, textsOf } from '../settings/open-settings.ts';
import { ADMIN, signIn } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';

/**
 * Exactly 12 characters with the space, the shortest length allowed. Cutting off one gives the 11
 * that must be refused.
 */
const PASSWORD = 'twelve chars';

test('the export dialog, with a host whose answers the test chooses', async (t) => {
  const db = openQelDb({ dbPath: join(newFolder('export'), 'qel.sqlite') });
  db.createCase({ caseNo: 'C-1' });
  const requests: Record<string, unknown>[] = [];
  let answerExport: () => unknown;
  // The login and session answers read this variable at each call, so the last subtest can change
  // who is signed in by assigning to it.
  let { username } = ADMIN;
  const { page, notify } = await openPageWith(
    t,
    openWorkspace({
      'auth:login': () => signedIn({ username }),
      'auth:getSession': () => signedIn({ username }),
      'cases:list': () => db.listCases(),
      'case:getBundle': () => db.getCaseBundle(1),
      'case:getOthersChanges': () => db.getOthersChanges(1, { sinceLogId: 0, actor: 'System' }),
      'statement:list': () => [],
      'case:exportFull'(payload) {
        // Recorded before the answer is made, so a test can inspect a request whose answer is
        // still pending.
        requests.push(payload);
        return answerExport();
      },
    }),
  );
  // Includes the sign-in, so it also serves to come back after the workstation was locked.
  async function openPreview(): Promise<void> {
    await signIn(page, ADMIN);
    await press(page, '#nav-cases');
    await press(page, '#allcases-tbody [data-case-id]');
    await press(page, '#nav-export-preview');
  }
  // Each name is clicked once, which flips that option from its default. The options start from
  // the defaults at every opening: timeline, switched off in one subtest, is on again in the next.
  async function chooseOptions(...toggled: string[]): Promise<void> {
    await press(page, '[data-qel-action="case-export-package"]');
    for (const name of toggled) await page.click(`#exp-opt-${name}`);
  }
  // Joins the values of all matching fields, so an empty string proves that every one of them is
  // empty.
  const typed = (selector: string) =>
    page.$$eval(selector, (fields) => fields.map((field) => (field as HTMLInputElement).value).join(''));
  await openPreview();

  await t.test('a refused or cancelled password sends nothing and is forgotten', async () => {
    await chooseOptions('password');
    assert.deepEqual(await findFlaws(page), []);
    await press(page, '#export-options-generate');
    // Each row breaks one rule. The length rows leave the confirmation empty, which shows that the
    // length is reported before a mismatch. The row with ä has 12 characters, so only the
    // character rule can refuse it.
    const refusals = [
      ['', '', /^Enter the package password/],
      [PASSWORD.slice(1), '', /containing 12-128/],
      ['x'.repeat(129), '', /containing 12-128/],
      ['twelve chärs', '', /^Use only printable ASCII/],
      [PASSWORD, `${PASSWORD}!`, /do not match/],
    ] as const;
    for (const [password, confirmation, refusal] of refusals) {
      await fill(page, { '#package-password': password, '#package-password-confirm': confirmation });
      await page.keyboard.press('Enter');
      assert.match(String(await textsOf(page, '#package-password-error')), refusal);
    }
    assert.deepEqual(await findFlaws(page), []);
    await page.keyboard.press('Escape');
    await settled(page);
    // Cancelling must leave no request behind and no password in either field.
    assert.deepEqual([requests, await typed('#package-password, #package-password-confirm')], [[], '']);
  });

  await t.test('sends the options, password and sign-off, and follows only its own progress', async () => {
    // The answer stays pending until resolve is called, which keeps the export running while
    // progress is sent to the page.
    const { promise, resolve } = Promise.withResolvers();
    answerExport = () => promise;
    // The blanks around the title are trimmed in the request but kept in the field, as the last
    // subtest expects them there.
    await page.type('[data-exp-field="jobTitle"]', ' Inspector ');
    await chooseOptions('timeline', 'password');
    await press(page, '#export-options-generate');
    await fill(page, { '#package-password': PASSWORD, '#package-password-confirm': PASSWORD });
    await page.keyboard.press('Enter');
    await waitFor('the export request', () => requests.length === 1);
    const { options, signoff, operationId } = requests.pop() ?? {};
    assert.deepEqual(options, {
      includeFiles: true,
      includeEvidenceCoc: true,
      includeReport: true,
      includeTimeline: false,
      includeLinkAnalysis: true,
      linkAnalysisPositions: [],
      includeIncidentMap: false,
      includeRecon: true,
      includeManifest: true,
      compress: true,
      packagePassword: PASSWORD,
    });
    const manager = { managerName: '', managerJobTitle: '', managerDate: '' };
    assert.deepEqual(signoff, { jobTitle: 'Inspector', reportDate: '', ...manager });

    // Same case but another operation's id, so it must not show up as progress of this export.
    await notify('case:exportFullProgress', { caseId: 1, operationId: 'other', currentStep: 'Other step' });
    assert.deepEqual(await textsOf(page, '.operation-row'), []);
    await notify('case:exportFullProgress', {
      caseId: 1,
      operationId: String(operationId),
      currentStep: 'Packing',
    });
    assert.match(String(await textsOf(page, '.operation-row')), /Packing/);
    // The export failed its check although a file exists. The user must be warned and still be
    // able to find the file, from the toast as well as from the operation's result.
    resolve({ ok: false, artifactCreated: true, reason: 'output_unverified', path: '/out/C-1.zip' });
    assert.match(String(await newestToast(page)), /Do not rely on it/);
    assert.deepEqual(await textsOf(page, '#db-modal'), []);
    const folderButtons = await textsOf(page, '.toast > button, [data-qel-action="operation-result"]');
    assert.deepEqual(folderButtons, ['Show in folder', 'Show in folder']);
    await passTime(page, 120_000);
  });

  await t.test("a folder takes no password, and the host's refusal is shown in its words", async () => {
    answerExport = () => Promise.reject(new Error('The drive is full.'));
    // With compress off, a folder is made, which can't be encrypted. Nothing is typed into the
    // password fields here, so the export must start without asking for one.
    await chooseOptions('password', 'compress');
    await press(page, '#export-options-generate');
    assert.equal(await newestToast(page), 'Export failed: The drive is full.');
    // The request ends right after compress, which shows that no packagePassword was sent.
    assert.match(
      JSON.stringify(requests),
      /"includeTimeline":true,.*"includeManifest":true,"compress":false}/,
    );
  });

  await t.test('sign-off and search wait for their user over a lock, and no one else sees them', async () => {
    await press(page, '#nav-cases');
    await page.type('#allcases-search', 'C-1');
    // First the same user comes back and finds both texts. Then ben signs in and must find both
    // fields empty. The form is filled with the same login each time, as the stubbed answer
    // decides whose session it is.
    for (const [next, signoff, search] of [
      [ADMIN.username, ' Inspector ', 'C-1'],
      ['ben', '', ''],
    ] as const) {
      username = next;
      await notify('auth:workstationLocked', undefined);
      await openPreview();
      assert.equal(await typed('[data-exp-field]'), signoff);
      assert.equal(await typed('#allcases-search'), search);
    }
  });
});
