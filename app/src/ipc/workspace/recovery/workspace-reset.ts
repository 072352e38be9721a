import { basename, dirname, join } from 'node:path';
import { messageOf, QelError } from '../../../shared/errors.ts';
import { readList, readRecord } from '../../../shared/values/read.ts';
import {
  findNameAside,
  flushFolder,
  flushNames,
  isInside,
  isNameTaken,
  readJson,
  removeTree,
  removeTreeSync,
  renamePathSync,
  writeJsonAtomically,
} from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { isForeignShare } from '../../../utils/storage/managed-path-checks.ts';
import { withWorkspaceMaintenance } from '../workspace-maintenance-coordinator.ts';
import type { WorkspaceResetEntry, WorkspaceResetManifest } from './workspace-reset-manifest.ts';

const log = logFor('ipc');

interface QuarantinedEntry extends WorkspaceResetEntry {
  readonly quarantinePath: string;
}

/**
 * The journal of a reset. It exists from before the first rename until everything is restored or deleted.
 *
 * - `resetting`: the old workspace is under hidden names, whole or in part. The next start restores it.
 * - `committed`: the new workspace is open. The next start deletes what is left of the old one.
 */
export interface QuarantinedWorkspace {
  readonly dataDir: string;
  readonly phase: 'resetting' | 'committed';
  readonly entries: readonly QuarantinedEntry[];
  /**
   * Paths that didn't exist before the reset. An undo removes them: the new database's WAL would damage the old one.
   */
  readonly absent: readonly string[];
}

export interface ResetFailure {
  readonly targetPath: string;
  readonly quarantinePath: string | null;
  readonly error: string;
}

export class WorkspaceResetError extends QelError {
  override readonly name = 'WorkspaceResetError';
  readonly details: Readonly<Record<string, unknown>>;

  constructor(message: string, details: Readonly<Record<string, unknown>>, cause?: unknown) {
    super('QEL_WORKSPACE_RESET_FAILED', message, { cause });
    this.details = details;
  }
}

const PREFIX = '.qel-reset-';

/** Whether the path lies in an old workspace that a reset is about to delete. */
export const isSetAsideByReset = (path: string): boolean => path.includes(PREFIX);

/** The workspace that this process is resetting now. Only that reset may open a database before it is committed. */
let resetting: string | undefined;

/** A folder of its own, so that a half-written journal goes with it. */
const journalFolderOf = (dataDir: string): string => join(dataDir, '.qel-reset');
const journalOf = (dataDir: string): string => join(journalFolderOf(dataDir), 'journal.json');

/** Moves the whole workspace to hidden names beside its own, or leaves all of it in place. */
export function quarantineWorkspaceResetManifest({
  dataDir,
  entries: listed,
}: WorkspaceResetManifest): QuarantinedWorkspace {
  // An evidence root may lie inside another folder of the list. It moves with that one.
  const wanted = listed.filter(
    ({ targetPath }) => !listed.some((outer) => isInside(outer.targetPath, targetPath)),
  );
  const token = `${PREFIX}${Date.now()}-${process.pid}`;
  const existing = wanted.filter(({ targetPath }) => isNameTaken(targetPath));
  const entries = existing.map((entry, position): QuarantinedEntry => {
    const quarantinePath = findNameAside(entry.targetPath, `${token}-${position}`);
    if (quarantinePath) return { ...entry, quarantinePath };
    throw new WorkspaceResetError(
      'Reset failed. QEL could not allocate a quarantine path for workspace data.',
      { failedPath: entry.targetPath, reason: 'quarantine_path_unavailable' },
    );
  });
  const absent = wanted
    .filter((entry) => !existing.includes(entry) && isInside(dataDir, entry.targetPath))
    .map(({ targetPath }) => targetPath);
  const quarantined: QuarantinedWorkspace = { dataDir, phase: 'resetting', entries, absent };
  try {
    writeJsonAtomically(journalOf(dataDir), quarantined);
  } catch (error) {
    removeJournal(dataDir); // It may be in place although its folder couldn't be flushed.
    throw error;
  }

  resetting = dataDir;
  let moving: QuarantinedEntry | undefined;
  try {
    for (moving of entries) renamePathSync(moving.targetPath, moving.quarantinePath);
    moving = undefined;
    flushNames(entries.map(({ targetPath }) => targetPath));
  } catch (error) {
    throw new WorkspaceResetError(
      'Reset failed. Please close other app instances and try again.',
      {
        failedPath: moving?.targetPath,
        failedLabel: moving?.label,
        failedKind: moving?.kind,
        quarantinePath: moving?.quarantinePath,
        reason: 'quarantine_failed',
        originalError: messageOf(error),
        attemptedEntries: entries,
        rollbackErrors: restoreQuarantinedWorkspaceResetEntries(quarantined),
      },
      error,
    );
  }
  return quarantined;
}

/**
 * Puts the old workspace back in place of the new one. Both databases are closed. Tries each entry; the workspace
 * stays closed until all of them are back. Needs no free disk space, since a full drive may be why the reset failed.
 */
export function restoreQuarantinedWorkspaceResetEntries(quarantined: QuarantinedWorkspace): ResetFailure[] {
  resetting = undefined;
  const { entries, absent } = quarantined;
  const added = absent.map((targetPath) => ({ targetPath, quarantinePath: null }));
  const failures = tryEach(added, ({ targetPath }) => removeTreeSync(targetPath));
  // While the new database's WAL remains, the old database is safer in quarantine.
  if (failures.length) return failures;
  const left = tryEach(entries.toReversed(), ({ targetPath, quarantinePath }) => {
    if (!isNameTaken(quarantinePath)) return;
    removeTreeSync(targetPath);
    renamePathSync(quarantinePath, targetPath);
  });
  return closeJournal(quarantined, left);
}

/** Deletes the old workspace once the new one is open. Throws if the commit can't be journalled first. */
export async function cleanupQuarantinedWorkspaceResetEntries(
  quarantined: QuarantinedWorkspace,
): Promise<ResetFailure[]> {
  const { dataDir } = quarantined;
  const committed = { ...quarantined, phase: 'committed' } as const;
  try {
    writeJsonAtomically(journalOf(dataDir), committed);
  } catch (error) {
    // It may be in place although its folder couldn't be flushed. The caller will restore the old workspace.
    if (readPhase(dataDir) === 'committed') writeJsonAtomically(journalOf(dataDir), quarantined);
    throw error;
  }
  resetting = undefined;
  const failures: ResetFailure[] = [];
  for (const entry of quarantined.entries.toReversed()) {
    // In the background: an evidence root may hold a great many files.
    await removeTree(entry.quarantinePath).catch((error) => failures.push(failureOf(entry, error)));
  }
  return closeJournal(committed, failures);
}

/** Refuses a workspace that a failed reset has left half old and half new. */
export function assertNoUnfinishedReset(dataDir: string): void {
  if (resetting !== dataDir && isUnfinished(dataDir)) throw notRecovered({});
}

const isUnfinished = (dataDir: string): boolean =>
  isNameTaken(journalOf(dataDir)) && readPhase(dataDir) !== 'committed';

const readPhase = (dataDir: string): unknown => readRecord(readJson(journalOf(dataDir))).phase;

function removeJournal(dataDir: string): void {
  removeTreeSync(journalFolderOf(dataDir));
  flushFolder(dataDir);
}

/** Finishes or undoes a reset that was interrupted. At the start, before anything opens or makes a database. */
export async function recoverInterruptedWorkspaceReset(dataDir: string): Promise<void> {
  if (!isNameTaken(journalFolderOf(dataDir))) return;
  try {
    await withWorkspaceMaintenance(dataDir, 'database reset recovery', () => recoverReset(dataDir));
  } catch (error) {
    if (isUnfinished(dataDir)) throw error;
    // Only remains of the old workspace are left. They can wait, for instance until no other user is at work.
    log.warn('The remains of a database reset stay until a later start.', error);
  }
}

async function recoverReset(dataDir: string): Promise<void> {
  if (!isNameTaken(journalOf(dataDir))) return removeJournal(dataDir); // Nothing had been moved yet.
  const quarantined = readJournal(dataDir);
  const failures =
    quarantined.phase === 'committed'
      ? await cleanupQuarantinedWorkspaceResetEntries(quarantined)
      : restoreQuarantinedWorkspaceResetEntries(quarantined);
  log.warn('Recovered an interrupted database reset.', { phase: quarantined.phase, failures });
  assertNoUnfinishedReset(dataDir);
}

const notRecovered = (details: object) =>
  new WorkspaceResetError(
    'An interrupted database reset could not be undone. Close other QEL windows and any programs using evidence files, then start QEL again. Do not delete the files whose names begin with .qel-reset.',
    { ...details, reason: 'recovery_incomplete' },
  );

function tryEach<Entry extends Pick<ResetFailure, 'targetPath' | 'quarantinePath'>>(
  entries: readonly Entry[],
  step: (entry: Entry) => void,
): ResetFailure[] {
  const failures: ResetFailure[] = [];
  for (const entry of entries) {
    try {
      step(entry);
    } catch (error) {
      failures.push(failureOf(entry, error));
    }
  }
  return failures;
}

const failureOf = (
  { targetPath, quarantinePath }: Pick<ResetFailure, 'targetPath' | 'quarantinePath'>,
  error: unknown,
): ResetFailure => ({ targetPath, quarantinePath, error: messageOf(error) });

/** Keeps only the failed entries in the journal: the other paths will be in use again by the next start. */
function closeJournal(
  { dataDir, phase, entries }: QuarantinedWorkspace,
  failures: ResetFailure[],
): ResetFailure[] {
  const left = entries.filter((entry) => failures.some(({ targetPath }) => targetPath === entry.targetPath));
  // Another user's remembered unlock may be inaccessible. It doesn't block the workspace.
  const isWhole = left.every(({ targetPath }) => !isInside(dataDir, targetPath));
  const rest: QuarantinedWorkspace = {
    dataDir,
    phase: isWhole ? 'committed' : phase,
    entries: left,
    absent: [],
  };
  const journal = { targetPath: journalOf(dataDir), quarantinePath: null };
  const closed = tryEach([journal], () => {
    flushNames(entries.map(({ targetPath }) => targetPath));
    if (left.length) writeJsonAtomically(journalOf(dataDir), rest);
    else removeJournal(dataDir);
  });
  return [...failures, ...closed];
}

/** The folder is shared, so a journal may only name what a reset would have moved. */
function readJournal(dataDir: string): QuarantinedWorkspace {
  const stored = readRecord(readJson(journalOf(dataDir)));
  const absent = readList(stored.absent) as QuarantinedWorkspace['absent'];
  const entries = readList(stored.entries) as QuarantinedWorkspace['entries'];
  const isOurs = ({ targetPath, quarantinePath }: QuarantinedEntry) =>
    dirname(targetPath) === dirname(quarantinePath) &&
    basename(quarantinePath).startsWith(PREFIX) &&
    !isForeignShare(targetPath, dataDir) &&
    (isInside(dataDir, targetPath) || basename(targetPath).startsWith('qel-db-device-unlock.'));
  if (
    !Array.isArray(stored.entries) ||
    !entries.every(isOurs) ||
    !absent.every((path) => isInside(dataDir, path))
  ) {
    throw notRecovered({ journalPath: journalOf(dataDir) });
  }
  return { dataDir, phase: stored.phase === 'committed' ? 'committed' : 'resetting', entries, absent };
}
