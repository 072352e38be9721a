import { readdirSync } from 'node:fs';
import { messageOf } from '../../../shared/errors.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  CasePurgeArtifactError,
  captureArtifactPathIdentity,
  findNameAside,
  flushNames,
  isNameTaken,
  removeEmptyFolderSync,
  removeTreeSync,
  renamePathSync,
  verifyOnRetry,
} from '../../../utils/files/index.ts';
import type { PurgeArtifact } from './purge-manifest.ts';

export const QUARANTINE_PREFIX = '.qel-purge-';

/** A file or folder that a purge moves out of the way, and its hidden name in the same folder. */
export interface PurgeQuarantineEntry extends Omit<PurgeArtifact, 'identity'> {
  readonly quarantinePath: string;
  /** Journals of earlier versions may lack it. */
  readonly identity?: ArtifactPathIdentity | undefined;
}

/** Throws for a path that records of other cases use. */
export type AssertOwnership = (path: string) => void;

export interface RollbackError {
  readonly targetPath: string;
  readonly quarantinePath: string;
  readonly error: string;
}

export interface CleanupError {
  readonly quarantinePath: string;
  readonly error: string;
}

export interface CaseFolderError {
  readonly targetPath: string;
  readonly reason: string;
  readonly error: string;
}

/** Gives every artifact its hidden name. Moves nothing yet. */
export const buildCasePurgeQuarantinePlan = (
  artifacts: readonly PurgeArtifact[],
  token: string,
): PurgeQuarantineEntry[] =>
  artifacts.map(({ kind, label, targetPath, identity }, position) => {
    const quarantinePath = findNameAside(targetPath, `${QUARANTINE_PREFIX}${token}-${position}`);
    if (quarantinePath) return { kind, label, targetPath, quarantinePath, identity };
    throw new CasePurgeArtifactError('Case purge failed before any database records were removed.', {
      reason: 'quarantine_path_unavailable',
      failedPath: targetPath,
    });
  });

/** Moves everything to its hidden name, or leaves it all in place. */
export function quarantineCasePurgeArtifacts(
  plan: readonly PurgeQuarantineEntry[],
  assertOwnership: AssertOwnership,
): void {
  const moved: PurgeQuarantineEntry[] = [];
  for (const entry of plan) {
    const { targetPath, quarantinePath, identity } = entry;
    try {
      assertOwnership(targetPath);
      renamePathSync(targetPath, quarantinePath, { verify: () => assertUntouched(targetPath, identity) });
      moved.push(entry);
    } catch (error) {
      throw new CasePurgeArtifactError(
        'Case purge failed. No database records were removed.',
        {
          reason: 'quarantine_failed',
          failedPath: targetPath,
          failedLabel: entry.label,
          originalError: messageOf(error),
          rollbackErrors: restoreQuarantinedCasePurgeArtifacts(moved),
        },
        error,
      );
    }
  }
  // Flush the renames, so that recovery finds the hidden names after a power cut.
  flushNames(plan.map(({ targetPath }) => targetPath));
}

/** Refuses when anything in quarantine isn't what was moved there. */
export function assertQuarantined(entries: readonly PurgeQuarantineEntry[]): void {
  for (const { quarantinePath, identity } of entries) assertUntouched(quarantinePath, identity);
}

/** Gives everything its name back. Tries each entry, whatever fails, and never replaces a newer file. */
export function restoreQuarantinedCasePurgeArtifacts(
  entries: readonly PurgeQuarantineEntry[],
): RollbackError[] {
  const errors: RollbackError[] = [];
  for (const { targetPath, quarantinePath, identity } of entries.toReversed()) {
    try {
      if (!isNameTaken(quarantinePath)) continue;
      renamePathSync(quarantinePath, targetPath, {
        verify() {
          assertUntouched(quarantinePath, identity);
          if (isNameTaken(targetPath)) {
            throw new Error('The original artifact path was recreated while purge was running.');
          }
        },
      });
    } catch (error) {
      errors.push({ targetPath, quarantinePath, error: messageOf(error) });
    }
  }
  flushNames(entries.map(({ targetPath }) => targetPath));
  return errors;
}

/** Deletes what is in quarantine, once the case is gone. Tries each entry, whatever fails. */
export function cleanupQuarantinedCasePurgeArtifacts(
  entries: readonly PurgeQuarantineEntry[],
  assertOwnership: AssertOwnership,
): CleanupError[] {
  const errors: CleanupError[] = [];
  for (const { quarantinePath, identity } of entries.toReversed()) {
    try {
      if (!isNameTaken(quarantinePath)) continue;
      // The old name may be in use again: a new case can have the number of a purged one.
      assertOwnership(quarantinePath);
      removeTreeSync(quarantinePath, {
        verify: () => assertUntouched(quarantinePath, identity, { allowMissingChildren: true }),
      });
    } catch (error) {
      errors.push({ quarantinePath, error: messageOf(error) });
    }
  }
  flushNames(entries.map(({ targetPath }) => targetPath));
  return errors;
}

/** Removes the case's own folder if the purge has left it empty. Returns what kept it, if anything. */
export function removeEmptyManagedCaseDirectory(
  targetPath: string,
  identity: ArtifactPathIdentity | null,
  assertOwnership: AssertOwnership,
): CaseFolderError[] {
  const kept = (reason: string, error: string) => [{ targetPath, reason, error }];
  try {
    if (!isNameTaken(targetPath)) return [];
    assertOwnership(targetPath);
    const folder = assertArtifactPathIdentity(
      identity ?? captureArtifactPathIdentity(targetPath),
      targetPath,
    );
    if (readdirSync(targetPath).length) {
      return kept(
        'managed_case_directory_not_empty',
        'The managed case directory contains unexpected files and was preserved.',
      );
    }
    removeEmptyFolderSync(
      targetPath,
      verifyOnRetry(() => assertArtifactPathIdentity(folder)),
    );
    flushNames([targetPath]);
    return [];
  } catch (error) {
    return kept('managed_case_directory_cleanup_failed', messageOf(error));
  }
}

function assertUntouched(
  path: string,
  identity: ArtifactPathIdentity | undefined,
  options: { readonly allowMissingChildren?: boolean } = {},
): void {
  if (identity) assertArtifactPathIdentity(identity, path, { ...options, recursive: true });
  else captureArtifactPathIdentity(path, { recursive: true }); // Without a recorded identity, at least refuse links.
}
