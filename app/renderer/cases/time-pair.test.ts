/*
 * Runs `readTimePair` through a table of inputs, each with either the stored value or the field to
 * blame and a pattern for its message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readTimePair } from './time-pair.ts';

test('a date and its time are stored together, or neither is', () => {
  for (const [date, time, result] of [
    ['', ' ', { value: '' }],
    ['2026-03-05', '8:30', { value: '2026-03-05T08:30:00' }],
    ['2026-03-05', '', { at: 'time', message: /^Enter the time/ }],
    ['', '08:30', { at: 'date', message: /^Enter the date/ }],
    ['2026-03-05', '24:00', { at: 'time', message: /24-hour/ }],
    ['2026-03-05', '0830', { value: '2026-03-05T08:30:00' }],
    ['', '830', { at: 'time', message: /24-hour/ }],
  ] as const) {
    // Plain objects are enough, because the function just reads and writes `value`.
    const fields = { date: { value: date }, time: { value: time } } as Record<
      'date' | 'time',
      HTMLInputElement
    >;
    const pair = readTimePair(fields.date, fields.time);
    if ('value' in result) assert.deepEqual(pair, result);
    else {
      assert.ok('message' in pair);
      // Compares by identity, so the answer must hold the very field that was passed in.
      assert.equal(pair.field, fields[result.at]);
      assert.match(pair.message, result.message);
    }
  }
});
