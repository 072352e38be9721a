/*
 * Walks through one investigation with the real application, from the network of a case to its
 * printed picture. Three cases are made through the page's own interface, and people are put
 * straight into the database. The steps build on each other: the phone opens the other cases,
 * which makes Jon available for a link, and the link and a hidden person then decide what the PDF
 * may contain.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { inDatabase, noteOthersChange } from '../evidence/stored-items.ts';
import { hear, newFolder, passTime, settled } from '../open-app.ts';
import { readPdfPages } from '../reports/printed-pdf.ts';
import { newestToast, press } from '../settings/open-settings.ts';
import { openSignedIn } from '../signed-in.ts';
import { findNode } from './find-node.ts';

declare const qelApi: QelApi;

test('an investigator follows a phone into other cases, links two people, and takes the picture along', async (t) => {
  const path = join(newFolder('out'), 'links.pdf');
  const { page, workspace } = await openSignedIn(t, { role: 'investigator', dialogs: [path] });
  const caseIds = await page.evaluate(async () => {
    const ids: number[] = [];
    for (const title of ['Warehouse burglary', 'Stolen van', 'Card fraud']) {
      ids.push((await qelApi.caseCreate({ title, autoCaseNumber: true })).caseId);
    }
    return ids;
  });
  const [here = 0, second = 0, third = 0] = caseIds;
  inDatabase(workspace, (db) => {
    const insert = db.prepare('INSERT INTO case_people (case_id, first_name, phone) VALUES (?, ?, ?)');
    // Viktor, Maja and Jon have the same number, 0705557711, in three spellings. The network has
    // to join them into one phone for the expansion to reach all three cases. Ingrid has none, so
    // only the manual link connects her to Jon.
    for (const person of [
      [here, 'Ingrid', null],
      [here, 'Viktor', '070 555 7711'],
      [second, 'Maja', '070-5557711'],
      [third, 'Jon', '070 5557711'],
    ]) {
      insert.run(...person);
    }
  });
  async function click(label: string, button: 'left' | 'right' = 'left'): Promise<void> {
    await passTime(page, 1000);
    // Looked up afresh for each click, because expanding, fitting and reloading can move the
    // nodes.
    const { x, y } = await findNode(page, label);
    await page.mouse.click(x, y, { button });
    await settled(page);
  }

  await press(page, '#nav-cases');
  await press(page, `#allcases-tbody [data-case-id="${here}"]`);
  await press(page, '#nav-graph');
  // Another user's change comes by itself.
  await page.evaluate((id) => qelApi.casePersonAdd(id, { firstName: 'Saga' }), here);
  // The page added Saga itself, so an entry by another actor is needed before it regards the case
  // as changed.
  noteOthersChange(workspace, here);
  await hear(page);
  // Throws if Saga is missing, which proves that the network was reloaded without a user's action.
  await findNode(page, 'Saga');
  await click('070 555 7711');
  await press(page, '[data-qel-action="graph-expand"]');
  // The count includes the case from which the phone was followed.
  assert.equal(await newestToast(page), 'Showing 3 linked cases from 070 555 7711.');

  await press(page, '[data-qel-action="graph-fit-view"]');
  await click('Ingrid', 'right');
  await page.click('[data-qel-action="graph-menu-link"]');
  await click('Jon');
  await page.type('#graph-link-notes', 'Seen at the ferry');
  await press(page, '#db-modal-confirm');
  const detail = () => page.$eval('#graph-detail-panel', ({ textContent }) => String(textContent));
  // From Ingrid's side the panel names just the other end; from Jon's side, below, it names Ingrid
  // as the source, so the direction is kept.
  assert.match(await detail(), /Manual Links \(1\)linked to Jon.*Seen at the ferry/);
  await click('Jon');
  assert.match(await detail(), /Manual Links \(1\)Ingrid linked to Jon/);

  await click('Viktor', 'right');
  await page.click('[data-qel-action="graph-menu-hide"]');
  // A colleague has just learned how to reach him.
  await page.evaluate((caseId) => qelApi.casePersonUpdate(caseId, 2, { email: 'viktor@ferry.test' }), here);
  // Person 2 is Viktor, the second row inserted above. His record changed after he was hidden, and
  // the export must still leave him out.
  await press(page, '[data-qel-action="graph-export-pdf"]');
  assert.equal(await newestToast(page), 'Link Analysis PDF exported and verified.');
  const paper = readPdfPages(readFileSync(path)).join(' ');
  // Hiding one person leaves out two records, and the paper must say so.
  assert.match(paper, /2 hidden records left out/);
  assert.match(paper, /Ingrid Person linked to Jon Person Seen at the ferry Source: \S+ Target: \S+/);
  assert.doesNotMatch(paper, /Viktor/i);
});
