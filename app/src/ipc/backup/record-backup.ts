import { dirname } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import type { AuditLogEntry } from '../../db/workstream/audit-log.ts';
import { messageOf } from '../../shared/errors.ts';
import {
  assertFileIdentity,
  type FileIdentityRecord,
  flushFolder,
  isNameTaken,
  removeFileSync,
  renamePathSync,
} from '../../utils/files/index.ts';
import {
  type ApprovedDestination,
  assertDestinationUnchanged,
} from '../outputs/export-destination-policy.ts';

export interface CompletedBackup {
  readonly db: Pick<QelDb, 'runDurableTransaction' | 'addLog'>;
  /** The verified archive, under its hidden name. */
  readonly archive: FileIdentityRecord;
  readonly destination: ApprovedDestination;
  readonly entry: AuditLogEntry;
  readonly assertCurrent: () => unknown;
}

/**
 * Gives the archive its final name and writes its audit row, or neither. The row comes first: if it can't be written, an
 * older backup at the destination is still there.
 */
export function recordCompletedBackup({
  db,
  archive,
  destination: { filePath, destinationApproval },
  entry,
  assertCurrent,
}: CompletedBackup): void {
  let isPublished = false;
  function assertMayPublish(): void {
    assertCurrent();
    assertFileIdentity(archive);
    assertDestinationUnchanged(destinationApproval);
  }
  try {
    db.runDurableTransaction(() => {
      db.addLog(entry);
      renamePathSync(archive.identity.targetPath, filePath, { verify: assertMayPublish });
      isPublished = true;
      flushFolder(dirname(filePath));
    });
  } catch (error) {
    if (isPublished) removeUnrecorded(filePath, error);
    throw error;
  }
}

function removeUnrecorded(filePath: string, cause: unknown): void {
  try {
    removeFileSync(filePath);
    // Windows keeps the name of a deleted file that is still open elsewhere.
    if (isNameTaken(filePath)) throw new Error('The failed backup archive still exists after cleanup.');
  } catch (error) {
    const cleanup = `Failed backup cleanup also failed at ${filePath}: ${messageOf(error)}`;
    throw new Error(`${messageOf(cause)} ${cleanup}`, { cause });
  }
}
