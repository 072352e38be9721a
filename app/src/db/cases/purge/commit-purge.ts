import { randomUUID } from 'node:crypto';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { CasePurgeArtifactError } from '../../../utils/files/index.ts';
import type { ArtifactReferenceIndex } from './artifact-references.ts';
import { beginPurgeJournal, removePurgeJournal } from './purge-journal.ts';
import type { PurgeArtifact } from './purge-manifest.ts';
import {
  assertQuarantined,
  buildCasePurgeQuarantinePlan,
  cleanupQuarantinedCasePurgeArtifacts,
  quarantineCasePurgeArtifacts,
  removeEmptyManagedCaseDirectory,
  restoreQuarantinedCasePurgeArtifacts,
} from './purge-quarantine.ts';

interface PurgeOptions {
  readonly caseId: number;
  readonly journalDir: string;
  /** The case's own folder, removed if it ends up empty. */
  readonly managedCaseDirectory: string;
  readonly references: ArtifactReferenceIndex;
}

/**
 * Removes a case's files and records together, under a journal:
 * 1. The files are renamed to hidden names. After a failure or crash they are restored.
 * 2. The records are deleted in one transaction.
 * 3. The files are deleted. After a crash the next start finishes this.
 * Returns what could not be deleted in step 3.
 */
export function commitCasePurgeWithArtifacts(
  artifacts: readonly PurgeArtifact[],
  commitDatabasePurge: (movedCount: number) => void,
  { references, journalDir, ...purge }: PurgeOptions,
): object[] {
  const operationId = randomUUID();
  const assertOwnership = (path: string) => references.assertNoOverlap([path]);
  const entries = buildCasePurgeQuarantinePlan(artifacts, operationId);
  const { journalPath, record } = beginPurgeJournal(journalDir, { ...purge, entries }, operationId);

  try {
    quarantineCasePurgeArtifacts(entries, assertOwnership);
  } catch (error) {
    const { rollbackErrors } = readRecord(readRecord(error).details);
    if (!(Array.isArray(rollbackErrors) && rollbackErrors.length)) discard(journalPath);
    throw error;
  }
  try {
    assertQuarantined(entries);
    commitDatabasePurge(entries.length);
  } catch (error) {
    const rollbackErrors = restoreQuarantinedCasePurgeArtifacts(entries);
    if (!rollbackErrors.length) discard(journalPath);
    throw new CasePurgeArtifactError(
      rollbackErrors.length
        ? 'Case purge failed and one or more artifacts could not be restored. Contact support before retrying.'
        : 'Case purge failed. Workspace artifacts were restored.',
      {
        reason: 'database_commit_failed',
        originalError: messageOf(error),
        originalCode: codeOf(error) || null,
        movedEntries: entries.map(({ identity, ...entry }) => entry),
        rollbackErrors,
      },
      error,
    );
  }

  const left = cleanupQuarantinedCasePurgeArtifacts(entries, assertOwnership);
  if (left.length) return left;
  const { managedCaseDirectory, managedCaseIdentity } = record;
  const folderLeft =
    managedCaseDirectory === null
      ? []
      : removeEmptyManagedCaseDirectory(managedCaseDirectory, managedCaseIdentity, assertOwnership);
  return folderLeft.length ? folderLeft : discard(journalPath);
}

/** A leftover journal is harmless: the next start finds nothing to do for it. */
function discard(journalPath: string): object[] {
  try {
    removePurgeJournal(journalPath);
    return [];
  } catch (error) {
    const message = `Purge cleanup completed but its journal remains: ${messageOf(error)}`;
    return [{ journalPath, error: message }];
  }
}
