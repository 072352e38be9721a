/*
 * Runs the reconciliation of two users' edits through a table of cases, and checks separately when
 * a stored record still counts as the one shown. In the table both changes start from the same
 * shown laptop, and the outcome is either the edits to store or a refusal. Values are compared as
 * texts, so a different type alone is no conflict.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isAsShown, reconcileEdits } from './concurrent-edits.ts';

test('what two users have changed of one record comes together, or the second is refused', () => {
  const shown = { name: 'Laptop', value: 1200, isStolen: false, notes: 'Blue' };
  const cases: [theirs: object, mine: object, stored: object | string, hasConflict?: true][] = [
    [{ value: 900 }, { isStolen: true }, { isStolen: true }],
    [{ value: 900 }, { value: '900' }, { value: '900' }],
    [{ notes: 'Blue\nScratched' }, { notes: 'Blue\nLocked' }, { notes: 'Blue\nScratched\nLocked' }],
    [{ notes: 'Blue lid' }, { notes: 'Blue-grey' }, { notes: 'Blue lid\nBlue-grey' }, true],
    [{ isStolen: undefined }, { isStolen: true }, { isStolen: true }],
    [{ isStolen: true }, { isStolen: null }, 'Laptop: stolen is now “yes”'],
    [
      { isStolen: true, value: 900 },
      { isStolen: null, value: 1 },
      'Laptop: stolen is now “yes”, value is now “900”',
    ],
    [{ value: null }, { value: '900' }, 'Laptop: value is now empty'],
    [{ name: 'Phone' }, { notes: 'Locked' }, 'Laptop is now “Phone”'],
    [{ name: '' }, { name: 'Tablet' }, 'Laptop is now “(no name)”'],
  ];
  for (const [theirs, mine, expected, isTold = false] of cases) {
    const reconcile = () =>
      reconcileEdits({
        stored: { ...shown, ...theirs },
        shown,
        edits: { ...mine },
        nameOf: ({ name }) => String(name),
        refusal: (conflicts) => new Error(conflicts.map(({ what }) => what).join(', ')),
      });
    // A string is the message of the refusal, an object the edits to store. With 900 against '900'
    // both sides read the same as text, so the edit is kept as it was typed.
    if (typeof expected === 'string') assert.throws(reconcile, { message: expected });
    else {
      const { edits, hasConflict } = reconcile();
      assert.deepEqual([edits, hasConflict], [expected, isTold]);
    }
  }
});

test('a record is as it was shown, whatever its list leaves out', () => {
  const stored = {
    name: 'Laptop',
    value: null,
    photo: 'data:…',
    updatedAt: '2026-03-05',
    photoOriginalHash: 'a',
  };
  const shown = {
    name: 'Laptop',
    value: '',
    photo: '',
    hasPhoto: true,
    updatedAt: '',
    photoOriginalHash: 'a',
  };
  assert.equal(isAsShown(stored, shown), true);
  // The photo itself is passed over in the comparison, but this hash isn't, so another one makes
  // the record differ.
  assert.equal(isAsShown({ ...stored, photoOriginalHash: 'b' }, shown), false);
});
