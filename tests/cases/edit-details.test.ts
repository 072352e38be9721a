/*
 * Drives the dialog that edits a case's details, with one sample case and one signed-in
 * investigator. The subtests share that page and case and must run in order, since each starts
 * from the title and values that the one before has left. Changes arrive on two ways: through the
 * dialog, as the user makes them, and straight over the bridge, as another user's would. What
 * counts in the end is mostly the stored case, read back from the host after the dialog has
 * closed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { noteOthersChange } from '../evidence/stored-items.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { passTime } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

test('the details of a case', async (t) => {
  const { environment, lock } = lockableWorkstation();
  const app = await openSignedIn(t, { role: 'investigator', environment });
  const { page, user, process: host, workspace } = app;
  const { burglary } = await addSampleCases(page);
  // Stores a patch past the dialog and then notes it as somebody else's change to this case. Where
  // the page has to catch up before the next step, the callers pass time afterwards.
  const change = async (patch: Parameters<QelApi['caseUpdate']>[1]) => {
    await page.evaluate((id, given) => qelApi.caseUpdate(id, given), burglary, patch);
    noteOthersChange(workspace, burglary);
  };
  // Reads the six fields that the dialog can edit from the host, not from the page. A case that
  // can't be found gives no values instead of an error, so the comparison fails and shows what is
  // lacking.
  const details = () =>
    page.evaluate(async (id) => {
      const { title, description, locationCode, type, priority, classificationCode } =
        (await qelApi.caseGetBundle(id))?.case ?? {};
      return { title, description, locationCode, type, priority, classificationCode };
    }, burglary);
  const openDialog = () => page.click('[data-qel-action="open-edit-case-details"]');
  // Enter saves only from within the dialog, so the caller must have left the focus there. Waiting
  // until the dialog is hidden matters, because it stays open for as long as its text is being
  // stored.
  const save = async () => {
    await page.keyboard.press('Enter');
    await page.waitForSelector('#edit-case-modal', { hidden: true });
  };
  const old = { locationCode: 'GONE', type: 'Old type', priority: 'urgent', classificationCode: 'OLD' };
  // Stored before the case is opened, so the dialog meets these values as the case's own and not
  // as a change that arrives later.
  await change(old);
  await openCase(page, 'Warehouse');

  await t.test('what the settings no longer know stays with the case', async () => {
    await openDialog();
    // A select without an option for its stored value would show another one or none, and a save
    // could then overwrite the old code. Both values must therefore be on offer, although the
    // settings don't list them.
    assert.deepEqual(await page.$$eval('#edit-case-form select', (all) => all.map(({ value }) => value)), [
      'GONE',
      'Old type',
    ]);
    await page.click('#ecd-desc', { count: 3 });
    await page.keyboard.type('Burglary');
    await save();
    const { description, ...others } = await details();
    // Only the title has been typed, so all four old codes must come back from the save as they
    // went in.
    assert.deepEqual(others, { ...old, title: 'Burglary' });
    // The description had a text of its own, so a new title leaves it alone. The next subtest
    // makes the two equal, and from then on they move together.
    assert.match(description ?? '', /^Break-in at the Talvik/);
    await page.waitForFunction(
      () => document.getElementById('case-title-display')?.textContent === 'Burglary',
    );
  });

  await t.test('the description that the report prints is shown until it is the title again', async () => {
    await openDialog();
    await page.click('#ecd-report-desc');
    await page.$eval('textarea#ecd-report-desc', (field) => field.select());
    await page.keyboard.type('Burglary');
    await page.click('[data-qel-action="save-edit-case-details"]');
    await page.waitForSelector('#edit-case-modal', { hidden: true });
    await openDialog();
    // Title and description are both "Burglary" now, so the separate field has nothing to add and
    // is hidden.
    assert.ok(await page.$('#ecd-report-desc-field[hidden]'));
    await page.keyboard.type(', two vans'); // Behind the old text.
    await save();
    const { title, description } = await details();
    assert.deepEqual([title, description], ['Burglary, two vans', 'Burglary, two vans']);
    // The patch names the title alone, yet the description goes from "Burglary, two vans" to
    // "Burglary" as well: equal texts stay equal even when the change doesn't come from the
    // dialog.
    await change({ title: 'Burglary' });
    assert.equal((await details()).description, 'Burglary');
  });

  await t.test('while its text is being stored, the dialog neither closes nor takes more text', async () => {
    await passTime(page, 5000); // The title has changed behind the page's back.
    await openDialog();
    await page.keyboard.type(' at night');
    // A stopped host receives the save but can't answer it. That holds the dialog in the state
    // between click and answer for as long as the next steps need.
    host.kill('SIGSTOP');
    await page.click('[data-qel-action="save-edit-case-details"]');
    await page.keyboard.type(', lost');
    await page.keyboard.press('Escape');
    await page.mouse.click(5, 5); // Beside the dialog.
    assert.ok(await page.$('#edit-case-modal:not([hidden])'));
    // Escape and the click outside must not even raise the question whether to discard the text.
    assert.equal(await page.$('#db-modal'), null);
    // The host has to run again before the wait below, or the dialog would never close.
    host.kill('SIGCONT');
    await page.waitForSelector('#edit-case-modal', { hidden: true });
    assert.equal((await details()).title, 'Burglary at night');
    await change({ title: 'Burglary' });
    await passTime(page, 5000);
  });

  await t.test('only what the user has changed is saved', async () => {
    await openDialog();
    // Comes after the dialog was opened, so its fields still hold the old description and type.
    // Had the save sent every field, it would have undone both changes.
    await change({ description: 'By another user', type: 'Fraud' });
    await page.click('#ecd-priority-grid label');
    await page.select('#ecd-location', '');
    await save();
    // Location and priority come from the dialog, description and type from the other user, and
    // title and classification from before.
    assert.deepEqual(await details(), {
      title: 'Burglary',
      description: 'By another user',
      locationCode: '',
      type: 'Fraud',
      priority: 'CRIT',
      classificationCode: 'OLD',
    });
  });

  await t.test('a case without a title shows a placeholder, which never becomes its title', async () => {
    await openDialog();
    await page.click('#ecd-desc', { count: 3 });
    await page.keyboard.press('Delete');
    await save();
    // The title element must be really empty. The placeholder is generated by CSS in `::before`,
    // so it is no text that the title's input could pick up and store.
    await page.waitForSelector('#case-title-display:empty');
    for (const selector of ['#case-title-display', '.sidebar-case-title']) {
      const shown = await page.$eval(selector, (title) => getComputedStyle(title, '::before').content);
      assert.equal(shown, '"Untitled Case"');
    }
    await page.click('#case-title-display');
    assert.equal(await page.$eval('input#case-title-input', ({ value }) => value), '');
    await page.keyboard.press('Enter');
    assert.equal((await details()).title, '');
  });

  await t.test('a workstation that locks keeps what was typed as a draft, and stores nothing', async () => {
    // Locks before anything is saved, then signs in again with the same user's password. It ends
    // on the dashboard, so the case has to be reopened before the dialog can be.
    const lockWhileTyping = async (title: string) => {
      await openDialog();
      await page.click('#ecd-desc', { count: 3 });
      await page.keyboard.type(title);
      lock();
      await page.waitForSelector('#auth-error', { visible: true });
      await page.type('#auth-login-pass', user.password);
      await page.keyboard.press('Enter');
      await page.waitForSelector('#view-dashboard.active');
    };
    const reopen = async () => {
      await page.click('#nav-case');
      await page.waitForSelector('#case-workspace:not([hidden])');
      await openDialog();
    };
    await lockWhileTyping('Burglary and arson');
    assert.equal((await details()).title, '');
    await reopen();
    await page.waitForSelector('#ecd-draft', { visible: true });
    // Saves without typing again: the text can only come from the draft.
    await save();
    assert.equal((await details()).title, 'Burglary and arson');

    await lockWhileTyping('Arson');
    await change({ title: 'Arson' }); // As a save that outlasts the lock.
    await passTime(page, 5000);
    await reopen();
    // The stored title already equals the draft, "Arson", so there is nothing left to offer and
    // the notice must not appear.
    assert.equal(await page.$('#ecd-draft:not([hidden])'), null);
    await save();
  });

  await t.test('what another user has archived meanwhile is refused, and what was typed stays', async () => {
    await openDialog();
    // The conclusion is written first because a case without one can't be closed. The change isn't
    // noted for the page, so the dialog still takes text for a case that is already archived.
    await page.evaluate(async (id) => {
      await qelApi.notesUpdate(id, { conclusion: 'Solved.' });
      await qelApi.caseUpdate(id, { status: 'Closed' });
      await qelApi.caseArchive(id);
    }, burglary);
    await page.click('#ecd-desc', { count: 3 });
    await page.keyboard.type('Too late');
    await page.keyboard.press('Enter');
    const toast = await page.waitForSelector('.toast.error');
    assert.match(
      (await toast?.evaluate(({ textContent }) => textContent)) ?? '',
      /Archived cases are read-only/,
    );
    assert.equal(await page.$eval('#ecd-desc', (field) => (field as HTMLInputElement).value), 'Too late');
    // The refused text is still unsaved, so Escape asks first and the confirmation gives it up.
    await page.keyboard.press('Escape');
    await page.click('#db-modal-confirm');

    await page.waitForSelector('#case-lock-banner:not([hidden])');
    await openDialog();
    // The warning is awaited before the dialog is looked at. Otherwise the check could pass merely
    // because the dialog had not had time to open.
    await page.waitForSelector('.toast.warning');
    assert.ok(await page.$('#edit-case-modal[hidden]'));
  });
});
