/*
 * Runs the statement repository against a test database and checks the life of a statement: draft,
 * finalized or voided revision, signed copy, amendment. The helpers from `open` share one
 * repository, and finalizing passes on the edit version of the record it is given, so an outdated
 * record is enough to provoke a conflict. Refusals are followed in several tests by reading the
 * statement again, to show that nothing was written.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StatementRecord } from '../../shared/statements/statement-record.ts';
import { openTestDatabase } from '../test-database.ts';
import { createStatementRepository } from './statement-repository.ts';

const HASH = 'ab'.repeat(32);
/**
 * Has what finalizing demands. Other tests override single fields of it, so that a refusal can
 * come only from the field they changed.
 */
const COMPLETE = {
  providerName: 'Mia Holt',
  statementForm: 'Witness',
  takenAt: '2025-03-04T09:15-05:00',
  bodyHtml: '<p>I saw a van.</p>',
  signatureMethod: 'wet_signature',
};
/**
 * The hash is given in upper case, while the amendment below expects `previousPdfSha256` in lower
 * case: it is normalized when stored.
 */
const PDF = { pdfRelativePath: 'a.pdf', pdfSizeBytes: 9, pdfSha256: HASH.toUpperCase(), actor: 'Ana' };
const COPY = {
  relativePath: 's.pdf',
  mimeType: 'APPLICATION/PDF',
  sizeBytes: 5,
  sha256: HASH,
  signedAt: '2025-03-05T10:00+02:00',
};
const CONFLICT = { code: 'QEL_STATEMENT_EDIT_CONFLICT' };

/**
 * Sets up two cases. The first is on hold, which doesn't keep its statements from being edited;
 * the second serves to show what is kept apart by case.
 */
function open() {
  const { db, unit, audit } = openTestDatabase({ status: 'On Hold' }, {});
  const repo = createStatementRepository(unit);
  const draft = (content: object = {}) => repo.createStatementDraft(1, { ...COMPLETE, ...content });
  const finalize = ({ id, editVersion }: StatementRecord) =>
    repo.finalizeStatementRevision(id, { ...PDF, expectedEditVersion: editVersion });
  return { db, audit, repo, draft, finalize };
}

test('voided numbers and revisions are not given again, and an amendment names the PDF it supersedes', () => {
  const { repo, draft, finalize, audit } = open();
  repo.voidStatementDraft(draft().id, { expectedEditVersion: 1 });
  const first = repo.appendStatementWetSignedCopy(finalize(draft()).id, COPY);
  assert.deepEqual([first.signatureStatus, first.signedAt], ['signed_wet', COPY.signedAt]);
  assert.throws(() => repo.appendStatementWetSignedCopy(first.id, COPY), /already attached to this/);

  const second = repo.createStatementAmendment(first.id);
  assert.throws(() => repo.createStatementAmendment(first.id), /Only the latest finalized/);
  assert.throws(() => repo.createStatementAmendment(second.id), /Only a finalized statement can/);
  repo.voidStatementDraft(second.id, { expectedEditVersion: '1', reason: ' Mistake ' });
  // With revision 2 voided, the finalized revision 1 can be amended again. The new draft becomes
  // revision 3, because a voided number stays used.
  const third = repo.createStatementAmendment(first.id, { actor: 'Ben' });
  const fresh = {
    status: 'draft',
    signatureStatus: 'none',
    signedAt: '',
    pdfSha256: '',
    signedCopySizeBytes: null,
  };
  const unsigned = { takenAt: '', signatureMethod: '', signerName: '' };
  const chain = { supersedesId: first.id, previousPdfSha256: HASH, createdBy: 'Ben' };
  // Spreading `third` first limits the comparison to the fields named after it. Later spreads win:
  // `unsigned` replaces the `takenAt` and `signatureMethod` of `COMPLETE`, so an amendment keeps
  // the text and provider but must be dated and signed anew.
  assert.deepEqual(third, { ...third, ...COMPLETE, ...fresh, ...unsigned, ...chain });

  assert.deepEqual(repo.getStatement(first.id), first);
  // The newest statement and revision come first. Status and void reason are joined without a
  // space, hence "voidedMistake", which also shows that the reason was trimmed.
  assert.deepEqual(
    repo
      .listStatements(1)
      .map((one) => `${one.statementLabel}/${one.revisionNumber} ${one.status}${one.voidReason}`),
    ['STM-002/3 draft', 'STM-002/2 voidedMistake', 'STM-002/1 finalized', 'STM-001/1 voided'],
  );
  assert.equal(repo.countDraftStatements(1), 1);
  assert.equal(repo.createStatementDraft(2, {}).statementLabel, 'STM-001');
  // The entry cut off at the end belongs to the draft of case 2. The refused calls above left no
  // entry.
  assert.deepEqual(audit().slice(0, -1), [
    'Statement STM-001 created',
    'Statement draft STM-001 revision 1 voided',
    'Statement STM-002 created',
    'Statement STM-002 revision 1 finalized',
    'Wet-signed copy attached to STM-002 revision 1',
    'Amendment STM-002 revision 2 created',
    'Statement draft STM-002 revision 2 voided',
    'Amendment STM-002 revision 3 created',
  ]);
});

test('of two users in one draft, the second is refused and overwrites nothing', () => {
  const { repo, draft, finalize, audit } = open();
  const seen = draft({ location: 'Dock' });
  // Covers four treatments: the title is trimmed, the body keeps its spaces, an empty location
  // clears the old one, and a null `takenAt` leaves the stored time alone, which is why `changed`
  // doesn't list it.
  const patch = { title: ' Van ', bodyHtml: ' new ', location: '', takenAt: null, expectedEditVersion: 1 };
  const saved = repo.updateStatementDraft(seen.id, patch);
  const changed = {
    title: 'Van',
    bodyHtml: ' new ',
    location: '',
    editVersion: 2,
    updatedAt: saved.updatedAt,
  };
  assert.deepEqual(saved, { ...seen, ...changed });

  assert.throws(() => repo.updateStatementDraft(seen.id, patch), CONFLICT);
  assert.throws(() => repo.updateStatementDraft(seen.id, { title: 'No version' }), CONFLICT);
  assert.throws(() => repo.voidStatementDraft(seen.id, { expectedEditVersion: 1 }), CONFLICT);
  assert.throws(() => finalize(seen), CONFLICT);
  assert.deepEqual(repo.getStatement(seen.id), saved);
  // The only entry is that of the creation: neither the successful save nor the refused calls are
  // audited.
  assert.equal(audit().length, 1);

  finalize(saved);
  assert.throws(() => repo.updateStatementDraft(seen.id, { expectedEditVersion: 2 }), CONFLICT);
});

test('an entered time is stored as entered, and only if it exists and has an offset', () => {
  const { draft } = open();
  for (const takenAt of ['2025-03-04T09:15+02:00', '2024-02-29T09:15:30.25Z']) {
    assert.equal(draft({ takenAt }).takenAt, takenAt);
  }
  // In turn: no offset, a day that February lacks, an hour past 23, and four decimals of a second,
  // where the two in "30.25" above were accepted.
  for (const takenAt of [
    '2025-03-04T09:15',
    '2025-02-30T09:15Z',
    '2025-03-04T25:00Z',
    '2025-03-04T09:15:30.2500Z',
  ]) {
    assert.throws(() => draft({ takenAt }), /taken_at must be a valid ISO 8601/, takenAt);
  }
});

test('an incomplete draft is not finalized', () => {
  const { draft, finalize, repo } = open();
  // A draft may be saved with any of these gaps; only finalizing refuses them. "constructor" is a
  // name every plain object inherits, so looking the method up carelessly would find it. The last
  // bodies have markup but no text of the statement: blanks, a script, and a heading left from a
  // template.
  for (const [content, refusal] of [
    [{ providerName: ' ' }, /provider is required/],
    [{ statementForm: '' }, /type is required/],
    [{ takenAt: '' }, /taken_at must be/],
    [{ signatureMethod: 'constructor' }, /Select a Statement signature method/],
    [{ signatureMethod: 'external_signed' }, /requires a trusted attached original/],
    [{ signatureMethod: 'typed_acknowledgment' }, /Signer name is required/],
    [{ bodyHtml: '<p>&NBSP;</p><div><br></div>' }, /text is required/],
    [{ bodyHtml: '<script>never printed</script>' }, /text is required/],
    [{ bodyHtml: '<h3><span data-note-template-scaffold="1">Account</span></h3>' }, /text is required/],
  ] as const) {
    const incomplete = draft(content);
    assert.throws(() => finalize(incomplete), refusal);
    assert.deepEqual(repo.getStatement(incomplete.id), incomplete);
  }
});

test('the signature method decides the final signature state', () => {
  const { draft, finalize, repo } = open();
  const typed = finalize(draft({ signatureMethod: 'typed_acknowledgment', signerName: 'Mia' }));
  // A typed acknowledgment counts as signed at the moment of finalizing. A refusal to sign gets no
  // time and can't receive a signed copy later.
  assert.deepEqual([typed.signatureStatus, typed.signedAt], ['acknowledged', typed.finalizedAt]);
  const declined = finalize(draft({ signatureMethod: 'declined' }));
  assert.deepEqual([declined.signatureStatus, declined.signedAt], ['declined', '']);
  assert.throws(() => repo.appendStatementWetSignedCopy(declined.id, COPY), /awaiting a wet signature/);
});

test('a provider link names a person of the same case, and outlives that person', () => {
  const { db, draft, repo } = open();
  db.exec("INSERT INTO case_people (id, case_id, first_name) VALUES (7, 1, 'Mia'), (8, 2, 'Tom')");
  // "7e0" equals 7 when converted to a number, yet is refused, so an id must be written in digits.
  // Person 8 exists, but in case 2.
  for (const [providerEntityType, providerEntityId, message] of [
    ['asset', '7', /only be linked to a person/],
    ['person', '', /Choose a person/],
    ['person', '7e0', /not in this case/],
    ['person', '8', /not in this case/],
  ] as const) {
    assert.throws(() => draft({ providerEntityType, providerEntityId }), message);
  }
  // The id is stored as "7". After the person is deleted, a save that doesn't mention the link
  // still succeeds and keeps it, whereas a newly given id is checked again.
  const { id } = draft({ providerEntityType: 'person', providerEntityId: '007' });
  db.exec('DELETE FROM case_people WHERE id = 7');
  assert.equal(repo.updateStatementDraft(id, { title: 'x', expectedEditVersion: 1 }).providerEntityId, '7');
  assert.throws(
    () => repo.updateStatementDraft(id, { providerEntityId: 8, expectedEditVersion: 2 }),
    /not in this/,
  );
});

test('the statements of an archived case can be read but not changed', () => {
  const { db, draft, finalize, repo } = open();
  const one = draft();
  db.exec("UPDATE cases SET archived = 1, status = 'Archived'");
  for (const change of [
    draft,
    () => finalize(one),
    () => repo.updateStatementDraft(one.id, { expectedEditVersion: 1 }),
  ]) {
    assert.throws(change, /Archived cases are read-only/);
  }
  assert.deepEqual(repo.listStatements(1), [one]);
});

test('a save may follow an unanswered save, unless someone else has written since', () => {
  const { db, repo, draft } = open();
  const { id } = draft();
  // Expects version 1 each time, like an editor that never received the answer to its first save.
  // Only `followsSaveId` can then show that the newer version is its own.
  const save = (saveId: string, followsSaveId?: string) =>
    repo.updateStatementDraft(id, { title: saveId, saveId, followsSaveId, expectedEditVersion: 1 });
  save('first');
  // The stored version is 2 by now, and the last save was "first", not "refused", so this counts
  // as someone else's write.
  assert.throws(() => save('theirs', 'refused'), CONFLICT);
  assert.equal(save('second', 'first').title, 'second');
  db.exec('UPDATE case_statements SET edit_version = edit_version + 1'); // A save by another process.
  // "second" is still the last save id known, but the version has moved on without it, so naming
  // it no longer helps.
  assert.throws(() => save('third', 'second'), CONFLICT);
});
