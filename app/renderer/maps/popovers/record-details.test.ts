/*
 * Checks what reviewLinkedRecord returns for pins linked to records of one small case. Each row
 * holds the pin's linked type and id, followed by the expected status, title and fields, the
 * fields being flattened into one string for comparison.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseBundle } from '../../../src/shared/cases/case-bundle.ts';
import { asMapItem } from '../../../src/shared/maps/map-items.ts';
import { reviewLinkedRecord } from './record-details.ts';

/**
 * A person, a place and a device share the id 3, so a lookup in the wrong list would show in the
 * title.
 */
const BUNDLE = {
  case: {
    id: 7,
    people: [{ id: 3, firstName: 'Ingrid', lastName: 'Holm', phone: '070', hasPhoto: true }],
    vehicles: [
      { _qelEntityId: 'v1', plate: 'ABC 123', year: 2019, make: 'Volvo' },
      { _qelEntityId: 'v2', year: 2019, make: 'Volvo', model: 'V60' },
    ],
    assets: [],
    places: [{ id: 3 }],
    alarms: [{ id: 3, deviceName: 'Gate', eventAt: 'about noon' }],
    orgs: [{ _qelEntityId: 'o1', name: 'Nordic Freight', emails: ['a@nf.se', 'b@nf.se'] }],
  },
  evidence: [{ id: 12, lastVerifyResult: 'match' }],
} as unknown as CaseBundle;

test('a pin shows the record that it stands for, or says why not', () => {
  // The id ' 3 ' must match despite its spaces. The type 'constructor' is a name that plain
  // objects inherit, and it must count as missing rather than be found as a property.
  const cases = [
    ['', '', 'unlinked', 'No case record linked', ''],
    ['person', ' 3 ', 'found', 'HOLM Ingrid', 'Phone 070'],
    ['person', '4', 'missing', 'As it was', ''],
    ['constructor', '3', 'missing', 'As it was', ''],
    ['vehicle', 'v1', 'found', 'ABC 123', 'Plate ABC 123, Vehicle 2019 Volvo'],
    ['vehicle', 'v2', 'found', '2019 Volvo V60', 'Vehicle 2019 Volvo V60'],
    ['place', '3', 'found', 'Place', ''],
    ['alarm', '3', 'found', 'Gate', 'Event about noon'],
    ['org', 'o1', 'found', 'Nordic Freight', 'Email a@nf.se, b@nf.se'],
    ['evidence', '12', 'found', 'EV-0012 Evidence', 'Integrity Check match'],
  ] as const;
  for (const [linkedEntityType, linkedEntityId, ...expected] of cases) {
    // The same stored label is on each pin, so the rows show that it becomes the title only when
    // the record is missing.
    const pin = { ...asMapItem({}), linkedEntityType, linkedEntityId, linkedEntityLabel: 'As it was' };
    const { status, title, fields } = reviewLinkedRecord(pin, BUNDLE);
    const text = fields.map(({ label, value }) => `${label} ${value}`).join(', ');
    assert.deepEqual([status, title, text], expected);
  }
  const person = { ...asMapItem({}), linkedEntityType: 'person', linkedEntityId: '3' };
  // The key is the record's number 3, not the pin's text '3'. The undefined index must be listed,
  // because strict deepEqual tells it from an absent property.
  const photo = { caseId: 7, entityType: 'person', entityKey: 3, index: undefined };
  assert.deepEqual(reviewLinkedRecord(person, BUNDLE).photo, photo);
});
