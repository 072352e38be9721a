/*
 * Checks how names appear in a case snapshot: surname first, with the role if the roster knows the
 * person, otherwise reordered by spelling, and numbered where two people share a name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { collectCaseSnapshot, formatInvestigatorDisplay } from './case-snapshot.ts';

test('an investigator is named surname first', () => {
  // The first user has no id, and must not match when a name such as "ada stone" has no link
  // either.
  const settings = {
    users: [
      { firstName: 'No', lastName: 'Id' },
      { id: 7, firstName: 'Ada', lastName: 'Stone', role: 'Lead Investigator' },
    ],
    user_investigator_links: { 7: { displayName: 'Night desk' } },
  };
  for (const [name, shown] of [
    ['ada stone', 'STONE Ada - Lead Investigator'],
    ['night desk', 'STONE Ada - Lead Investigator'],
    ['Mary Ann Evans', 'EVANS Mary Ann'],
    ['Evans, Mary', 'EVANS Mary'],
    ['EVANS Mary', 'EVANS Mary'],
    ['M. Kessler', 'KESSLER M.'],
    ['Evans', 'Evans'],
    [' ', ''],
  ] as const) {
    assert.equal(formatInvestigatorDisplay(name, settings), shown);
  }
});

test('a snapshot tells namesakes apart', () => {
  const person = (id: number, firstName: string) => ({ id, firstName, lastName: 'Male', role: 'Suspect' });
  const record = {
    refs: { police: '', legal: '', complaint: '', other: '' },
    locationCode: '',
    investigator: '',
    secondaryInvestigator: '',
    finalReviewer: '',
    places: [],
    people: [person(1, 'Unknown'), person(2, 'Unknown'), person(3, 'Known')],
    orgs: [{ name: 'Harbour Bank', _qelEntityId: '7' }],
  };
  // The cast is needed because the record holds only some of a case's fields. The two Unknown
  // Males get numbers, while Known Male, who shares only the surname, gets none.
  const { people, organizations } = collectCaseSnapshot({ case: record } as unknown as CaseBundle, {});
  assert.deepEqual(
    [people, organizations],
    [
      ['MALE Unknown (no. 1) - Suspect', 'MALE Unknown (no. 2) - Suspect', 'MALE Known - Suspect'],
      ['Harbour Bank'],
    ],
  );
});
