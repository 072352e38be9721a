import { statSync } from 'node:fs';
import { basename } from 'node:path';
import {
  type BackupEvidenceItem,
  backupBlockerError,
  backupQualifications,
  collectBackupEvidenceInventory,
  firstBackupBlocker,
} from '../../../db/backup/readiness/inventory.ts';
import { managedCaseSegment, toStorableName } from '../../../utils/storage/managed-names.ts';
import { createArchiveNames } from './archive-names.ts';
import type { BackupPart } from './backup-part.ts';

export const evidencePart: BackupPart = {
  folder: 'evidence',
  install: { to: ({ evidenceRoot }) => evidenceRoot, label: 'Restored evidence' },

  async list({ db, dataDir, evidenceRoot }) {
    const { items } = collectBackupEvidenceInventory({ db, evidenceRoot, dataRoot: dataDir });
    const blocked = firstBackupBlocker(items);
    if (blocked) throw backupBlockerError(blocked);

    const reserve = createArchiveNames();
    const files = items.map((item) => {
      const { filePath: source, jobLabel, backupName } = item;
      return {
        path: reserve(folderOf(item), toStorableName(backupName ?? basename(source), 'file')),
        source,
        // A file deleted just now is refused when it is packed.
        sizeBytes: statSync(source, { throwIfNoEntry: false })?.size ?? 0,
        sha256: item.baseline.hash,
        changed: `Backup cannot continue because ${jobLabel} no longer matches its stored SHA-256.`,
        unreadable: `Backup could not verify ${jobLabel} source.`,
      };
    });
    return { files, meta: { qualifications: backupQualifications(items) } };
  },
};

/** Laid out as the managed evidence store is. */
function folderOf({ kind, caseNo, evidenceId, entityType, entityKey }: BackupEvidenceItem): string {
  if (kind.startsWith('custody_')) return `evidence/_physical/ev-${evidenceId}`;
  const caseFolder = `evidence/${managedCaseSegment(caseNo ?? 'case') ?? toStorableName(String(caseNo), 'case')}`;
  if (kind === 'evidence_primary') return caseFolder;
  return `${caseFolder}/_entity-photos/${entityType}/${toStorableName(String(entityKey), 'item')}`;
}
