/** The files that a user brings to a statement. Their paths come from the host's own dialogs. */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { withoutTrailingDots } from '../../shared/safe-name.ts';
import {
  type StatementRecord,
  type StoredStatement,
  statementDraftContent,
} from '../../shared/statements/statement-record.ts';
import {
  assertArtifactPathIdentity,
  type CaptureDescriptor,
  captureArtifactPathIdentity,
  copyFileAndHashWithWorker,
  type PickedPath,
  takeInOriginal,
} from '../../utils/files/index.ts';
import {
  buildManagedStatementCaseDirectory,
  ensureManagedDirectory,
  sanitizeSegment,
} from '../../utils/storage/managed-storage.ts';
import { artifactName, relativeArtifactPath } from './artifact-paths.ts';
import type { StatementAuthority } from './fresh-authority.ts';
import {
  assertStatementUnchanged,
  type Candidate,
  type CandidatePlace,
  storeStatementArtifact,
} from './store-artifact.ts';

/** Outside Windows, a name holds 255 bytes of UTF-8, not 255 characters. */
const MAX_NAME_BYTES = 255;

/** Takes a file in as the retained original of a new draft. */
export async function importAttachedStatement(
  { db, dataDir, revalidate, assertCurrent }: StatementAuthority,
  {
    caseId,
    sourcePath,
    payload,
  }: { readonly caseId: number; readonly sourcePath: PickedPath; readonly payload: unknown },
): Promise<StoredStatement> {
  const originalName = basename(sourcePath);
  if (!originalName || !existsSync(sourcePath)) throw new Error('Statement source file was not found.');
  // Refuses before any folder is made; the check is repeated in `assertCurrent` below, as the case
  // may change while the file is copied.
  db.assertCaseMutable(caseId);
  const directory = ensureManagedDirectory(
    join(buildManagedStatementCaseDirectory(dataDir, caseId), 'originals'),
  );
  // Must follow the creation of the folder: this identity is what later shows whether the folder
  // at this path is still the same one.
  const folder = captureArtifactPathIdentity(directory);

  const outcome = await takeInOriginal({
    kind: 'statement-original',
    db,
    dataDir,
    caseId,
    source: { path: sourcePath },
    finalPath: join(directory, storedNameOf(originalName)),
    revalidate,
    // Joins three conditions: same user and database, a case that may still be changed, and the
    // same target folder. The inner `assertCurrent()` is the one from the authority, not this
    // method, because a method in an object literal puts no name in scope; so there is no
    // recursion.
    assertCurrent() {
      assertCurrent();
      db.assertCaseMutable(caseId);
      assertArtifactPathIdentity(folder);
    },
    // Path, size and hash come from the file that was taken in, not from the user's source. The
    // actor is asked for again here, so a draft isn't registered for a user whose authority has
    // ended.
    register: ({ path, sizeBytes, sha256 }) =>
      db.createAttachedStatementDraft(caseId, {
        ...statementDraftContent(payload),
        originalRelativePath: relativeArtifactPath(dataDir, path),
        originalName,
        originalMime: 'application/octet-stream',
        originalSizeBytes: sizeBytes,
        originalSha256: sha256,
        actor: assertCurrent().actor,
      }),
    receiptId: ({ id }) => `statement:${id}`,
  });
  // Any status but "registered" means that no draft can be returned, so the error in the outcome
  // is passed on. Incomplete clean-up is no failure: the draft exists, and the flag is added only
  // in that case.
  if (outcome.status !== 'registered') throw outcome.error;
  return outcome.cleanupIncomplete ? { ...outcome.result, cleanupIncomplete: true } : outcome.result;
}

/**
 * Builds a unique name that fits the byte limit. The UUID and underscore take 37 bytes, which
 * leaves 218. A cleaned name of 100 three-byte characters would make 337 bytes, so characters are
 * dropped from the end until 72 remain, 253 bytes in all. The user's full name is kept separately
 * in `originalName`.
 */
function storedNameOf(originalName: string): string {
  // Spreading splits the text by code point, so `pop` never leaves half of a surrogate pair
  // behind.
  const characters = [...`${randomUUID()}_${sanitizeSegment(originalName, 'statement')}`];
  while (Buffer.byteLength(characters.join('')) > MAX_NAME_BYTES) characters.pop();
  // Comes after the cut, because shortening can expose a dot at the end.
  return withoutTrailingDots(characters.join(''));
}

/** Retains the scan of a revision that was signed on paper. The revision's own PDF stays as it is. */
export async function appendWetSignedStatementCopy(
  authority: StatementAuthority,
  {
    statementId,
    sourcePath,
    signedAt,
  }: { readonly statementId: number; readonly sourcePath: PickedPath; readonly signedAt: unknown },
): Promise<StatementRecord> {
  // The extension is tested first, so a file with another extension is never opened.
  if (extname(sourcePath).toLowerCase() !== '.pdf' || !(await isPdf(sourcePath)))
    throw new Error('The wet-signed Statement copy must be a PDF.');
  const statement = authority.db.requireStatement(statementId);
  if (statement.status !== 'finalized' || statement.signedCopySha256) {
    throw new Error('The Statement is no longer eligible for a wet-signed copy.');
  }
  return storeStatementArtifact(authority, statement, {
    name: artifactName(statement, 'Signed'),
    // Judges the record as it is now, since the one read above says nothing about a copy that was
    // attached in the meantime.
    assertEligible() {
      const current = assertStatementUnchanged(authority, statement);
      if (current.signedCopySha256) throw new Error('A wet-signed copy is already attached.');
    },
    createCandidate: (place) => copyToCandidate(place, sourcePath),
    changedMessage: 'The wet-signed Statement copy changed before registration.',
    register: (stored) =>
      authority.db.appendStatementWetSignedCopy(statementId, {
        ...stored,
        mimeType: 'application/pdf',
        signedAt,
      }),
  });
}

/** By its content: any file can be called ".pdf", and a signed copy can't be replaced. */
async function isPdf(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    // Looks for the marker anywhere in the first 1024 bytes, so a few bytes ahead of it do no
    // harm. A shorter file fills only part of the buffer, and `bytesRead` limits the search to
    // that part; an empty file gives false.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(1024), 0, 1024, 0);
    return buffer.subarray(0, bytesRead).includes('%PDF-');
  } finally {
    await file.close();
  }
}

/** Keeps the copy unpublished. The default publication uses hard links, and one left by a crash would block a purge. */
async function copyToCandidate({ finalPath, own }: CandidatePlace, sourcePath: string): Promise<Candidate> {
  let copy: CaptureDescriptor | undefined;
  const { hash, sizeBytes } = await copyFileAndHashWithWorker(sourcePath, finalPath, {
    // Replaces the default publication: it notes the captured file, hands its identity to `own`,
    // and reports nothing as published by returning an empty list.
    publishCapturedFiles([capture]) {
      copy = capture;
      if (copy) own(copy.candidateIdentity.identity);
      return [];
    },
  });
  // `copy` is set only inside the callback, so it is still undefined if no captured file was
  // passed in.
  if (!copy) throw new Error('The wet-signed Statement copy could not be made.');
  return { file: copy.candidateIdentity, sha256: hash, sizeBytes };
}
