import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { openSqliteDatabase } from '../app/src/db/sqlite-driver.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { addSampleCases, openCase } from '../tests/cases/sample-cases.ts';
import { settled } from '../tests/settled.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';

declare const qelApi: QelApi;

const PARTIES = 500;
const LETTERS = 200_000;
const EVIDENCE_ROWS = 5000;
const KEYS = 40;
const ROUNDS = 5;

const ends: (() => unknown)[] = [];
const { page, workspace } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { accident, burglary, fraud } = await addSampleCases(page);
await page.evaluate(fill, accident, fraud, PARTIES, LETTERS);
report('a key in a long note', median(await typeInto(page)), 16, `ms in a note of ${LETTERS} letters`);
report('a case on screen', median(await openAgain(page)), 200, `ms with ${PARTIES} people and assets each`);
addEvidence(burglary);
report(
  'a change of status on screen',
  median(await changeStatus(page)),
  100,
  `ms with ${EVIDENCE_ROWS} evidence rows`,
);
for (const end of ends) await end();

async function fill(noted: number, busy: number, parties: number, letters: number): Promise<void> {
  const line = `<p>The driver had <b>looked</b> over his shoulder. ${'The bay was empty. '.repeat(8)}</p>`;
  await qelApi.notesUpdate(noted, { intake: line.repeat(letters / (line.length - '<p><b></b></p>'.length)) });
  for (let number = 0; number < parties; number += 1) {
    await qelApi.casePersonAdd(busy, { firstName: 'Ana', lastName: `Witness ${number}` });
    await qelApi.caseAssetAdd(busy, { name: `Pallet ${number}`, value: number });
  }
}

/** Milliseconds from each key until its letter stands in the note. */
async function typeInto(page: Page): Promise<number[]> {
  await openCase(page, 'Forklift');
  await page.focus('#intake-editor');
  const times = await page.evaluateHandle(() => {
    const taken: number[] = [];
    let pressed = 0;
    addEventListener('keypress', () => (pressed = performance.now()), true);
    addEventListener('input', () => taken.push(performance.now() - pressed));
    return taken;
  });
  for (let key = 0; key < KEYS; key += 1) {
    await page.keyboard.press('e');
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  return times.jsonValue();
}

/** Milliseconds from the press on a case's row until all of it is painted. */
async function openAgain(page: Page): Promise<number[]> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    await openCase(page, 'Forklift');
    await page.click('#nav-cases');
    await new Promise((resolve) => setTimeout(resolve, 500));
    times.push(
      await page.evaluate(async (id) => {
        const start = performance.now();
        document.querySelector<HTMLElement>(`#allcases-tbody [data-case-id="${id}"]`)?.click();
        while (
          !document.querySelector('#view-case.active') ||
          document.querySelectorAll('#pa-content .list-row').length < 10
        ) {
          await new Promise(requestAnimationFrame);
        }
        await new Promise(requestAnimationFrame);
        return performance.now() - start;
      }, fraud),
    );
  }
  return times;
}

function addEvidence(caseId: number): void {
  const db = openSqliteDatabase(join(workspace, 'qel-data', 'qel.sqlite'));
  const add = db.prepare("INSERT INTO evidence (case_id, item_type, original_name) VALUES (?, 'file', ?)");
  db.transaction(() => {
    for (let number = 0; number < EVIDENCE_ROWS; number += 1) add.run(caseId, `camera-${number}.jpg`);
  })();
  db.close();
}

/** Milliseconds from the choice of a status until the frame after the one that shows it in the sidebar. */
async function changeStatus(page: Page): Promise<number[]> {
  await openCase(page, 'Warehouse');
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    await settled(page);
    const time = await page.$eval(
      'select#case-status-select',
      async (select, status) => {
        const start = performance.now();
        select.value = status;
        select.dispatchEvent(new Event('change', { bubbles: true }));
        while (!document.querySelector(`#sidebar-case .status-${status}`))
          await new Promise(requestAnimationFrame);
        await new Promise(requestAnimationFrame);
        return performance.now() - start;
      },
      round % 2 ? 'active' : 'hold',
    );
    times.push(time);
  }
  return times;
}
