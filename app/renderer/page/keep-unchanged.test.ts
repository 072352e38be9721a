/*
 * Tests both sides of `keepUnchanged`: equal parts come back as the very objects of `previous`,
 * and differing parts keep the content of `next`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keepUnchanged } from './keep-unchanged.ts';

test('rows keep their identity when another row is added or changed', () => {
  const previous = {
    rows: [
      { id: 1, tags: ['a'] },
      { id: 2, tags: [] },
    ],
    notes: { intake: 'x' },
  };
  // The clone shares no object with `previous`, so strict equality holds only if `previous` itself
  // is returned.
  assert.equal(keepUnchanged(previous, structuredClone(previous)), previous);

  const next = {
    rows: [
      { id: 3, tags: [] },
      { id: 1, tags: ['a'] },
      { id: 2, tags: ['b'] },
    ],
    notes: { intake: 'x' },
  };
  const kept = keepUnchanged(previous, structuredClone(next));
  assert.deepEqual(kept, next);
  assert.equal(kept.notes, previous.notes);
  // Row 1 moved from index 0 to 1, so only its `id` pairs it.
  assert.equal(kept.rows[1], previous.rows[0]);
});

test('no difference is lost', () => {
  // In the second pair both sides have one name and read undefined; only the `in` check tells them
  // apart.
  const pairs = [
    [{ a: 1, b: 2 }, { a: 1 }],
    [{ a: undefined }, { b: undefined }],
    [{ a: {} }, { a: [] }],
    [{ a: {} }, { a: null }],
    [[1, 2], [1]],
    [
      [{ id: 1 }, { id: 2 }],
      [{ id: 2 }, { id: 1 }],
    ],
  ];
  for (const [one, other] of pairs) {
    assert.deepEqual(keepUnchanged(one, other), other);
    assert.deepEqual(keepUnchanged(other, one), one);
  }
});
