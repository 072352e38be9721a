import { existsSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import type { EvidenceKey } from '../../db/evidence/evidence-lookups.ts';
import type { EvidenceRow } from '../../db/evidence/evidence-statements.ts';
import { safeName, withoutTrailingDots } from '../../shared/safe-name.ts';
import { reserveUniquePath } from '../../utils/files/index.ts';
import { assertManagedOriginal } from '../../utils/storage/managed-evidence-ownership.ts';
import { isStorableName, resolveEvidencePath } from '../../utils/storage/managed-storage.ts';
import { type FileRename, type RenamedFile, renameEvidenceFileAtomically } from './rename-journal.ts';
import { requireUnlockedItem } from './unlocked-item.ts';

export interface RenameRequest extends EvidenceKey, Omit<FileRename, 'row' | 'destPath'> {
  /** As the user typed it. */
  readonly newName: string;
}

/** Renames an item's stored file. A name that is taken gets a number. */
export function renameEvidence(request: RenameRequest): RenamedFile {
  const { db, caseId, newName, namingLocationCode } = request;
  const row = requireUnlockedItem(db, request, 'renaming');
  const path = resolveEvidencePath(row);
  if (!existsSync(path)) throw new Error('Evidence file not found on disk');
  assertManagedOriginal(row, request.dataDir, { subject: 'This file', what: 'rename it' });
  // A recorded path counts as taken even if its file is missing, or two items would share one file.
  const recorded = new Set(db.listEvidenceNames(row.case_id).map((item) => item.path.toLowerCase()));
  const destPath = reserveUniquePath(join(dirname(path), storedNameFor(newName, row)), recorded);
  db.assertCaseMutable(caseId);
  return renameEvidenceFileAtomically({
    ...request,
    row,
    destPath,
    namingLocationCode: namingLocationCode && cleanLocationCode(namingLocationCode),
  });
}

/** The typed name in a form that Windows can store and open. Without an extension it keeps the original's. */
function storedNameFor(typed: string, row: EvidenceRow): string {
  const keptExtension = extname(row.original_name || row.stored_name || row.path || '');
  const wanted = withoutTrailingDots(typed.trim());
  const name = withoutTrailingDots(safeName(extname(wanted) ? wanted : wanted + keptExtension));
  if (!wanted || !isStorableName(name)) throw new Error('New name required');
  return name;
}

const cleanLocationCode = (code: string): string =>
  code
    .trim()
    .replace(/\s+/g, '_')
    .replace(/[^\w-]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, 64);
