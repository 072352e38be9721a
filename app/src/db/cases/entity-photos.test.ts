/*
 * Runs the photo repository against a real test database and checks three things together: the
 * stored photo, the audit messages and the revision metadata. A shared helper opens a case with
 * one person, one device and two vehicles, so each type goes through the same steps. Because a
 * photo's history is held in the audit rows alone, the checks read it back from there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { EntityPhotoType } from '../../shared/cases/entity-photo.ts';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import type { EntityPhotoUpdate } from './entity-photos.ts';
import { normalizeVehicleIdentities } from './vehicle-identity.ts';

const AT = '2026-01-02T03:04:05.006Z';

function photo(name: string): EntityPhotoUpdate {
  // Derived from the first character only: 'a' is 0x61, so the hash is '61' 32 times, the 64 hex
  // digits of a SHA-256. Photos to be told apart need names with different first letters.
  const hash = name.charCodeAt(0).toString(16).repeat(32);
  return {
    thumbnail: `data:image/jpeg;base64,${name}`,
    originalPath: `/evidence/${name}.jpg`,
    originalName: `${name}.jpg`,
    originalHash: hash,
    originalMime: 'image/jpeg',
    originalSize: 5,
    verifiedIntake: {
      version: 1,
      sha256: hash,
      sizeBytes: 5,
      startedAt: AT,
      completedAt: AT,
      operationId: name,
      sourceKind: 'received_upload_bytes',
    },
  };
}

function openCase(status = 'Active') {
  // The plain string takes place 0, which puts 'A 1' at place 1. The link inserted below names it
  // by that place, as '1_1'.
  const vehicles = ['old', { plate: 'A 1' }];
  const { db, unit, audit } = openTestDatabase({ status, vehicles_json: JSON.stringify(vehicles) });
  db.exec(`
    INSERT INTO case_people (id, case_id, first_name, last_name) VALUES (7, 1, 'Ada', 'Lee');
    INSERT INTO case_alarms (id, case_id, device_name) VALUES (8, 1, 'Door 3');
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id)
      VALUES ('l', 1, 'vehicle', '1_1', 'person', '1_7');`);
  const cases = createRepositories(unit);
  // Worked out apart from the database, so this relies on the same list giving the same identity
  // in both places.
  const vehicle = normalizeVehicleIdentities(vehicles)[1]?._qelEntityId ?? '';
  const metas = () =>
    db
      .prepare<[], string>('SELECT meta_json FROM logs ORDER BY id')
      .pluck()
      .all()
      .map((text) => JSON.parse(text));
  const revisions = () => metas().map(({ entityPhotoRevision }) => entityPhotoRevision);
  return { db, cases, vehicle, audit, metas, revisions };
}

test('a photo is set, replaced and removed with its original, and each step stays on record', () => {
  const { db, cases, vehicle, audit, metas, revisions } = openCase();
  const rows: [type: EntityPhotoType, key: number | string, noun: string, name: string][] = [
    ['person', 7, 'Person', 'Ada Lee'],
    ['device', 8, 'Device', 'Door 3'],
    ['vehicle', vehicle, 'Vehicle', 'A 1'],
  ];
  for (const [type, key, noun, name] of rows) {
    const set = (update: EntityPhotoUpdate | null) => cases.setCaseEntityPhoto(1, type, key, update, 'Ana');
    // The intake proof is left out of what is read back; it is expected in the audit metadata
    // instead.
    const { verifiedIntake, ...second } = photo('b');
    assert.equal(set(photo('a')).previousPath, '');
    assert.equal(set(photo('b')).previousPath, '/evidence/a.jpg');
    assert.deepEqual(cases.readEntityPhoto(1, type, key), second);
    assert.equal(set(null).previousPath, '/evidence/b.jpg');
    // Accepts null, undefined and '' alike as no path.
    assert.equal(cases.readEntityPhoto(1, type, key)?.originalPath || '', '');

    assert.deepEqual(audit().slice(-3), [
      `${noun} photo updated`,
      `${noun} photo updated`,
      `${noun} photo removed`,
    ]);
    assert.equal(metas().at(-1).name, name);
    // The last three revisions belong to this type's set, replace and remove; the first is
    // skipped.
    const [, replaced, removed] = revisions().slice(-3);
    assert.deepEqual(replaced.current.verifiedIntake, verifiedIntake);
    // Photo 'a' came in verified too, but a stored photo is logged as previous without its proof,
    // hence the unknown origin.
    assert.deepEqual(
      [replaced.current.baselineOrigin, replaced.previous.baselineOrigin, replaced.previous.originalPath],
      ['verified_intake', 'recorded_origin_unknown', '/evidence/a.jpg'],
    );
    assert.deepEqual([removed.current, removed.previous.originalPath], [null, '/evidence/b.jpg']);
  }
  const linked = db.prepare('SELECT source_id FROM case_entity_links').pluck().get();
  assert.equal(linked, `1_${vehicle}`, 'a link to the place of a vehicle has to follow its new identity');
});

test('a photo that may not be changed stays', () => {
  // The size no longer matches the 5 bytes in the intake record.
  const foreign = { ...photo('b'), originalSize: 6 };
  const rows: [status: string, key: number, update: EntityPhotoUpdate, refusal: object][] = [
    ['In Review', 7, photo('b'), /view-only/],
    ['Active', 9, photo('b'), /Person not found/],
    ['Active', 7, foreign, { code: 'INVALID_ENTITY_PHOTO_VERIFICATION' }],
    ['Active', 7, { ...photo('b'), originalName: 'x'.repeat(70_000) }, /exceeds the audit size limit/],
  ];
  // A fresh case for each row keeps the audit log empty until the refused call.
  for (const [status, key, update, refusal] of rows) {
    const { cases, audit } = openCase(status);
    assert.throws(() => cases.setCaseEntityPhoto(1, 'person', key, update, 'Ana'), refusal);
    // Reads person 7 even where key 9 was refused; that person starts without a photo.
    assert.equal(cases.readEntityPhoto(1, 'person', 7)?.originalPath, null);
    assert.deepEqual(audit(), []);
  }
});

test('the first hash of an original is recorded once, and only for the file that was observed', () => {
  const { db, cases, vehicle, audit, revisions } = openCase();
  const observe = (entityType: EntityPhotoType, entityKey: number | string, filePath: string) =>
    cases.recordEntityPhotoFirstObservation({
      ...{ caseId: 1, entityType, entityKey, filePath, sha256: 'ab'.repeat(32), sizeBytes: 5 },
      ...{ observedAt: AT, reason: 'Backup', userId: 1, actor: 'Ana', label: 'Bob' },
    });
  cases.setCaseEntityPhoto(1, 'person', 7, photo('a'), 'Ana');
  cases.setCaseEntityPhoto(1, 'vehicle', vehicle, photo('a'), 'Ana');
  const changed = { code: 'QEL_FIRST_OBSERVED_CHANGED' };
  // The path matches, but the original already has a hash, which must not be overwritten.
  assert.throws(() => observe('person', 7, '/evidence/a.jpg'), changed);

  // Clears the hash in both forms that count as missing: NULL in a table row, '' in a vehicle
  // record. The blank before the path is harmless, as the stored path is trimmed before it is
  // compared. The odd time is a marker for the last check.
  db.exec(`
    UPDATE case_people SET photo_original_hash = NULL, photo_original_path = ' /evidence/a.jpg';
    UPDATE cases SET updated_at = 'then', vehicles_json = json_set(vehicles_json, '$[1].photoOriginalHash', '')`);
  // Paths are compared exactly, so a difference in case alone is refused.
  assert.throws(() => observe('person', 7, '/evidence/A.jpg'), changed);
  for (const [type, key] of [
    ['person', 7],
    ['vehicle', vehicle],
  ] as const) {
    // Row ids count up from 1 here, so the id of the newest audit row equals the number of rows.
    assert.equal(observe(type, key, '/evidence/a.jpg'), audit().length);
    assert.equal(cases.readEntityPhoto(1, type, key)?.originalHash, 'ab'.repeat(32));
    assert.equal(revisions().at(-1).current.baselineOrigin, 'first_observed');
    // The hash recorded just now makes a second observation fail.
    assert.throws(() => observe(type, key, '/evidence/a.jpg'), changed);
  }
  // Recording a hash must leave the case's own time of change alone.
  assert.equal(db.prepare('SELECT updated_at FROM cases').pluck().get(), 'then');
});
