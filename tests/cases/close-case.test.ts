/*
 * Closes cases through the button beside the conclusion and through the status field, and reads
 * status and conclusion back from the host after each step. In both ways the typed text has to be
 * stored before the case is closed, since a closed case no longer takes changes to its conclusion.
 * The subtests run in order on the same two cases: the burglary is closed by the button, the
 * accident by its status and then used to test the lock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { passTime, settled } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

test('a case is closed from its conclusion', async (t) => {
  const { page } = await openSignedIn(t, { role: 'investigator' });
  const { burglary, accident } = await addSampleCases(page);
  // Gives the status and the conclusion together, of the burglary unless another case is named.
  const stored = (caseId = burglary) =>
    page.evaluate(async (id) => {
      const bundle = await qelApi.caseGetBundle(id);
      return [bundle?.case.status, bundle?.notes.conclusion];
    }, caseId);
  const openConclusion = async () => {
    await openCase(page, 'Warehouse');
    await page.click('#ntab-conclusion');
  };
  await openConclusion();
  await page.click('[data-qel-action="start-conclusion"]');

  await t.test('which has to say something', async () => {
    // The conclusion has been started but is still empty, which is not enough to close the case.
    await page.click('#conclusion-close-btn');
    const toast = await page.waitForSelector('.toast.warning');
    assert.equal(
      await toast?.evaluate(({ textContent }) => textContent),
      'Write a conclusion before closing the case.',
    );
  });

  await t.test('which is stored first if it was just typed, and only when its user confirms it', async () => {
    await page.click('#conclusion-textarea');
    await page.keyboard.type('The van was found.');
    // The clock stands still and the editor keeps the focus, so only the button can save the text.
    await page.$eval('button#conclusion-close-btn', (button) => button.click());
    await settled(page);
    // The text is stored while the question is still open, but the status is not touched. Escape
    // then leaves the case active and the text saved.
    assert.deepEqual(await stored(), ['Active', '<div>The van was found.</div>']);
    assert.ok(await page.$('#db-modal'));
    await page.keyboard.press('Escape');
    assert.equal((await stored())[0], 'Active');
  });

  await t.test('which says so if that ends a Legal Hold', async () => {
    await page.select('#case-status-select', 'hold');
    await settled(page);
    await page.click('#conclusion-close-btn');
    await settled(page);
    assert.match(
      await page.$eval('#db-modal', ({ textContent }) => textContent ?? ''),
      /on Legal Hold, which/,
    );
    await page.keyboard.press('Escape');
    // The hold is ended by hand, so that the next subtest starts from an active case and gets the
    // plain question.
    await page.select('#case-status-select', 'active');
    await settled(page);
  });

  await t.test('with what was typed last, and the user is back on the dashboard', async () => {
    await page.click('#conclusion-textarea');
    await page.keyboard.type(' Nobody was hurt.');
    await page.click('#conclusion-close-btn');
    await settled(page); // The conclusion is stored before the question comes.
    await page.click('#db-modal-confirm');
    await page.waitForSelector('#view-dashboard.active');
    const [status, conclusion] = await stored();
    assert.equal(status, 'Closed');
    // Both sentences are there, so the text that was added after the cancelled attempt has reached
    // the host as well.
    assert.match(conclusion ?? '', /The van was found\. Nobody was hurt\./);
    assert.match(await page.$eval('#sidebar-case', ({ textContent }) => textContent ?? ''), /No active case/);
  });

  await t.test('or by its status, which also waits for a conclusion that was just typed', async () => {
    await openCase(page, 'Forklift');
    await page.click('#ntab-conclusion');
    await page.click('[data-qel-action="start-conclusion"]');
    await page.keyboard.type('A mirror was put up.');
    // The status is chosen right after the typing, with no pause for the text to save itself. If
    // the case were closed first, the conclusion would come too late to be stored.
    await page.select('#case-status-select', 'closed');
    await settled(page);
    assert.deepEqual(await stored(accident), ['Closed', '<div>A mirror was put up.</div>']);
  });

  await t.test('and keeps its conclusion from then on, while its other notes are stored', async () => {
    // Selects the whole text, so that one Backspace empties the conclusion of the closed case.
    await page.$eval('#conclusion-textarea', (editor) => getSelection()?.selectAllChildren(editor));
    await page.keyboard.press('Backspace');
    await page.click('#ntab-intake');
    await page.type('#intake-editor', 'Two people saw it.');
    // Half a second lets the notes save themselves. The emptied conclusion is refused with a
    // toast, while the intake text typed after it must still be stored.
    await passTime(page, 500);
    await page.waitForSelector('.toast ::-p-text(Reopen the case first)');
    const notes = await page.evaluate(async (id) => (await qelApi.caseGetBundle(id))?.notes, accident);
    assert.deepEqual(
      [notes?.conclusion, notes?.intake],
      ['<div>A mirror was put up.</div>', '<div>Two people saw it.</div>'],
    );
  });
});
