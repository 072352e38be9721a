/** Save As: a checked copy of one original. One that fails its check is saved only for review, with a reason. */
import { createHash } from 'node:crypto';
import { basename } from 'node:path';
import { resolveCustodyBaseline } from '../../db/custody/custody-media-baselines.ts';
import type { EvidenceAccessRow } from '../../db/evidence/evidence-lookups.ts';
import { fitsAuditRow } from '../../db/workstream/audit-log.ts';
import { evidenceChannels } from '../../shared/channels/evidence.ts';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import {
  type EvidenceSaveAsResult,
  isReviewReason,
  type ReviewNeed,
  type SavedCopy,
  type UnsavedCopy,
} from '../../shared/evidence/save-as-result.ts';
import type { ExportOriginalCheck } from '../../shared/outputs/original-check.ts';
import { withCleanupWarning } from '../../shared/outputs/saved-output.ts';
import { readText } from '../../shared/values/read.ts';
import { flagsOf } from '../../utils/files/index.ts';
import { assertManagedOriginal } from '../../utils/storage/managed-evidence-ownership.ts';
import type { Call } from '../access/call.ts';
import type { TokenOwner } from '../files/pending-tokens.ts';
import { reviewCopyRegistry } from '../files/review-copy-registry.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import {
  resolveEvidenceSaveAsSource,
  type SaveAsSource,
} from '../outputs/entries/evidence-export-service.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishExportOutput } from '../outputs/export-output-publication.ts';
import type { ExportOriginalCapture } from '../outputs/originals/capture-types.ts';
import { captureExportOriginals } from '../outputs/originals/export-original-snapshots.ts';
import type { OutputRecord } from '../outputs/publication-request.ts';
import { answerFromReceipt } from '../outputs/saved-output-answer.ts';

/**
 * Input as it came over the channel. assertOnlyKeys limits the keys; the values stay unknown until
 * the code that reads them has checked them.
 */
type Payload = Readonly<Record<string, unknown>>;

/** An original that was read and compared, and the place where its copy may go. */
interface CheckedOriginal extends SaveAsSource, ApprovedDestination {
  /**
   * Carries both checks that saveChecked adds: the row still identifies the same original, and the
   * capture is still current.
   */
  readonly guard: ExportGuard;
  /**
   * Has to be disposed of in the end: by saveChecked once the answer is final, or by the registry
   * while a review is pending.
   */
  readonly capture: ExportOriginalCapture;
  /**
   * Its observed hash and size, not the recorded ones, are what the published copy is held to.
   */
  readonly check: ExportOriginalCheck;
}

/**
 * In all three cases a file exists at the destination, so each text says that it was saved before
 * it says what is wrong.
 */
const WORDING = {
  unverified:
    'The copy was saved, but it could not be verified after saving. Do not rely on it. Save the file again.',
  notRecorded:
    'The copy was saved, but it was not recorded in case history. Check the saved copy before using it.',
  incomplete:
    'The copy was saved, but verification or cleanup is incomplete. Check the saved copy before using it.',
};

export function registerEvidenceSaveAsHandlers(
  context: ExportContext & Pick<IpcHandlerContext, 'attach'>,
): void {
  const { save, review, cancel } = createEvidenceSaveAsService(context);
  context.attach(evidenceChannels, {
    'evidence:saveAs': save,
    'evidence:copyForReview': review,
    'evidence:cancelReviewCopy': cancel,
  });
}

/**
 * The save and the review are separate calls that meet only in reviewCopyRegistry: save leaves a
 * publish function there under a token, and review or cancel redeems the token as the same owner.
 */
export function createEvidenceSaveAsService(context: ExportContext) {
  // Asks for the destination before it reads the file, so a user who closes the dialog leaves no
  // capture to dispose of. Once there is a capture, each ordinary way out has to release it or
  // hand it over.
  async function saveChecked(
    payload: Payload,
    call: Call,
    request: ExportGuard,
  ): Promise<EvidenceSaveAsResult> {
    const source = resolveEvidenceSaveAsSource(request.db, payload);
    if (!source.ok) return source;
    // The dialog can stay open for long. From here on the guard also looks the row up again, so an
    // item that is renamed or gets another hash meanwhile isn't saved under its old identity.
    const guard = request.withCheck(() => assertSameSource(request, source));
    const dialog = { title: 'Save File As', buttonLabel: 'Save', defaultPath: source.defaultName };
    const destination = await showApprovedExportSaveDialogForEvent(context, call, dialog);
    if (!destination) return { ok: false, canceled: true };

    const capture = await checkOriginal(guard, source);
    const check = capture.results[0] as ExportOriginalCheck; // One descriptor, one result.
    const original = {
      ...source,
      ...destination,
      guard: guard.withCheck(capture.assertCurrent),
      capture,
      check,
    };
    // The catch turns a failure into an answer, so that the disposal below is still reached.
    // Without it, a failed publication would leave the capture behind.
    const answer = await (check.comparison === 'match'
      ? publishCopy(original)
      : holdForReview(original, call)
    ).catch(failureAnswer);
    // The order of the two conditions matters: an answer that requires review must return before
    // dispose is called, because the pending review still needs the capture.
    if ('requiresReview' in answer || !(await capture.dispose()).cleanupIncomplete) return answer;
    // The key artifactCreated marks an answer about a copy that was written. That one gets a
    // warning for the user; a plain failure gets just the flag.
    return 'artifactCreated' in answer
      ? withCleanupWarning(answer, 'The copy was saved. Cleanup is pending.')
      : { ...answer, cleanupIncomplete: true };
  }

  async function save(payload: Payload, call: Call): Promise<EvidenceSaveAsResult> {
    try {
      assertOnlyKeys(payload, ['sourcePath', 'defaultName', 'evidenceId', 'caseId', 'actor']);
      return await guardExport(context, call, (guard) => saveChecked(payload, call, guard), sourceChanged);
    } catch (error) {
      // Takes what fails outside the publication, such as an unsupported key or a check that fails
      // before the original is captured.
      return failureAnswer(error);
    }
  }

  async function review(payload: Payload, call: Call): Promise<SavedCopy | UnsavedCopy> {
    try {
      assertOnlyKeys(payload, ['operationToken', 'reason', 'acknowledge']);
      const { operationToken, reason, acknowledge } = payload;
      // Comes before the registry is asked, so a missing reason doesn't use up the token and the
      // user can correct it. A truthy value other than true is no acknowledgment.
      if (acknowledge !== true || !isReviewReason(reason)) {
        throw new Error('Enter a reason and confirm that this is a copy for review.');
      }
      return await reviewCopyRegistry.commit(
        ownerOf(call),
        readText(operationToken),
        async (copy, signal) => {
          // Time has passed since the save, so this call has to show anew that it may act before
          // the copy starts.
          await call.revalidate();
          return copy.publish(reason.trim(), signal);
        },
      );
    } catch (error) {
      return failureAnswer(error);
    }
  }

  // Lets a failure throw, where save and review would turn it into an answer.
  async function cancel(payload: Payload, call: Call) {
    assertOnlyKeys(payload, ['operationToken']);
    return reviewCopyRegistry.cancel(ownerOf(call), readText(payload.operationToken));
  }

  return Object.freeze({ save, review, cancel });
}

/**
 * Rejects extra keys only. An empty payload passes, and a missing value is left to the code that
 * reads it.
 */
function assertOnlyKeys(payload: Payload, keys: readonly string[]): void {
  if (Object.keys(payload).every((key) => keys.includes(key))) return;
  throw new Error('The save request contains unsupported fields.');
}

/**
 * Ties a token to the window, frame and session of the call that got it, so the review has to come
 * from the same three. Without a session there is no owner, and nothing can be held or redeemed.
 */
function ownerOf({ request: { window, frame }, session }: Call): TokenOwner {
  if (!session) throw new Error('Fresh authorization is required to save evidence.');
  return { window, frame, session };
}

/**
 * A function, since guardExport takes it as a factory and assertSameSource needs a new error for
 * each throw.
 */
const sourceChanged = (): Error =>
  new QelError(
    'QEL_EXPORT_CONTEXT_CHANGED',
    'The source file or workspace changed. Refresh the evidence list and try again.',
  );

/** A change of another column, such as the item's flags, doesn't concern its copy. */
const IDENTIFYING_COLUMNS: (keyof EvidenceAccessRow)[] = [
  'id',
  'case_id',
  'path',
  'item_type',
  'original_name',
  'stored_name',
  'mime_type',
  'doc_type',
  'size_bytes',
  'sha256_hash',
  'case_no',
];

/**
 * The column list serves as JSON.stringify's filter and also sets the order of the keys, so
 * neither an extra column nor another column order in the row alters the hash. A stored_name that
 * goes from null to “b” does.
 */
const revisionOf = (evidence: EvidenceAccessRow): string =>
  createHash('sha256').update(JSON.stringify(evidence, IDENTIFYING_COLUMNS)).digest('hex');

/**
 * Looks the item up by its ids alone and compares the fresh row with the one that the save began
 * with. A row that no longer resolves counts as changed.
 */
function assertSameSource({ db }: ExportGuard, { evidence }: SaveAsSource): void {
  const now = resolveEvidenceSaveAsSource(db, { evidenceId: evidence.id, caseId: evidence.case_id });
  if (!now.ok || revisionOf(now.evidence) !== revisionOf(evidence)) throw sourceChanged();
}

function checkOriginal(
  guard: ExportGuard,
  { evidence, sourcePath }: SaveAsSource,
): Promise<ExportOriginalCapture> {
  // The dialog was open until just now, so the guard is asked before any byte is read.
  guard.assertCurrent();
  // The path comes from a database row. This makes sure that it leads to the item's own managed
  // file before that file is opened.
  assertManagedOriginal(evidence, guard.dataDir, {
    subject: 'This file',
    what: 'save a checked copy of it',
  });
  // The baseline is resolved from the item's custody history together with its row, not taken from
  // the hash column alone.
  const history = guard.db.readCustodyBaselineHistory(evidence);
  const descriptor = {
    artifactId: evidence.id,
    caseId: evidence.case_id,
    revisionId: revisionOf(evidence),
    role: 'primary',
    ownership: 'managed_case',
    sourcePath,
    displayName: evidence.original_name || evidence.stored_name || 'Evidence file',
    baseline: resolveCustodyBaseline(history, evidence, 'primary', sourcePath),
  };
  return captureExportOriginals({
    ...guard,
    descriptors: [descriptor],
    estimatedOutputBytes: 0,
    // No private copy is asked for, so publishing goes back to the stored file. If that has
    // changed since the check, its bytes no longer fit the observed hash and the copy fails.
    privateCopy: () => false,
  });
}

/** On success the registry owns the capture. */
async function holdForReview(original: CheckedOriginal, call: Call): Promise<ReviewNeed> {
  const { guard, capture, check } = original;
  // Only a clear finding can be put to the user. With any other comparison, for example because
  // the recorded hash is malformed, there is nothing to acknowledge. The throw becomes an answer
  // in saveChecked, which then disposes of the capture.
  if (check.comparison !== 'mismatch' && check.comparison !== 'baseline_absent') {
    throw new Error(
      'This original could not be verified or copied for review. Review its file and recorded hash.',
    );
  }
  // Reading a large original takes time, so the right to it is confirmed again before a token for
  // it exists.
  await guard.revalidate();
  // The review reuses the destination, guard and check of this save. The user isn't asked for a
  // place again, and the checks still compare with the state that was shown.
  const operationToken = await reviewCopyRegistry.issue(ownerOf(call), {
    publish(reason, signal) {
      // The registry's abort reason says "no longer available", but to the user this is a cancel.
      const stop = new AbortController();
      guard.cancelOn(stop.signal);
      // A signal that was aborted earlier doesn't fire its event again, so that case is passed on
      // by hand. Otherwise the copy would run on after a cancel.
      if (signal.aborted) stop.abort();
      signal.addEventListener('abort', () => stop.abort());
      return publishCopy(original, reason);
    },
    dispose: () => capture.dispose(),
  });
  const message =
    check.comparison === 'mismatch'
      ? 'This file does not match its recorded hash.'
      : 'This file has no recorded hash.';
  return { ok: false, requiresReview: true, operationToken, result: check, message };
}

/** With a reason it is a review copy. The copy must hash to the bytes that were checked, whatever the baseline says. */
async function publishCopy(original: CheckedOriginal, reason?: string): Promise<SavedCopy> {
  const { guard, capture, check, evidence, sourcePath, filePath, destinationApproval } = original;
  // Means something only together with a reason. For a match it would come out as an absent
  // baseline, but a match is published without a reason, and the qualifications then stay empty.
  const finding = check.comparison === 'mismatch' ? 'original_hash_mismatch' : 'original_baseline_absent';
  // If the check observed no size, -1 goes in, which no file can have; a 0 would pass for an empty
  // file. The reason is never blank here, since review has checked it, so its presence alone can
  // select the kind, the qualifications and the audit wording.
  const receipt = await publishExportOutput({
    ...guard,
    operation: capture.operation,
    output: {
      id: 'evidence-copy',
      originalPath: sourcePath,
      finalPath: filePath,
      sha256: check.observedHash ?? '',
      sizeBytes: check.observedSize ?? -1,
    },
    destinationApproval,
    context: {
      kind: reason ? 'evidence-review-copy' : 'evidence-save-as',
      workspaceId: guard.dataDir,
      caseId: evidence.case_id,
      revisionId: revisionOf(evidence),
    },
    includedScope: ['primary_original'],
    qualifications: reason ? [finding, 'review_copy'] : [],
    audit: (output) => auditCopy(original, output, reason),
  });
  // Spreading an undefined reason adds nothing, so the reviewCopy key is absent from an ordinary
  // copy, not false.
  return {
    ...answerFromReceipt(receipt, WORDING),
    savedTo: receipt.path,
    ...(reason && { reviewCopy: true }),
  };
}

function auditCopy({ guard, evidence, check }: CheckedOriginal, output: OutputRecord, reason?: string) {
  // Asks the guard once more at the time of the entry. The actor and the user's id come from it
  // and not from the payload, so the page can't choose whom the log names.
  const { actor, session } = guard.assertCurrent();
  const meta = {
    evidenceId: evidence.id,
    action: reason ? 'copy_for_review' : 'save_as',
    filename: evidence.original_name,
    savedTo: basename(output.path),
    output,
    integrity: check,
    ...(reason && { review: { reason, acknowledged: true, userId: session?.userId } }),
  };
  // Checked before the insert. A throw here, like a failed insert, doesn't take the copy back: the
  // answer then says that the file exists but isn't in case history.
  if (!fitsAuditRow(meta)) {
    throw new Error('The saved-copy receipt exceeds the audit record limit.');
  }
  const name = evidence.original_name || evidence.stored_name;
  const message = reason ? `Evidence copied for review: ${name}` : `Evidence downloaded: ${name}`;
  const row = { caseId: evidence.case_id, actor, message, meta };
  // The receipt is returned after the transaction has ended, so a receiptId stands for a log row
  // that was written.
  guard.db.runDurableTransaction(() => guard.db.addLog({ level: 'Audit', category: 'Access', ...row }));
  return { receiptId: `evidence-copy:${output.outputId}` };
}

/**
 * Makes an answer of anything thrown. A capture mismatch gets a text of its own, other errors keep
 * their message, and one without a message gets the general text.
 */
function failureAnswer(failure: unknown): UnsavedCopy {
  const code = codeOf(failure);
  const error =
    code === 'QEL_EXPORT_CAPTURE_MISMATCH'
      ? 'The file changed after it was checked. Nothing was saved. Try again.'
      : messageOf(failure) || 'The file could not be saved.';
  const { cleanupIncomplete } = flagsOf(failure);
  // There is no artifactCreated key here, and saveChecked relies on that to tell a failure from a
  // saved copy. The optional flags are added only when they are set.
  return {
    ok: false,
    error,
    ...(code === 'FILE_JOB_CANCELED' && { canceled: true }),
    ...(cleanupIncomplete && { cleanupIncomplete }),
  };
}
