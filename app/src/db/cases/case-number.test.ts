/*
 * Runs the case number generator on small test databases, with the clock set to a chosen year.
 * Each row of the table names the numbers already taken, the settings that differ from the
 * defaults and the number expected next.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import {
  type CaseNumberingSettings,
  normalizeCaseNumberingSettings,
} from '../../shared/settings/case-numbering.ts';
import { openTestDatabase } from '../test-database.ts';
import { createCaseNumbers } from './case-number.ts';

test('the next number follows the highest in use, over the end of the year and past its digits', (t) => {
  const chosen = { nextSeq: 43, nextSeqYear: 2026 };
  // 'CASE-2026-0100A' would read as 100 in SQL but does not parse, so 10 stays the highest and 11
  // follows. With '_' as separator, the LIKE wildcard also matches 'CASE-2026-0003', which parsing
  // then rejects.
  const rows: [year: number, taken: string[], numbering: Partial<CaseNumberingSettings>, next: string][] = [
    [2026, [], {}, 'CASE-2026-0001'],
    [2026, ['CASE-2026-0007', 'case-2026-0010', 'CASE-2026-0100A'], {}, 'CASE-2026-0011'],
    [2027, ['CASE-2026-0042'], {}, 'CASE-2027-0001'],
    [2027, ['CASE-2026-0042'], { resetOnYear: false }, 'CASE-2027-0043'],
    [2026, ['CASE-2026-9999', 'CASE-2026-10000'], {}, 'CASE-2026-10001'],
    [2026, ['CASE_2026-0009', 'CASE-2026-0003'], { separator: '_' }, 'CASE_2026_0001'],
    [2026, ['CASE-2026-0007'], chosen, 'CASE-2026-0043'],
    [2026, ['CASE-2026-0050'], chosen, 'CASE-2026-0051'],
    [2027, ['CASE-2026-0050'], chosen, 'CASE-2027-0001'],
    [2027, ['CASE-2026-0003'], { ...chosen, resetOnYear: false }, 'CASE-2027-0043'],
    [2027, ['CASE-0003'], { ...chosen, yearFormat: 'none' }, 'CASE-0043'],
  ];
  t.after(() => mock.timers.reset());
  for (const [year, taken, numbering, next] of rows) {
    mock.timers.reset();
    // Month 5 is June, far enough from New Year to keep the local year certain.
    mock.timers.enable({ apis: ['Date'], now: new Date(year, 5, 1) });
    const { unit } = openTestDatabase(...taken.map((case_no) => ({ case_no })));
    const { generateCaseNumber } = createCaseNumbers(unit);
    const settings = normalizeCaseNumberingSettings(numbering);
    assert.equal(generateCaseNumber(settings), next);
    assert.equal(generateCaseNumber(settings, { minSeq: 1 }), next, 'a preview uses nothing up');
  }
});

test('a number that turned out to be taken is passed by', () => {
  const { unit } = openTestDatabase();
  const settings = normalizeCaseNumberingSettings({ yearFormat: 'none' });
  // The empty database alone would give 1; `minSeq` raises it to 44.
  assert.equal(createCaseNumbers(unit).generateCaseNumber(settings, { minSeq: 44 }), 'CASE-0044');
});
