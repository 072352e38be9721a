/*
 * Runs `integrityMarkOf` over a table of stored results, times and hashes, and compares the state
 * and the wording of the title.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { integrityMarkOf } from './evidence-marks.ts';

test('an item never looks better checked than it is', () => {
  // ' Mismatch' and 'MATCH' pin down that outer spaces and capitals are ignored; results without a
  // time expect a title without a date.
  const rows: [
    result: string | null,
    time: string | null,
    hash: string | null,
    state: string,
    title: RegExp,
  ][] = [
    ['mismatch', '2026-03-05T12:00:00Z', 'ab', 'mismatch', /detected on Mar 05, 2026/],
    [' Mismatch', null, 'ab', 'mismatch', /may have been altered/],
    ['missing', '2026-03-05T12:00:00Z', 'ab', 'missing', /not found on Mar 05, 2026/],
    ['MATCH', null, 'ab', 'verified', /check time unavailable/],
    [null, null, 'ab', 'baseline', /not yet verified/],
    [null, null, null, 'none', /No baseline/],
  ];
  for (const [lastVerifyResult, verifiedAt, sha256Hash, state, title] of rows) {
    const item = { lastVerifyResult, verifiedAt, sha256Hash };
    const mark = integrityMarkOf(item, false);
    assert.equal(mark.state, state);
    assert.match(mark.title, title);
    // A running check outranks every stored result, even a mismatch.
    assert.equal(integrityMarkOf(item, true).state, 'pending');
  }
});
