/*
 * Checks that text in a statement draft is neither lost nor put in the wrong place when saving is
 * disturbed: by a second user, a locked workstation, a stalled host, a purged case or a closing
 * window. The tests share one application, and the first adds a second one on the same workspace
 * for another user. Its subtests build on each other, since each goes on with the texts and
 * statements that the one before has left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, addUser, openSignedIn, shareApp } from '../signed-in.ts';
import { statementPage } from './statement-page.ts';

declare const qelApi: QelApi;

const OFFICER = { ...ADMIN, username: 'officer', displayName: 'The officer', role: 'officer' } as const;
const workspace = newFolder('workspace');
// Added while no application is open. When `openSignedIn` later asks for the role 'officer', it
// looks for this same username, finds it and creates nobody while the first application runs.
await addUser(workspace, OFFICER);
const { environment, lock } = lockableWorkstation();
const open = shareApp({ workspace, environment });

test('two users in one draft lose no text unasked', async (t) => {
  const { page, user } = await open();
  const { burglary } = await addSampleCases(page);
  const other = await openSignedIn(t, { workspace, role: 'officer' });
  const [ada, officer] = [statementPage(page), statementPage(other.page)];
  // Read through the officer's application, so it tells what is stored and not what Ada's page
  // still holds. The tags are stripped to compare the words alone.
  const storedText = async () => (await officer.stored(burglary))[0]?.bodyHtml.replace(/<[^>]*>/g, '');
  // The controls offer neither this offset nor this method, and every save sends them.
  const details = { takenAt: '2024-05-02T14:30:00-09:30', method: 'Radio' };
  await page.evaluate((id, details) => qelApi.statementCreateDraft(id, details), burglary, details);
  // Both open the draft before either types, so both start from the same version of it.
  for (const one of [ada, officer]) {
    await one.open('Warehouse');
    await one.click('#statement-list > button');
  }
  assert.equal(await ada.text('taken-zone'), 'UTC-09:30');

  await t.test('the second save is refused, and its text stays on screen', async () => {
    // The officer's save comes first, which makes the version that Ada's page holds out of date.
    await officer.type('editor', 'A van.');
    await ada.type('editor', 'A lorry.');
    assert.deepEqual(await ada.takeToasts(), [
      'Statement save failed: Statement changed in another window. Reload it before saving again.',
    ]);
    await ada.act('finalize');
    // The refusal may not blame the date, although the draft has an offset that the controls do
    // not offer.
    assert.doesNotMatch((await ada.takeToasts()).join(), /date/);
    assert.deepEqual(
      [await ada.text('save-status'), await ada.text('editor'), await storedText()],
      ['Save failed', 'A lorry.', 'A van.'],
    );
    assert.deepEqual(await findFlaws(page), []);
  });

  await t.test('the refused text outlasts a locked workstation', async () => {
    lock();
    await page.waitForSelector('#auth-error', { visible: true });
    // Locking takes the editor out of the page, so the unsaved text has to outlive its field.
    assert.equal(await page.$('#statement-editor'), null);
    await page.type('#auth-login-pass', user.password);
    await page.keyboard.press('Enter');
    // Asks which element lies on top at one point, and so waits until nothing covers the dashboard
    // any more.
    await page.waitForFunction(() => document.elementFromPoint(600, 400)?.closest('#view-dashboard'));
    await ada.open('Warehouse');
    assert.deepEqual([await ada.text('editor'), await storedText()], ['A lorry.', 'A van.']);
    await ada.takeToasts();
  });

  await t.test('discarding shows the other text, and the draft can be saved again', async () => {
    await ada.click('[data-qel-action="reload-statement"]');
    await ada.confirm();
    assert.deepEqual([await ada.text('editor'), await ada.text('save-status')], ['A van.', 'Saved']);
    await ada.takeToasts();
    // Typed without the helper, which would wait for the autosave. Here the save has to come from
    // leaving the case.
    await page.click('#statement-editor');
    await page.keyboard.type(' Or a lorry.');
    await openCase(page, 'Invoice'); // Leaving the case saves the draft.
    await settled(page);
    assert.equal(await storedText(), 'A van. Or a lorry.');
    // The time and method must come through the saves unchanged. The default value makes an empty
    // list fail the test.
    const [{ takenAt, method } = assert.fail()] = await officer.stored(burglary);
    assert.deepEqual({ takenAt, method }, details);
  });

  await t.test('a statement that the other user makes or voids is shown so a few seconds later', async () => {
    await ada.open('Warehouse');
    // Ada does nothing but wait five seconds of page time, so what she sees must have arrived by
    // itself.
    const shown = async () => {
      await passTime(page, 5000);
      return ada.texts('#statement-list :is(.list-row-title, .chip), #statement-status');
    };
    await officer.act('create');
    // No statement is open in Ada's pane yet, so the list is followed by no status of its own.
    assert.deepEqual(await shown(), ['STM-002 R01', 'Draft', 'STM-001 R01', 'Draft']);
    await ada.click('#statement-list > :first-child');
    await officer.act('void');
    await officer.confirm();
    // The fifth text is the status of STM-002, which Ada has open by now.
    assert.deepEqual(await shown(), ['STM-002 R01', 'Voided', 'STM-001 R01', 'Draft', 'Voided']);
  });

  await t.test(
    'on a host that stalls, the statement that was chosen is shown, and no other is typed into',
    async () => {
      await officer.act('create');
      await other.page.click('#statement-editor');
      await other.page.keyboard.type('Mi');
      // From here on the host answers nothing. The steps use the page directly, as the helper's
      // click would also wait for the page to settle.
      other.process.kill('SIGSTOP');
      await other.page.click('#statement-list > :first-child');
      await other.page.click('#statement-editor');
      await other.page.keyboard.type('ne.');
      await other.page.click('#ntab-intake');
      await other.page.click('#ntab-statements');
      await other.page.click('#statement-list > :last-child');
      await other.page.click('#statement-editor');
      await other.page.keyboard.type('Theirs.');
      other.process.kill('SIGCONT');
      await settled(other.page);
      assert.equal(await officer.text('editor'), 'A van. Or a lorry.');
      // 'Mi' and 'ne.' were both typed into the new statement and join to 'Mine.'. 'Theirs.' was
      // typed before the last statement could be shown, so it may turn up in none of the three.
      assert.deepEqual(
        (await officer.stored(burglary)).map(({ bodyHtml }) => bodyHtml.replace(/<[^>]*>/g, '')),
        ['Mine.', '', 'A van. Or a lorry.'],
      );
    },
  );
});

test('the draft of a purged case keeps nobody from the next case', async () => {
  const { page } = await open();
  const { burglary } = await addSampleCases(page);
  const pane = statementPage(page);
  await page.evaluate(async (id) => {
    await qelApi.notesUpdate(id, { conclusion: 'Solved.' });
    await qelApi.caseUpdate(id, { status: 'Closed' });
    await qelApi.statementCreateDraft(id, {});
  }, burglary);
  await pane.open('Warehouse');
  await pane.click('#statement-list > button');
  // The case goes while its draft is still open in the pane, so the save of 'Late.' finds no
  // statement.
  await page.evaluate((id) => qelApi.caseArchive(id).then(() => qelApi.casePurge(id)), burglary);
  await pane.type('editor', 'Late.');
  await page.waitForSelector('#view-all-cases.active');
  assert.deepEqual(await pane.takeToasts(), [
    'Statement save failed: Statement not found.',
    'This case no longer exists.',
  ]);
  // Two cases in a row, to show that the failed save holds the user back neither from leaving nor
  // from moving on.
  await openCase(page, 'Invoice');
  await openCase(page, 'Forklift');
});

test('text typed during a save is stored when the window closes', async (t) => {
  const app = await open();
  const { burglary } = await addSampleCases(app.page);
  const pane = statementPage(app.page);
  await pane.open('Warehouse');
  await pane.act('create');
  await app.page.focus('#statement-editor');
  await app.page.evaluate(() => {
    // Typed during `pagehide`, so the save of the first word is sent but never answered.
    const typeAtTheEnd = (text: string, save: () => unknown) => {
      const type = () => document.execCommand('insertText', false, text) && save();
      // `once` removes a listener before it runs, so the `pagehide` that the second one dispatches
      // does not type anything again.
      addEventListener('pagehide', type, { once: true });
    };
    // The listeners run in this order: the first types and starts a save by clicking the tab, the
    // second types more and asks for another save.
    typeAtTheEnd('Red', () => document.getElementById('ntab-statements')?.click());
    typeAtTheEnd(' van', () => dispatchEvent(new Event('pagehide')));
  });
  await app.close();
  const { page } = await openSignedIn(t, app);
  const [stored] = await statementPage(page).stored(burglary);
  // The new draft has version 1, 'Red' makes it 2 and ' van' makes it 3, so both saves were
  // stored, one after the other.
  assert.deepEqual([stored?.bodyHtml.replace(/<[^>]*>/g, ''), stored?.editVersion], ['Red van', 3]);
});
