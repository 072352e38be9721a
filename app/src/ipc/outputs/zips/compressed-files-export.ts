/** Compress Files: the stored files of items from any cases, side by side in one ZIP. */
import { existsSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type EvidenceAccessRow, evidenceLabel } from '../../../db/evidence/evidence-lookups.ts';
import type { AuditLevel } from '../../../db/workstream/audit-log.ts';
import type { Untrusted } from '../../../shared/channels/define.ts';
import { messageOf } from '../../../shared/errors.ts';
import { getEvidenceItemType } from '../../../shared/evidence/item-types.ts';
import { exportCapacityError, MAX_EXPORT_ORIGINALS } from '../../../shared/outputs/export-capacity.ts';
import {
  type CancelledExport,
  type CompressedFiles,
  SELECTION_NOT_FOUND,
} from '../../../shared/outputs/zip-exports.ts';
import { safeName } from '../../../shared/safe-name.ts';
import { listNames } from '../../../shared/text.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { readList, readText } from '../../../shared/values/read.ts';
import { checkEachInChunks } from '../../../utils/bounded-work.ts';
import {
  type CopyRequest,
  copyJobsWithFallback,
  type FileOperation,
  flagsOf,
  markFailure,
  reserveUniquePath,
  runAbortableFileOperation,
  runFileJob,
  toSafeFailure,
} from '../../../utils/files/index.ts';
import { withHidden } from '../../../utils/hidden.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { assertManagedOriginal } from '../../../utils/storage/managed-evidence-ownership.ts';
import { toStorableName } from '../../../utils/storage/managed-names.ts';
import { resolveEvidencePath } from '../../../utils/storage/managed-storage.ts';
import type { Call } from '../../access/call.ts';
import { rememberRevealablePath } from '../../files/revealable-paths.ts';
import { auditFailedExport } from '../audit-failed-export.ts';
import { type BuildResources, disposeOfBuild } from '../build-folder.ts';
import { buildEvidenceExportBaseName } from '../entries/evidence-export-service.ts';
import { type ExpectedEntry, isByteCount } from '../entries/expected-entries.ts';
import {
  differingPathsOf,
  failedAfterPublishing,
  verifyAndPublishZipEntries,
} from '../entries/verify-zip-entries.ts';
import {
  type ApprovedDestination,
  assertDestinationUnchanged,
  showApprovedExportSaveDialogForEvent,
} from '../export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../export-guard.ts';
import { describeSelectedEvidenceIds, describeSentFiles, MAX_AUDITED_IDS } from './selected-evidence.ts';
import { CANCELLED, ZIP_FILTERS } from './zip-destination.ts';
import { BUILD_NAMES, openZipStaging } from './zip-staging.ts';

/**
 * Nothing in the page's request is assumed to have a type; `readSelection` and the name builder
 * turn the fields into usable values.
 */
type Request = Untrusted<Record<'caseId' | 'evidenceIds' | 'name' | 'operationId', unknown>>;

interface Selection {
  readonly items: readonly EvidenceAccessRow[];
  readonly caseIds: readonly number[];
  /** The page's own id for the export, under which it shows the progress. */
  readonly operationId: string;
}

const log = logFor('outputs');
/** The check of a ZIP reports its progress once for so many files. */
const REPORTED_ENTRIES = 100;

/**
 * The selection and the ownership of its files are checked before the save dialog opens, so a
 * selection that can't be exported fails before the user picks a place. Closing the dialog returns
 * CANCELLED before `saveAndRecord` writes its first audit row.
 */
export const exportCompressedFiles = (
  context: ExportContext,
  request: Request,
  call: Call,
): Promise<CompressedFiles | CancelledExport> =>
  guardExport(context, call, async (guard) => {
    const selection = readSelection(guard, request);
    await checkEachInChunks(selection.items, (item) =>
      assertManagedOriginal(item, guard.dataDir, {
        subject: item.original_name || evidenceLabel(item),
        what: 'compress it',
      }),
    );
    const destination = await showApprovedExportSaveDialogForEvent(context, call, {
      title: 'Export Compressed Files',
      defaultPath: `${buildEvidenceExportBaseName(request.name)}.zip`,
      buttonLabel: 'Save ZIP',
      filters: ZIP_FILTERS,
    });
    return destination ? saveUntilCancelled(guard, selection, destination) : CANCELLED;
  });

function readSelection({ db }: ExportGuard, request: Request): Selection {
  // Text that is no number becomes 0, which stands for "no case given" in `caseId` and is dropped
  // from the ids. Ids '5', '5' and 'x' become 5, 5 and 0, then just [5].
  const toNumber = (value: unknown) => Number(readText(value)) || 0;
  const caseId = toNumber(request.caseId);
  const evidenceIds = [...new Set(readList(request.evidenceIds).map(toNumber))].filter(Boolean);
  if (!evidenceIds.length) throw new Error('No files selected');
  if (evidenceIds.length > MAX_EXPORT_ORIGINALS)
    throw exportCapacityError(evidenceIds.length, MAX_EXPORT_ORIGINALS);
  const items = db.listSelectedEvidence(evidenceIds, caseId);
  // Comparing the counts works because duplicates were removed above. One id that isn't found
  // refuses the whole selection, so the user doesn't get a ZIP that silently lacks a file.
  if (items.length < evidenceIds.length)
    throw new Error(`${SELECTION_NOT_FOUND}${caseId ? ' in that case' : ''}`);

  // Physical items are refused even if they have a path. All offenders are collected first, so
  // that one message names them together.
  const withoutFile = items.filter(
    (item) => getEvidenceItemType(item) === 'physical' || !resolveEvidencePath(item),
  );
  if (withoutFile.length) {
    const names = withoutFile.map((item) => item.original_name || evidenceLabel(item)).join(', ');
    const [subject, object] =
      withoutFile.length === 1 ? ['This item has', 'it'] : ['These items have', 'them'];
    throw new Error(
      `${subject} no stored file to compress: ${names}. Remove ${object} from the selection and try again.`,
    );
  }
  // More than one case here makes `planEntries` put the case number in front of each file name.
  const caseIds = [...new Set(items.map((item) => item.case_id))];
  return { items, caseIds, operationId: readText(request.operationId) };
}

/** A cancel that comes after the ZIP has its final name is ignored. */
async function saveUntilCancelled(
  guard: ExportGuard,
  selection: Selection,
  destination: ApprovedDestination,
): Promise<CompressedFiles> {
  // Kept outside the operation, so that the handler below can still find the answer when the
  // operation rejects after `save` had finished.
  const saved: { answer?: CompressedFiles } = {};
  async function save({ signal, reportProgress }: FileOperation) {
    // Has to come before the work starts: `buildAndPublish` takes its signal from the guard, not
    // from the operation.
    guard.cancelOn(signal);
    reportProgress({});
    saved.answer = await saveAndRecord(guard, selection, destination, reportProgress);
    return saved.answer;
  }
  const { operationId } = selection;
  return runAbortableFileOperation('compressedFilesExport', save, {
    operationId,
    noOverallDeadline: true,
  }).catch((error) => {
    if (saved.answer) return saved.answer;
    throw error;
  });
}

/**
 * Writes the "started" rows, builds the ZIP, then records how it ended. A failure before
 * publishing is thrown. Once the ZIP has its final name, a failed verification or a failed audit
 * gives a partial answer instead, because the user has a file that must be accounted for.
 */
async function saveAndRecord(
  guard: ExportGuard,
  selection: Selection,
  destination: ApprovedDestination,
  reportProgress: FileOperation['reportProgress'],
): Promise<CompressedFiles> {
  const { items, caseIds } = selection;
  const { filePath: zipPath } = destination;
  // Read once, so that the rows of one export all name the same person.
  const { actor } = guard.assertCurrent();
  /** Each case gets a row of its own, about its own files: its timeline shows no others. */
  const audit = (
    event: string,
    metaOf: (ofCase: readonly EvidenceAccessRow[]) => object,
    level: AuditLevel = 'Audit',
  ) =>
    guard.db.runImmediateTransaction(() => {
      // The rows share one transaction, so either each case gets its row or none does. Items 4 and
      // 12 of case 1 and item 9 of case 2 give two rows, with the ids [4, 12] and [9].
      for (const [caseId, ofCase] of Map.groupBy(items, ({ case_id }) => case_id)) {
        const message = `Compressed files ${event}: ${basename(zipPath)}`;
        const meta = { ...metaOf(ofCase), ...describeIds(ofCase.map(({ id }) => id)) };
        guard.db.addLog({ level, category: 'Export', caseId, actor, message, meta });
      }
    });
  const logFailure = (message: string, error: unknown) =>
    log.error(message, { caseIds, zipPath, error: messageOf(error) });

  const action = 'evidence_package_export_started';
  // Stands outside the `try`: if the start can't be recorded, the export ends here, before
  // anything is copied.
  audit('export started', ({ length }) => ({ action, requestedFileCount: length }));
  let sizeBytes: number;
  try {
    sizeBytes = await buildAndPublish(guard, selection, destination, reportProgress);
  } catch (error) {
    if (!failedAfterPublishing(error)) {
      // The reason is worked out for each case separately, so that one case's history doesn't name
      // another's files. Failures that name no files keep the general reason.
      auditFailedExport(error, (outcome, { reason }) =>
        audit(
          `export ${outcome}`,
          ([file]) => ({ reason: reasonFor(file?.case_id ?? null, error) ?? reason }),
          'Warning',
        ),
      );
      throw error;
    }
    // From here on the ZIP exists under its final name. It is made revealable and its files are
    // recorded as sent, although the answer says not to rely on it.
    logFailure('Evidence package was saved but could not be verified after saving.', error);
    rememberRevealablePath(zipPath);
    auditFailedExport(error, (_outcome, meta) =>
      audit('saved, but not verified', (ofCase) => ({ ...meta, ...describeSentFiles(ofCase) }), 'Warning'),
    );
    const warning = 'The ZIP was saved but could not be verified. Do not rely on it.';
    return { artifactCreated: true, ok: false, partial: true, reason: 'output_unverified', warning, zipPath };
  }

  rememberRevealablePath(zipPath);
  const fileCount = items.length;
  const saved = { artifactCreated: true, zipPath, sizeBytes, fileCount, caseIds } as const;
  // The ZIP is already saved and verified, so a failure to write these rows is logged and reported
  // as partial, not thrown as a failed export.
  try {
    audit('exported', (ofCase) => ({ zipPath, ...describeSentFiles(ofCase) }));
    return { ...saved, ok: true, partial: false, completionAuditRecorded: true, reason: null, error: null };
  } catch (error) {
    logFailure('Evidence package was created but its completion audit could not be recorded.', error);
    return {
      ...saved,
      ok: false,
      partial: true,
      completionAuditRecorded: false,
      reason: 'completion_audit_failed',
      error: 'The ZIP was created, but QEL could not record its completion audit.',
    };
  }
}

/** With a list of some 10,000 ids, the audit log would drop all of the row's metadata. */
const describeIds = (evidenceIds: readonly number[]) =>
  evidenceIds.length > MAX_AUDITED_IDS ? describeSelectedEvidenceIds(evidenceIds) : { evidenceIds };

/** What a failure that names files says of any of them. */
interface FilesFailure {
  readonly files: readonly EvidenceAccessRow[];
  /**
   * A function and not a finished text, so that the same failure can be worded again for only some
   * of its files.
   */
  readonly word: (names: string, count: number) => string;
}

const wordFailure = ({ word, files }: FilesFailure): string =>
  word(
    listNames(files.map((file) => `${evidenceLabel(file)} (${file.case_no || 'no case number'})`)),
    files.length,
  );

/**
 * The files and the wording travel with the error, which lets `reasonFor` build a shorter message
 * for each case later.
 */
const refuseFiles = (files: readonly EvidenceAccessRow[], word: FilesFailure['word']): Error =>
  withHidden(new Error(wordFailure({ files, word })), { files, word });

const isFilesFailure = (error: Error): error is Error & FilesFailure => 'files' in error && 'word' in error;

/** What a case's history may say of a failure that names files: only its own. Undefined for any other failure. */
function reasonFor(caseId: number | null, error: unknown): string | undefined {
  // Ends the walk along the chain of causes; a chain without a file-naming error gives undefined.
  if (!(error instanceof Error)) return undefined;
  // The error that names files may be wrapped, as `buildAndPublish` does when it adds a note about
  // temporary files, so the causes are searched as well.
  if (!isFilesFailure(error)) return reasonFor(caseId, error.cause);
  // If two files of case 1 and one of case 2 are missing, case 1's row names its two, case 2's row
  // its one, and a row for case 3 gets only the general sentence.
  const files = error.files.filter(({ case_id }) => case_id === caseId);
  return files.length
    ? wordFailure({ word: error.word, files })
    : 'A file of another case stopped the export.';
}

/** Returns the size of the saved ZIP. */
async function buildAndPublish(
  guard: ExportGuard,
  selection: Selection,
  { filePath, destinationApproval }: ApprovedDestination,
  reportProgress: FileOperation['reportProgress'],
): Promise<number> {
  const { signal, assertCurrent } = guard;
  const job = { signal, operationId: selection.operationId };
  // Starts empty and is filled while the folders are made, so that the `catch` below can dispose
  // of whatever exists by then.
  const made: BuildResources = {};
  let sizeBytes: number;
  try {
    // The copies stay on this computer: the destination needs room only for the ZIP.
    const copyBytes = selection.items.reduce((sum, item) => sum + (item.size_bytes ?? 0), 0);
    const { capture, buildFolder } = await openZipStaging(guard, filePath, made, copyBytes);
    // Copies and archive lie in different places: the copies in the operation's own directory, the
    // archive in the build folder.
    const stagingFolder = join(capture.operation.directory, BUILD_NAMES.copies);
    const stagedZip = join(buildFolder, BUILD_NAMES.archive);
    const entries = planEntries(selection, stagingFolder);
    // Keeps the order of `entries`, because a failed copy is reported by its index and looked up
    // there.
    const copies = entries.map(({ srcPath, destPath }) => ({ srcPath, destPath }));
    const { copiedCount } = await copyJobsWithFallback(copies, { ...job, requireAllSources: true }).catch(
      (error) => {
        // Without a source index the lookup uses -1, finds nothing, and the error goes on
        // unchanged.
        const unread = entries[flagsOf(error).sourceIndex ?? -1];
        if (!unread) throw error;
        const refusal = refuseFiles(
          [unread.item],
          (name) => `${name} could not be read. ${messageOf(error)}`,
        );
        // The new error takes over the flags of the old one; the outer `catch` needs them to learn
        // whether a worker is still draining.
        throw markFailure(refusal, flagsOf(error));
      },
    );
    if (copiedCount !== entries.length)
      throw new Error('Evidence package staging did not copy every requested file.');
    await runFileJob('zipDirectory', { sourceDir: stagingFolder, destZipPath: stagedZip }, job);
    // Measured before publishing, because the ZIP is then moved out of this folder.
    sizeBytes = statSync(stagedZip).size;
    await verifyAndPublishZipEntries(stagedZip, filePath, entries, {
      signal,
      assertCurrent,
      onEntryVerified({ index }) {
        // Reports at index 0, 100, 200 and so on. With 250 entries, index 100 gives a progress of
        // 40 and the text "101 of 250".
        if (index % REPORTED_ENTRIES) return;
        const progress = Math.floor((100 * index) / entries.length);
        const currentStep = `Checking files in the ZIP: ${index + 1} of ${entries.length}`;
        reportProgress({ currentStep, progress });
      },
      // The verification can take long, so the access and the approved destination are checked
      // again just before the ZIP gets its final name.
      beforePublish() {
        assertCurrent();
        assertDestinationUnchanged(destinationApproval);
      },
    }).catch((error) => {
      // Only entries that differ from the record are put into words here. Errors without such
      // paths, a refused destination among them, are passed on as they are.
      const paths = new Set(differingPathsOf(error));
      const differing = entries.filter(({ relativePath }) => paths.has(relativePath));
      if (!differing.length) throw error;
      throw refuseFiles(
        differing.map(({ item }) => item),
        (names) => `ZIP entry integrity did not match the evidence record for ${names}.`,
      );
    });
  } catch (error) {
    const isClean = await disposeOfBuild(made, flagsOf(error).workerDrainIncomplete);
    // Thrown unchanged, since `saveAndRecord` has to recognise a failure after publishing to
    // report the ZIP as saved.
    if (failedAfterPublishing(error)) throw error;
    const failure = toSafeFailure(markFailure(error, {}));
    if (isClean) throw failure;
    // The cause has to be kept: `reasonFor` follows it to the files that the failure names.
    throw new Error(`${failure.message} QEL will remove its temporary files later.`, { cause: error });
  }
  await disposeOfBuild(made); // The ZIP has left its folder. What can't be removed is logged and left to the sweep.
  return sizeBytes;
}

/**
 * One object serves both the copy and the check of the ZIP, so the path, hash and size of a file
 * can't get out of step.
 */
interface PlannedEntry extends CopyRequest, ExpectedEntry {
  readonly item: EvidenceAccessRow;
}

/** Refuses the whole selection before any byte is copied. */
function planEntries({ items, caseIds }: Selection, stagingFolder: string): PlannedEntry[] {
  // Collects every missing file before refusing, so that the message gives the full count and
  // list.
  const missing = items.filter((item) => !existsSync(resolveEvidencePath(item)));
  if (missing.length) {
    throw refuseFiles(missing, (names, count) => {
      const subject = `${count} requested ${count === 1 ? 'file is' : 'files are'}`;
      return `Evidence package cannot continue because ${subject} missing: ${names}`;
    });
  }
  // Shared by all items, so that two files of the same name get different paths and neither
  // overwrites the other.
  const taken = new Set<string>();
  return items.map((item) => {
    const { id, size_bytes: sizeBytes } = item;
    const sha256 = normalizeSha256(item.sha256_hash);
    const refuseWithout = (what: string) =>
      refuseFiles(
        [item],
        (name) => `Evidence export requires a stored ${what} for evidence #${id}: ${name}.`,
      );
    // The ZIP's entries are compared with the recorded hash and size, so an item that lacks either
    // can't be verified and stops the export.
    if (!sha256) throw refuseWithout('SHA-256 hash');
    if (!isByteCount(sizeBytes)) throw refuseWithout('file size');
    const srcPath = resolveEvidencePath(item);
    const preferred = safeName(item.original_name || item.stored_name || basename(srcPath) || `file_${id}`);
    // For a file "photo.jpg" of case "C-1", a selection from several cases gives "C-1_photo.jpg",
    // and one from a single case "photo.jpg".
    const name = caseIds.length > 1 ? `${item.case_no || 'Case'}_${preferred}` : preferred;
    const destPath = reserveUniquePath(join(stagingFolder, toStorableName(name, 'file')), taken);
    // The entry path is the bare file name, because the ZIP is made from a flat folder. It comes
    // from the reserved path and so includes any change made to keep it unique.
    return { item, srcPath, destPath, relativePath: basename(destPath), sha256, sizeBytes };
  });
}
