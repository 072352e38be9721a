/*
 * Takes the wizard for new cases through its four steps, first against the real host with the
 * keyboard alone, then against answers that the tests hold back. Holding them back makes it
 * possible to answer out of order, to fail a creation, or to lock in the middle of one. In the
 * second and third test the host's channels are replaced by promises, so the tests decide when
 * each request is settled.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openPageModules } from '../page/open-page-modules.ts';
import { openSignedIn } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

const focusedId = (page: Page) => page.evaluate(() => document.activeElement?.id);
const isWizardOpen = (page: Page) => page.$eval('#new-case-modal', (wizard) => wizard.checkVisibility());
/**
 * Waits until the element can be seen, so it may be called right after the key that brings it up.
 */
const textOf = (page: Page, selector: string) =>
  page.waitForSelector(selector, { visible: true }).then((one) => one?.evaluate((text) => text.textContent));

async function pressWithControl(page: Page, key: 'k' | 'n') {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
}

test('a case is created with the keyboard alone, in the middle of a sentence', async (t) => {
  const { page } = await openSignedIn(t, { role: 'investigator' });
  const { keyboard } = page;
  const { burglary } = await addSampleCases(page);
  // Checks the page for flaws before it goes on, so each step is examined in the state in which
  // the user leaves it.
  const goOn = async () => {
    assert.deepEqual(await findFlaws(page), []);
    await keyboard.press('Enter');
  };
  await openCase(page, 'Warehouse');
  await page.click('#intake-editor');
  // No pause follows, so this sentence isn't saved yet when the wizard opens. The check of the
  // intake note at the end shows that creating another case doesn't lose it.
  await keyboard.type('Typed last.');
  await pressWithControl(page, 'k');
  for (let option = 0; option < 4; option += 1) await keyboard.press('ArrowDown'); // Past the three cases.
  await keyboard.press('Enter');

  // A blank alone is no description, so the wizard must stay on its first step.
  await keyboard.type(' ');
  await goOn();
  assert.equal(await textOf(page, '.toast.warning'), 'Enter a case description to continue.');
  // The blank at the end is typed on purpose: the stored title and description come out without
  // it.
  await keyboard.type('Fire in hall C ');
  for (const text of ['', 'WH', 'Fraud', '', '']) {
    await keyboard.press('Tab'); // To Next in the end, past Cancel.
    await keyboard.type(text);
  }
  await goOn();

  // Eight digits fill the date as month, day and year: 03052026 is stored as 2026-03-05. A date
  // without a time is refused, and the focus moves to the field that is lacking.
  await keyboard.type('03052026');
  await goOn();
  assert.match((await textOf(page, '#ncw-timing-message')) ?? '', /^Enter the time/);
  assert.equal(await focusedId(page), 'ncw-reported-time');
  await keyboard.type('7:05');
  await goOn();

  await keyboard.press('ArrowLeft');
  await keyboard.press('Tab');
  await keyboard.press('ArrowDown');
  await goOn();
  await goOn();

  await page.waitForFunction(
    () => document.getElementById('case-title-display')?.textContent === 'Fire in hall C',
  );
  assert.deepEqual(
    [await isWizardOpen(page), await page.$eval('#view-case', ({ ariaHidden }) => ariaHidden)],
    [false, 'false'],
  );
  const { intake, created } = await page.evaluate(async (id) => {
    // The page doesn't hand out the id of the case it has created, so the highest id in the list
    // is taken as the newest.
    const newest = Math.max(...(await qelApi.casesList()).map((one) => one.id));
    const [before, after] = await Promise.all([id, newest].map((one) => qelApi.caseGetBundle(one)));
    return { intake: before?.notes.intake, created: after?.case };
  }, burglary);
  assert.match(intake ?? '', /Typed last\./);
  const { title, description, locationCode, type, reportedAt, priority, classificationCode, status } =
    created ?? {};
  assert.deepEqual(
    { title, description, locationCode, type, reportedAt, priority, classificationCode, status },
    {
      title: 'Fire in hall C',
      description: 'Fire in hall C',
      locationCode: 'WH',
      type: 'Fraud',
      reportedAt: '2026-03-05T07:05:00',
      priority: 'HIGH',
      classificationCode: 'INT',
      status: 'Intake',
    },
  );
});

test('a case that can not be created at once', async (t) => {
  // Holds the resolver of each request in the order of arrival, whichever of the two channels it
  // came through. Here places 0 and 1 are case numbers, and 2 and 3 are creations.
  const requests: ((answer: object) => void)[] = [];
  const waiting = () => new Promise((resolve) => requests.push(resolve));
  const { page, signInAs } = await openPageModules(t, {
    'case:generateNumber': waiting,
    'case:create': waiting,
  });
  const { keyboard } = page;
  const caseNumber = () => page.$eval('#ncw-casenum', (field) => (field as HTMLInputElement).value);
  const isCreating = () => page.$eval('#ncw-create-btn', ({ ariaBusy }) => ariaBusy === 'true');
  // Waits for the request first, since the page may not have sent it yet. Given a rejected
  // promise, the resolver makes the request fail.
  const answer = async (place: number, given: object) => {
    const settle = await waitFor(`request ${place}`, () => requests[place]);
    settle(given);
  };

  await signInAs('viewer');
  await pressWithControl(page, 'n');
  assert.equal(await isWizardOpen(page), false);
  await signInAs('officer');
  await pressWithControl(page, 'n');
  await keyboard.type('Left');
  await keyboard.press('Escape');
  // The first Escape asks whether to discard the text, and the second only dismisses that
  // question. The third asks again, and this time it is confirmed.
  await keyboard.press('Escape');
  assert.equal(await isWizardOpen(page), true, 'the question before the text is lost');
  await keyboard.press('Escape');
  await page.click('#db-modal-confirm');
  assert.equal(await isWizardOpen(page), false);
  await pressWithControl(page, 'n');
  await answer(1, { caseNo: 'CASE-2' });
  // The first request belongs to the wizard that was closed. Its answer arrives last and must not
  // replace CASE-2, which is checked further down.
  await answer(0, { caseNo: 'CASE-1' });

  await keyboard.type('Fire');
  // Repeated `down` without `up` is what a held key sends. Six of them may advance the wizard by
  // one step only, or holding Enter would run through to the creation.
  for (let repeats = 0; repeats < 6; repeats += 1) await keyboard.down('Enter');
  await keyboard.up('Enter');
  assert.equal(await focusedId(page), 'ncw-reported-date', 'a held key');
  for (let step = 2; step < 4; step += 1) await keyboard.press('Enter');
  assert.deepEqual([await focusedId(page), await isCreating()], ['ncw-create-btn', false]);
  await page.click('#ncw-back-btn');
  // The second click of the pair comes when the last step is already shown. It must not count as a
  // click on the button that creates the case.
  await page.click('#ncw-next-btn', { count: 2 });
  assert.deepEqual([await focusedId(page), await isCreating()], ['ncw-create-btn', false], 'a double click');
  assert.equal(await caseNumber(), 'CASE-2');
  await keyboard.press('Enter');
  // The second Enter must not send a second creation. Escape and Back are tried while the request
  // is pending, too.
  await keyboard.press('Enter');
  await keyboard.press('Escape');
  await page.click('#ncw-back-btn');
  assert.equal(await isWizardOpen(page), true);
  assert.ok(await page.$('#ncw-panel-4:not([hidden])'), 'nothing can be changed any more');
  await answer(2, Promise.reject(new Error('The disk is full.')));
  assert.match((await textOf(page, '#db-modal-body')) ?? '', /The disk is full\./);
  // Closes the error message. The focus has to return to the create button, so that the next Enter
  // tries again.
  await keyboard.press('Enter');
  assert.equal(await focusedId(page), 'ncw-create-btn');

  await keyboard.press('Enter');
  await answer(3, { caseId: 3, caseNo: 'CASE-3' });
  // The preview said CASE-2, but the host gave CASE-3, so the user must be told.
  assert.equal(await textOf(page, '.toast.info'), 'Created CASE-3. The previewed case number changed.');
  await page.waitForSelector('#new-case-modal', { hidden: true });
  // Two previews and two attempts to create: neither the held key nor the double click nor the
  // second Enter has sent one more.
  assert.equal(requests.length, 4);
});

test('a case that was created while the workstation locked leaves no draft to create it again', async (t) => {
  const creation = Promise.withResolvers<object>();
  const { page, signInAs } = await openPageModules(t, { 'case:create': () => creation.promise });
  const { keyboard } = page;
  await signInAs('officer');
  await pressWithControl(page, 'n');
  await keyboard.type('Fire');
  // Three presses go through the steps and the fourth creates the case.
  for (let step = 0; step < 4; step += 1) await keyboard.press('Enter');
  await page.waitForSelector('#ncw-create-btn[aria-busy="true"]');
  // The session ends while the creation is pending, and the answer comes only afterwards. The
  // typed text might be kept as a draft then, but the case exists, so the draft has to go.
  await page.evaluate(() => pageModules.forgetSession());
  creation.resolve({ caseId: 1, caseNo: 'CASE-1' });
  // The answer has been dealt with once the button is no longer busy. Signing in earlier could
  // find the draft before it is dropped.
  await page.waitForSelector('#ncw-create-btn:not([aria-busy="true"])');

  await signInAs('officer');
  await pressWithControl(page, 'n');
  assert.equal(await page.$eval('#ncw-desc', (field) => (field as HTMLInputElement).value), '');
});
