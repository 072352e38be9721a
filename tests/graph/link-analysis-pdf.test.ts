/*
 * Checks an exported Link Analysis PDF from the stored rows to the printed text. Rows written
 * straight into the database give two cases a phone in common, the page's API adds a manual link
 * and starts the export, and the file is read back from the path given as the dialog's answer.
 * Later steps expect certain row ids and totals, so the number and order of the inserts matter.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { inDatabase } from '../evidence/stored-items.ts';
import { newFolder } from '../open-app.ts';
import { HOSTILE_NAMES, readPdfPages } from '../reports/printed-pdf.ts';
import { openSignedIn } from '../signed-in.ts';

declare const qelApi: QelApi;

test('a phone leads from one case into another, and the PDF shows both with names that could break it', async (t) => {
  const path = join(newFolder('out'), 'links.pdf');
  const { page, workspace } = await openSignedIn(t, { role: 'investigator', dialogs: [path] });
  const caseIds = await page.evaluate(async () => {
    const here = await qelApi.caseCreate({ title: 'Here', autoCaseNumber: true });
    const there = await qelApi.caseCreate({ title: 'There', autoCaseNumber: true });
    return [here.caseId, there.caseId];
  });
  inDatabase(workspace, (db) => {
    const insert = db.prepare('INSERT INTO case_people (case_id, first_name, phone) VALUES (?, ?, ?)');
    for (const name of HOSTILE_NAMES) insert.run(caseIds[0], name, null);
    // This number has a space and Bo's has a hyphen. Both must end in one phone node, which the
    // `caseCount` of 2 proves below.
    insert.run(caseIds[0], 'Ana', '555 0101');
    insert.run(caseIds[1], 'Bo', '555-0101');
  });

  const graph = await page.evaluate(async ([here = 0, there = 0]) => {
    // Person ids follow the order of the inserts, 1 being the first hostile name. A row put in
    // before them would change who is linked.
    const link = { sourceType: 'person', sourceId: '6', targetType: 'person', targetId: '1' };
    const created = await qelApi.graphCreateLink({ caseId: here, ...link, relationship: 'knows' });
    if (!created.ok) throw new Error(created.error);
    const phone = (await qelApi.graphGetCaseData(here)).nodes.find(({ type }) => type === 'phone');
    if (phone?.caseCount !== 2) throw new Error(JSON.stringify(phone));
    return qelApi.graphGetAllData({ caseIds: [here, there], expandedCaseIds: [here] });
  }, caseIds);
  const edges = graph.edges.map(({ label }) => label);
  assert.ok(
    ['same phone', 'knows'].every((label) => edges.includes(label)),
    edges.join(),
  );

  const answer = await page.evaluate(
    (ids) => qelApi.graphExportPdf({ caseId: ids[0] as number, mode: 'all', caseIds: ids }),
    caseIds,
  );
  assert.ok(answer.ok, JSON.stringify(answer));
  const [diagram = '', ...inventory] = readPdfPages(readFileSync(path));
  assert.match(diagram, /10 RECORDS 11 RELATIONSHIPS.*knows/);
  // Two parts after the split mean exactly one occurrence, with the direction override spelled out
  // as visible text.
  assert.equal(diagram.split('invoice[U+202E]gpj.exe').length, 2, 'a search finds a caption once');
  assert.match(inventory.join(' '), /INCLUDED CASES.*Ana Person same phone Bo Person/);
  assert.ok(inventory.join(' ').includes(HOSTILE_NAMES[0]));
});
