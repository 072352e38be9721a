/*
 * Checks how the settings helpers turn loosely shaped stored values into choices for selects. The
 * cases cover places, people and case types, including entries that are blank, duplicated or
 * incomplete.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  getAssignableUserOptions,
  getCaseTypeOptions,
  getUserDisplayOptions,
  locationChoices,
  lookupLocationName,
} from './settings-options.ts';

test('places are offered by code and name, however they were stored', () => {
  // Seven entries give four choices: the blank text, null and the empty object yield none.
  const settings = {
    locations: [{ code: 'HO', name: 'Head Office' }, ' HQ ', { abbr: 'WH' }, { label: 'Yard' }, '', null, {}],
  };
  assert.deepEqual(
    locationChoices(settings).map(({ value, label }) => [value, label]),
    [
      ['HO', 'HO — Head Office'],
      ['HQ', 'HQ'],
      ['WH', 'WH'],
      ['Yard', 'Yard'],
    ],
  );
  // The lookup accepts a name or a code in either case, and returns an unknown code unchanged.
  assert.deepEqual(
    ['head office', 'ho', 'Gone', ''].map((code) => lookupLocationName(code, settings)),
    ['Head Office', 'Head Office', 'Gone', ''],
  );
});

test('a case can be assigned to whoever leads cases, but not to an account whose link has ended', () => {
  const settings = {
    users: [
      { firstName: 'Ann', lastName: 'Lee', role: 'Investigator' },
      { firstName: 'Bo', role: 'Clerk' },
      { lastName: 'Cox', role: ' Legal Reviewer ' },
      { username: 'ada' },
    ],
    user_investigator_links: {
      1: { displayName: 'Ada', enabled: true, accountActive: true },
      2: { displayName: 'Eve', enabled: false, accountActive: true },
    },
    investigators: ['Eve', 'Zed', 'Ann Lee'],
  };
  // Ann Lee appears once although she is also a plain name. Eve is left out although she is
  // listed, because her link is not enabled.
  assert.deepEqual(getAssignableUserOptions(settings), ['Ann Lee', 'Cox', 'Ada', 'Zed']);
  assert.deepEqual(getUserDisplayOptions(settings), ['Ann Lee', 'Bo', 'Cox', 'Ada', 'Zed']);
});

test('without case types there is one', () => {
  assert.deepEqual(getCaseTypeOptions({ case_types: [' ', 'Fraud '] }), ['Fraud']);
  assert.deepEqual(getCaseTypeOptions({}), ['General']);
});
