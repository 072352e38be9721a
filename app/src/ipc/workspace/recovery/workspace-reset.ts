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
  removeTreeSync,
  renamePathSync,
  writeJsonAtomically,
} from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { withWorkspaceMaintenance } from '../workspace-maintenance-coordinator.ts';
import type { WorkspaceResetEntry, WorkspaceResetManifest } from './workspace-reset-manifest.ts';

const log = logFor('ipc');

interface QuarantinedEntry extends WorkspaceResetEntry {
  readonly quarantinePath: string;
}

/**
 * The journal of a reset. It exists from before the first rename until everything is restored or deleted; its phase
 * tells the next start which.
 */
export interface QuarantinedWorkspace {
  readonly dataDir: string;
  /**
   * `resetting`: recovery restores the old workspace. `committed`: recovery deletes it. `undoing`: a restore is
   * incomplete, and the workspace stays closed.
   */
  readonly phase: 'resetting' | 'committed' | 'undoing';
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

/** A folder of its own, so that a half-written journal goes with it. */
const journalFolderOf = (dataDir: string): string => join(dataDir, '.qel-reset');
const journalOf = (dataDir: string): string => join(journalFolderOf(dataDir), 'journal.json');

/** Moves the whole workspace to hidden names beside its own, or leaves all of it in place. */
export function quarantineWorkspaceResetManifest({
  dataDir,
  entries: wanted,
}: WorkspaceResetManifest): QuarantinedWorkspace {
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
  writeJsonAtomically(journalOf(dataDir), quarantined);

  for (const { targetPath, quarantinePath, label, kind } of entries) {
    try {
      renamePathSync(targetPath, quarantinePath);
    } catch (error) {
      throw new WorkspaceResetError(
        'Reset failed. Please close other app instances and try again.',
        {
          failedPath: targetPath,
          failedLabel: label,
          failedKind: kind,
          quarantinePath,
          reason: 'quarantine_failed',
          originalError: messageOf(error),
          attemptedEntries: entries,
          rollbackErrors: restoreQuarantinedWorkspaceResetEntries(quarantined),
        },
        error,
      );
    }
  }
  flushNames(entries.map(({ targetPath }) => targetPath));
  return quarantined;
}

/** Puts the old workspace back in place of the new one. Both databases are closed. Tries each entry. */
export function restoreQuarantinedWorkspaceResetEntries(quarantined: QuarantinedWorkspace): ResetFailure[] {
  const { dataDir, entries, absent } = quarantined;
  const undoing = { ...quarantined, phase: 'undoing' } as const;
  const added = absent.map((targetPath) => ({ targetPath, quarantinePath: null }));
  const failures = [
    ...tryEach([journalEntry(dataDir)], () => writeJsonAtomically(journalOf(dataDir), undoing)),
    ...tryEach(added, ({ targetPath }) => removeTreeSync(targetPath)),
  ];
  // While the new database's WAL remains, the old database is safer in quarantine.
  if (failures.length) return failures;
  const left = tryEach(entries.toReversed(), ({ targetPath, quarantinePath }) => {
    if (!isNameTaken(quarantinePath)) return;
    removeTreeSync(targetPath);
    renamePathSync(quarantinePath, targetPath);
  });
  return closeJournal(undoing, left);
}

/** Deletes the old workspace once the new one is open. Throws if the commit can't be journalled first. */
export function cleanupQuarantinedWorkspaceResetEntries(quarantined: QuarantinedWorkspace): ResetFailure[] {
  const committed = { ...quarantined, phase: 'committed' } as const;
  writeJsonAtomically(journalOf(quarantined.dataDir), committed);
  const entries = quarantined.entries.toReversed();
  return closeJournal(
    committed,
    tryEach(entries, ({ quarantinePath }) => removeTreeSync(quarantinePath)),
  );
}

/** Refuses a workspace that a failed reset has left half old and half new. */
export function assertNoUnfinishedReset(dataDir: string): void {
  const journal = journalOf(dataDir);
  if (isNameTaken(journal) && readRecord(readJson(journal)).phase === 'undoing') throw notRecovered({});
}

function removeJournal(dataDir: string): void {
  removeTreeSync(journalFolderOf(dataDir));
  flushFolder(dataDir);
}

/** Finishes or undoes a reset that was interrupted. At the start, before anything opens or makes a database. */
export async function recoverInterruptedWorkspaceReset(dataDir: string): Promise<void> {
  if (!isNameTaken(journalFolderOf(dataDir))) return;
  await withWorkspaceMaintenance(dataDir, 'database reset recovery', () => {
    if (!isNameTaken(journalOf(dataDir))) return removeJournal(dataDir); // Nothing had been moved yet.
    const quarantined = readJournal(dataDir);
    const failures =
      quarantined.phase === 'committed'
        ? cleanupQuarantinedWorkspaceResetEntries(quarantined)
        : restoreQuarantinedWorkspaceResetEntries(quarantined);
    log.warn('Recovered an interrupted database reset.', { phase: quarantined.phase, failures });
    assertNoUnfinishedReset(dataDir);
  });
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
      const { targetPath, quarantinePath } = entry;
      failures.push({ targetPath, quarantinePath, error: messageOf(error) });
    }
  }
  return failures;
}

const journalEntry = (dataDir: string) => ({ targetPath: journalOf(dataDir), quarantinePath: null });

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
  const closed = tryEach([journalEntry(dataDir)], () => {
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
    (isInside(dataDir, targetPath) || basename(targetPath).startsWith('qel-db-device-unlock.'));
  if (
    !Array.isArray(stored.entries) ||
    !entries.every(isOurs) ||
    !absent.every((path) => isInside(dataDir, path))
  ) {
    throw notRecovered({ journalPath: journalOf(dataDir) });
  }
  return { dataDir, phase: stored.phase === 'committed' ? 'committed' : 'undoing', entries, absent };
}
