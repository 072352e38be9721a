/*
 * Exercises the details dialog of one case's people, vehicles, alarms and assets, largely against
 * changes that arrive while it is open. A subtest opens a row, edits fields and saves, then either
 * waits for the dialog to close or reads the error toast, and compares the stored case fetched
 * through qelApi. The page and the case are shared and the order is fixed, since later subtests
 * expect notes and photos that earlier ones stored.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { newFolder, settled } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { BLUE, bytesOf, RED } from './photos.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

async function openDetails(page: Page, kind: string, title: string) {
  await settled(page); // The last save draws the list once more, and its old rows take no focus.
  // Uses the keyboard, because a toast or the operation centre may cover the tab and the row.
  await page.focus(`#pa-tab-${kind}`);
  await page.keyboard.press('Enter');
  const row = await page.waitForSelector(`#pa-content .list-row ::-p-text(${title})`);
  // The text match can land on an element inside the row, so the focus goes to the enclosing row,
  // which then receives Enter.
  await row?.evaluate((text) => text.closest<HTMLElement>('.list-row')?.focus());
  await page.keyboard.press('Enter');
  await page.waitForSelector('#pa-detail');
}

async function fill(page: Page, field: string, text: string) {
  // Three clicks select the old text so that typing replaces it. In a multi-line field they select
  // just one paragraph, so this suits single lines and empty notes.
  await page.click(`#pa-detail-${field}`, { count: 3 });
  await page.keyboard.type(text);
}

const save = (page: Page) => page.click('[data-qel-action="pa-save-detail"]');
/**
 * Serves as the sign that a save went through: a refused save leaves the dialog open, and this
 * wait then times out.
 */
const isClosed = (page: Page) => page.waitForFunction(() => !document.getElementById('pa-detail'));
const shownIn = (page: Page, field: string) =>
  page.$eval(`#pa-detail-${field}`, (control) => (control as HTMLInputElement).value);

/** Waits for an error toast, removes it and returns its text. */
async function takeError(page: Page) {
  const toast = await page.waitForSelector('.toast.error');
  const text = await toast?.evaluate((element) => element.textContent);
  // Without the removal, a second call could read the old toast again and pass without a new
  // refusal.
  await toast?.evaluate((element) => element.remove());
  return text;
}

test('the details of people and assets', async (t) => {
  const { environment, lock } = lockableWorkstation();
  const { page, user } = await openSignedIn(t, { role: 'investigator', environment });
  const { burglary } = await addSampleCases(page);
  // Added after the sample people, because later checks find Nils as the last person in the list.
  await page.evaluate(
    (id) => qelApi.casePersonAdd(id, { firstName: 'Nils', role: 'Locksmith', phone: '1' }),
    burglary,
  );
  await page.evaluate(() => localStorage.setItem('qel-right-panel-collapsed', '0'));
  await openCase(page, 'Warehouse');
  const record = async () => {
    const bundle = await page.evaluate((id) => qelApi.caseGetBundle(id), burglary);
    assert.ok(bundle);
    return bundle.case;
  };

  /** A colleague changes the van. */
  const theirs = (changes: object) =>
    page.evaluate(
      async (id, edits) => {
        // The van is read afresh for each call and passed as the expected state, so this edit fits
        // what is stored and it is the open dialog that falls behind.
        const { vehicles: [van] = [] } = (await qelApi.caseGetBundle(id))?.case ?? {};
        if (!van) throw new Error('No van.');
        await qelApi.caseUpdate(id, {
          vehicles: { update: van._qelEntityId, changes: edits, expected: van },
        });
      },
      burglary,
      changes,
    );

  await t.test('only what was edited changes', async () => {
    await openDetails(page, 'people', 'Nils');
    // "Locksmith" is not one of the offered roles, so it appears as "Other" plus custom text, and
    // saving must turn the pair back into the single role.
    assert.deepEqual(
      [await shownIn(page, 'role'), await shownIn(page, 'role-custom')],
      ['Other', 'Locksmith'],
    );
    await page.evaluate(async (id) => {
      const nils = (await qelApi.caseGetBundle(id))?.case.people.at(-1);
      await qelApi.casePersonUpdate(id, nils?.id ?? 0, { phone: '2' }); // By somebody else.
    }, burglary);
    await fill(page, 'notes', 'Has a key.');
    await save(page);
    await isClosed(page);
    const { role, phone, notes } = (await record()).people.at(-1) ?? {};
    // The dialog was opened with phone "1". Getting "2" back shows that the untouched field was
    // not written over the newer value.
    assert.deepEqual([role, phone, notes], ['Locksmith', '2', 'Has a key.']);
  });

  await t.test('a time of day is the same wherever it is shown', async () => {
    await openDetails(page, 'alarms', 'Loading bay');
    await page.$eval('#pa-detail-eventAt', (field) => {
      (field as HTMLInputElement).value = '2025-03-03T14:05';
    });
    await save(page);
    await isClosed(page);
    assert.equal((await record()).alarms[0]?.eventAt, '2025-03-03T14:05');
    await page.locator('#pa-content ::-p-text(Mar 03, 2025, 14:05)').wait();
    await openDetails(page, 'alarms', 'Loading bay');
    assert.equal(await shownIn(page, 'eventAt'), '2025-03-03T14:05');
    await page.keyboard.press('Escape');
  });

  await t.test('what another user has written is not replaced unseen', async () => {
    await openDetails(page, 'vehicles', 'Transit');
    // Covers three outcomes: notes changed on both sides are joined, a color changed on both sides
    // stops the save, and a year changed only by the colleague is kept.
    await theirs({ notes: 'Theirs', color: 'Red', year: '2018' });
    await fill(page, 'notes', 'Ours');
    await fill(page, 'color', 'Grey');
    await save(page);
    assert.match(
      (await takeError(page)) ?? '',
      /^Ford Transit: color is now “Red” \(investigator, .*Case vehicles/,
    );
    assert.equal(await shownIn(page, 'color'), 'Grey');
    // One conflicting field holds back the whole save, so the notes that could have been joined
    // are not stored yet either.
    assert.equal((await record()).vehicles[0]?.notes, 'Theirs');
    // Waits until the list behind the dialog shows the colleague's color before saving again.
    await page.waitForFunction(() => document.getElementById('pa-content')?.textContent?.includes('Red'));
    await save(page); // Decided again.
    await isClosed(page);
    const [van] = (await record()).vehicles;
    assert.deepEqual([van?.notes, van?.color, van?.year], ['Theirs\nOurs', 'Grey', '2018']);
  });

  await t.test('what was typed about one person is never stored with another', async () => {
    await openDetails(page, 'people', 'Ingrid');
    await page.evaluate(async (id) => {
      const ingrid = (await qelApi.caseGetBundle(id))?.case.people[0];
      await qelApi.casePersonUpdate(id, ingrid?.id ?? 0, { firstName: 'Karin', lastName: 'Osk' });
    }, burglary);
    await fill(page, 'notes', 'Mother of the victim');
    // Repeating the save does not override this refusal, unlike the color conflict above, because
    // the entry now names a different person.
    for (const _ of ['once', 'twice']) {
      await save(page);
      assert.match((await takeError(page)) ?? '', /^Ingrid Talvik is now “Karin Osk” \(/);
    }
    assert.equal((await record()).people[0]?.notes, '');
    // A click outside must not discard typed text; the dialog closes only after the confirmation
    // below.
    await page.mouse.click(5, 5); // Beside the dialog.
    assert.equal(await shownIn(page, 'notes'), 'Mother of the victim');
    await page.click('#db-modal-confirm');
    await isClosed(page);
  });

  await t.test('a photo that the host refuses can be replaced by another one', async () => {
    const folder = newFolder('photos');
    const choose = async (name: string, bytes: Buffer) => {
      writeFileSync(join(folder, name), bytes);
      // The general selector is typed as a plain element, while uploadFile needs a handle to an
      // input, hence the cast.
      const input = (await page.$('#pa-detail input[type="file"]')) as Awaited<
        ReturnType<typeof page.$<'input'>>
      >;
      await input?.uploadFile(join(folder, name));
    };
    // Sets the value directly, since these notes span two lines and the triple click in fill would
    // replace only one of them.
    const writeNotes = (notes: string) =>
      page.$eval('#pa-detail-notes', (field, text) => Object.assign(field, { value: text }), notes);
    await openDetails(page, 'vehicles', 'Transit');
    await choose('text.png', Buffer.from('no picture'));
    assert.equal(await takeError(page), 'Photo could not be decoded.');

    // PNG bytes under a .jpg name get as far as the preview; the refusal comes only on saving.
    await choose('really-a-png.jpg', bytesOf(BLUE));
    await page.waitForSelector('.pa-photo img');
    await writeNotes('Theirs\nOurs, twice');
    await theirs({ notes: 'Theirs\nOurs, sold' });
    await save(page);
    await page.waitForSelector('.toast.warning ::-p-text(Both versions are kept)');
    assert.match((await takeError(page)) ?? '', /^Saving the reference photo failed/);
    await choose('van.png', bytesOf(BLUE));
    // The failed save has to finish before the dialog is edited and saved again.
    await page.waitForFunction(() => !document.querySelector('[data-qel-action="pa-save-detail"]')?.ariaBusy);
    await writeNotes('Theirs\nOurs, again'); // The colleague's line isn't shown here.
    await save(page);
    await isClosed(page);
    const [van] = (await record()).vehicles;
    // The colleague's "sold" line survives, and "again" takes the place of "twice", so the retry
    // does not pile up a third version.
    assert.equal(van?.notes, 'Theirs\nOurs, sold\nOurs, again');
    assert.deepEqual([van?.hasPhoto, van?.photoOriginalName], [true, 'van.png']);

    await openDetails(page, 'vehicles', 'Transit');
    // Replaces the photo behind the open dialog, so the removal below refers to a picture that is
    // no longer the stored one.
    await page.evaluate(
      (caseId, entityKey, originalDataUrl) =>
        qelApi.caseEntityPhotoSet({
          caseId,
          entityType: 'vehicle',
          entityKey,
          originalDataUrl,
          originalName: 'a',
        }),
      burglary,
      van?._qelEntityId ?? '',
      RED,
    );
    await page.locator('#pa-detail ::-p-text(Remove)').click();
    await save(page);
    assert.equal(await takeError(page), 'The selected photo changed. Reopen its details before saving.');
    await page.keyboard.press('Escape');
    // The pending removal counts as an unsaved change, so Escape alone does not close the dialog.
    await page.click('#db-modal-confirm');
    await isClosed(page);

    await openDetails(page, 'vehicles', 'Transit');
    await page.waitForSelector('.pa-photo img[src^="data:image/jpeg"]');
    await page.locator('#pa-detail ::-p-text(Remove)').click();
    await save(page);
    await isClosed(page);
    assert.equal((await record()).vehicles[0]?.hasPhoto, false);
  });

  await t.test('a value that is not plainly a number is refused, and keeps its characters', async () => {
    await openDetails(page, 'assets', 'Forklift battery');
    assert.equal(await shownIn(page, 'value'), '3650.50');
    // With a comma the text could mean 3400.75 or 340075, so it is refused instead of converted,
    // and the field still shows what was typed.
    await fill(page, 'value', '3400,75');
    await save(page);
    await page.waitForSelector('#pa-detail-value[aria-invalid="true"]');
    assert.equal(await shownIn(page, 'value'), '3400,75');
    await fill(page, 'value', '3400.75');
    await save(page);
    await isClosed(page);
    assert.ok((await record()).assets.some(({ value }) => value === 3400.75));
  });

  await t.test('a workstation that locks keeps what was typed as a draft, and stores nothing', async () => {
    await openDetails(page, 'people', 'Nils');
    await fill(page, 'notes', 'Says that he had lent the');
    lock();
    await page.waitForSelector('#auth-error', { visible: true });
    // Locking takes the dialog away without a save; the check after signing in finds the old notes
    // still stored.
    assert.equal(await page.$('#pa-detail'), null);
    await page.type('#auth-login-pass', user.password);
    await page.keyboard.press('Enter');
    await page.waitForSelector('#view-dashboard.active');
    assert.equal((await record()).people.at(-1)?.notes, 'Has a key.');
    await openCase(page, 'Warehouse');
    await openDetails(page, 'people', 'Nils');
    // Nothing is typed after reopening, so the text stored by this save can only come from the
    // restored draft.
    await save(page);
    await isClosed(page);
    assert.equal((await record()).people.at(-1)?.notes, 'Says that he had lent the');
  });
});
