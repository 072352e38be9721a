/*
 * Edits the header of a case as an investigator would and compares what the page shows with what
 * the host has stored. Most steps change a field, let the page's clock run long enough for a save,
 * and read the case back through the bridge. The subtests build on each other: the title,
 * references, times and tags that one leaves behind are expected by the next, and the burglary
 * case is put on hold and released again before the last two.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { CaseBundleCase } from '../../app/src/shared/cases/case-bundle.ts';
import type { CasePatch } from '../../app/src/shared/cases/case-changes.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { passTime } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

/**
 * A hidden element gives an empty text, so a message that is in the page but not shown counts as
 * no message.
 */
const textOf = (page: Page, selector: string) =>
  page.$eval(selector, (element) => (element.checkVisibility() ? (element.textContent ?? '').trim() : ''));

/** After a pause that is long enough for the tags to save themselves, the host has stored these values. */
async function isStored(page: Page, caseId: number, expected: Partial<CaseBundleCase>) {
  await passTime(page, 500);
  const bundle = await page.evaluate((id) => qelApi.caseGetBundle(id), caseId);
  // Only the members that are expected get compared, so a check can name one field and leave the
  // others open.
  const members = Object.keys(expected) as (keyof CaseBundleCase)[];
  assert.deepEqual(Object.fromEntries(members.map((member) => [member, bundle?.case[member]])), expected);
}

/**
 * The focus may arrive a little after the action that moves it, so this waits for it and does not
 * look just once.
 */
const hasFocus = (page: Page, selector: string) =>
  waitFor(`the focus on ${selector}`, () => page.$(`${selector}:focus`));

async function retype(page: Page, selector: string, text: string) {
  // Three clicks select the old text for Delete to remove, and Tab leaves the field so that the
  // new value is taken over.
  await page.click(selector, { count: 3 });
  await page.keyboard.press('Delete');
  await page.keyboard.type(text);
  await page.keyboard.press('Tab');
}

test('the header of a case', async (t) => {
  const { page } = await openSignedIn(t, { role: 'investigator' });
  const { burglary, fraud } = await addSampleCases(page);
  await openCase(page, 'Warehouse');
  await page.click('#case-facts summary');

  await t.test('its title is changed in its place', async () => {
    await page.click('#case-title-display');
    await page.keyboard.type('Burglary at Talvik');
    // Escape drops the typed text and gives the focus back to the title, from where Enter opens it
    // again.
    await page.keyboard.press('Escape');
    assert.match(await textOf(page, '#case-title-display'), /^Warehouse burglary/);
    await hasFocus(page, '#case-title-display');
    await page.keyboard.press('Enter');
    await page.keyboard.press('Enter'); // With nothing to save.
    await hasFocus(page, '#case-title-display');
    await page.click('#case-title-display');
    // Nothing is cleared first, yet the title ends up as exactly these words, so typing has to
    // replace the old title and not add to it.
    await page.keyboard.type('Burglary at Talvik');
    await page.keyboard.press('Enter');
    await isStored(page, burglary, { title: 'Burglary at Talvik' });
    await page.waitForFunction(() =>
      document.querySelector('#sidebar-case')?.textContent?.includes('Burglary at Talvik'),
    );
    await hasFocus(page, '#case-title-display');
    assert.equal(await textOf(page, '#case-title-display'), 'Burglary at Talvik');
  });

  await t.test('references are added one after the other, each once', async () => {
    await page.click('#ref-police-add');
    // A comma ends each reference. The second P-9 is dropped, and the new ones are put behind the
    // two that the case already had.
    await page.keyboard.type('P-9,P-10,P-9,');
    await isStored(page, burglary, {
      refs: { police: 'P-26-118204, P-26-118377, P-9, P-10', legal: '', complaint: 'C-5531', other: '' },
    });
    // The complaint had one reference, so its list is now empty, and the focus goes to the field
    // for adding since the button that held it is gone.
    await page.click('#ref-complaint-chips .tag-remove');
    await isStored(page, burglary, {
      refs: { police: 'P-26-118204, P-26-118377, P-9, P-10', legal: '', complaint: '', other: '' },
    });
    await page.waitForSelector('#refs-saved:not([hidden])');
    await hasFocus(page, '#ref-complaint-add');
  });

  await t.test('a time that makes no sense is not stored, and stays to be corrected', async () => {
    const message = () => textOf(page, '#case-incident-timing-message');
    const times = async () =>
      (await page.evaluate((id) => qelApi.caseGetBundle(id), burglary))?.case ?? assert.fail();
    // An end at 2:00 lies before the start, while 25:00 is no time at all, so the two are refused
    // with different messages.
    await retype(page, '#case-incident-end-time', '2:00');
    assert.match(await message(), /must be the same as or later/);
    await retype(page, '#case-incident-end-time', '25:00');
    assert.match(await message(), /24-hour HH:mm/);
    // Going to another case and back must not lose the refused 25:00, which is stored nowhere.
    await openCase(page, 'Invoice');
    await openCase(page, 'Burglary');
    await page.click('#case-facts summary');
    assert.equal(
      await page.$eval('#case-incident-end-time', (field) => (field as HTMLInputElement).value),
      '25:00',
    );
    await retype(page, '#case-reported-time', '23:58'); // The only one that can be saved.
    assert.match(await message(), /^Not saved: Inc\. End\. .*24-hour/);
    // The date is taken from the stored value, so this expects that only the time has changed. It
    // also shows that one refused field does not hold up the others.
    await isStored(page, burglary, { reportedAt: `${(await times()).reportedAt.slice(0, 10)}T23:58:00` });
    await retype(page, '#case-incident-end-time', '23:50');
    assert.equal(await message(), '');
    await isStored(page, burglary, {
      incidentEndAt: `${(await times()).incidentEndAt.slice(0, 10)}T23:50:00`,
    });
  });

  await t.test('what another user has changed meanwhile stays', async () => {
    // The change goes straight to the host, past the fields on the page, and so stands for one
    // that this form has not made.
    const theirs = (change: CasePatch) =>
      page.evaluate((id, patch) => qelApi.caseUpdate(id, patch), burglary, change);
    await theirs({ refs: { legal: 'L-1' } });
    await page.type('#ref-legal-add', 'L-2,');
    // L-2 is added to the L-1 that was stored meanwhile. Sending the list as the page last showed
    // it would have lost L-1.
    await isStored(page, burglary, {
      refs: { police: 'P-26-118204, P-26-118377, P-9, P-10', legal: 'L-1, L-2', complaint: '', other: '' },
    });

    await theirs({ reportedAt: '2026-01-02T03:04:00' });
    await retype(page, '#case-incident-end-time', '23:55');
    // Saving the end time also brings the other user's reported time into its field, although
    // nobody has touched that field here.
    await page.waitForFunction(
      () => (document.getElementById('case-reported-time') as HTMLInputElement).value === '03:04',
    );

    // This replaces the whole list of tags. The tag typed next must join it, and it is expected
    // between the two others, in the order of the alphabet.
    await page.evaluate((id) => qelApi.caseTagsSet(id, ['night shift', 'theirs']), burglary);
    await page.type('#tag-input', 'ours');
    await page.keyboard.press('Tab'); // Leaving the field adds the tag.
    await isStored(page, burglary, {
      tags: ['night shift', 'ours', 'theirs'],
      reportedAt: '2026-01-02T03:04:00',
    });
  });

  await t.test('a case on hold can only be read, until its status changes', async () => {
    await page.select('#case-status-select', 'hold');
    await isStored(page, burglary, { status: 'Legal Hold' });
    await page.waitForSelector('#case-lock-banner:not([hidden])');
    await page.select('#case-lead-investigator-select', '');
    await page.waitForSelector('.toast.warning');
    assert.match(await textOf(page, '.toast.warning'), /^Case is locked \(Legal Hold\)/);
    // The refused choice is taken back on the page too, so the field does not show a lead
    // investigator who is not stored.
    assert.equal(
      await page.$eval('#case-lead-investigator-select', (one) => (one as HTMLSelectElement).value),
      'M. Kessler',
    );
    await retype(page, '#tag-input', 'late,');
    assert.doesNotMatch(await textOf(page, '#tags-field'), /late/);
    await page.select('#case-status-select', 'active');
    // Nothing that was tried during the hold may turn up once the case is active again: neither
    // the empty investigator nor the tag “late”.
    await isStored(page, burglary, {
      status: 'Active',
      investigator: 'M. Kessler',
      tags: ['night shift', 'ours', 'theirs'],
    });
  });

  await t.test('of the statuses chosen while one is on its way, the last one holds', async () => {
    await page.waitForSelector('#case-lock-banner[hidden]');
    // Both changes are sent within one call, so the second comes before the first can be answered.
    // Two calls of page.select would leave time between them.
    await page.$eval('select#case-status-select', (select) => {
      for (const value of ['review', 'active']) {
        select.value = value;
        select.dispatchEvent(new Event('change', { bubbles: true }));
      }
    });
    // The field is marked as busy while a status is on its way. Reading the case earlier could
    // find the first choice, In Review.
    await page.waitForSelector('#case-status-select:not([aria-busy])');
    await isStored(page, burglary, { status: 'Active' });
    await page.waitForSelector('#case-lock-banner[hidden]');
  });

  await t.test('only what has a conclusion is closed, and only what is closed is archived', async () => {
    const status = () => page.$eval('#case-status-select', (one) => (one as HTMLSelectElement).value);
    await page.focus('#case-status-select');
    await page.select('#case-status-select', 'closed');
    await page.waitForSelector('#db-modal-title');
    assert.equal(await textOf(page, '#db-modal-title'), 'Conclusion Required');
    // The burglary has no conclusion, so the field goes back to the status that still holds while
    // the question is open.
    assert.equal(await status(), 'active');
    await page.keyboard.press('Escape');
    await hasFocus(page, '#case-status-select');
    await page.select('#case-status-select', 'closed');
    await page.locator('#db-modal-confirm').click();
    // Confirming leads to the place where the conclusion is started, whereas Escape above only
    // returned to the field.
    await hasFocus(page, '#conclusion-empty button');

    await openCase(page, 'Invoice');
    await page.select('#case-status-select', 'closed');
    await isStored(page, fraud, { status: 'Closed' });
    // The choice of Archived stays hidden until the case is closed, so it has to appear before it
    // can be selected.
    await page.waitForFunction(
      () => !(document.getElementById('case-status-archived') as HTMLOptionElement).hidden,
    );
    await page.select('#case-status-select', 'archived');
    await isStored(page, fraud, { archived: true });
    await page.waitForSelector('#case-lock-banner:not([hidden])');
    await page.select('#case-status-select', 'review');
    // Another status takes the case out of the archive in the same step, so both members are
    // checked together.
    await isStored(page, fraud, { archived: false, status: 'In Review' });
  });
});
