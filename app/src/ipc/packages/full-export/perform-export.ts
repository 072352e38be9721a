/**
 * One full export, stage by stage, and what stands on disk after each:
 *
 *   prepared    nothing
 *   read        nothing; from now on the package shows the case as it is at this moment
 *   captured    the staging operation, in the user's own folder
 *   built       the payload, in a hidden folder beside the destination; the operation names that folder
 *   archived    for a ZIP, the verified archive in the same folder
 *   published   the package under its final name, read back and recorded
 *
 * A failure or a cancel removes the hidden folder and the operation; after a crash, the sweep does. A published package
 * is never removed, and never reported as a plain failure.
 */
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CancelledPackage, SavedPackage } from '../../../shared/packages/full-export.ts';
import { safeName } from '../../../shared/safe-name.ts';
import { formatLocalDateTimeInput } from '../../../shared/values/local-date.ts';
import { markFailure, toSafeFailure } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { Call } from '../../access/call.ts';
import { type BuildResources, disposeOfBuild } from '../../outputs/build-folder.ts';
import { resolveDialogOwnerWindow } from '../../outputs/dialog-owner.ts';
import { showExportFolderDialogForEvent } from '../../outputs/export-destination-policy.ts';
import { buildArchive, type PackageArchive } from './build-archive.ts';
import { buildPayload } from './build-payload.ts';
import { askForAcknowledgment, captureOriginals } from './capture-originals.ts';
import {
  answerCancelledDestination,
  answerSavedPackage,
  CANCELLED,
  SAVED_PACKAGE_MESSAGES,
  withLateWarning,
} from './export-answers.ts';
import {
  type CapturedExport,
  type FullExportContext,
  type PreparedExport,
  type SealedPayload,
  type StageTimes,
  timeStage,
} from './export-state.ts';
import { hasReconstructionChanged } from './parts/reconstructions.ts';
import { openPayload } from './payload.ts';
import { publishPackage } from './publish-package.ts';
import { readExportedCase } from './read-exported-case.ts';
import {
  createExportStagingWorkspace,
  describeExportStagingFailure,
  type ExportStagingWorkspace,
} from './staging-workspace.ts';
import { createDrainWatch, type DrainWatch } from './worker-drain.ts';

interface ExportRun {
  readonly context: FullExportContext;
  readonly call: Call;
  readonly password: string;
  /** Without an extension. */
  readonly packagePath: string;
  readonly drain: DrainWatch;
  readonly startedAt: number;
  readonly times: StageTimes;
}

/** Whoever works on a reconstruction may change it before its events are read. Nothing large is copied by then. */
const MOST_READS = 10;

export async function performExport(
  context: FullExportContext,
  call: Call,
  prepared: PreparedExport,
  password: string,
): Promise<SavedPackage | CancelledPackage> {
  const times = { archiveStageElapsedMs: 0, archiveHashElapsedMs: 0, archiveVerificationElapsedMs: 0 };
  const destination = await timeStage(times, 'destinationSelectionMs', () =>
    showExportFolderDialogForEvent(context, call, 'Choose export destination folder'),
  );
  if (!destination) return answerCancelledDestination(prepared);
  await prepared.guard.revalidate();
  for (let triesLeft = MOST_READS - 1; ; triesLeft -= 1) {
    try {
      return await exportTo(destination, { context, call, password, times }, prepared);
    } catch (error) {
      if (!triesLeft || !hasReconstructionChanged(error)) throw error;
    }
  }
}

/** Reads the case and packs it. */
async function exportTo(
  destination: string,
  request: Pick<ExportRun, 'context' | 'call' | 'password' | 'times'>,
  prepared: PreparedExport,
): Promise<SavedPackage | CancelledPackage> {
  const { context } = request;
  prepared.emitProgress('Destination selected. Preparing export workspace');
  const exported = await readExportedCase(context, prepared);

  const packagePath = join(destination, packageName(exported.bundle.case.caseNo, new Date()));
  const drain = createDrainWatch();
  const run = { ...request, packagePath, drain, startedAt: performance.now() };
  const made: BuildResources = {};
  let workspace: ExportStagingWorkspace | undefined;
  let answer: SavedPackage | CancelledPackage;
  try {
    // Starting the browser holds up the host for longer once files are being copied. A manifest is always printed.
    if (prepared.requested.manifest) context.printer.warmUp();
    await nextTurn();
    await nextTurn(); // Between these two the host answers what has come in meanwhile.
    const captured = await captureOriginals(exported, destination);
    made.capture = captured.originals.captures;
    workspace = createExportStagingWorkspace(packagePath, made.capture.operation, made);
    answer = await buildAndPublish(run, captured, workspace);
  } catch (error) {
    const undrained = drain.failureFor(error);
    const failure = undrained ?? (workspace ? describeExportStagingFailure(error, workspace) : error);
    const isClean = await disposeOfBuild(made, undrained !== null);
    throw toSafeFailure(markFailure(failure, isClean ? {} : { cleanupIncomplete: true }));
  }
  const isClean = await disposeOfBuild(made, answer.artifactCreated && answer.workerDrainIncomplete);
  return isClean || answer.canceled ? answer : withLateWarning(answer, SAVED_PACKAGE_MESSAGES.cleanup);
}

/** Such as "C-2024-017_Export_25_03_07_0905", by the local clock. */
function packageName(caseNo: string, now: Date): string {
  const stamp = formatLocalDateTimeInput(now).slice(2).replace(/[-T]/g, '_').replace(':', '');
  return safeName(`${caseNo}_Export_${stamp}`);
}

async function buildAndPublish(
  run: ExportRun,
  captured: CapturedExport,
  workspace: ExportStagingWorkspace,
): Promise<SavedPackage | CancelledPackage> {
  const { context, call, password, packagePath, drain, times } = run;
  const { shell, printer } = context;
  const acknowledgment = await askForAcknowledgment(captured, (box) =>
    shell.dialogs.showMessageBox(box, resolveDialogOwnerWindow(shell, call.request)),
  );
  if (acknowledgment === 'declined') return CANCELLED;

  const payload = openPayload(workspace.payloadDir, captured, drain);
  let step = '';
  const emitProgress: PreparedExport['emitProgress'] = (...progress) => {
    step = progress[0];
    captured.emitProgress(...progress);
  };
  const printing = printer.createPdfRenderSession((progress) =>
    captured.emitProgress(`${step}: ${progress}`),
  );
  const sealed = await timeStage(times, 'reportStageElapsedMs', () =>
    buildPayload({ ...captured, emitProgress, acknowledgment, payload }, printing).catch(
      captured.originals.completeRefusal,
    ),
  );
  const built = { ...captured, ...sealed, ...workspace };
  // A folder gets the same check of its files from its publication.
  const archive = captured.requested.compressedPackage
    ? await buildArchive({ ...built, ...drain, password, times })
    : undefined;
  const receipt = await publishPackage({ ...built, acknowledgment, packagePath }, archive?.zip);
  const saved = answerSavedPackage(built, receipt, archive);
  logCompletion(run, built, saved, archive);
  return saved;
}

function logCompletion(
  { startedAt, times }: ExportRun,
  { bundle, manifest }: PreparedExport & SealedPayload,
  { exportResult, fileCount, physicalFileCount, reconFileCount, statementFileCount }: SavedPackage,
  archive: PackageArchive | undefined,
): void {
  const { sizeBytes, compressed, encrypted } = exportResult.package;
  const diagnostics = archive?.verification?.diagnostics;
  logFor('packages').info('Full export package completed.', {
    caseId: bundle.case.id,
    elapsedMs: Math.round(performance.now() - startedAt),
    ...times,
    // Without the timing of each file, which would fill the log.
    archiveVerificationDiagnostics: diagnostics ? { ...diagnostics, entryTimings: undefined } : null,
    archiveMethod: archive?.archiveMethod,
    packageSizeBytes: sizeBytes,
    fileCount,
    physicalFileCount,
    cocFileCount: manifest.cocFiles.length,
    reconFileCount,
    statementFileCount,
    mapFileCount: manifest.mapFiles.length,
    compressed,
    encrypted,
  });
}
