/*
 * Builds report inventories over a temporary workspace and checks what they list, refuse and say
 * about baselines. Each test writes rows or audit entries, then calls the builder through
 * `inventoryOf`. The audit log matters as much as the rows, because both the baselines and the
 * revision behind `assertCurrent` are derived from it. Expected artifact ids rely on insertion
 * order, so adding a row in the middle of a setup shifts the ids after it.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { ENTITY_PHOTO_RELOCATION_MESSAGE } from '../../../db/custody/entity-photo-relocations.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { auditIntake } from '../test-export.ts';
import { buildReportOriginalInventory, type InventoryRequest } from './report-original-inventory.ts';
import { hashOf, type OriginalsWorkspace, openOriginalsWorkspace } from './test-originals.ts';

/**
 * Selects everything and leaves `unmanagedOriginals` at its default, which refuses. The spread is
 * shallow: a given `selection` replaces both lists, so it must name evidence and entities.
 */
const inventoryOf = ({ db, context }: OriginalsWorkspace, request: Partial<InventoryRequest> = {}) =>
  buildReportOriginalInventory({
    db,
    caseId: 1,
    dataRoot: context.dataDir,
    assertOwner() {},
    selection: { evidenceIds: 'all', entities: 'all' },
    ...request,
  });

/**
 * A string is stored as it stands, which lets a test write metadata that is not valid JSON;
 * anything else is serialized first.
 */
const audit = ({ insert }: OriginalsWorkspace, category: string, message: string, meta: unknown) =>
  insert('logs', {
    ts: isoNow(),
    level: 'Audit',
    category,
    message,
    meta_json: typeof meta === 'string' ? meta : JSON.stringify(meta),
  });

// Evidence 4 is physical with neither path nor history, and person 3 has neither photo nor hash,
// so both must be absent from the list. Evidence 5 has the same empty columns as evidence 4 and is
// listed only because of its audit entry.
test('every original that must exist is listed, and only managed ones are handed to the capture', async (t) => {
  const workspace = openOriginalsWorkspace(t);
  const { addFile, insert, db, outputFolder } = workspace;
  addFile('a.txt', { attachment_name: 'lost.pdf' });
  addFile('b.txt', { path: null });
  addFile('c.txt', { original_name: 'c\n.txt', path: join(outputFolder, 'c.txt') });
  insert('evidence', { item_type: 'physical' });
  const cleared = insert('evidence', { item_type: 'physical' });
  const attached = { evidenceId: cleared, mediaType: 'photo', filePath: join(outputFolder, 'old.jpg') };
  audit(workspace, 'Custody', 'Physical evidence photo attached: Knife', attached);
  // A thumbnail alone gives `legacy_derivative`; a hash without a path means an original must
  // exist, hence `missing_path`; the empty row yields no entry.
  for (const photo of [{ photo: 'data:' }, { photo_original_hash: hashOf('') }, {}])
    insert('case_people', photo);
  // The first and last vehicles have no picture and so yield no entry, and the odd id "?" on the
  // last does no harm there. The two identical vehicles must still get an entry each.
  db.db.exec(
    `UPDATE cases SET vehicles_json = '["Van", {"photo":"data:"}, {"photo":"data:"}, {"_qelEntityId":"?"}]'`,
  );
  // The stored list gives the pictured vehicles no ids, so the expected ids are taken from the
  // case as the database returns it.
  const vehicles = db.getCaseBundle(1)?.case.vehicles.map(({ _qelEntityId }) => _qelEntityId) ?? [];

  const { entries, descriptors } = await inventoryOf(workspace, { unmanagedOriginals: 'list' });
  assert.deepEqual(
    entries.map(({ artifactId, classification }) => `${artifactId} ${classification}`),
    [
      'evidence:1:primary original',
      'evidence:1:attachment missing_path',
      'evidence:2:primary missing_path',
      'evidence:3:primary unmanaged_original',
      'evidence:5:photo missing_path',
      'entity:person:1:photo legacy_derivative',
      'entity:person:2:photo missing_path',
      `entity:vehicle:${vehicles[1]}:photo legacy_derivative`,
      `entity:vehicle:${vehicles[2]}:photo legacy_derivative`,
    ],
  );
  // Five of the nine entries are `original` or `missing_path`, and only evidence 1 has a path to
  // read. The unmanaged file and the three thumbnails get no descriptor.
  assert.deepEqual(
    descriptors.map(({ sourcePath }) => !!sourcePath),
    [true, false, false, false, false],
  );
  // Without `list`, evidence 3 makes the whole build fail. The line break in its name must appear
  // as a space in the message.
  await assert.rejects(inventoryOf(workspace), {
    code: 'REPORT_ORIGINAL_OWNERSHIP_INVALID',
    message: /^c \.txt is not/,
  });
  // Entries follow the order of the requested ids, not of the rows. Evidence 3 is outside this
  // selection, so the default refusal does not apply.
  const chosen = await inventoryOf(workspace, { selection: { evidenceIds: [5, 2], entities: [] } });
  assert.deepEqual(
    chosen.entries.map(({ evidenceId }) => evidenceId),
    [5, 2],
  );
});

test('a selection or a vehicle list that identifies nothing for certain is refused', async (t) => {
  const workspace = openOriginalsWorkspace(t);
  const [invalid, changed] = ['REPORT_ORIGINAL_IDENTITY_INVALID', 'REPORT_ORIGINAL_ASSOCIATION_CHANGED'];
  // A malformed selection, such as a repeated id or a person's key given as text, is invalid. A
  // well-formed one that matches no row counts as a changed association. The last list holds
  // distinct ids, so its length is refused and not a duplicate.
  const selections: [Partial<InventoryRequest['selection']>, code: string][] = [
    [{ evidenceIds: [1, 1] }, invalid],
    [{ entities: [{ entityType: 'person', entityKey: '1' }] }, invalid],
    [{ evidenceIds: [9] }, changed],
    [{ entities: [{ entityType: 'vehicle', entityKey: 'gone' }] }, changed],
    [{ evidenceIds: Array.from({ length: 50_001 }, (_, index) => index + 1) }, 'QEL_EXPORT_CAPACITY'],
  ];
  for (const [given, code] of selections) {
    await assert.rejects(inventoryOf(workspace, { selection: { evidenceIds: [], entities: [], ...given } }), {
      code,
    });
  }
  const same = '{"_qelEntityId":"v"}';
  // In turn: not a list, not parseable, an entry that is a number, one id used twice, and a
  // pictured vehicle whose id looks like a path.
  for (const json of ['{}', '[', '[1]', `[${same},${same}]`, '[{"_qelEntityId":"../x","photo":"data:"}]']) {
    workspace.db.db.prepare('UPDATE cases SET vehicles_json = ?').run(json);
    await assert.rejects(inventoryOf(workspace), { code: invalid }, json);
  }
  // The last bad vehicle list is still stored, but the owner check runs before the case is read,
  // so its own error is the one that surfaces.
  await assert.rejects(inventoryOf(workspace, { assertOwner: async () => {} }), /must be synchronous/);
});

test('the guard passes unrelated writes, and refuses a change of a selected row or its history', async (t) => {
  const workspace = openOriginalsWorkspace(t);
  const { addFile, insert, setPhoto, db } = workspace;
  addFile('a.txt');
  insert('case_people', {});
  // The first two alter a selected row; the last two only add to the audit log, which must count
  // as a change too.
  const changes = [
    () => db.db.exec("UPDATE evidence SET stored_name = 'b.txt' WHERE id = 1"),
    () => setPhoto('person', 1),
    () => audit(workspace, 'Case', 'Person photo updated', { entityType: 'person', entityKey: 1 }),
    () => audit(workspace, 'Custody', 'Physical evidence photo attached: a', { evidenceId: 1 }),
  ];
  // Each round builds a new inventory that already includes the earlier changes, so a refusal can
  // be due only to its own change.
  for (const change of changes) {
    const { assertCurrent } = await inventoryOf(workspace, {
      selection: { evidenceIds: [1], entities: 'all' },
    });
    // This write makes the guard read the association again, but the new item is not selected, so
    // the revision stays equal and the guard passes.
    insert('evidence', { item_type: 'physical' });
    assertCurrent();
    change();
    assert.throws(assertCurrent, { code: 'REPORT_ORIGINAL_ASSOCIATION_CHANGED' });
  }
});

// The first intake agrees with the recorded hash, the second names another hash, and the third
// file has no intake entry. A contradicting intake thus counts no more than an absent one.
test("a file's baseline comes from its intake only while it is the hash recorded there", async (t) => {
  const workspace = openOriginalsWorkspace(t);
  const ids = ['a', 'b', 'c'].map((name) => workspace.addFile(name));
  const [first = 0, second = 0] = ids;
  auditIntake(workspace, first, hashOf('a'));
  auditIntake(workspace, second, hashOf('other'));
  const { entries } = await inventoryOf(workspace);
  assert.deepEqual(
    entries.map(({ baseline }) => baseline.origin),
    ['verified_intake', 'recorded_origin_unknown', 'recorded_origin_unknown'],
  );
});

test("a party's baseline is only as good as its history", async (t) => {
  const [verified, unavailable] = ['valid verified_intake', 'unavailable verified_intake'];
  const person = { entityType: 'person', entityKey: 1 } as const;
  const row = (meta: unknown) => (workspace: OriginalsWorkspace) =>
    audit(workspace, 'Case', 'Person photo updated', meta);
  // The row points to the new path either way; only the audit entry, which ties the old path to
  // the new one under the same hash, tells a recorded move from an unrecorded one.
  function move(workspace: OriginalsWorkspace, fromPath: string, isRecorded: boolean) {
    const toPath = workspace.write('new/C-1/_entity-photos/person/1/photo.png');
    workspace.db.db.prepare('UPDATE case_people SET photo_original_path = ? WHERE id = 1').run(toPath);
    const edge = { version: 1, caseId: 1, ...person, fromPath, toPath, sha256: hashOf('photo') };
    if (isRecorded)
      audit(workspace, 'Storage', ENTITY_PHOTO_RELOCATION_MESSAGE, { entityPhotoRelocations: [edge] });
  }
  // Each change is aimed at the first of two people, and the second column shows how far the
  // damage spreads. An entry that names person 1 affects that person alone. One that cannot be
  // attributed, because it is empty, unparseable or oversized, makes both baselines unavailable.
  // The many rows name person 9, who is neither of the two, so their number alone does the harm.
  const cases: [
    string,
    (workspace: OriginalsWorkspace, path: string) => unknown,
    first: string,
    second: string,
  ][] = [
    ['untouched', () => {}, verified, verified],
    ['an old row without a revision', row(person), unavailable, verified],
    ['a row that names nobody', row({}), unavailable, unavailable],
    ['unparseable metadata', row('{'), unavailable, unavailable],
    ['oversized metadata', row({ ...person, filler: 'x'.repeat(65_536) }), unavailable, unavailable],
    ['a recorded move', (workspace, path) => move(workspace, path, true), verified, verified],
    [
      'an unrecorded move',
      (workspace, path) => move(workspace, path, false),
      'valid recorded_origin_unknown',
      verified,
    ],
    [
      'a replaced hash',
      ({ db }) =>
        db.db.prepare('UPDATE case_people SET photo_original_hash = ? WHERE id = 1').run(hashOf('other')),
      'conflicting recorded_origin_unknown',
      verified,
    ],
    [
      'too many rows',
      (workspace) => Array.from({ length: 2047 }, () => row({ ...person, entityKey: 9 })(workspace)),
      unavailable,
      unavailable,
    ],
  ];
  for (const [name, change, ...expected] of cases) {
    const workspace = openOriginalsWorkspace(t);
    // The array serves only to repeat the setup twice; the path kept is that of person 1, whose
    // row `move` and the replaced hash update.
    const [path = ''] = [1, 2].map(() => workspace.setPhoto('person', workspace.insert('case_people', {})));
    change(workspace, path);
    const { entries } = await inventoryOf(workspace);
    const found = entries.map(({ baseline }) => `${baseline.status} ${baseline.origin}`);
    assert.deepEqual(found, expected, name);
  }
});

// The asset is inserted with a path but no hash, so the origin can come only from the observation
// recorded afterwards.
test('a hash that was first observed later says so', async (t) => {
  const workspace = openOriginalsWorkspace(t);
  const filePath = workspace.write('C-1/_entity-photos/asset/1/a.png');
  const entityKey = workspace.insert('case_assets', { photo_original_path: filePath });
  const observed = { filePath, sha256: hashOf('a'), sizeBytes: 1, observedAt: isoNow(), reason: 'Old case' };
  const owner = { caseId: 1, entityType: 'asset', entityKey, label: 'Drill' } as const;
  workspace.db.recordEntityPhotoFirstObservation({ ...owner, ...observed, userId: 7, actor: 'Ana' });
  const { entries } = await inventoryOf(workspace);
  assert.equal(entries[0]?.baseline.origin, 'first_observed');
});
