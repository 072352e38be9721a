/*
 * Turns a draft into a finalized revision with a retained PDF. The draft and its attached original
 * are checked first, then the PDF is printed and written to a partial file, and
 * `storeStatementArtifact` is given that candidate along with the check and the database step that
 * belong to it. The draft as first read stays the yardstick throughout: `assertEligible` compares
 * the current record with it, so an edit made during printing isn't silently frozen.
 */
import { open } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import {
  assertSignedOriginalIsAttached,
  deriveFinalSignatureState,
} from '../../db/statements/statement-rules.ts';
import type { StatementRecord } from '../../shared/statements/statement-record.ts';
import { isoNow } from '../../shared/values/time.ts';
import {
  captureArtifactPathIdentity,
  hashFileWithWorker,
  inspectFileIdentity,
} from '../../utils/files/index.ts';
import type { PdfPrinter } from '../reports/pdf-printer.ts';
import { artifactName } from './artifact-paths.ts';
import type { StatementAuthority } from './fresh-authority.ts';
import { assertOriginalSnapshot, rehashOriginal, verifyStatementOriginal } from './retained-original.ts';
import { printStatement } from './statement-pdf-builder.ts';
import {
  assertStatementUnchanged,
  type Candidate,
  type CandidatePlace,
  statementChanged,
  storeStatementArtifact,
} from './store-artifact.ts';

interface Finalization {
  readonly statementId: number;
  readonly expectedEditVersion: unknown;
  readonly printer: Pick<PdfPrinter, 'printHtml'>;
}

/** Prints a draft, retains the PDF and freezes the revision. A refusal leaves the draft as it was. */
export async function finalizeStatementArtifact(
  authority: StatementAuthority,
  { statementId, expectedEditVersion, printer }: Finalization,
): Promise<StatementRecord> {
  const { db, dataDir } = authority;
  const draft = db.requireStatement(statementId);
  if (draft.status !== 'draft') throw new Error('Only a draft statement can be finalized.');
  assertSignedOriginalIsAttached(draft);
  // The caller must have seen the latest edit: with version 7 expected and 8 stored, nothing is
  // printed.
  if (expectedEditVersion !== draft.editVersion) throw statementChanged();
  db.assertCaseMutable(draft.caseId);
  const original = await verifyStatementOriginal(draft, dataDir);
  function assertEligible(): void {
    assertStatementUnchanged(authority, draft);
    if (original) assertOriginalSnapshot(original);
  }
  // Checking the original is asynchronous, so user, database and draft are tested again before the
  // printing starts.
  await authority.revalidate();
  assertEligible();

  const caseRecord = db.getStatementCase(draft.caseId);
  if (!caseRecord) throw new Error('Statement case not found.');
  // The PDF and the record carry one instant.
  const finalizedAt = isoNow();
  const { signatureStatus, signedAt } = deriveFinalSignatureState(draft.signatureMethod, finalizedAt);
  // A copy that shows the signature as it will stand after finalizing. `draft` itself must stay
  // untouched, because the comparison relies on it.
  const statement = { ...draft, signatureStatus, signedAt: signedAt ?? '' };
  const document = { caseRecord, statement, generatedAt: finalizedAt, settingsSnapshot: db.getSettings() };

  return storeStatementArtifact(authority, draft, {
    name: artifactName(draft, 'Statement'),
    assertEligible,
    async createCandidate(place) {
      // The print is awaited before `writeCandidate` is entered, so a failed print leaves no
      // partial file. The original is hashed again afterwards, to catch a change made while the
      // PDF was being produced.
      const candidate = await writeCandidate(place, await printStatement(printer, document));
      if (original) await rehashOriginal(original);
      return candidate;
    },
    changedMessage: 'Generated Statement PDF changed before publication.',
    reliesOn: original ? [original] : [],
    register: ({ relativePath, sizeBytes, sha256, actor }) =>
      db.finalizeStatementRevision(statementId, {
        expectedEditVersion,
        pdfRelativePath: relativePath,
        pdfSizeBytes: sizeBytes,
        pdfSha256: sha256,
        finalizedAt,
        actor,
      }),
  });
}

async function writeCandidate(
  { finalPath, assertReserved, own }: CandidatePlace,
  pdf: Uint8Array,
): Promise<Candidate> {
  if (!pdf.length) throw new Error('Generated Statement PDF is empty.');
  assertReserved();
  // Sits beside the final name, for example
  // ".STM-004_R01_Statement.pdf.4120.1700000000000.partial". The flag "wx" makes the opening fail
  // if that name exists, so no other file is overwritten.
  const path = join(dirname(finalPath), `.${basename(finalPath)}.${process.pid}.${Date.now()}.partial`);
  const handle = await open(path, 'wx');
  try {
    // Claimed before the first byte is written, so the caller knows of the file even if writing
    // fails.
    own(captureArtifactPathIdentity(path));
    await handle.writeFile(pdf);
    await handle.sync();
  } finally {
    await handle.close();
  }
  // Identity and hash are taken after the flush and the close, and the hash is read back from the
  // disk, so it describes what was really stored.
  const file = inspectFileIdentity(path);
  return { file, sizeBytes: pdf.length, sha256: await hashFileWithWorker(path) };
}
