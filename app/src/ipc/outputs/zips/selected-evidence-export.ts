/** Saves selected files of one case as a ZIP. The copies and the archive are both made beside the destination. */
import { basename, dirname } from 'node:path';
import type { AuditLevel } from '../../../db/workstream/audit-log.ts';
import {
  keepsSavedOutputWarning,
  withCleanupWarning,
  withLaterWarning,
} from '../../../shared/outputs/saved-output.ts';
import type { CancelledExport, SelectedEvidenceZip } from '../../../shared/outputs/zip-exports.ts';
import { safeName } from '../../../shared/safe-name.ts';
import { formatLocalDateStamp } from '../../../shared/values/local-date.ts';
import { readText } from '../../../shared/values/read.ts';
import {
  type FileOperation,
  flagsOf,
  freeBytes,
  markFailure,
  runAbortableFileOperation,
  toSafeFailure,
} from '../../../utils/files/index.ts';
import type { Call } from '../../access/call.ts';
import { auditFailedExport } from '../audit-failed-export.ts';
import { type BuildResources, disposeOfBuild } from '../build-folder.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../export-destination-policy.ts';
import { type ExportGuard, guardExport } from '../export-guard.ts';
import { publishExportOutput } from '../export-output-publication.ts';
import { answerFromReceipt, auditExport } from '../saved-output-answer.ts';
import { buildSelectedZip } from './build-selected-zip.ts';
import {
  describeSelectedEvidenceIds,
  describeSentFiles,
  type EvidenceSelection,
  originQualifications,
  planSelectedOriginals,
  readEvidenceSelection,
  type SelectedExportContext,
  type SelectedExportRequest,
  type SelectedOriginal,
  selectionChanged,
} from './selected-evidence.ts';
import { CANCELLED, ZIP_FILTERS } from './zip-destination.ts';
import { openZipStaging } from './zip-staging.ts';

interface SelectedExport {
  readonly context: SelectedExportContext;
  readonly guard: ExportGuard;
  readonly selection: EvidenceSelection;
  readonly destination: ApprovedDestination;
}

/** What the export has made so far. */
interface Made extends BuildResources {
  /**
   * Set once publishing has returned a receipt. `runAndCleanUp` uses it to tell a failed export
   * from one that was saved and then interrupted.
   */
  saved?: SelectedEvidenceZip;
}

const KIND = 'selected-evidence-zip';
const SPACE_PER_FILE_BYTES = 65_536;
const SPACE_MARGIN_BYTES = 64 * 1024 * 1024;

const WORDING = {
  unverified:
    'The ZIP was saved, but it could not be verified after saving. Do not rely on it. Export the files again.',
  notRecorded: 'The ZIP was saved, but it was not recorded in case history.',
  incomplete: 'The ZIP was saved. Verification or cleanup is incomplete.',
  stopped: 'The ZIP was saved before the operation stopped. Check its saved receipt.',
  cleanup: 'The ZIP was saved. Temporary-file cleanup is incomplete.',
};

/**
 * Binds the context once and returns the function that handles each request.
 */
export function createSelectedEvidenceExportService(context: SelectedExportContext) {
  return (request: SelectedExportRequest, call: Call): Promise<SelectedEvidenceZip | CancelledExport> =>
    guardExport(
      context,
      call,
      async (requestGuard) => {
        const selection = readEvidenceSelection(context, requestGuard, request);
        // From here on, the guard's checks also cover the selection, so a change to it while the
        // dialog is open or the ZIP is built stops the export.
        const guard = requestGuard.withCheck(selection.assertUnchanged);
        const date = formatLocalDateStamp().replaceAll('-', '');
        const destination = await showApprovedExportSaveDialogForEvent(context, call, {
          title: 'Export Selected Files',
          defaultPath: `${safeName(selection.caseNo)}_selected_files_${date}.zip`,
          buttonLabel: 'Export Files',
          filters: ZIP_FILTERS,
        });
        if (!destination) return CANCELLED;
        // The dialog may have been open for long, so everything is checked again before any work
        // starts.
        await guard.revalidate();
        return runAndCleanUp(
          { context, guard, selection, destination },
          readText(request.operationId) || undefined,
        );
      },
      selectionChanged,
    );
}

/** Once the ZIP is saved, a failure only adds a warning to the answer. */
async function runAndCleanUp(
  job: SelectedExport,
  operationId: string | undefined,
): Promise<SelectedEvidenceZip> {
  // Shared with the running operation, which fills it in. It lives out here because a rejected
  // operation returns nothing, yet its folders must still be removed.
  const made: Made = {};
  let saved: SelectedEvidenceZip;
  let isDraining: boolean | undefined;
  try {
    saved = await runAbortableFileOperation(
      'selectedEvidenceExport',
      (running) => buildAndRecord(job, running, made),
      {
        operationId,
        noOverallDeadline: true,
      },
    );
  } catch (error) {
    // Remembered for the clean-up below too: folders that a worker may still be using must not be
    // removed under it.
    isDraining = flagsOf(error).workerDrainIncomplete;
    // Nothing was saved, so the error is thrown after the clean-up, with a flag if temporary files
    // remain.
    if (!made.saved) {
      const isClean = await disposeOfBuild(made, isDraining);
      throw toSafeFailure(markFailure(error, isClean ? {} : { cleanupIncomplete: true }));
    }
    saved = withLaterWarning(made.saved, WORDING.stopped);
  }
  // A worker can still be draining after a thrown error or after a normal answer, so both signs
  // are taken into account.
  const isClean = await disposeOfBuild(made, isDraining || saved.workerDrainIncomplete);
  return isClean ? saved : withCleanupWarning(saved, WORDING.cleanup);
}

async function buildAndRecord(
  job: SelectedExport,
  operation: FileOperation,
  made: Made,
): Promise<SelectedEvidenceZip> {
  const { guard, selection, destination } = job;
  // Must precede the build, which reads its cancel signal from the guard.
  guard.cancelOn(operation.signal);
  const { caseId, rows, useFolderStructure } = selection;
  const { actor } = guard.assertCurrent();
  // Spread last into the metadata of each row that `audit` writes, so the start and a failure
  // describe the same selection.
  const files = { ...describeSelectedEvidenceIds(rows.map(({ id }) => id)), useFolderStructure };
  const audit = (outcome: string, meta: object, level: AuditLevel = 'Audit') => {
    const message = `Selected files export ${outcome}: ${basename(destination.filePath)}`;
    guard.db.addLog({ level, category: 'Export', caseId, actor, message, meta: { ...meta, ...files } });
  };
  audit('started', { action: 'selected_evidence_export_started', requestedFileCount: rows.length });
  try {
    return await buildAndPublish(job, operation, made, files);
  } catch (error) {
    // Only records the failure. Clean-up is left to `runAndCleanUp`, which also knows whether a
    // ZIP was saved.
    auditFailedExport(error, (outcome, meta) => audit(outcome, meta, 'Warning'));
    throw error;
  }
}

async function buildAndPublish(
  { context, guard, selection, destination }: SelectedExport,
  { jobId, reportProgress }: FileOperation,
  made: Made,
  meta: object,
): Promise<SelectedEvidenceZip> {
  const { caseId, rows, useFolderStructure, revisionId } = selection;
  const { filePath: zipPath, destinationApproval } = destination;
  const [folder, zipName, fileCount] = [dirname(zipPath), basename(zipPath), rows.length];
  const reportStep = (currentStep: string) =>
    reportProgress({ kind: 'progress', progress: null, currentStep });

  reportStep('Checking selected originals');
  // The plan and the space check come before any folder is made, so a refusal at this point leaves
  // nothing to clean up.
  const originals = await planSelectedOriginals(context, guard, selection);
  assertRoom(folder, originals);

  const { capture, buildFolder } = await openZipStaging(guard, zipPath, made);
  const zip = await buildSelectedZip(guard, originals, buildFolder, reportStep);

  reportStep('Saving verified ZIP');
  // Only prepared here; the publication calls it with its record, and the guard checks the call
  // again at that moment.
  const audit = auditExport(guard.db, () => ({
    caseId,
    message: `Selected files exported: ${zipName}`,
    meta: { ...meta, ...describeSentFiles(rows), zipPath },
  }));
  // The spread of `zip` hands over the built path with its identity, hash and size, so that
  // publishing works from the values that were verified. The guard also gains the capture's own
  // check.
  const receipt = await publishExportOutput({
    ...guard.withCheck(capture.assertCurrent),
    operation: capture.operation,
    output: { id: KIND, finalPath: zipPath, ...zip },
    destinationApproval,
    context: { kind: KIND, workspaceId: guard.dataDir, caseId, revisionId },
    includedScope: ['selected_primary_originals'],
    qualifications: originQualifications(guard, selection),
    audit: (record) => audit(guard.assertCurrent(), record),
  });
  const answer = answerFromReceipt(receipt, WORDING);
  // Stored before returning, so that a cancel or failure from now on becomes a warning on this
  // answer. A partial answer gets the clean-up reason only if it doesn't keep a saved-output
  // warning.
  made.saved = {
    ...answer,
    ...(answer.warning && { error: answer.warning }),
    ...(answer.partial && !keepsSavedOutputWarning(answer) && { reason: 'cleanup_incomplete' }),
    zipPath: receipt.path,
    savedTo: receipt.path,
    fileCount,
    useFolderStructure,
    completionAuditRecorded: receipt.auditOutcome === 'recorded',
    jobId,
  };
  return made.saved;
}

/** The destination's volume holds the copies and the archive at the same time. */
function assertRoom(folder: string, originals: readonly SelectedOriginal[]): void {
  // Each original counts twice, plus a fixed amount per file and one margin. Three originals of 10
  // MiB need 62,914,560 + 196,608 + 67,108,864 = 130,220,032 bytes.
  const needed = originals.reduce(
    (sum, { sizeBytes }) => sum + 2 * sizeBytes + SPACE_PER_FILE_BYTES,
    SPACE_MARGIN_BYTES,
  );
  const free = freeBytes(folder);
  // If the free space can't be determined (null), the export goes on; a full disk would then show
  // up as a failed write. Exactly the needed amount is enough.
  if (free === null || free >= needed) return;
  throw new Error(
    'There is not enough free space at the selected destination for this ZIP. Choose another location or free space.',
  );
}
