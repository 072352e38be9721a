/*
 * Runs both totals against a test database whose cases get the ids 1, 2, 3 and so on in the order
 * of their arguments. The fixtures mix archived cases, odd ids, broken JSON and values that are no
 * numbers, and the expected figures show which of them count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCaseTotals } from './case-totals.ts';

test('counts the evidence of the listed cases by kind, the most frequent first', () => {
  const { unit, db } = openTestDatabase({}, {}, { archived: 1 });
  const totals = createCaseTotals(unit);
  const add = db.prepare(
    'INSERT INTO evidence (case_id, original_name, stored_name, mime_type) VALUES (?, ?, ?, ?)',
  );
  for (const row of [
    [1, 'log.csv', '', 'text/csv'],
    [1, 'notes', '', 'text/csv'],
    [1, 'scan.PDF', '', 'IMAGE/png'],
    [2, '', 'table.XLSX', null],
    [2, 'clip.bin', '', 'video/mp4'],
    [2, 'Knife', '', null],
    [3, 'archived.pdf', '', null],
  ]) {
    add.run(...row);
  }
  const kinds = (caseIds: unknown) =>
    totals.getEvidenceTypeBreakdown(caseIds).map(({ type, count }) => `${type} ${count}`);
  // 'notes' is text/csv but has no extension, so it counts as a document, while log.csv is a
  // spreadsheet by its name. Kinds with equal counts keep the order of EVIDENCE_KINDS.
  assert.deepEqual(kinds([1, '2', 2, 3]), [
    'Spreadsheets 2',
    'Video 1',
    'Documents 1',
    'Images 1',
    'Other 1',
  ]);
  assert.deepEqual([kinds([3, 0, -1, 1.5, 'x']), kinds('1')], [[], []]);
});

test('adds the losses of the cases that have any', () => {
  const loss = (record: object) => ({ loss_impact_json: JSON.stringify(record) });
  const { unit, db } = openTestDatabase(
    loss({ damage: 100, recovered: 250 }),
    loss({ recovered: 80 }),
    loss({ damage: 'much', assetCalc: 7 }),
    { loss_impact_json: '{broken' },
    loss({ laborHours: 2, laborRate: '10.005', recovered: 'some' }),
    { ...loss({ damage: 1000 }), archived: 1 },
  );
  db.exec('INSERT INTO case_assets (case_id, value) VALUES (4, 150), (4, NULL), (4, 0.5)');
  const { getLossImpactSummary } = createCaseTotals(unit);
  // Gross is 100 from case 1, 150.5 from the assets of case 4 and 2 * 10.005 = 20.01 from case 5.
  // Case 1 recovered more than it lost, so its net is 0 and not -150.
  assert.deepEqual(getLossImpactSummary([1, 1, 2, 3, 4, 5, 6]), {
    totalGross: 270.51,
    totalNet: 170.51,
    totalRecovered: 250,
    caseCount: 3,
  });
  // So many ids would exceed SQLite's default limit on bound parameters if each had its own. Only
  // cases 4 and 5 are in this range and have a loss.
  const manyIds = Array.from({ length: 40_000 }, (_, index) => index + 2);
  assert.equal(getLossImpactSummary(manyIds).caseCount, 2);
  assert.equal(getLossImpactSummary(undefined).caseCount, 0);
});
