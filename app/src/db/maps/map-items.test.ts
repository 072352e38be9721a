import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';

function openMap() {
  const { db, unit, audit } = openTestDatabase();
  const maps = createRepositories(unit);
  const caseId = maps.createCase({ caseNo: 'C-1', actor: 'Ana' });
  const add = (payload: object) => maps.addMapItem(caseId, { lat: 1, lng: 2, ...payload }, 'Ana');
  const update = (id: number, patch: object) => maps.updateMapItem(caseId, id, patch, 'Ana');
  const item = (id: number) => {
    const found = maps.listMapItems(caseId).find((one) => one.id === id);
    assert.ok(found);
    return found;
  };
  /** The metadata of the last audit row. */
  const lastMeta = () =>
    JSON.parse(db.prepare<[], string>('SELECT meta_json FROM logs ORDER BY id DESC').pluck().get() ?? '');
  return { db, maps, caseId, add, update, item, audit, lastMeta };
}

const line = (count: number) =>
  Array.from({ length: count }, (_, lng) => ({ lat: 1, lng: lng / 2, extra: 1 }));

test('each type of item keeps what it is made of', () => {
  const { add, update, item } = openMap();
  const path = item(add({ type: 'path', pathPoints: line(200), lat: 80, lng2: 80 }));
  assert.deepEqual([path.lat, path.lng, path.lat2, path.lng2], [1, 0, 1, 99.5]);
  assert.deepEqual(path.pathPoints[1], { lat: 1, lng: 0.5 });

  const fov = add({ type: ' FOV ', lat2: 2, lng2: 2, fovAngleDeg: 200 });
  assert.equal(item(fov).fovAngleDeg, 180);
  update(fov, { fovAngleDeg: 3 });
  update(fov, { label: 'Camera' });
  assert.equal(item(fov).fovAngleDeg, 5);

  const pin = add({
    label: ' Door ',
    color: ' ',
    radiusM: 'wide',
    weight: 0,
    iconSize: 'LARGE',
    note: '<b>x</b>',
  });
  const { label, color, radiusM, weight, iconSize, note } = item(pin);
  assert.deepEqual(
    [label, color, radiusM, weight, iconSize, note],
    ['Door', '#ef4444', null, 0, 'large', '<b>x</b>'],
  );
});

test('an item keeps what its user saw under it, until it is moved', () => {
  const { add, update, item } = openMap();
  const id = add({ drawnOnMap: true });
  update(id, { label: 'Door' });
  assert.equal(item(id).drawnOnMap, true);
  update(id, { lat: 3, drawnOnMap: false });
  assert.equal(item(id).drawnOnMap, false);
  assert.deepEqual([item(add({})).drawnOnMap, item(add({ drawnOnMap: 1 })).drawnOnMap], [null, null]);
});

test('an item of a type that only another version knows keeps it', () => {
  const { db, add, update, item } = openMap();
  const id = add({ label: 'Exit' });
  db.exec("UPDATE case_map_items SET item_type = 'star'");
  update(id, { note: 'n' });
  assert.deepEqual([item(id).type, item(id).note], ['star', 'n']);
});

test('an update changes only what it names', () => {
  const { add, update, item, audit, lastMeta } = openMap();
  const id = add({ type: 'arrow', label: 'Exit', lat2: 3, lng2: 4, note: 'n' });
  const before = item(id);
  update(id, { lat: null, lng: 9, lat2: null });
  assert.deepEqual(item(id), { ...before, lng: 9, lat2: null, updatedAt: item(id).updatedAt });
  update(id, { label: '' });
  assert.equal(item(id).label, '');
  assert.equal(audit().at(-1), 'Map item updated: Exit', 'named as it was');
  assert.deepEqual([lastMeta().before.label, lastMeta().patch], ['Exit', { label: '' }]);
  update(id, { note: 'n\ntheirs' });
  update(id, { note: 'mine\nn', expectedNote: 'n' });
  assert.equal(item(id).note, 'mine\nn\ntheirs');
  update(id, { label: 'Peter Lund' });
  assert.throws(() => update(id, { label: 'Exit B', expectedLabel: 'Exit' }), {
    code: 'QEL_CHANGED_MEANWHILE',
    message: /^“Exit” is now “Peter Lund” \(.*: Map item updated: Peter Lund\)\./,
  });
  update(id, { label: 'Peter Lund', expectedLabel: 'Exit' });
  const { lat, lng, lat2, lng2, radiusM } = item(id);
  const expectedPlace = { lat, lng, lat2, lng2, radiusM };
  update(id, { lat: 49.5, expectedPlace });
  assert.throws(() => update(id, { lat: 48, expectedPlace }), /“Peter Lund” has been moved \(/);
  assert.equal(item(id).lat, 49.5);
});

test('a pin follows a path of its map until the path is gone', () => {
  const { maps, caseId, add, update, item, lastMeta } = openMap();
  const path = add({ type: 'path', pathPoints: line(2) });
  const [one, other] = [add({ motionPathId: path, motionDelayMs: 299_999.7 }), add({ motionPathId: path })];
  const motionOf = (id: number) => [item(id).motionPathId, item(id).motionSpeed, item(id).motionDelayMs];
  assert.deepEqual(motionOf(one), [path, 'person-medium', 300_000]);
  update(one, { motionSpeed: 'vehicle-fast' });
  update(one, { label: 'Van' });
  assert.deepEqual(motionOf(one), [path, 'vehicle-fast', 300_000]);

  update(path, { type: 'arrow' });
  assert.equal(lastMeta().unlinkedPins, 2);
  assert.deepEqual(motionOf(one), [null, '', 0]);
  update(other, { label: 'still editable' });

  update(path, { type: 'path', pathPoints: line(3) });
  update(other, { motionPathId: path });
  update(other, { type: 'circle' });
  assert.deepEqual(motionOf(other), [null, '', 0]);
  update(one, { motionPathId: path });
  assert.equal(maps.removeMapItem(caseId, path, 'Ana'), true);
  assert.equal(lastMeta().unlinkedPins, 1);
  assert.deepEqual(motionOf(one), [null, '', 0]);
  assert.equal(maps.removeMapItem(caseId, path, 'Ana'), false);
});

test('a pin stands for a record of its own case', () => {
  const { db, maps, caseId, add, update, item } = openMap();
  const other = maps.createCase({ caseNo: 'C-2', actor: 'Ana' });
  db.exec(`
    INSERT INTO case_people (id, case_id, first_name, last_name) VALUES
      (1, ${caseId}, 'Zoë', 'Öz'), (2, ${caseId}, '', NULL), (3, ${other}, 'Eve', '');
    INSERT INTO case_assets (id, case_id, asset_number) VALUES (1, ${caseId}, 'A-7');
    INSERT INTO case_places (id, case_id, street, province) VALUES (5, ${caseId}, 'Main St.', 'BC');
    INSERT INTO case_alarms (id, case_id) VALUES (1, ${caseId});
    INSERT INTO evidence (id, case_id, original_name, stored_name) VALUES (9, ${caseId}, '', 'a.jpg');
    UPDATE cases SET orgs_json = '[{"_qelEntityId":"o1","name":"${'n'.repeat(300)}"}]',
      vehicles_json = '[{"plate":"ABC","year":1999}]' WHERE id = ${caseId}`);
  const vehicleId = maps.getCaseBundle(caseId)?.case.vehicles[0]?._qelEntityId ?? '';
  const pin = add({});
  const labels: readonly (readonly [type: string, id: string | number, label: string])[] = [
    ['person', 1, 'ÖZ Zoë'],
    ['person', '2', 'Person #2'],
    ['asset', 1, 'A-7'],
    ['device', 1, 'Device #1'],
    ['evidence', 9, 'EV-0009 a.jpg'],
    ['vehicle', vehicleId, '1999 ABC'],
    ['organization', 'o1', 'n'.repeat(240)],
    [' Place ', 5, 'Main St., BC'],
  ];
  for (const [type, id, label] of labels) {
    update(pin, { linkedEntity: { type, id } });
    assert.equal(item(pin).linkedEntityLabel, label);
  }
  assert.equal(item(pin).placeId, 5);
  update(pin, { linkedEntity: { type: 'person', id: 1 } });
  assert.equal(item(pin).placeId, null);
  for (const [type, id, message] of [
    ['person', 3, 'Linked case record was not found in this case'],
    ['toString', 1, 'Invalid linked case record'],
    ['person', ' ', 'Invalid linked case record'],
  ]) {
    assert.throws(() => update(pin, { linkedEntity: { type, id } }), { message });
  }
  update(pin, { type: 'text' });
  assert.deepEqual([item(pin).linkedEntityType, item(pin).linkedEntityId], ['', '']);
});

test('a pin bears the present name of its record, and the last one when that is gone', () => {
  const { db, maps, caseId, add, item } = openMap();
  const id = maps.addCasePerson(caseId, { firstName: 'Max', lastName: 'Roe' }, 'Ana');
  const update = (patch: object) => maps.updateCase(caseId, { ...patch, actor: 'Ana' });
  update({ vehicles: [{ plate: 'ABC' }] });
  const record = () => maps.getCaseBundle(caseId)?.case ?? assert.fail();
  const vehicleId = record().vehicles[0]?._qelEntityId;
  const evidenceId = maps.addEvidence(caseId, { originalName: 'a.jpg' });
  const pins = [
    add({ linkedEntity: { type: 'person', id } }),
    add({ linkedEntity: { type: 'vehicle', id: vehicleId } }),
    add({ linkedEntity: { type: 'evidence', id: evidenceId } }),
  ];
  const names = () => pins.map((pin) => item(pin).linkedEntityLabel);
  assert.deepEqual(names(), ['ROE Max', 'ABC', `EV-000${evidenceId} a.jpg`]);

  maps.updateCasePerson(caseId, id, { firstName: 'Peter', lastName: 'Lund' }, 'Ben');
  update({ vehicles: [{ _qelEntityId: vehicleId, plate: 'XYZ' }] });
  db.exec("UPDATE evidence SET original_name = 'b.jpg'");
  const last = ['LUND Peter', 'XYZ', `EV-000${evidenceId} b.jpg`];
  assert.deepEqual(names(), last);
  maps.removeEvidenceWithAudit({ caseId, evidenceId }, 'Ben');
  maps.removeCasePerson(caseId, id, 'Ben');
  const { vehiclesRevision: expectedVehiclesRevision } = record();
  update({ vehicles: [], removedVehicleIds: [vehicleId], expectedVehiclesRevision });
  assert.deepEqual(record().vehicles, []);
  assert.deepEqual(names(), last);
});

test('refuses what a type cannot hold, and writes nothing', () => {
  const { maps, caseId, add, update, audit } = openMap();
  const elsewhere = maps.createMapWorkspace(caseId, { name: 'Roof', actor: 'Ana' });
  const farPath = add({ workspaceId: elsewhere.id, type: 'path', pathPoints: line(2) });
  const [pin, circle] = [add({}), add({ type: 'circle' })];
  const rows: readonly (readonly [change: () => unknown, message: string])[] = [
    [() => add({ type: 'star' }), 'Invalid map item type'],
    [() => add({ lat: '' }), 'Map item coordinates required'],
    [() => add({ type: 'path', pathPoints: line(201) }), 'Map paths require 2 to 200 points'],
    [() => add({ type: 'path', pathPoints: '[{' }), 'Map path points are invalid'],
    [
      () => add({ type: 'path', pathPoints: [...line(2), { lat: 85.06, lng: 0 }] }),
      'Map path contains invalid coordinates',
    ],
    [() => add({ fovAngleDeg: 90 }), 'Only field of view map items can store an aperture'],
    [
      () => add({ type: 'fov', fovAngleDeg: 90 }),
      'Field of view requires valid apex and centerline coordinates',
    ],
    [
      () => add({ type: 'fov', fovAngleDeg: 90, lat2: 1, lng2: 2 }),
      'Field of view centerline coordinates must differ from the apex',
    ],
    [() => update(circle, { type: 'fov', lat2: 5, lng2: 5 }), 'Field of view aperture is required'],
    [() => add({ type: 'circle', iconSize: null }), 'Only map pins can set an icon size'],
    [() => add({ iconSize: 'huge' }), 'Invalid map icon size'],
    [() => add({ motionPathId: farPath }), 'Linked playback path not found in this case'],
    [() => update(pin, { motionPathId: circle }), 'Linked playback path not found in this case'],
    [() => update(circle, { motionPathId: farPath }), 'Only map pins can follow playback paths'],
    [() => update(pin, { pathPoints: line(2) }), 'Only map paths can store path points'],
    [() => update(pin, { type: 'path' }), 'Map paths require 2 to 200 points'],
    [() => update(farPath, { label: 'x' }), 'Map item not found'],
    [() => add({ workspaceId: 'unknown' }), 'Incident Map workspace does not belong to this case'],
  ];
  const before = [maps.listMapItems(caseId), audit()];
  for (const [change, message] of rows) assert.throws(change, { message });
  assert.deepEqual([maps.listMapItems(caseId), audit()], before);
});
