/**
 * Publishes one file at the destination that the user approved. The journal's phases, what stands beside the
 * destination after each, and what recovery does if the process ends there:
 *
 *   declared    perhaps the hidden candidate; recovery removes it, and never touches the final name
 *   prepared    the verified candidate, or the output itself; recovery removes a candidate, and keeps and reports an output
 *   published   the output, and a replaced file under a hidden name; kept and reported, as it may have no audit row
 *   registered  the output, read back and audited; the replaced file is gone; recovery removes the journal
 *   complete    the same
 *
 * Once the output has its final name, a failure ends in a receipt instead of an exception. The one exception: an
 * unverified replacement is undone.
 */
import { randomUUID } from 'node:crypto';
import { codeOf, QelError } from '../../shared/errors.ts';
import type { ExportPublicationReceipt, VerificationOutcome } from '../../shared/outputs/saved-output.ts';
import { isoNow } from '../../shared/values/time.ts';
import {
  type ArtifactPathIdentity,
  assertFileIdentity,
  createIntegrityPublicationJournal,
  type FileIdentityRecord,
  flagsOf,
  isFileUnchanged,
  removeFileSync,
  renamePathSync,
  runFileJob,
} from '../../utils/files/index.ts';
import { withHidden } from '../../utils/hidden.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { bindPublicationChecks } from './export-guard.ts';
import { type PlacedOutput, placeOutput } from './place-output.ts';
import {
  acceptPublicationRequest,
  invalidPublication,
  isIdentifier,
  type PublicationRequest,
} from './publication-request.ts';

const log = logFor('outputs');

/** `publishedIdentity` is non-enumerable, so it reaches neither the page nor an audit row. */
export type PublishedOutput = ExportPublicationReceipt & {
  readonly publishedIdentity: ArtifactPathIdentity | undefined;
};

export async function publishExportOutput(given: PublicationRequest): Promise<PublishedOutput> {
  const request = acceptPublicationRequest(given);
  const { operation, output, includedScope, qualifications } = request;
  const { finalPath: path, sha256, sizeBytes } = output;
  const facts = { path, outputId: randomUUID(), operationId: operation.id, includedScope, qualifications };
  const startedAt = isoNow();
  const { assertAuthority, assertMayContinue, refresh } = bindPublicationChecks(
    request,
    'Export publication was canceled.',
  );
  const journal = createIntegrityPublicationJournal(operation);

  const placed = await placeOutput(request, { journal, assertMayContinue, refresh });
  const { file, previous } = placed;
  let outcome: VerificationOutcome = 'unavailable';
  let completedAt: string | undefined;
  let isRecorded = false;
  let leftovers: Pick<ExportPublicationReceipt, 'partial' | 'cleanupIncomplete' | 'workerDrainIncomplete'> =
    {};
  try {
    if (!file) throw placed.failure;
    outcome = placed.isProvenByRename ? 'match' : await readBack(file, request);
    assertFileIdentity(file);
    completedAt = isoNow();
    if (placed.failure) throw placed.failure;
    if (outcome !== 'match') throw new Error('Saved output readback did not match.');

    assertAuthority();
    if (previous) removeFileSync(previous.path, { verify: () => assertFileIdentity(previous.identity) });

    await refresh();
    assertMayContinue();
    assertFileIdentity(file);
    const { receiptId } = request.audit({ ...facts, sha256, sizeBytes, startedAt, completedAt });
    if (!isIdentifier(receiptId)) throw invalidPublication();
    isRecorded = true;
    journal.markRegistered({ receiptId, receiptHash: sha256 });
    assertAuthority();
    assertFileIdentity(file);
    journal.markComplete();
  } catch (failure) {
    operation.retain();
    log.warn('An output was published, but its publication did not complete.', { code: codeOf(failure) });
    const { workerDrainIncomplete } = { ...flagsOf(placed.failure), ...flagsOf(failure) };
    if (outcome === 'match') {
      if (!file || !isFileUnchanged(file)) outcome = 'changed_after_check';
    } else if (!workerDrainIncomplete && restorePrevious(placed)) {
      throw new QelError(
        'QEL_EXPORT_OUTPUT_UNVERIFIED',
        'The new file could not be verified after saving, so the file it was replacing was put back. Nothing was saved. Try again.',
        { cause: failure, cleanupIncomplete: true },
      );
    }
    leftovers = {
      partial: true,
      cleanupIncomplete: true,
      ...(workerDrainIncomplete && { workerDrainIncomplete }),
    };
  }

  const verified = { hash: sha256, sha256, verifiedSha256: sha256, sizeBytes, verifiedSizeBytes: sizeBytes };
  const receipt: ExportPublicationReceipt = {
    artifactCreated: true,
    ...facts,
    intendedSha256: sha256,
    intendedSizeBytes: sizeBytes,
    verificationOutcome: outcome,
    checkedInterval: { startedAt, completedAt: completedAt ?? isoNow() },
    auditOutcome: isRecorded ? 'recorded' : 'unconfirmed',
    ...(outcome === 'match' && verified),
    ...leftovers,
  };
  return Object.freeze(withHidden(receipt, { publishedIdentity: file?.identity }));
}

/** Runs without the request's signal: after a late cancel, the user still learns whether the saved file is sound. */
async function readBack(
  file: FileIdentityRecord,
  { operation, output }: PublicationRequest,
): Promise<'match' | 'mismatch'> {
  assertFileIdentity(file);
  const options = { operationId: operation.id, broadcast: false };
  const read = await runFileJob('hashFile', { filePath: output.finalPath }, options);
  return read.hash === output.sha256 && read.sizeBytes === output.sizeBytes ? 'match' : 'mismatch';
}

/** Puts the replaced file back over the unverified one. Returns whether it did. */
function restorePrevious({ file, previous }: PlacedOutput): boolean {
  if (!file || !previous) return false;
  const { targetPath } = file.identity;
  try {
    renamePathSync(previous.path, targetPath, {
      verify: () => [assertFileIdentity(previous.identity), assertFileIdentity(file)],
    });
    return true;
  } catch (error) {
    log.warn('A replaced output could not be put back.', { code: codeOf(error) });
    return false;
  }
}
