/*
 * Runs made-up cases through the report builders and compares the plain texts that come out. Rows,
 * threads and loss lines are each flattened into short strings first, so one comparison covers
 * content and order together. The loss figures are tested directly on `buildLossImpactSummary`,
 * the rest through `report-shared.ts`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildLossImpactSummary } from './loss-impact-summary.ts';
import { buildCommentThread, buildReferenceRows, buildReportViewModel } from './report-shared.ts';

test('an empty case has the six fixed detail rows, and the location falls back to its code', () => {
  const rowsOf = (caseData: object) =>
    buildReportViewModel({ caseData }).caseDetailRows.map(({ label, value }) => `${label} ${value}`);
  assert.deepEqual(rowsOf({}), [
    'Status -',
    'Priority -',
    'Type -',
    'Location -',
    'Lead Investigator -',
    'Opened -',
  ]);
  assert.equal(rowsOf({ locationCode: ' WH ' })[3], 'Location WH');
});

// The blank between two commas is dropped, and `legal` holds nothing but blanks, so its whole row
// disappears. "night shift" isn't JSON, so it gives no tags rather than one.
test('references are split at commas, and tags may be JSON text', () => {
  assert.deepEqual(
    buildReferenceRows({ refs: { police: ' A, B,, C ', legal: ' , ' }, tags: '["x",{"name":" y "},""]' }),
    [
      { label: 'Police Ref', kind: 'tag', values: ['A', 'B', 'C'] },
      { label: 'Tags', kind: 'tag', values: ['x', 'y'] },
    ],
  );
  assert.deepEqual(buildReferenceRows({ tags: 'night shift' }), []);
});

// The comments come newest first and use all the spellings of time and parent, so replies stand
// before their parents. Number 5 has no time, which sorts before every other.
test('replies nest in order of time, and one without its parent starts a thread', () => {
  const roots = buildCommentThread([
    { id: 4, createdAt: 'd', replyTo: 1 },
    { id: 3, createdAt: 'c', reply_to: 2 },
    { id: 2, created_at: 'b', parentId: 1 },
    { id: 1, createdAt: 'a' },
    { id: 5, replyTo: 99 },
  ]);
  const outline = (nodes: typeof roots): string =>
    nodes.map(({ id, replies }) => `${id}(${outline(replies)})`).join('');
  assert.equal(outline(roots), '5()1(2(3())4())');
});

// In the last row 0.5 × 37.55 = 18.775 becomes 18.78 and 0.125 becomes 0.13, which add up to
// 18.91. Adding before rounding would give 18.90, and the printed lines wouldn't match their
// total.
test('the lines of a loss are rounded and then added, and nothing falls below zero', () => {
  const cases: [object, hasLoss: boolean, lines: string][] = [
    [{}, false, 'Gross Loss $0.00|Net Loss $0.00'],
    [{ laborHours: 2.5 }, false, 'Labor (2.5h × $0/h) $0.00|Gross Loss $0.00|Net Loss $0.00'],
    [{ damage: '5,000', vendor: 1 }, false, 'Cleanup / vendor ($) $1.00|Gross Loss $0.00|Net Loss $0.00'],
    [
      { laborHours: '2.5', laborRate: 40, assetCalc: 1134.5, recovered: 2000 },
      true,
      'Labor (2.5h × $40/h) $100.00|From assets (auto) $1,134.50|Gross Loss $1,234.50|Recovered value ($) $2,000.00|Net Loss $0.00',
    ],
    [
      { laborHours: 0.5, laborRate: 37.55, damage: 0.125, vendor: -50 },
      true,
      'Labor (0.5h × $37.55/h) $18.78|Damage value ($) $0.13|Gross Loss $18.91|Net Loss $18.91',
    ],
  ];
  for (const [lossImpact, hasLoss, lines] of cases) {
    const summary = buildLossImpactSummary({ lossImpact });
    assert.equal(summary.lines.map(({ label, display }) => `${label} ${display}`).join('|'), lines);
    assert.equal(summary.hasLoss, hasLoss);
  }
  // In floating point 0.1 + 0.2 is slightly more than 0.3, so the sum has to be rounded, too.
  assert.equal(buildLossImpactSummary({ lossImpact: { damage: 0.1, vendor: 0.2 } }).gross, 0.3);
});
