import type { BackupPart } from './backup-part.ts';
import { evidencePart } from './evidence-part.ts';
import { exportsPart } from './exports-part.ts';
import { mapPlansPart, mapSnapshotsPart } from './map-parts.ts';
import { reconPart } from './recon-part.ts';
import { statementsPart } from './statements-part.ts';

/** Everything that a backup holds beside its databases, in the order in which its metadata names the folders. */
export const BACKUP_PARTS: readonly BackupPart[] = [
  evidencePart,
  exportsPart,
  reconPart,
  statementsPart,
  mapSnapshotsPart,
  mapPlansPart,
];
