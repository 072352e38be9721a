import { lstatSync, type Stats } from 'node:fs';
import { join, win32 } from 'node:path';
import { allowedName } from '../../shared/safe-name.ts';
import { isDescendantPath } from '../../utils/files/index.ts';
import { managedCaseSegment } from '../../utils/storage/managed-storage.ts';
import type { EvidenceRow } from '../evidence/evidence-statements.ts';

/**
 * The folder that holds an item's file, with the separator at its end; '' for a file without its stored name.
 * `idx_evidence_folder` stores it: a query that spells it otherwise reads all evidence. If you change it, give the index
 * a new name.
 */
export const FILE_FOLDER = `iif(substr(path, -length(stored_name)) = stored_name,
  substr(path, 1, length(path) - length(stored_name)), '')`;
export const HAS_FILE = "item_type IS NOT 'physical'";

export const FOLDER_INDEX = `evidence (${FILE_FOLDER}, case_id) WHERE ${HAS_FILE}`;

/** An old case may have a number that intake refuses today; it must not fail the sign-in. */
export const caseFolderIn = (evidenceRoot: string, caseNo: string | null): string =>
  join(evidenceRoot, managedCaseSegment(caseNo ?? '') ?? allowedName(caseNo || 'case'));

/** The name of an item's file in its case's folder. */
export const evidenceFileName = (row: Pick<EvidenceRow, 'stored_name' | 'original_name' | 'path'>): string =>
  allowedName(row.stored_name || row.original_name || win32.basename(row.path ?? ''));

/** The status of the regular file at the target, or null. Names come from the database and could lead out of the root. */
export function findTargetFile(evidenceRoot: string, target: string): Stats | null {
  try {
    const stats = lstatSync(target, { throwIfNoEntry: false });
    return stats?.isFile() && isDescendantPath(evidenceRoot, target) ? stats : null;
  } catch {
    return null; // An unreadable or overlong path: the record keeps its own.
  }
}
