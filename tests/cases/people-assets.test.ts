/*
 * Works the panel beside the case as a user would, through tabs, fields, Enter and the remove
 * dialog, and checks both the list on the page and the record that the host holds. The subtests
 * share one page and one case, and run in order. Later ones build on what is there already: the
 * removal test expects the sample records to head their lists, and the last one looks for its own
 * two people at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { PartyKind } from '../../app/renderer/cases/party-kinds.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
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
  // Selects only within the group of fields that is not hidden, as another kind may have a field
  // of the same name.
  await page.click(`[data-pa-kind]:not([hidden]) [data-pa-field="${field}"]`);
  await page.keyboard.type(text);
}

test('people and assets are added and removed beside the case', async (t) => {
  const { page, process: app } = await openSignedIn(t, { role: 'investigator' });
  const { burglary } = await addSampleCases(page);
  await page.evaluate(() => localStorage.setItem('qel-right-panel-collapsed', '0'));
  await openCase(page, 'Warehouse');
  const stored = (kind: PartyKind) =>
    page.evaluate(async (id, list) => (await qelApi.caseGetBundle(id))?.case[list] ?? [], burglary, kind);

  await t.test('one at each Enter, however often it is pressed', async () => {
    await page.click('#pa-tab-places');
    await type(page, 'city', ' Borås ');
    // The three events are dispatched in one go inside the page, so no answer from the host can
    // come between them, as it could between three separate key presses. A single "Borås" in the
    // list shows that the second and third added nothing, and that the spaces around the name were
    // dropped.
    await page.evaluate(() => {
      const enter = () => new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
      for (let press = 0; press < 3; press += 1) document.activeElement?.dispatchEvent(enter());
    });
    await lists(page, ['Harbour Road 18, Gothenburg', 'Borås']);
    // "Dock 4" goes into the first field, Tab moves on, and "Oslo" goes into the next one, which
    // gives the title "Dock 4, Oslo".
    for (const text of ['Dock 4', 'Oslo']) {
      await page.keyboard.type(text); // The first field has the focus again.
      await page.keyboard.press('Tab');
    }
    await page.keyboard.press('Enter');
    await lists(page, ['Harbour Road 18, Gothenburg', 'Borås', 'Dock 4, Oslo']);
  });

  await t.test('and what another user has done meanwhile stays', async () => {
    await page.evaluate(async (id) => {
      await qelApi.caseUpdate(id, { vehicles: { add: { plate: 'THEIRS' } } });
      await qelApi.caseUpdate(id, {
        orgs: { add: { name: 'Their insurer, Mutual of Harbours and Ferries' } },
      });
    }, burglary);
    await page.click('#pa-tab-vehicles');
    // The stopped process cannot answer, so the second plate is certain to be entered while the
    // first is still waiting. SIGCONT must follow before anything waits for the host, or that wait
    // would never end.
    app.kill('SIGSTOP');
    await type(page, 'plate', 'OURS\nOURS 2\n'); // The second one while the host is still storing the first.
    app.kill('SIGCONT');
    // The tab is left at once, so the answers about the two vehicles may arrive while another kind
    // is shown. The vehicles are checked last, when their tab is open again.
    await page.click('#pa-tab-orgs');
    await type(page, 'name', 'Our insurer\n');
    await lists(page, ['Talvik Shipping AB', 'Their insurer, Mutual of Harbours and Ferries', 'Our insurer']);
    assert.deepEqual(await findFlaws(page), []);
    await page.click('#pa-tab-vehicles');
    await lists(page, ['Ford Transit', 'THEIRS', 'OURS', 'OURS 2']);
  });

  await t.test('every kind is removed only after a question with its name', async () => {
    const askToRemove = async (kind: PartyKind) => {
      await page.click(`#pa-tab-${kind}`);
      // `$eval` takes the first match, so the record to be removed is the one at the top of the
      // list.
      await page.$eval('#pa-content .list-row button[data-bridge-action]', (button) => button.click());
      const title = await page.waitForSelector('#db-modal-title');
      return title?.evaluate(({ textContent }) => textContent);
    };
    const names = {
      people: 'Ingrid Talvik',
      vehicles: 'Ford Transit HB-KT 418',
      assets: 'Copper cable, 4 drums',
      orgs: 'Talvik Shipping AB',
      places: 'Harbour Road 18, Gothenburg',
      alarms: 'Loading bay camera 2',
    };
    for (const [kind, name] of Object.entries(names) as [PartyKind, string][]) {
      // The count is compared twice: Escape must leave it as it was, and the confirmation must
      // lower it by exactly one. People, for example, stay at five and then go to four.
      const { length } = await stored(kind);
      assert.equal(await askToRemove(kind), `Remove ${name}?`);
      await page.keyboard.press('Escape');
      assert.equal((await stored(kind)).length, length);
      await askToRemove(kind);
      await page.click('#db-modal-confirm');
      await settled(page);
      assert.equal((await stored(kind)).length, length - 1, kind);
    }

    // Ingrid went in the loop, so Tomas now heads the list. His record is changed while the
    // question about him is open, and the confirmation has to be refused, since it was given for
    // an older state. Four people remain.
    await askToRemove('people');
    await page.evaluate(async (id) => {
      const tomas = (await qelApi.caseGetBundle(id))?.case.people[0];
      await qelApi.casePersonUpdate(id, tomas?.id ?? 0, { notes: 'Has seen the van.' });
    }, burglary);
    await page.click('#db-modal-confirm');
    const toast = await page.waitForSelector('.toast.error');
    const refusal = await toast?.evaluate(({ textContent }) => textContent);
    assert.match(refusal ?? '', /^Tomas Brandt has changed \(.*: Person updated: Tomas Brandt\)\./);
    assert.equal((await stored('people')).length, 4);
  });

  await t.test('namesakes have numbers, which no long name hides', async () => {
    const name = 'A witness whose name was written down by night';
    await page.click('#pa-tab-people');
    await type(page, 'firstName', `${name}\n${name}\n`);
    await settled(page);
    // The two witnesses were added last, so the last two ids and the last two rows are theirs. An
    // id of 7 gives a title that ends in "(no. 7)".
    const ids = (await stored('people')).slice(-2).map(({ id }) => id);
    assert.deepEqual(
      (await titlesOf(page)).slice(-2),
      ids.map((id) => `${name} (no. ${id})`),
    );
    // Compares the right edge of the number in the last row with that of the row's body. A long
    // name has to give way, not push the number out of sight.
    const isInSight = await page.$$eval('#pa-content .list-row-title > :last-child', ([...parts]) => {
      const number = parts.at(-1);
      const [end = 0, edge = 0] = [number, number?.closest('.list-row-body')].map(
        (one) => one?.getBoundingClientRect().right,
      );
      return end <= edge;
    });
    assert.ok(isInSight);
  });
});
