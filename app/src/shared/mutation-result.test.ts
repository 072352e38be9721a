/*
 * Checks the defaults of a mutation result, and which of the given members it keeps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mutationResult } from './mutation-result.ts';

test('a result says what happened, and a channel adds its own members', () => {
  const nothing = { created: [], updated: [], removed: [], skipped: [], blocked: [], warnings: [] };
  // An empty reason and a false canceled are left out, not copied.
  assert.deepEqual(mutationResult({ reason: '', canceled: false }), {
    ok: true,
    ...nothing,
    refreshHints: [],
  });
  // Once trimmed, the first two are duplicates, and the empty hint is dropped.
  const refreshHints = [' cases', 'cases', '', 'dashboard'];
  assert.deepEqual(mutationResult({ ok: false, refreshHints, canceled: true, deleted: 2 }), {
    ok: false,
    ...nothing,
    refreshHints: ['cases', 'dashboard'],
    canceled: true,
    deleted: 2,
  });
});
