/*
 * Contributes the evidence originals to a backup, and checks that an extracted archive has them.
 * Listing turns the inventory of the database into files to pack, items that stop the backup, and
 * qualifications for the metadata. Each item first passes through withLeftFile, which can lift its
 * blocker, and only then are the items split by whether they still have one, so that order
 * matters. On restore, the hashes of the unpacked files are compared with what the database
 * expects.
 */
import { statSync } from 'node:fs';
import { basename } from 'node:path';
import {
  type BackupEvidenceItem,
  backupQualifications,
  collectBackupEvidenceInventory,
  listBackupBlockers,
  placeOf,
} from '../../../db/backup/readiness/inventory.ts';
import { findLostOriginal } from '../../../db/backup/rebuild/restored-originals.ts';
import { BLOCKER_TEXTS, type StoppingFile } from '../../../shared/backup/readiness.ts';
import { findLeft } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { managedCaseSegment, toStorableName } from '../../../utils/storage/managed-names.ts';
import { createArchiveNames } from './archive-names.ts';
import type { BackupPart } from './backup-part.ts';

const log = logFor('backup');
/** Earlier archives state no hashes, and may lack originals. */
const FIRST_PROVEN_FORMAT = 4;

export const evidencePart: BackupPart = {
  folder: 'evidence',
  install: { to: ({ evidenceRoot }) => evidenceRoot, label: 'Restored evidence' },

  async list({ db, dataDir, evidenceRoot, vacated }) {
    const request = { db, evidenceRoot, dataRoot: dataDir, provesSizes: true };
    const items = collectBackupEvidenceInventory(request).items.map((item) => withLeftFile(item, vacated));
    const blocked = listBackupBlockers(items);
    // For support, which knows these codes and messages.
    for (const { itemId, blocker } of blocked)
      log.warn('An original stops the backup.', { itemId, ...blocker });

    // Made once for each listing, so that all items take their archive paths from the same
    // instance.
    const reserve = createArchiveNames();
    const ready = items.filter(({ blocker }) => !blocker);
    const files = ready.map((item) => {
      const { filePath: source, caseNo, label, backupName } = item;
      return {
        path: reserve(folderOf(item), toStorableName(backupName ?? basename(source), 'file')),
        source,
        sizeBytes: sizeOf(item, vacated),
        sha256: item.baseline.hash,
        changed: BLOCKER_TEXTS.changed_file,
        unreadable: BLOCKER_TEXTS.unreadable_file,
        original: { caseNo, label, place: source },
      };
    });
    // Taken from all items, blocked ones included, but after withLeftFile has lifted what it can.
    const meta = { qualifications: backupQualifications(items) };
    return { files, stopping: blocked.map(describeBlocked), meta };
  },

  async checkExtracted({ db, formatVersion, hashes }) {
    if (formatVersion < FIRST_PROVEN_FORMAT) return;
    // The hashes cover other parts too, such as recon/, so a file with the same bytes elsewhere in
    // the archive doesn't stand in for an original.
    const originals = [...hashes].filter(([path]) => path.startsWith('evidence/')).map(([, hash]) => hash);
    const lost = findLostOriginal(db, new Set(originals));
    if (lost) throw new Error(`The backup lacks the original of ${lost}. No live data was changed.`);
  },
};

/** `leftAt`: where the file lies that a colleague has renamed or removed since the database was copied. */
type ListedItem = BackupEvidenceItem & { readonly leftAt?: string };

/**
 * Only a missing or changed file is looked for among the vacated ones, by its path and recorded
 * hash. If it is found, the item loses its blocker and keeps filePath, while leftAt tells sizeOf
 * where to look first.
 */
function withLeftFile(item: BackupEvidenceItem, vacated: string | null): ListedItem {
  const mayBeLeft = item.blocker?.reason === 'missing_file' || item.blocker?.reason === 'changed_file';
  const leftAt = mayBeLeft && findLeft(vacated, item.filePath, item.baseline.hash);
  return leftAt ? { ...item, blocker: null, leftAt } : item;
}

/** A colleague may have renamed or removed the file since it was listed. One that is lost is refused when it is packed. */
function sizeOf({ filePath, leftAt = filePath, baseline }: ListedItem, vacated: string | null): number {
  const look = (path: string) => statSync(path, { throwIfNoEntry: false })?.size;
  // Looks at the known place, then once more among the vacated files, since the file may have
  // moved in between. If both fail, the size is 0 and no error is thrown here.
  return look(leftAt) ?? look(findLeft(vacated, filePath, baseline.hash) ?? leftAt) ?? 0;
}

const describeBlocked = (item: BackupEvidenceItem): StoppingFile => {
  const { caseNo, label, blocker } = item;
  return { caseNo, label, problem: blocker ? BLOCKER_TEXTS[blocker.reason] : '', place: placeOf(item) };
};

/** Laid out as the managed evidence store is. */
function folderOf({ kind, caseNo, evidenceId, entityType, entityKey }: BackupEvidenceItem): string {
  // These kinds are filed by evidence id and not by case: id 12 goes to evidence/_physical/ev-12.
  if (kind.startsWith('custody_')) return `evidence/_physical/ev-${evidenceId}`;
  // An item without a case number goes into the folder for "case". If no managed segment can be
  // made of the number, its storable name is used.
  const caseFolder = `evidence/${managedCaseSegment(caseNo ?? 'case') ?? toStorableName(String(caseNo), 'case')}`;
  if (kind === 'evidence_primary') return caseFolder;
  return `${caseFolder}/_entity-photos/${entityType}/${toStorableName(String(entityKey), 'item')}`;
}
