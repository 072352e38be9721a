/*
 * Follows the loss figures of one case while they are typed, left for another case, carried across
 * a lock and saved against another user's changes. The helpers read what the page shows, while
 * `stored` asks the host, and the gap between the two is what the test is about. The steps build
 * on each other: damage goes from 2400 to 3000, then to 3200 against a colleague's 3100.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

test('the figures of a loss stay with their case until they are saved', async (t) => {
  const { environment, lock } = lockableWorkstation();
  const { page, user } = await openSignedIn(t, { role: 'investigator', environment });
  const { burglary } = await addSampleCases(page);
  const open = async (title: string) => {
    await openCase(page, title);
    await page.click('#ctab-loss');
  };
  const damage = () => page.$eval('#li-damage', (field) => (field as HTMLInputElement).value);
  const net = () => page.$eval('#li-net-loss', ({ textContent }) => textContent);
  const message = () => page.$eval('#li-message', (one) => (one.checkVisibility() ? one.textContent : ''));
  const stored = () =>
    page.evaluate(async (id) => (await qelApi.caseGetBundle(id))?.case.lossImpact, burglary);

  await open('Warehouse');
  assert.deepEqual([await damage(), await net()], ['2400.00', '$26,129.50']);
  assert.equal(await message(), '');
  await page.click('#li-damage', { count: 3 });
  // A decimal comma is refused instead of being interpreted. The text stays as typed, so the user
  // can correct it.
  await page.keyboard.type('3400,75');
  await page.click('[data-qel-action="loss-save"]');
  assert.equal(await damage(), '3400,75');
  assert.match(await message(), /^Enter a plain number/);
  await page.click('#li-damage', { count: 3 });
  await page.keyboard.type('3000');
  // 600 more damage than the stored 2400 raises the net loss by 600, from 26,129.50 to 26,729.50,
  // before anything is saved.
  assert.equal(await net(), '$26,729.50');

  await open('Invoice');
  // The other case must show its own empty figures, and leaving the first one must not have saved
  // the 3000.
  assert.deepEqual([await damage(), await net()], ['', '$0.00']);
  assert.equal((await stored())?.damage, 2400);
  lock();
  await page.waitForSelector('#auth-error', { visible: true });
  await page.type('#auth-login-pass', user.password);
  await page.keyboard.press('Enter');
  await page.waitForSelector('#view-dashboard.active');
  await open('Warehouse');
  assert.deepEqual([await damage(), await net()], ['3000', '$26,729.50']);
  assert.equal(await message(), 'These figures are not saved yet.');

  // Another user has entered the vendor's bill meanwhile.
  const theirs = (lossImpact: object) =>
    page.evaluate((id, figures) => qelApi.caseUpdate(id, { lossImpact: figures }), burglary, {
      ...lossImpact,
    });
  await theirs({ vendor: 900 });
  await page.click('[data-qel-action="loss-save"]');
  await page.waitForSelector('.toast.success');
  assert.deepEqual([await damage(), await message()], ['3000.00', '']);
  const figures = { laborHours: 14.5, laborRate: 62, damage: 3000, vendor: 900, recovered: 0 };
  // The other user's vendor figure and the typed damage are both kept, since they touch different
  // fields. The save must not write back the old vendor value that the page had loaded.
  assert.deepEqual(await stored(), { ...figures, assetCalc: 22_050.5 });

  await page.click('#li-damage', { count: 3 });
  await page.keyboard.type('3200');
  // This time both change the same figure: 3000 became 3200 here and 3100 there. The save is
  // refused, and neither value replaces the other.
  await theirs({ damage: 3100 });
  await page.click('[data-qel-action="loss-save"]');
  const toast = await page.waitForSelector('.toast.error');
  const refusal = await toast?.evaluate(({ textContent }) => textContent);
  assert.match(refusal ?? '', /^Loss & Impact: damage is now “3100” \(/);
  assert.deepEqual([await damage(), (await stored())?.damage], ['3200', 3100]);
  // The message shows that the figures are still unsaved. Now that the user has been told of the
  // 3100, saving once more counts as a decision, and 3200 is stored.
  await page.waitForFunction(() => document.getElementById('li-message')?.checkVisibility());
  await page.click('[data-qel-action="loss-save"]'); // Decided again.
  await page.waitForFunction(() => !document.getElementById('li-message')?.checkVisibility());
  assert.equal((await stored())?.damage, 3200);
});
