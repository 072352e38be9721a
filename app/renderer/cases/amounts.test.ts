/*
 * Checks both directions of the amount functions: which typed texts are read as a number, and how
 * a stored number is written into its field.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { amountText, readAmount } from './amounts.ts';

test('an amount is read only when it is plainly a number', () => {
  const accepted = { '': 0, ' 3400.75 ': 3400.75, '.5': 0.5, '12.': 12 };
  for (const [text, amount] of Object.entries(accepted)) assert.equal(readAmount(text), amount, text);
  // The last text consists of digits only and is refused for its length: 17 whole digits, where 13
  // are allowed.
  for (const text of [
    '3400,75',
    '1,250.50',
    '3 400',
    '$5',
    '1e3',
    '0x10',
    '1.2.3',
    '-50',
    '.',
    '9'.repeat(17),
  ]) {
    assert.equal(readAmount(text), undefined, text);
  }
});

test('an amount is shown with its cents, and never rounded', () => {
  assert.deepEqual([1250.5, 2400, 0.125, 0, null].map(amountText), ['1250.50', '2400.00', '0.125', '', '']);
});
