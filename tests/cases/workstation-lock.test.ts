/*
 * Checks, through a running app's page, what becomes of unsaved input and of a running import when
 * the workstation locks. The tests share one pattern: type or start something, call lock(), wait
 * for the sign-in screen at #auth-error, sign in again, then reopen the same place and read its
 * fields. Who signs in decides the result. The same user gets the entries back, while somebody
 * else is first asked whether to discard them. The steps build on each other within a test,
 * because the page, the stored records and the kept entries carry over from one lock to the next.
 */
import assert from 'node:assert/strict';
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { newFolder, settled } from '../open-app.ts';
import { openSettings } from '../settings/open-settings.ts';
import { ADMIN, addUser, COLLEAGUE, fillSignIn, openSignedIn, signIn, type TestUser } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

test('what is being written when the workstation locks can be finished afterwards', async (t) => {
  const { environment, lock } = lockableWorkstation();
  const { page, user } = await openSignedIn(t, { environment });
  await page.setViewport({ width: 1600, height: 900 }); // Here the panel beside the case is open.
  await addSampleCases(page);
  const textIn = (selector: string) =>
    page.$eval(selector, (field) => (field as HTMLInputElement | HTMLTextAreaElement).value);
  const openWizard = async () => {
    await page.click('#topbar-actions [data-qel-action="open-new-case-wizard"]');
    await page.waitForSelector('#ncw-desc', { visible: true });
  };

  // Two drafts are left in different places, a reply in a case and a description in the wizard, so
  // the lock has to keep more than the one on screen. The reply is already out of sight by then.
  await openCase(page, 'Warehouse');
  await page.click('#ws-tab-comments');
  await page.click('[data-bridge-action="write-reply"]');
  await page.keyboard.type('I ask him on');
  await page.click('#nav-dashboard');
  await openWizard();
  // Keyboard input goes to whatever has the focus, so this relies on the wizard having put it in
  // #ncw-desc by the time that field is visible.
  await page.keyboard.type('Fire in');
  lock();
  await page.waitForSelector('#auth-error', { visible: true });
  await page.type('#auth-login-pass', user.password);
  await page.keyboard.press('Enter');
  // The point (800, 400) lies inside the 1600 × 900 viewport. The wait ends once the topmost
  // element there belongs to the dashboard, that is, once nothing covers it any more. Waiting for
  // #view-dashboard alone wouldn't show that.
  await page.waitForFunction(() => document.elementFromPoint(800, 400)?.closest('#view-dashboard'));

  await openWizard();
  assert.equal(await textIn('#ncw-desc'), 'Fire in');
  // Escape on a filled wizard asks first, and confirming drops the draft. The next opening must
  // therefore be empty, and the Escape after it needs no confirmation.
  await page.keyboard.press('Escape');
  await page.click('#db-modal-confirm');
  await openWizard();
  assert.equal(await textIn('#ncw-desc'), '');
  await page.keyboard.press('Escape');
  // Discarding the wizard's draft must leave the reply alone, which has been through the same
  // lock.
  await openCase(page, 'Warehouse');
  await page.click('#ws-tab-comments');
  assert.equal(await textIn('.ws-reply textarea'), 'I ask him on');
});

test('an import goes on while the workstation is locked, and its user finds the result', async (t) => {
  const { environment, lock } = lockableWorkstation();
  const { page, user, answerDialogs } = await openSignedIn(t, { environment });
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  const video = join(newFolder('source'), 'gate.mp4');
  // The file has to exist before truncateSync can stretch it to 500,000,000 bytes. That gives it
  // the size without the test having to write the content.
  writeFileSync(video, '');
  truncateSync(video, 500_000_000); // Large enough to be under way when the lock comes.
  answerDialogs([video]);
  await page.click('#nav-intake');
  await page.click('#intake-drop-zone');
  await page.waitForSelector('.operation-row');
  lock();
  await page.waitForSelector('#auth-error', { visible: true });
  // While locked, the page must show no trace of the running import.
  assert.equal(await page.$('.operation-row'), null);
  await signIn(page, user);
  await openCase(page, 'Forklift'); // The import is still under way.
  // A missing row counts as empty text, so the wait goes on instead of throwing until the row is
  // drawn and reports the result. The limit of 60 seconds leaves time for the large file.
  await page.waitForFunction(
    () => /Imported 1 file/.test(document.querySelector('.operation-row')?.textContent ?? ''),
    { timeout: 60_000 },
  );
  // The list must hold the file exactly once: the lock neither lost the import nor made it run
  // twice.
  const stored = await page.evaluate((id) => qelApi.evidenceList(id), accident);
  assert.deepEqual(
    stored.map(({ originalName }) => originalName),
    ['gate.mp4'],
  );
  await page.waitForFunction(
    () => document.querySelector('#ctab-evidence')?.textContent?.trim() === 'Files 1',
  );

  const openIntake = async () => {
    await openCase(page, 'Forklift');
    await page.click('#nav-intake');
    await settled(page);
  };
  // The second half locks over a half-edited intake field, in the same case and with the file that
  // has just been imported.
  await openIntake();
  await page.click('#intake-unlock-btn');
  await settled(page);
  await page.type('#in-desc', 'Camera');
  lock();
  await page.waitForSelector('#auth-error', { visible: true });
  await signIn(page, user);
  await openIntake();
  // The field held "gate" before, and "Camera" was typed behind it. Getting "gateCamera" back
  // shows that the whole value is restored, not just the keys pressed.
  assert.equal(await page.$eval('#in-desc', (field) => (field as HTMLInputElement).value), 'gateCamera');
});

test('what was typed into a dialog comes back to the same user, and only for the same record', async (t) => {
  const workspace = newFolder('workspace');
  await addUser(workspace, COLLEAGUE);
  const { environment, lock } = lockableWorkstation();
  const { page } = await openSignedIn(t, { workspace, environment });
  const { burglary } = await addSampleCases(page);
  // Awaiting each call in turn adds Crowbar before Torch. Two items are needed to show that a
  // draft for one doesn't turn up in the other.
  await page.evaluate(async (caseId) => {
    for (const description of ['Crowbar', 'Torch'])
      await qelApi.evidenceAddPhysicalItem(caseId, { description });
  }, burglary);

  async function openItem(name: string): Promise<void> {
    await openCase(page, 'Warehouse');
    await page.click('#ctab-coc');
    await settled(page); // Or the list is drawn anew between the search for its row and the click.
    await page.click(`.coc-list ::-p-text(${name})`);
    await settled(page);
  }
  // Locks, then signs in as the given user. Passing whoever was signed in before plays the same
  // person coming back. It doesn't answer a question about unsaved entries, so a caller that
  // expects one must run answerQuestion beside it.
  async function leaveFor(user: TestUser): Promise<void> {
    lock();
    await page.waitForSelector('#auth-error', { visible: true });
    await signIn(page, user);
    await settled(page);
  }
  /** A colleague is told whose entries the sign-in would drop, and presses the button. */
  async function answerQuestion(button: string): Promise<void> {
    const question = await page.waitForSelector('#db-modal', { visible: true });
    assert.match(
      String(await question?.evaluate(({ textContent }) => textContent)),
      /^Discard the unsaved entries of Ada Lovelace\?/,
    );
    await page.click(button);
  }
  // Lists the values of a dialog's fields in page order and leaves out empty ones. An untouched
  // event dialog gives ['received'], because its type select has a value from the start.
  const texts = (dialog: string) =>
    page.$$eval(`${dialog} :is(input, select, textarea)`, (fields) =>
      fields.map((field) => (field as HTMLInputElement).value).filter(Boolean),
    );
  const EVENT = ['transfer', 'District laboratory', 'Sealed in bag 7'];

  await openItem('Crowbar');
  await page.click('#coc-add-event-btn');
  await page.select('#coc-evt-type', 'transfer');
  await page.type('#cef-custodian', 'District laboratory');
  await page.type('#coc-evt-notes', 'Sealed in bag 7');
  await leaveFor(ADMIN);
  // The draft belongs to Crowbar, so the same dialog opened for Torch must be fresh.
  await openItem('Torch');
  await page.click('#coc-add-event-btn');
  assert.deepEqual(await texts('#coc-event-modal'), ['received']);
  await page.keyboard.press('Escape');
  await openItem('Crowbar');
  await page.click('#coc-add-event-btn');
  assert.deepEqual(await texts('#coc-event-modal'), EVENT);
  await leaveFor(ADMIN);
  await openItem('Crowbar');
  await page.click('#coc-add-event-btn');
  assert.deepEqual(await texts('#coc-event-modal'), EVENT, 'also after a second lock');

  await leaveFor(ADMIN); // She doesn't return to the dialog before the next lock.
  lock();
  await page.waitForSelector('#auth-error', { visible: true });
  // The sign-in is filled and sent in separate steps here, because it leads to a question and not
  // straight into the app.
  await fillSignIn(page, COLLEAGUE);
  await page.keyboard.press('Enter');
  // Declining keeps Ada's entries and leads back to the sign-in screen, which says so.
  await answerQuestion('#db-modal .btn-ghost');
  await page.waitForSelector('#auth-error ::-p-text(The unsaved entries of Ada Lovelace are kept)');
  // Three clicks select the whole name in the field, so that the next one replaces the colleague's
  // instead of being added to it.
  await page.click('#auth-login-user', { count: 3 });
  // The name is in capitals, and the draft must still come back: a difference in letter case
  // doesn't make her another user.
  await signIn(page, { ...ADMIN, username: 'ADA' });
  await settled(page);
  await openItem('Crowbar');
  await page.click('#coc-add-event-btn');
  assert.deepEqual(await texts('#coc-event-modal'), EVENT, 'also after a colleague has left them the page');

  // The question appears in the middle of the sign-in, so both have to run at once. Awaiting
  // leaveFor first would leave nobody to answer.
  await Promise.all([leaveFor(COLLEAGUE), answerQuestion('#db-modal-confirm')]);
  await openItem('Crowbar');
  await page.click('#coc-add-event-btn');
  // After the confirmed discard, the colleague finds a fresh dialog for the very item that Ada had
  // been writing about.
  assert.deepEqual(await texts('#coc-event-modal'), ['received']);
  await page.keyboard.press('Escape');

  // From here the draft is the colleague's own. It must survive the lock, and saving the item must
  // end it, so that the dialog opened next doesn't offer "Black phone" again.
  await page.click('#coc-add-item-btn');
  await page.type('#coc-item-description', 'Black phone');
  await leaveFor(COLLEAGUE);
  await openItem('Crowbar');
  await page.click('#coc-add-item-btn');
  assert.ok((await texts('#coc-item-modal')).includes('Black phone'));
  await page.click('#coc-item-save-btn');
  await settled(page);
  await page.click('#coc-add-item-btn');
  assert.equal((await texts('#coc-item-modal')).includes('Black phone'), false);

  await leaveFor(ADMIN);
  await openSettings(page, 'locations');
  await page.click('[aria-label="Edit Head Office"]');
  await page.keyboard.type('Old office');
  await leaveFor(ADMIN);
  // Changes the stored location behind the draft's back. The draft was begun on "Head Office", so
  // putting it into the dialog now would cover the newer "Main Office".
  await page.evaluate(() => qelApi.settingsSet('locations', [{ code: 'HO', name: 'Main Office' }]));
  await openSettings(page, 'locations');
  await page.click('[aria-label="Edit Main Office"]');
  assert.deepEqual(
    await texts('#db-modal'),
    ['HO', 'Main Office'],
    'but not over what a colleague has stored',
  );
  await page.keyboard.press('Escape');
  await page.waitForSelector('#given-back');
  // What couldn't be put back is shown as text instead. "Old office" had been typed in front of
  // the existing "Head Office", which gives "Old officeHead Office".
  assert.deepEqual(await texts('#db-modal'), ['Name: Old officeHead Office'], 'and is shown once more');
});

test('somebody else is asked before their sign-in drops what was typed before a lock', async (t) => {
  const workspace = newFolder('workspace');
  await addUser(workspace, COLLEAGUE);
  const { environment, lock } = lockableWorkstation();
  const { page } = await openSignedIn(t, { workspace, environment });
  await page.setViewport({ width: 1600, height: 900 }); // Here the panel beside the case is open.
  await addSampleCases(page);
  async function openView(name: string): Promise<void> {
    await openCase(page, 'Warehouse');
    await page.click(`#nav-${name}`);
    await settled(page);
  }
  // Leaves the question standing unanswered, so that the lock comes while it covers the dialog
  // with the typed text.
  async function pressEscape(): Promise<void> {
    await page.keyboard.press('Escape');
    await page.waitForSelector('#db-modal ::-p-text(Discard what you typed?)', { visible: true });
  }

  // Each entry goes to one place in the app, types something there and leaves it unsaved. The key
  // is also the name of its subtest. A new place where text can be lost needs an entry of its own
  // here.
  const places: Readonly<Record<string, () => Promise<void>>> = {
    async 'the new-case wizard'() {
      await page.click('#topbar-actions [data-qel-action="open-new-case-wizard"]');
      await page.type('#ncw-desc', 'Fire');
    },
    async 'the details of a case'() {
      await openCase(page, 'Warehouse');
      await page.click('[data-qel-action="open-edit-case-details"]');
      await page.type('#ecd-desc', ' (night)');
    },
    async 'the details of a person, behind a question'() {
      await openCase(page, 'Warehouse');
      await page.click('#pa-content .list-row');
      await page.type('#pa-detail-firstName', 'Eva ');
      await pressEscape();
    },
    async 'a shared dialog, in place of which a question stands'() {
      await openSettings(page, 'locations');
      await page.click('[aria-label="Edit Head Office"]');
      await page.keyboard.type('Old office');
      await pressEscape();
    },
    async 'a timeline annotation'() {
      await openView('timeline');
      await page.type('#tl-annotation-input', 'Called the bank');
    },
    async 'the label of the next map item'() {
      await openView('maps');
      await page.type('#maps-label-input', 'Gate');
    },
  };
  const confirmDiscarding = async () => {
    await page.waitForSelector('#db-modal ::-p-text(Discard the unsaved entries of Ada)', { visible: true });
    await page.click('#db-modal-confirm');
  };
  // With an answer, sign-in and answer run side by side, because the question holds up the
  // sign-in. Without one, Promise.all simply gets undefined, and the caller expects no question.
  async function leaveFor(user: TestUser, answer?: () => Promise<void>): Promise<void> {
    lock();
    await page.waitForSelector('#auth-error', { visible: true });
    await Promise.all([signIn(page, user), answer?.()]);
    await settled(page);
  }
  for (const [place, type] of Object.entries(places)) {
    await t.test(place, async () => {
      // Ada's own return asks nothing and leaves the entry pending, although she doesn't reopen
      // its place. The colleague must then be asked, or confirmDiscarding waits in vain and fails.
      // The last step brings Ada back for the next place, since the subtests share one page.
      await type();
      await leaveFor(ADMIN);
      await leaveFor(COLLEAGUE, confirmDiscarding);
      await leaveFor(ADMIN);
    });
  }

  await t.test('but not about what has been stored since', async () => {
    const openPerson = async () => {
      await openCase(page, 'Warehouse');
      await page.click('#pa-content .list-row');
      await page.waitForSelector('#pa-detail');
    };
    await openPerson();
    await page.type('#pa-detail-firstName', 'Eva ');
    // The lock before saving matters: the entry has been kept and given back once, and saving it
    // must still end its being unsaved.
    await leaveFor(ADMIN);
    await openPerson();
    await page.click('[data-qel-action="pa-save-detail"]');
    await settled(page);
    await openView('timeline');
    await page.type('#tl-annotation-input', 'Called the bank');
    await page.keyboard.press('Enter');
    await settled(page);
    // No answer is passed. The person's name and the annotation are both stored by now, so nothing
    // is left to ask about.
    await leaveFor(COLLEAGUE);
  });
});
