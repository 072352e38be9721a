/*
 * Submits edited lists against the stored organisations and checks which identity each entry ends
 * up with and which are reported as removed. The second test adds that the numbers telling
 * namesakes apart survive the first save that gives out identities.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { numberParties } from '../../shared/cases/namesakes.ts';
import { assignOrganisationIdentities } from './organisation-identity.ts';

test('an organisation keeps its identity, and a new one takes no other', () => {
  const a = { _qelEntityId: 'a', name: 'A' };
  const b = { _qelEntityId: 'b', name: 'B' };
  const NEW = /^organization-[0-9a-f-]{36}$/;
  // When [a, a] is submitted, the first entry takes 'a'. The second finds neither its identity nor
  // its content free, so it falls back to its place and takes 'b'. In front of [a, b], a new entry
  // finds place 0 already claimed and gets a fresh identity.
  const rows: [
    what: string,
    submitted: unknown[],
    ids: (string | RegExp | undefined)[],
    removed: string[],
  ][] = [
    ['moved', [b, a], ['b', 'a'], []],
    ['moved without identities', [{ name: 'B' }, { name: 'A' }], ['b', 'a'], []],
    ['edited in its place without an identity', [a, { name: 'Bee' }], ['a', 'b'], []],
    ['a new one in front', [{ name: 'New' }, a, b], [NEW, 'a', 'b'], []],
    ['an identity that nobody knows', [a, b, { _qelEntityId: 'x' }], ['a', 'b', 'x'], []],
    ['one twice', [a, a], ['a', 'b'], []],
    ['removed', [b], ['b'], ['a']],
    ['no record', ['B', a], [undefined, 'a'], ['b']],
  ];
  for (const [what, submitted, ids, removed] of rows) {
    const { values, removedIds } = assignOrganisationIdentities(submitted, [a, b]);
    assert.equal(values.length, ids.length);
    for (const [index, id] of ids.entries()) {
      // An entry that is plain text passes through unchanged, so this lookup gives undefined.
      const given = (values[index] as { _qelEntityId?: string })._qelEntityId;
      if (id instanceof RegExp) assert.match(given ?? '', id, what);
      else assert.equal(given, id, what);
    }
    assert.deepEqual(removedIds, removed, what);
  }
});

test('organisations of old cases keep the numbers that papers have, when they get their identities', () => {
  const stored = [{ name: 'Bank' }, { name: 'bank' }];
  // The added 'Bank' equals the first one in content, but that identity is already taken and no
  // stored entry has place 2, so it gets a new one.
  const { values } = assignOrganisationIdentities([...stored, { name: 'Bank' }], stored);
  const [first, second, added] = numberParties('orgs', values as object[]);
  assert.deepEqual([first, second], numberParties('orgs', stored));
  assert.equal(new Set([first, second, added]).size, 3);
});
