/*
 * Checks which cases assertCaseWritable lets through and with which message it refuses the others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCaseGuards } from './case-guards.ts';

// Case 2 is archived by its status, despite spaces and capitals, case 3 by its flag; case 4
// doesn't exist.
test('a case is read-only when either its flag or its status says archived', () => {
  const { unit } = openTestDatabase({}, { status: ' ARCHIVED ' }, { archived: 1 });
  const { assertCaseWritable } = createCaseGuards(unit);
  assert.equal(assertCaseWritable(1).id, 1);
  assert.throws(() => assertCaseWritable(2), /Restore the case before making changes/);
  assert.throws(() => assertCaseWritable(3, 'Not now.'), /Not now/);
  assert.throws(() => assertCaseWritable(4), /Case not found/);
});
