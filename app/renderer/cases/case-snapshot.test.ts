import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatInvestigatorDisplay } from './case-snapshot.ts';

test('an investigator is named surname first', () => {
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
