import type { Stats } from 'node:fs';
import { basename } from 'node:path';
import { PRIMARY_INTAKE_MESSAGE } from '../../../db/custody/baseline-records.ts';
import type { ImportedFile } from '../../../shared/evidence/import-result.ts';
import type { StoredOriginal } from '../../../utils/files/index.ts';
import type { ImportTarget } from './import-target.ts';
import { detectMime } from './selected-files.ts';

interface ImportedAs {
  readonly originalName: string;
  /** The display name of whoever takes it in. */
  readonly importedByName: string | undefined;
  readonly eventAt: string;
  readonly asEvidence: boolean;
  readonly isLocking: boolean;
  /** The import, and the file's place in it, from 1. */
  readonly importId: string;
  readonly importIndex: number;
}

/** Writes the item, its baseline, its lock and the audit row of its intake. The caller holds the transaction. */
export function registerImportedFile(
  { db, caseId, actor }: ImportTarget,
  { path, sha256, sizeBytes, sourceStat, verifiedIntake }: StoredOriginal,
  { originalName, importedByName, eventAt, asEvidence, isLocking, importId, importIndex }: ImportedAs,
): ImportedFile {
  const storedName = basename(path);
  const id = db.addEvidence(caseId, {
    originalName,
    storedName,
    path,
    sizeBytes,
    mimeType: detectMime(originalName),
    docType: 'EVD',
    importedBy: actor,
    importedByName,
    eventAt,
    sourceMacTimesJson: macTimesJsonOf(sourceStat),
    itemType: asEvidence ? 'evidence_file' : 'file',
  });
  db.setEvidenceHash(id, sha256);
  if (isLocking) db.lockEvidence(caseId, id);
  db.addLog({
    level: 'Audit',
    category: 'Intake',
    caseId,
    actor,
    message: PRIMARY_INTAKE_MESSAGE,
    meta: {
      summary: `${storedName}, SHA-256 ${sha256}`, // The message is the same for every file.
      evidenceId: id,
      filePath: path,
      sha256,
      sizeBytes,
      verifiedIntake,
      importId,
      importIndex,
    },
  });
  return { id, originalName, storedName, path };
}

/** JSON writes a date as its ISO time, and an invalid one as null. A file system without birth times reports 0. */
const macTimesJsonOf = ({ mtime, atime, birthtime, birthtimeMs }: Stats): string =>
  JSON.stringify({ mtime, atime, birthtime: birthtimeMs === 0 ? null : birthtime });
