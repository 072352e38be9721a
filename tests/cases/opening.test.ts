/*
 * Drives the signed-in app through a puppeteer page and checks that typed text, focus and unsaved
 * input stay with the right case when the user switches, loses or closes cases. Input goes through
 * mouse and keyboard, while stored state is read back through qelApi inside the page. The subtests
 * share one app and its sample cases and must run in order: the title typed in the first is what
 * the second searches for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { settled } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

const titlesOf = (page: Page) =>
  page.evaluate(async () => (await qelApi.casesList()).map(({ title }) => title).toSorted());

test('each change lands in the case in which it was made', async (t) => {
  const app = await openSignedIn(t);
  const { page } = app;
  const { accident } = await addSampleCases(page);

  await t.test('also when the user goes on without leaving the field', async () => {
    await openCase(page, 'Warehouse');
    await page.click('#case-title-display');
    // No Enter or Tab follows, so the title must reach the warehouse case although the next case
    // is opened straight away.
    await page.keyboard.type('Burglary');
    await openCase(page, 'Invoice');
    assert.deepEqual(await titlesOf(page), [
      'Burglary',
      'Forklift near miss at the loading bay',
      'Invoice fraud, Talvik Shipping',
    ]);
    assert.equal(
      await page.$eval('#case-title-display', (title) => title.textContent),
      'Invoice fraud, Talvik Shipping',
    );
  });

  await t.test('and whoever opens another case with the quick search goes on where they were', async () => {
    // The order matters: the first row leaves the invoice case opened above, and the second leaves
    // the case that the first row opened.
    for (const [caseTitle, place, focused] of [
      ['Burglary', '#nav-case', 'nav-case'],
      ['Invoice', '#ctab-notes', 'view-case'], // The tab of the case that is left.
    ] as const) {
      await page.focus(place);
      await page.keyboard.down('Control');
      await page.keyboard.press('k');
      await page.keyboard.up('Control');
      await page.keyboard.type(caseTitle);
      await page.keyboard.press('ArrowDown');
      await page.keyboard.press('Enter');
      await settled(page);
      assert.match(
        await page.$eval('#case-title-display', ({ textContent }) => textContent ?? ''),
        RegExp(caseTitle),
      );
      assert.equal(await page.evaluate(() => document.activeElement?.id), focused);
    }
  });

  await t.test('and a case that another user has purged meanwhile changes nothing', async () => {
    await page.click('#nav-dashboard');
    // The row is picked up while the case still exists, so the click after the purge acts on an
    // outdated list.
    const row = await page.waitForSelector(`#dashboard-cases [data-case-id="${accident}"]`);
    await page.evaluate(async (id) => {
      await qelApi.notesUpdate(id, { conclusion: 'Nobody was hurt.' });
      await qelApi.caseUpdate(id, { status: 'Closed' });
      await qelApi.caseArchive(id);
      await qelApi.casePurge(id);
    }, accident);
    await row?.click();
    await page.waitForSelector('.toast.warning');
    assert.ok(await page.$('#view-all-cases.active'));
    // The sidebar still shows the case that the quick search opened last.
    assert.match(await page.$eval('#sidebar-case', ({ textContent }) => textContent ?? ''), /Invoice fraud/);
  });

  await t.test('and closing the window takes along what was typed last', async () => {
    await page.click('#nav-case');
    await page.click('#case-facts summary');
    await page.click('#tag-input');
    // The comma ends the tag and is not stored with it: "bank," is expected back as "bank".
    await page.keyboard.type('bank,');
    await app.close();
    const { page: next } = await openSignedIn(t, app);
    const tags = await next.evaluate(async () => (await qelApi.casesList()).flatMap((one) => one.tags));
    assert.deepEqual(tags.toSorted(), ['bank', 'night shift', 'white van']);
  });
});
