/*
 * Checks the last field that fieldsOf returns for an asset and for a statement, which works
 * because the amount and the time come last in their lists of fields.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fieldsOf } from './inspector-fields.ts';
import { networkOf, nodeOf } from './test-network.ts';

test('the inspector words amounts and times as the papers do', () => {
  const cases = [
    ['asset_1', { value: 0.1 }, ['Value', '$0.10']],
    ['statement_1', { taken_at: '2026-12-23T11:00+13:00' }, ['Taken', 'Dec 23, 2026, 11:00:00 UTC+13:00']],
  ] as const;
  for (const [id, data, field] of cases) {
    const node = nodeOf(networkOf(id, { [id]: { data } }), id);
    assert.deepEqual(fieldsOf(node).at(-1), field);
  }
});
