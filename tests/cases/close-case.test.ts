import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

test('a case is closed from its conclusion', async (t) => {
  const { page } = await openSignedIn(t, { role: 'investigator' });
  const { burglary } = await addSampleCases(page);
  const stored = () =>
    page.evaluate(async (id) => {
      const bundle = await qelApi.caseGetBundle(id);
      return [bundle?.case.status, bundle?.notes.conclusion];
    }, burglary);
  const openConclusion = async () => {
    await openCase(page, 'Warehouse');
    await page.click('#ntab-conclusion');
  };
  await openConclusion();
  await page.click('[data-qel-action="start-conclusion"]');

  await t.test('which has to say something', async () => {
    await page.click('#conclusion-close-btn');
    const toast = await page.waitForSelector('.toast.warning');
    assert.equal(
      await toast?.evaluate(({ textContent }) => textContent),
      'Write a conclusion before closing the case.',
    );
  });

  await t.test('only when its user confirms it', async () => {
    await page.click('#conclusion-textarea');
    await page.keyboard.type('The van was found.');
    await page.click('#conclusion-close-btn');
    await page.waitForSelector('#db-modal');
    await page.keyboard.press('Escape');
    assert.equal((await stored())[0], 'Active');
  });

  await t.test('with what was typed last, and the user is back on the dashboard', async () => {
    await page.click('#conclusion-textarea');
    await page.keyboard.type(' Nobody was hurt.');
    await page.click('#conclusion-close-btn');
    await page.waitForSelector('#db-modal');
    await page.keyboard.press('Enter');
    await page.waitForSelector('#view-dashboard.active');
    const [status, conclusion] = await stored();
    assert.equal(status, 'Closed');
    assert.match(conclusion ?? '', /The van was found\. Nobody was hurt\./);
    assert.match(await page.$eval('#sidebar-case', ({ textContent }) => textContent ?? ''), /No active case/);
  });
});
