/*
 * Fills in every field that PARTY_KINDS lists for six kinds of party, stores each record through
 * the repositories on a test database, and compares what the case bundle returns with what went
 * in. The field list drives both the input and the comparison, so a field that the form offers but
 * the storage drops makes the test fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PARTY_KINDS, type PartyField } from '../../app/renderer/cases/party-kinds.ts';
import { createRepositories } from '../../app/src/db/qel-db.ts';
import { openTestDatabase } from '../../app/src/db/test-database.ts';

const SAMPLES: Partial<Record<NonNullable<PartyField['control']>, unknown>> = {
  amount: 12.5,
  checkbox: true,
  'datetime-local': '2026-03-05T10:00:00.000Z',
};

test('every field of a person, a thing or a place is stored and comes back', () => {
  const { db, unit } = openTestDatabase({});
  db.exec("INSERT INTO case_map_workspaces VALUES ('mapws-1', 1, 'Map', 1, 'Ana', '', '')");
  const cases = createRepositories(unit);
  const add = {
    people: (person: object) => cases.addCasePerson(1, person, 'Ana'),
    vehicles: (vehicle: object) => cases.updateCase(1, { vehicles: { add: vehicle } }),
    assets: (asset: object) => cases.addCaseAsset(1, asset, 'Ana'),
    orgs: (org: object) => cases.updateCase(1, { orgs: { add: org } }),
    places: (place: object) => cases.addCasePlace(1, place, 'Ana'),
    alarms: (alarm: object) => cases.addCaseAlarm(1, alarm, 'Ana'),
  };
  for (const kind of ['people', 'vehicles', 'assets', 'orgs', 'places', 'alarms'] as const) {
    // A control without a sample gets the field's own key as its value, so two fields swapped in
    // storage do not compare equal.
    const typed = PARTY_KINDS[kind].fields.map(({ key, control = 'textarea' }) => [
      key,
      SAMPLES[control] ?? key,
    ]);
    add[kind](Object.fromEntries(typed));
    // If nothing was stored, the empty object makes the comparison fail field by field instead of
    // throwing.
    const [stored = {}] = cases.getCaseBundle(1)?.case[kind] ?? [];
    assert.deepEqual(
      typed.map(([key]) => [key, (stored as Record<string, unknown>)[String(key)]]),
      typed,
    );
  }
});
