/*
 * Checks the length limits of texts and keys, including the longer limit that entries below a long
 * field inherit and the file fields that are skipped at any depth. The last row, 5,000 nested
 * lists without a text, must pass, which a recursive walk could fail by exhausting the stack.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertTextLimits } from './text-limits.ts';

const x = (length: number) => 'x'.repeat(length);
const LINE = /too long\. At most 1,000 characters/;
const TEXT = /too long\. At most 1,000,000 characters/;

test('each text of a payload has the greatest length of its field', () => {
  const rows: [payload: object, refusal?: RegExp][] = [
    [{ patch: { title: x(1000) }, tags: [x(1000)] }],
    [{ patch: { title: x(1001) } }, LINE],
    [{ tags: [{ name: x(1001) }] }, LINE],
    [{ [x(1001)]: 1 }, LINE],
    [{ patch: { conclusion: x(1_000_000), expected: { conclusion: x(2000) } } }],
    [{ value: [{ id: x(1_000_001) }] }, TEXT],
    [{ payload: { originalDataUrl: x(2_000_000) }, rows: [[x(2_000_000)]] }],
    [JSON.parse(`${'['.repeat(5000)}${']'.repeat(5000)}`)],
  ];
  for (const [payload, refusal] of rows) {
    if (refusal) assert.throws(() => assertTextLimits(payload), refusal);
    else assertTextLimits(payload);
  }
});
