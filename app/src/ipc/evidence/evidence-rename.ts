import { existsSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import type { EvidenceKey } from '../../db/evidence/evidence-lookups.ts';
import type { EvidenceRow } from '../../db/evidence/evidence-statements.ts';
import { toAscii } from '../../shared/evidence/name-template.ts';
import { safeName, withoutTrailingDots } from '../../shared/safe-name.ts';
import { reserveUniquePath, targetPathKey } from '../../utils/files/index.ts';
import { assertManagedOriginal } from '../../utils/storage/managed-evidence-ownership.ts';
import { isStorableName, resolveEvidencePath } from '../../utils/storage/managed-storage.ts';
import { type FileRename, type RenamedFile, renameEvidenceFileAtomically } from './rename-journal.ts';
import { requireUnlockedItem } from './unlocked-item.ts';

export interface RenameRequest extends EvidenceKey, Omit<FileRename, 'row' | 'destPath'> {
  /** As the user typed it. */
  readonly newName: string;
  /** The stored name that the page had shown. Left out, any is replaced. */
  readonly expectedName?: string | undefined;
}

/** Renames an item's stored file, unless it has the name already. A name that is taken gets a number. */
export function renameEvidence(request: RenameRequest): Pick<RenamedFile, 'storedName' | 'path'> {
  const { db, caseId, evidenceId, newName, expectedName, actor } = request;
  const namingLocationCode = request.namingLocationCode && cleanLocationCode(request.namingLocationCode);
  const row = requireUnlockedItem(db, request, 'renaming');
  if (expectedName !== undefined && expectedName !== (row.stored_name ?? '')) {
    throw db.changedMeanwhile(
      caseId,
      `The file's name is now “${row.stored_name}”`,
      ({ category, meta }) => category === 'File' && meta.evidenceId === row.id,
    );
  }
  const path = resolveEvidencePath(row);
  if (!existsSync(path)) throw new Error('Evidence file not found on disk');
  assertManagedOriginal(row, request.dataDir, { subject: 'This file', what: 'rename it' });
  // A recorded path counts as taken even if its file is missing, or two items would share one file.
  const recorded = new Set(db.listEvidenceNames(row.case_id).map((item) => item.path.toLowerCase()));
  const destPath = reserveUniquePath(join(dirname(path), storedNameFor(newName, row)), recorded, path);
  db.assertCaseMutable(caseId);
  if (targetPathKey(destPath) !== targetPathKey(path)) {
    return renameEvidenceFileAtomically({ ...request, row, destPath, namingLocationCode });
  }
  if (namingLocationCode !== undefined && namingLocationCode !== (row.naming_location_code ?? '')) {
    db.editEvidenceMetadata({ caseId, evidenceId }, { naming_location_code: namingLocationCode }, actor);
  }
  return { storedName: basename(path), path };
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
  toAscii(code)
    .trim()
    .replace(/\s+/g, '_')
    .replace(/[^\w-]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, 64);
