/*
 * Walks one case through a purge and then gives its number to a new case. The purge saves the
 * highest numbers before it deletes the rows, and later statements, packages and revisions must
 * count on from them. The steps build on each other, down to the row ids.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeCaseNumberingSettings } from '../shared/settings/case-numbering.ts';
import { createCaseNumbers } from './cases/case-number.ts';
import { createPurgeRecords } from './cases/purge/purge-records.ts';
import { keepGivenNumbers } from './given-numbers.ts';
import { createPackageRecords } from './packages/package-records.ts';
import { createStatementRepository } from './statements/statement-repository.ts';
import { openTestDatabase } from './test-database.ts';

test('the numbers of a purged case are not given again, also in a case that takes its number', () => {
  const caseNo = 'CASE-0007';
  const { db, unit } = openTestDatabase({ case_no: caseNo }, { case_no: 'CASE-0003' });
  const { createStatementDraft, finalizeStatementRevision, createStatementAmendment } =
    createStatementRepository(unit);
  const { createPackage, listPackages } = createPackageRecords(unit);
  const content = {
    providerName: 'Mia',
    statementForm: 'Witness',
    takenAt: '2025-03-04T09:15Z',
    bodyHtml: 'A',
  };
  const finalize = (caseId: number) => {
    const draft = createStatementDraft(caseId, { ...content, signatureMethod: 'wet_signature' });
    const pdf = { pdfRelativePath: 'a.pdf', pdfSizeBytes: 9, pdfSha256: 'ab'.repeat(32) };
    return finalizeStatementRevision(draft.id, { ...pdf, expectedEditVersion: 1 });
  };
  // Makes statements 1 and 2, revision 2 of the latter, and package version 1.
  finalize(1);
  createStatementAmendment(finalize(1).id);
  createPackage(1, { filePath: 'a.zip' });

  // The numbers are read from the case's own rows, so they must be kept before these are deleted.
  unit.runPurgeTransaction(() => {
    keepGivenNumbers(db, { caseId: 1 });
    createPurgeRecords(unit).deleteCaseRecords(1);
    unit.addLog({ message: 'Case purged' });
  });
  const numbering = normalizeCaseNumberingSettings({ yearFormat: 'none' });
  // Only CASE-0003 is left in `cases`, so 8 can come only from the kept 7.
  assert.equal(createCaseNumbers(unit).generateCaseNumber(numbering), 'CASE-0008');

  db.prepare('INSERT INTO cases (id, case_no) VALUES (9, ?)').run(caseNo);
  assert.equal(finalize(9).statementLabel, 'STM-003');
  createPackage(9, { filePath: 'b.zip' });
  assert.equal(listPackages(9)[0]?.version, 2);
  db.prepare('INSERT INTO given_numbers VALUES (?, ?, 2)').run(caseNo, 'revision of statement 3'); // By a restore.
  // Row 4 is the new case's statement, after three purged rows. Its own revision is 1, but the
  // kept 2 is higher.
  assert.equal(createStatementAmendment(4).revisionNumber, 3);
});
