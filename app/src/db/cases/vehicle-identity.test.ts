/*
 * Checks how vehicles embedded in a case get their identities, and what a submitted list may
 * change in the stored one. The first test fixes the form and the exact value of derived
 * identities. The others pass lists through `reconcileVehiclePatch`, with `STORED` as the
 * database's side and `revision` as proof that the sender saw that same list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  normalizeVehicleIdentities,
  reconcileVehiclePatch,
  vehicleCollectionRevision,
} from './vehicle-identity.ts';

/**
 * Only 'a' has a photo, and `seats` is a field that no save may edit, so a lost or moved value
 * shows up in the comparison.
 */
const STORED = [
  { _qelEntityId: 'a', plate: 'A 1', photo: 'data:a', photoOriginalPath: '/a.jpg', seats: 5 },
  { _qelEntityId: 'b', plate: 'B 2' },
];
const revision = vehicleCollectionRevision(STORED);

test('a vehicle without an identity has the same one on every read, of its own in its place', () => {
  const ids = (vehicles: readonly unknown[]) =>
    normalizeVehicleIdentities(vehicles).map((one) => one._qelEntityId);
  // The same content with its keys in another order: the hash is equal, and only the position in
  // the identity differs.
  const [first, second] = ids([
    { plate: 'A', make: 'Ford' },
    { make: 'Ford', plate: 'A' },
  ]);
  assert.match(first ?? '', /^vehicle-legacy-0-[0-9a-f]{24}$/);
  assert.equal(second, first?.replace('-0-', '-1-'));
  assert.notDeepEqual(ids([{ plate: 'B' }]), ids([{ plate: 'A' }]));
  // Stored links contain these identities, so they must never change.
  assert.deepEqual(ids([{ plate: 'A', make: 'É', 9: 2, 10: 1 }]), [
    'vehicle-legacy-0-fcb83355bd9f6a425962ddec',
  ]);
});

test('a save changes the details of vehicles, and nothing else of them', () => {
  const reload = (fault: string) => `${fault} Reload the case before saving.`;
  const unclearRemoval = reload('Vehicle removal requires explicit identities and the current revision.');
  const unknownId = reload('Vehicle identity changed or is duplicated.');
  // In the last place, a list is what should be stored, and a string is the message of the
  // expected error.
  const rows: [what: string, submitted: unknown, patch: object, kept: unknown[] | string][] = [
    ['all as they were', STORED, {}, STORED],
    [
      'details and foreign photos',
      [
        {
          _qelEntityId: 'b',
          plate: null,
          year: 2020,
          photo: 'data:x',
          photoOriginalPath: '/x',
          hasPhoto: true,
        },
        { _qelEntityId: ' a ' },
      ],
      { expectedVehiclesRevision: revision },
      [{ _qelEntityId: 'b', plate: null, year: 2020 }, STORED[0]],
    ],
    [
      'a removal that is named',
      STORED.slice(1),
      { expectedVehiclesRevision: revision, removedVehicleIds: ['a'] },
      STORED.slice(1),
    ],
    ['a removal that is not named', STORED.slice(1), { expectedVehiclesRevision: revision }, unclearRemoval],
    ['a removal from an unknown view', STORED.slice(1), { removedVehicleIds: ['a'] }, unclearRemoval],
    [
      'a removal that did not happen',
      STORED,
      { expectedVehiclesRevision: revision, removedVehicleIds: ['a'] },
      unclearRemoval,
    ],
    [
      'a stale view',
      STORED,
      { expectedVehiclesRevision: vehicleCollectionRevision(STORED.slice(1)) },
      reload('Vehicle details changed.'),
    ],
    ['an unknown identity', [...STORED, { _qelEntityId: 'c' }], {}, unknownId],
    ['an identity twice', [...STORED, STORED[0]], {}, unknownId],
    ['no text', [...STORED, { plate: {} }], {}, 'Vehicle text fields must contain text or numbers.'],
    ['no record', [...STORED, 'Van'], {}, reload('Vehicle details are invalid.')],
  ];
  // In the row with foreign photos, 'b' takes the new plate and year but none of the photo fields.
  // The entry ' a ' is matched despite its spaces and, having no edits, keeps its photo and seats.
  // The result follows the submitted order. An empty patch passes as long as nothing is removed,
  // since the revision is required only for removals.
  for (const [what, submitted, patch, kept] of rows) {
    // Wrapped in a function so that `assert.throws` can make the call itself.
    const reconcile = () => reconcileVehiclePatch(submitted, STORED, patch);
    if (typeof kept === 'string') assert.throws(reconcile, { message: kept }, what);
    else assert.deepEqual(reconcile().values, kept, what);
  }
});

test('a new vehicle gets an identity of its own, and no photo', () => {
  // Skips the two stored vehicles. An empty identity marks the third as new, whereas an unknown
  // one would be refused.
  const [, , added] = reconcileVehiclePatch(
    [...STORED, { plate: 'C', photo: 'data:x', _qelEntityId: '' }],
    STORED,
    {},
  ).values;
  assert.match(added?._qelEntityId ?? '', /^vehicle-[0-9a-f-]{36}$/);
  // The identity is random, so it is blanked before the comparison. The photo is gone because it
  // is not an editable field and there is no stored vehicle to take one from.
  assert.deepEqual({ ...added, _qelEntityId: '' }, { plate: 'C', _qelEntityId: '' });
});
