/*
 * Exercises the evidence and custody repository on a test database, through its public methods and
 * the audit rows they leave. The tests cover how items get their type and condition, which writes
 * are refused, what a removal takes along, and how custody events are ordered and confirmed.
 * Methods that leave their audit row to the caller must run inside a transaction, so the tests
 * wrap them in `unaudited` or expect them to throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHECKED_AT, MISSING, sampleObservation } from '../../shared/custody/test-observation.ts';
import { openTestDatabase } from '../test-database.ts';
import { createEvidenceCustodyRepository } from './evidence-custody-repository.ts';

/**
 * Opens two cases, with the ids 1 and 2, so that a test can address an item through the wrong one.
 */
function openRepository() {
  const { unit, audit } = openTestDatabase({}, {});
  const repository = createEvidenceCustodyRepository(unit);
  // Adding an event asserts an open transaction and writes no audit row itself. The wrapper
  // supplies the transaction, so tests can call it directly.
  const addCustodyEvent: typeof repository.addCustodyEvent = (...event) =>
    unit.unaudited('test', () => repository.addCustodyEvent(...event));
  return { ...repository, addCustodyEvent, unit, audit };
}

test('the type of a new item follows its path, and its audit row follows the type', () => {
  const { addEvidence, listEvidence, audit } = openRepository();
  addEvidence(1, { originalName: ' a.pdf ', path: '/a.pdf', exportSelected: false });
  addEvidence(1, { originalName: 'b.pdf', storedName: 'c.pdf', path: '/c.pdf', itemType: 'evidence_file' });
  addEvidence(1, { originalName: 'Knife', path: '  ' });
  // The newest item comes first. A blank path makes an item physical, a given type is kept, and a
  // missing stored name is taken from the trimmed original name.
  assert.deepEqual(
    listEvidence(1).map((item) => [item.storedName, item.itemType, item.exportSelected]),
    [
      ['Knife', 'physical', 1],
      ['c.pdf', 'evidence_file', 1],
      ['a.pdf', 'file', 0],
    ],
  );
  // The audit rows are in the order of recording, the reverse of the list above.
  assert.deepEqual(audit(), [
    'File added: a.pdf',
    'Evidence file added: b.pdf',
    'Physical evidence added: Knife',
  ]);
});

test('a physical item keeps its note and the first condition that was recorded', () => {
  const { addPhysicalEvidence, listEvidence, unit } = openRepository();
  addPhysicalEvidence(1, { originalName: 'Knife', category: 'Weapon', notes: 'In a bag', condition: 'Bent' });
  addPhysicalEvidence(1, { originalName: 'Glove', condition: '  ' });
  // Item 1 is the knife, which already has the condition 'Bent'. This later audit row names
  // another condition for it and must not win.
  const meta = { evidenceId: 1, condition: 'New' };
  unit.addLog({
    level: 'Audit',
    category: 'Custody',
    caseId: 1,
    message: 'Physical evidence item added: x',
    meta,
  });
  // The glove's blank condition reads back as null, not as an empty string.
  assert.deepEqual(
    listEvidence(1).map((item) => [item.docType, item.note, item.conditionAtIntake]),
    [
      ['', '', null],
      ['Weapon', 'In a bag', 'Bent'],
    ],
  );
});

test('an item is changed only through its own case, and its baseline never', () => {
  const { addEvidence, removeEvidenceWithAudit, updateEvidence, setEvidenceHash, unit } = openRepository();
  const id = addEvidence(1, { path: '/a.pdf', docType: 'EVD' });
  assert.throws(
    () => removeEvidenceWithAudit({ caseId: 2, evidenceId: id }, 'Ana'),
    /not found in the requested case/,
  );
  unit.unaudited('test', () => {
    // A case that does not own the item changes no row and gets 0 back, whereas the removal above
    // throws.
    assert.equal(updateEvidence(2, id, { doc_type: 'IMG' }), 0);
    setEvidenceHash(id, 'a'.repeat(64));
    // The first hash is the baseline, so a second, different one is refused even within a
    // transaction.
    assert.throws(() => setEvidenceHash(id, 'b'.repeat(64)), /SHA-256 is immutable/);
    // No item has the id 9, and a missing item must raise an error of its own rather than pass as
    // a write without effect.
    assert.throws(() => setEvidenceHash(9, 'b'.repeat(64)), /while creating its integrity baseline/);
  });
});

test('a removed item takes its links along, and the log counts them', () => {
  const { addEvidence, removeEvidenceWithAudit, unit } = openRepository();
  const [gone, kept] = [addEvidence(1, { path: '/a.pdf' }), addEvidence(1, { path: '/b.pdf' })];
  // Links a and b point to the removed item, from either end, in two cases and with two spellings
  // of the type. Link c has the same number as its source but belongs to a person, so it must
  // stay.
  unit.db.exec(`
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id) VALUES
      ('a', '1', 'file', '${gone}', 'person', '7'), ('b', '2', 'person', '7', 'Evidence', '${gone}'),
      ('c', '1', 'person', '${gone}', 'file', '${kept}')`);
  removeEvidenceWithAudit({ caseId: 1, evidenceId: gone }, 'Ana');
  assert.deepEqual(unit.db.prepare('SELECT id FROM case_entity_links').pluck().all(), ['c']);
  const meta = unit.db.prepare('SELECT meta_json FROM logs ORDER BY id DESC LIMIT 1').pluck().get();
  assert.equal(JSON.parse(String(meta)).removedLinkCount, 2);
});

test('a write that leaves its audit row to the caller is refused outside a transaction', () => {
  const { unit } = openTestDatabase({});
  const repository = createEvidenceCustodyRepository(unit);
  // Adding an item works outside a transaction because it writes its own audit row.
  const id = repository.addEvidence(1, {});
  // The arguments are as small as possible, since the check for a transaction has to fail before
  // any of them matters.
  const writes = [
    () => repository.updateEvidence(1, id, {}),
    () => repository.lockEvidence(1, id),
    () => repository.unlockEvidence(1, id),
    () => repository.setEvidenceHash(id, 'a'.repeat(64)),
    () => repository.setEvidenceVerification(id, {}),
    () => repository.setEvidenceFlags(id, []),
    () => repository.setEvidenceMedia(id, {}),
    () => repository.setEvidenceNote(id, ''),
    () => repository.addCustodyEvent(id, {}),
  ];
  // The source text of the function serves as the message, so a failure names the method that was
  // not refused.
  for (const write of writes) assert.throws(write, /needs a transaction/, String(write));
});

test('a hash is not recorded for an item that was renamed while its file was read', () => {
  const { addEvidence, recordEvidenceHash, listEvidence } = openRepository();
  const key = { caseId: 1, evidenceId: addEvidence(1, { path: '/new.pdf' }) };
  // The hash was computed for /old.pdf but the item now has /new.pdf, so the hash would describe
  // another file than the record.
  assert.throws(
    () => recordEvidenceHash(key, { path: '/old.pdf', hash: 'a'.repeat(64) }, 'Ana'),
    /changed during verification/,
  );
  assert.equal(listEvidence(1)[0]?.sha256Hash, null);
});

test('custody events of one moment are ordered by id, and an item in custody always has a custodian', () => {
  const { addEvidence, addCustodyEvent, listCustodyEvents, getLatestCustodyEvent } = openRepository();
  const id = addEvidence(1, {});
  addCustodyEvent(id, { actor: 'Ana', createdAt: CHECKED_AT });
  // Both events have the same time, so only the id can tell which is the latest.
  const last = addCustodyEvent(id, { actor: 'Ana', createdAt: CHECKED_AT, resultingState: 'transferred' });
  // The first event names no custodian and leaves the item in custody, so its actor is shown.
  // After 'transferred' nobody is assumed.
  assert.deepEqual(
    listCustodyEvents(id).map((event) => event.toCustodian),
    ['Ana', null],
  );
  assert.equal(getLatestCustodyEvent(id)?.id, last);
});

test("a custody event's check of the file is the file's last check", () => {
  const { addEvidence, addCustodyEvent, listEvidence } = openRepository();
  const id = addEvidence(1, { path: '/a.pdf', itemType: 'evidence_file' });
  // No audit row is written here. The item's last result comes from the event's details alone,
  // although the event itself would show no confirmed observation.
  const resultAfter = (integrity: object) => {
    addCustodyEvent(id, { details: { integrity } });
    return listEvidence(1)[0]?.lastVerifyResult;
  };
  assert.equal(resultAfter(sampleObservation(MISSING, true)), 'missing');
  // The result must still be 'missing' afterwards. A finding other than match, mismatch or missing
  // would leave the earlier result as it is.
  assert.equal(resultAfter(sampleObservation({ ...MISSING, readOutcome: 'unreadable' }, true)), 'missing');
  assert.equal(resultAfter(sampleObservation()), 'match');
});

test("a custody event shows an observation only if the event's audit row confirms it", () => {
  const { addEvidence, addCustodyEvent, listCustodyEvents, getLatestCustodyEvent, unit } = openRepository();
  const matched = { integrity: sampleObservation() };
  const exception = { acknowledged: true, reason: 'Lost', actor: 'Ana', userId: 1, recordedAt: CHECKED_AT };
  // Builds details whose observation needs an exception, along with a valid exception in which
  // single fields can be replaced to spoil it.
  const excused = (change: object) => ({
    integrity: sampleObservation(MISSING, true),
    integrityException: { ...exception, ...change },
  });
  const older = { integrity: { version: 1, scope: 'primary_only' } };
  // Each object in auditRows holds only what differs from a fully matching audit row, so {} stands
  // for one that agrees and an empty list for no row at all. For the needless exception, `matched`
  // is spread last and replaces the observation but leaves the exception in place.
  const rows: [what: string, details: { integrity: object }, auditRows: object[], isShown: boolean][] = [
    ['one audit row', matched, [{}], true],
    ['two equal rows', matched, [{}, {}], true],
    ['a version 1 record', older, [{ observationSchema: 'custody_primary_v1' }], true],
    ['an acknowledged exception', excused({}), [{}], true],
    ['no audit row', matched, [], false],
    ['a row without a schema', matched, [{ observationSchema: undefined }], false],
    ['a row for another item', matched, [{ evidenceId: 99 }], false],
    ['a row that differs between equal ones', matched, [{}, { extra: 1 }, {}], false],
    ['another observation', matched, [{ integrity: sampleObservation({ observedSize: 1 }) }], false],
    ['another event type', matched, [{ eventType: 'released' }], false],
    ['another exception', excused({}), [excused({ reason: 'Stolen' })], false],
    ['a missing exception', { integrity: sampleObservation(MISSING, true) }, [{}], false],
    ['a needless exception', { ...excused({}), ...matched }, [{}], false],
    ['a reason that is too long', excused({ reason: 'x'.repeat(2001) }), [{}], false],
    ['an exception by someone else', excused({ actor: 'Bo' }), [{}], false],
  ];
  const auditRow = {
    level: 'Audit',
    category: 'Custody',
    caseId: 1,
    message: 'Custody event [received] recorded: a',
  } as const;
  // This row has the right case, category and message but broken JSON. It stays in the log during
  // all the rows below, so each read also proves that such metadata is skipped without an error.
  unit.db
    .prepare(
      "INSERT INTO logs (ts, level, category, case_id, message, meta_json) VALUES ('', :level, :category, :caseId, :message, '{broken')",
    )
    .run(auditRow);
  for (const [what, details, auditRows, isShown] of rows) {
    const evidenceId = addEvidence(1, {});
    const custodyEventId = addCustodyEvent(evidenceId, { actor: 'Ana', details });
    const envelope = {
      observationSchema: 'custody_multi_v2',
      evidenceId,
      custodyEventId,
      eventType: 'received',
    };
    // The change is spread last, so it overrides both the envelope and the copied details.
    for (const change of auditRows)
      unit.addLog({ ...auditRow, meta: { ...envelope, ...details, ...change } });
    const event = getLatestCustodyEvent(evidenceId);
    // The details come back unchanged in every row of the table; only the integrity is withheld
    // when the audit row does not confirm it.
    assert.deepEqual([event?.details, event?.integrity], [details, isShown ? details.integrity : null], what);
    // Each item has a single event, so the list must equal the latest event. This compares reading
    // the envelopes of a whole chain with reading those of one event.
    assert.deepEqual(listCustodyEvents(evidenceId), [event], what);
  }
});
