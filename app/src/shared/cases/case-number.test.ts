/*
 * Checks that a numbering recognises its own case numbers and writes the one that follows. Each
 * row changes some default settings, builds the form for 2026, reads a number's sequence and
 * writes that sequence plus one; a foreign number reads as 0, so the next is 1.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CaseNumberingSettings, DEFAULT_CASE_NUMBERING_SETTINGS } from '../settings/case-numbering.ts';
import { caseNumberForm } from './case-number.ts';

test('a numbering reads the sequence of its own numbers only, and writes the next', () => {
  const continuous = { resetOnYear: false };
  // Padding is a minimum and isn't needed for reading: 7 counts and is followed by 0008, and with
  // one digit 9 is followed by 10. Without a separator, the year's fixed length keeps it apart:
  // `CASE20190003` gives 2019 and then 3.
  const rows: [numbering: Partial<CaseNumberingSettings>, caseNo: string, sequence: number, next: string][] =
    [
      [{}, 'CASE-2026-0042', 42, 'CASE-2026-0043'],
      [{}, 'case-2026-10000', 10_000, 'CASE-2026-10001'],
      [{}, 'CASE-2026-7', 7, 'CASE-2026-0008'],
      [{}, 'CASE-2025-0042', 0, 'CASE-2026-0001'],
      [{}, 'CASE-2026-0042A', 0, 'CASE-2026-0001'],
      [{}, 'CASE-2026-99999999999999999999', 0, 'CASE-2026-0001'],
      [{ digits: 1 }, 'CASE-2026-9', 9, 'CASE-2026-10'],
      [{ yearFormat: 'YY', separator: '.' }, 'CASE.26.0003', 3, 'CASE.26.0004'],
      [{ separator: '.' }, 'CASE-2026-0003', 0, 'CASE.2026.0001'],
      [{ yearFormat: 'none' }, 'CASE-0003', 3, 'CASE-0004'],
      [{ yearFormat: 'none' }, 'CASE-2026-0003', 0, 'CASE-0001'],
      [{ separator: '' }, 'CASE20260003', 3, 'CASE20260004'],
      [continuous, 'CASE-2019-0003', 3, 'CASE-2026-0004'],
      [continuous, 'CASE-0003', 0, 'CASE-2026-0001'],
      [{ ...continuous, separator: '' }, 'CASE20190003', 3, 'CASE20260004'],
    ];
  for (const [numbering, caseNo, sequence, next] of rows) {
    const form = caseNumberForm({ ...DEFAULT_CASE_NUMBERING_SETTINGS, ...numbering }, 2026);
    assert.deepEqual([form.sequenceOf(caseNo), form.write(sequence + 1)], [sequence, next], caseNo);
  }
});
