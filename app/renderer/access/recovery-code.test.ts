/*
 * Checks `formatRecoveryCode` against pairs of partial, messy and overlong input and the expected
 * code.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatRecoveryCode } from './recovery-code.ts';

test('a code may be typed or pasted in any form', () => {
  // In `Code: xyz` only C, d and e are hexadecimal digits.
  const forms: [typed: string, code: string][] = [
    ['ab1', 'AB1'],
    ['ab12', 'AB12'],
    ['ab12c', 'AB12-C'],
    [' ab12 cd34 – EF56--7890\n', 'AB12-CD34-EF56-7890'],
    ['AB12-CD34-EF56-7890-1234', 'AB12-CD34-EF56-7890'],
    ['Code: xyz', 'CDE'],
  ];
  for (const [typed, code] of forms) assert.equal(formatRecoveryCode(typed), code, typed);
});
