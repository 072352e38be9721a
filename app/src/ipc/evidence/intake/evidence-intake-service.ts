/**
 * Takes selected files into a case, one at a time and in selection order, each through `takeInOriginal`.
 * A file that can't be read is left out. Any other failure ends the import: before the first registration it rejects;
 * after it, the registered files stay, and the result names the file that failed and those that were not attempted.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { QelDb } from '../../../db/qel-db.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { EvidenceImportResult } from '../../../shared/evidence/import-result.ts';
import { initialsInNames } from '../../../shared/evidence/name-template.ts';
import { countOf } from '../../../shared/text.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { isDiskFull } from '../../../utils/disk-full.ts';
import {
  type CopiedOriginal,
  flagsOf,
  type IntakeOutcome,
  type IntakeProgress,
  type PickedPath,
  reserveUniquePath,
  takeInOriginal,
} from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { IpcMutationService } from '../../ipc-mutation-service.ts';
import type { SettingsResolver } from '../../workspace/settings-resolver.ts';
import { describeInterruption, MAX_NAMED_FILES, reasonOf, toImportError } from './import-failure.ts';
import type { ImportPrompts } from './import-prompts.ts';
import { beginImportRecord } from './import-record.ts';
import { cancelledResultOf, earlyResultOf, type ImportTally, resultOf } from './import-tally.ts';
import { pinImportTarget } from './import-target.ts';
import { leftOutOf, leftOutRows } from './left-out-files.ts';
import { registerImportedFile } from './register-imported-file.ts';
import {
  blockedBySize,
  collectBlockedImports,
  resolveImportRules,
  type SelectedFile,
} from './selected-files.ts';
import { resolveAutoLockedStoredName, resolveImportedStoredName } from './stored-names.ts';

interface Needs {
  readonly dataDir: string;
  readonly settings: Pick<
    SettingsResolver,
    'getConfiguredEvidenceRoot' | 'getStorageSettingsSafe' | 'getFileNamingSettingsSafe'
  >;
  readonly results: Pick<IpcMutationService, 'writeTraceLog' | 'traceMutationResult'>;
  readonly prompts: ImportPrompts;
}

export interface ImportOptions {
  readonly filePaths: readonly PickedPath[];
  readonly actor?: string;
  /** Of the same user: it gives the initials in the files' names. */
  readonly displayName?: string;
  /** Asks before it takes in files whose names the case already has. Cameras often use the same names. */
  readonly promptOnDuplicateNames?: boolean;
  readonly showBlockedDialog?: boolean;
  /** Registers items of the chain of custody instead of ordinary files. */
  readonly asEvidence?: boolean;
  readonly signal?: AbortSignal;
  readonly operationId?: string;
  reportProgress?(
    progress: IntakeProgress & { readonly fileIndex: number; readonly fileCount: number },
  ): void;
}

export interface EvidenceIntakeService {
  importEvidenceFiles(db: QelDb, caseId: number, options: ImportOptions): Promise<EvidenceImportResult>;
}

export const createEvidenceIntakeService = (needs: Needs): EvidenceIntakeService => ({
  importEvidenceFiles: (db, caseId, options) => runImport(needs, db, caseId, options),
});

const log = logFor('intake');
const GONE = 'The file was no longer there.';

async function runImport(needs: Needs, db: QelDb, caseId: number, options: ImportOptions) {
  const run = await beginImport(needs, db, caseId, options);
  const { tally, allowed, fileNaming } = run;
  const files = await withoutDuplicateNames(run);
  if (!files) return traced(run, cancelledResultOf(tally), { selectedAfterValidation: allowed.length });
  if (!files.length) {
    auditLeftOut(run);
    return traced(run, earlyResultOf(tally), {
      selectedAfterValidation: 0,
      importOutcome: 'no_files_imported',
    });
  }

  const record = beginImportRecord(run, files);
  try {
    await importEach(run, files);
  } finally {
    if (auditLeftOut(run)) record.end(); // Otherwise the next start says what is missing.
  }
  if (tally.added.length) await activateCase(run);
  const result = resultOf(tally, caseId, fileNaming.lockAfterIntake);
  return traced(run, result, {
    importedCount: tally.added.length,
    autoLockRequested: fileNaming.lockAfterIntake,
    autoActivatedCase: tally.isCaseActivated === true,
    skippedNames: tally.skipped.slice(0, MAX_NAMED_FILES),
    blockedNames: tally.blocked.slice(0, MAX_NAMED_FILES).map(({ originalName }) => originalName),
  });
}

type ImportRun = Awaited<ReturnType<typeof beginImport>>;

/** Fixes the target and the rules, and sorts out the files that are missing or too large. */
async function beginImport(needs: Needs, db: QelDb, caseId: number, options: ImportOptions) {
  const { settings, results, prompts } = needs;
  const { filePaths, actor, promptOnDuplicateNames = false, showBlockedDialog = false, signal } = options;
  const target = pinImportTarget(db, caseId, actor || 'User', settings);
  const naming = settings.getFileNamingSettingsSafe();
  const defaultInitials = initialsInNames(naming.defaultInitials, options.displayName ?? '');
  const fileNaming = { ...naming, defaultInitials };
  const rules = resolveImportRules(settings.getStorageSettingsSafe());
  const { maxFileSizeLabel, maxFileSizeBytes } = rules;
  const trace = (level: 'Info' | 'Warning', message: string, meta: object) =>
    target.hasAuthority() &&
    results.writeTraceLog({ level, category: 'Intake', caseId, actor: target.actor, message, meta });
  async function recheck(): Promise<void> {
    await target.revalidate();
    signal?.throwIfAborted();
    target.assertCurrent();
  }

  await recheck();
  trace('Info', 'Import rules resolved', {
    caseNo: target.caseNo,
    requestedFileCount: filePaths.length,
    maxFileSizeLabel,
    maxFileSizeBytes: Number.isFinite(maxFileSizeBytes) ? maxFileSizeBytes : 'Unlimited',
    promptOnDuplicateNames,
    showBlockedDialog,
    lockAfterIntake: fileNaming.lockAfterIntake,
    autoSequence: fileNaming.autoSequence,
    evidenceRoot: settings.getConfiguredEvidenceRoot(),
  });
  const { allowed, blocked, unavailable } = await collectBlockedImports(filePaths, rules);
  await recheck();
  if (blocked.length) {
    trace('Warning', 'Import validation blocked oversized files', {
      blockedCount: blocked.length,
      maxFileSizeLabel,
      blocked: blocked.slice(0, MAX_NAMED_FILES),
    });
    if (showBlockedDialog) await prompts.showBlockedFiles(blocked, maxFileSizeBytes).then(recheck);
  }

  const existing = db.listEvidenceNames(caseId);
  const lowerCased = (texts: readonly string[]) => new Set(texts.map((text) => text.toLowerCase()));
  const tally: ImportTally = { rules, added: [], skipped: [], blocked, unavailable };
  const names = {
    original: lowerCased(existing.map(({ originalName }) => originalName)),
    stored: lowerCased(existing.map(({ storedName }) => storedName)),
    paths: lowerCased(existing.map(({ path }) => path)),
  };
  return {
    ...needs,
    importId: randomUUID(),
    options,
    target,
    fileNaming,
    allowed,
    tally,
    names,
    trace,
    recheck,
  };
}

/** Returns the files to import, or null if the user cancels. */
async function withoutDuplicateNames({ allowed, names, options, prompts, tally, recheck }: ImportRun) {
  const isDuplicate = ({ originalName }: SelectedFile) => names.original.has(originalName.toLowerCase());
  const duplicates = allowed.filter(isDuplicate).map(({ originalName }) => originalName);
  if (!duplicates.length || !options.promptOnDuplicateNames) return allowed;
  const choice = await prompts.askAboutDuplicateNames(duplicates);
  await recheck();
  if (choice === 'cancel') return null;
  if (choice === 'import') return allowed;
  tally.skipped.push(...duplicates);
  return allowed.filter((file) => !isDuplicate(file));
}

/** Returns false if the case's log can't say it now, because the user has signed out, for instance. */
function auditLeftOut({ target, tally }: ImportRun): boolean {
  if (!target.hasAuthority()) return false;
  const { db, caseId, actor } = target;
  try {
    db.runImmediateTransaction(() => {
      for (const row of leftOutRows(leftOutOf(tally))) db.addLog({ ...row, caseId, actor });
    });
    return true;
  } catch (error) {
    log.warn('The files left out of an import could not be logged.', { error: messageOf(error) });
    return false;
  }
}

async function importEach(run: ImportRun, files: readonly SelectedFile[]): Promise<void> {
  const { tally, trace, results, target } = run;
  for (const [index, file] of files.entries()) {
    await nextTurn(); // The end of one file and the start of the next both wait for the disk on the host's thread.
    try {
      await run.recheck();
      const created = await importFile(run, file, { fileIndex: index + 1, fileCount: files.length });
      if (created) trace('Info', 'Evidence record created from import', created);
    } catch (error) {
      const retainedCount = tally.added.length;
      const interruption = describeInterruption(error, file, files.slice(index + 1), retainedCount);
      const retained = retainedCount ? '; committed files retained' : '';
      // Not through `trace`, since the user may have lost the right to the case, for instance.
      results.writeTraceLog({
        level: 'Warning',
        category: 'Intake',
        caseId: target.caseId,
        actor: target.actor,
        message: `File import interrupted${retained}. ${files.length - index} of ${countOf(files.length, 'file')} missing.`,
        meta: interruption.traceMeta,
      });
      tally.interruption = interruption;
      if (!retainedCount) throw toImportError(error);
      log.warn('A file import was interrupted.', { error: messageOf(error) });
      return;
    }
  }
}

/** One file's turn. Returns what to trace of a registered file, and nothing for one that was left out. */
async function importFile(
  run: ImportRun,
  file: SelectedFile,
  place: { readonly fileIndex: number; readonly fileCount: number },
): Promise<object | undefined> {
  const { dataDir, options, target, fileNaming, tally, names } = run;
  const { asEvidence = false, signal, operationId, reportProgress } = options;
  const { originalName } = file;
  if (!existsSync(file.path)) return void tally.unavailable.push({ ...file, reason: GONE });

  const eventAt = isoNow();
  const isLocking = fileNaming.lockAfterIntake;
  const request = {
    originalName,
    eventAt,
    caseNo: target.caseNo,
    folder: target.folder,
    fileNaming,
    existingStoredNames: names.stored,
  };
  const storedName = isLocking ? resolveAutoLockedStoredName(request) : resolveImportedStoredName(request);
  // A recorded path counts as taken even if its file is missing, or two items would share one file.
  const choosePath = () => reserveUniquePath(join(target.folder, storedName), names.paths);
  const finalPath = choosePath();
  const outcome = await takeInOriginal({
    kind: asEvidence ? 'digital-evidence-intake' : 'file-intake',
    db: target.db,
    dataDir,
    caseId: target.caseId,
    source: file,
    finalPath,
    anotherPath: choosePath, // Another import into this case may have chosen the same name.
    signal,
    operationId,
    reportProgress: (progress) => reportProgress?.({ ...progress, ...place }),
    revalidate: target.revalidate,
    assertCurrent: target.assertCurrent,
    accept: (copy) => isCopyWanted(run, file, copy),
    register: (original) =>
      registerImportedFile(target, original, {
        originalName,
        importedByName: options.displayName,
        eventAt,
        asEvidence,
        isLocking,
        importId: run.importId,
        importIndex: place.fileIndex,
      }),
    receiptId: ({ id }) => `evidence:${id}`,
  });
  tally.cleanupIncomplete ||= outcome.cleanupIncomplete;
  if (outcome.status === 'declined') return void names.paths.delete(resolve(finalPath).toLowerCase());
  if (outcome.status !== 'registered') {
    if (!isOfSource(outcome)) throw outcome.error;
    await run.recheck(); // Throws if it wasn't the file, but a cancel, or a change of the session or the case.
    log.warn('A file was left out of an import.', { error: messageOf(outcome.error) });
    names.paths.delete(resolve(finalPath).toLowerCase());
    return void tally.unavailable.push({ ...file, reason: reasonOf(outcome.error) });
  }

  const { result, original } = outcome;
  tally.added.push(result);
  names.stored.add(result.storedName.toLowerCase());
  const { sizeBytes } = original;
  return {
    evidenceId: result.id,
    originalName,
    storedName: result.storedName,
    sizeBytes,
    hashCaptured: true,
  };
}

/** Whether the next files may still come in. */
const isOfSource = (
  outcome: Exclude<IntakeOutcome<unknown>, { readonly status: 'registered' | 'declined' }>,
) =>
  outcome.status === 'failed' &&
  !outcome.isCopied &&
  flagsOf(outcome.error).side !== 'destination' &&
  !isDiskFull(outcome.error);

/** The file may have grown since it was selected, and only its copy tells whether the case has its content already. */
async function isCopyWanted({ target, tally, prompts }: ImportRun, file: SelectedFile, copy: CopiedOriginal) {
  const oversized = blockedBySize(file, copy.sizeBytes, tally.rules);
  if (oversized) {
    tally.blocked.push(oversized);
    return false;
  }
  const twin = target.db.findEvidenceNameByHash(target.caseId, copy.sha256);
  if (twin === undefined) return true;
  if (!tally.skipsSameContent) {
    const choice = await prompts.askAboutSameContent(twin, file.originalName, copy.sha256);
    if (choice === 'import') return true;
    tally.skipsSameContent = choice === 'skipAll';
  }
  tally.skipped.push(file.originalName);
  return false;
}

/** A case leaves "Intake" with its first file. The files are in whether or not that works. */
async function activateCase({ target, tally }: ImportRun): Promise<void> {
  const { db, caseId } = target;
  try {
    await target.revalidate();
    target.assertCurrent();
    if (db.assertCaseWritable(caseId).status?.toLowerCase() !== 'intake') return;
    db.updateCase(caseId, { status: 'Active', actor: target.actor });
    tally.isCaseActivated = true;
  } catch (error) {
    log.warn('The case was not made active after an import.', { error: messageOf(error) });
  }
}

function traced({ results, target, options }: ImportRun, result: EvidenceImportResult, meta: object) {
  if (!target.hasAuthority()) return result;
  return results.traceMutationResult('evidence:import', result, {
    category: 'Intake',
    caseId: target.caseId,
    actor: target.actor,
    meta: { requestedFileCount: options.filePaths.length, ...meta },
  });
}
