/*
 * Compares the graphs that the reader answers with those the database object builds itself, on a
 * real database file. Both must agree after each change, given the connections found at that
 * moment.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { endGraphReader } from '../../db/graph/graph-jobs.ts';
import { openQelDb } from '../../db/qel-db.ts';
import { readAnswer } from '../../utils/test-answer.ts';
import { findCaseConnections, readCaseGraph, readCrossCaseGraph } from './read-graph.ts';

test('the page gets the graph that the host would read, with what connects the cases now', async (t) => {
  const db = openQelDb({ dbPath: join(mkdtempSync(join(tmpdir(), 'graph-')), 'qel.sqlite') });
  t.after(() => db.db.close());
  t.after(endGraphReader);
  const addPerson = (caseId: number) =>
    db.db.prepare("INSERT INTO case_people (case_id, phone) VALUES (?, '555 0101')").run(caseId);
  db.db.exec("INSERT INTO cases (id, case_no) VALUES (1, 'C-1'), (2, 'C-2')");
  const scope = { caseIds: [1, 2], expandedCaseIds: [1] };
  // A phone connects cases only once two of them have it. After the first round just case 1 does,
  // so there is no entry; the second round adds it to case 2 and expects both, which connections
  // kept from before the insert would not show.
  for (const caseId of [1, 2]) {
    addPerson(caseId);
    const connections = await findCaseConnections(db);
    assert.deepEqual(connections.casesOf.get('phone_5550101'), caseId === 1 ? undefined : [1, 2]);
    assert.deepEqual(await readAnswer(await readCaseGraph(db, 1)), db.getCaseGraph(1, connections));
    const acrossCases = await readAnswer(await readCrossCaseGraph(db, scope));
    assert.deepEqual(acrossCases, db.getCrossCaseGraph(scope, connections));
  }
});
