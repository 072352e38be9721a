import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { PartyKind } from '../../app/renderer/cases/party-kinds.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { settled } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

const titlesOf = (page: Page) =>
  page.$$eval('#pa-content .list-row-title', (titles) => titles.map(({ textContent }) => textContent));

/** Once the host has answered, the list shows these titles. */
async function lists(page: Page, expected: readonly string[]) {
  await settled(page);
  assert.deepEqual(await titlesOf(page), expected);
}

async function type(page: Page, field: string, text: string) {
  await page.click(`[data-pa-kind]:not([hidden]) [data-pa-field="${field}"]`);
  await page.keyboard.type(text);
}

test('people and assets are added and removed beside the case', async (t) => {
  const { page } = await openSignedIn(t, { role: 'investigator' });
  const { burglary } = await addSampleCases(page);
  await page.evaluate(() => localStorage.setItem('qel-right-panel-collapsed', '0'));
  await openCase(page, 'Warehouse');
  const stored = (kind: PartyKind) =>
    page.evaluate(async (id, list) => (await qelApi.caseGetBundle(id))?.case[list] ?? [], burglary, kind);

  await t.test('one at each Enter, however often it is pressed', async () => {
    await page.click('#pa-tab-places');
    await type(page, 'city', ' Borås ');
    await page.evaluate(() => {
      const enter = () => new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
      for (let press = 0; press < 3; press += 1) document.activeElement?.dispatchEvent(enter());
    });
    await lists(page, ['Harbour Road 18, Gothenburg', 'Borås']);
    for (const text of ['Dock 4', 'Oslo']) {
      await page.keyboard.type(text); // The first field has the focus again.
      await page.keyboard.press('Tab');
    }
    await page.keyboard.press('Enter');
    await lists(page, ['Harbour Road 18, Gothenburg', 'Borås', 'Dock 4, Oslo']);
  });

  await t.test('and what another user has done meanwhile stays', async () => {
    await page.evaluate(async (id) => {
      const {
        vehicles = [],
        vehiclesRevision = '',
        orgs = [],
      } = (await qelApi.caseGetBundle(id))?.case ?? {};
      const added = [...vehicles, { plate: 'THEIRS' }];
      await qelApi.caseUpdate(id, { vehicles: added, expectedVehiclesRevision: vehiclesRevision });
      await qelApi.caseUpdate(id, { orgs: [...orgs, { name: 'Their insurer' }] });
    }, burglary);

    await page.click('#pa-tab-vehicles');
    await type(page, 'plate', 'OURS');
    await page.keyboard.press('Enter');
    await page.waitForSelector('.toast.error');
    assert.match(
      await page.$eval('.toast.error', (toast) => toast.textContent ?? ''),
      /review its current details/,
    );
    await lists(page, ['Ford Transit', 'THEIRS']);
    await page.keyboard.press('Enter'); // The text is still there.
    await lists(page, ['Ford Transit', 'THEIRS', 'OURS']);
    assert.deepEqual((await stored('orgs')).length, 2);
  });

  await t.test('a double click removes one, and nothing beside it', async () => {
    await page.hover('#pa-content .list-row');
    await page.click('#pa-content .list-row [data-bridge-action]');
    await lists(page, ['THEIRS', 'OURS']);
    const second = { clickCount: 2 }; // The next row has come under the pointer.
    await page.mouse.down(second);
    await page.mouse.up(second);
    await page.hover('#pa-tab-people');
    await lists(page, ['THEIRS', 'OURS']);
    assert.equal(await page.$('#pa-detail'), null);
    assert.deepEqual([(await stored('vehicles')).length, (await stored('orgs')).length], [2, 2]);
  });
});
