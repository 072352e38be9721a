/** The photo and the attachment that an item has now. */
import { resolvePhysicalMediaPath } from '../../../utils/storage/managed-storage.ts';
import { MEDIA_COLUMNS, MEDIA_ROLES, type MediaRole } from '../../custody/baseline-records.ts';
import {
  type CustodyMediaReference,
  conflictMessage,
  type MediaVersions,
  mediaKey,
  noRecordedBaselineMessage,
} from '../../custody/custody-media-history.ts';
import { type EvidenceOriginalsRow, evidenceIdentity, evidenceLabel } from './evidence-row.ts';
import {
  type BackupBlocker,
  type BackupEvidenceItem,
  type BackupItemBaseline,
  PHASE,
} from './inventory-types.ts';
import { type LocatedFile, locate, type PlaceCheck } from './original-files.ts';
import {
  baselineBlocker,
  block,
  CONFLICTING,
  EVIDENCE_MISSING,
  HASH_MISSING,
  readBaseline,
  unreadable,
} from './original-state.ts';

/** One item, with every version of its photo and attachment that the history names. */
export interface MediaSource {
  readonly row: EvidenceOriginalsRow;
  readonly versions: MediaVersions;
  readonly evidenceRoot: string;
  readonly isSafelyPlaced: PlaceCheck;
}

/**
 * `recordedPath` is the path as the row stores it, while the inherited `filePath` is where the
 * lookup ended. They differ if the file was found in the item's own folder.
 */
export interface CurrentMedium extends BackupEvidenceItem {
  readonly mediaRole: MediaRole;
  readonly recordedPath: string;
}

/**
 * A null blocker means that the baseline doesn't hold up the backup; the file itself is judged
 * separately.
 */
interface Judged {
  readonly baseline: BackupItemBaseline;
  readonly blocker: BackupBlocker | null;
}

/**
 * A role without a recorded path adds nothing, so an item with neither medium gives an empty list.
 */
export const listCurrentMedia = (source: MediaSource): CurrentMedium[] =>
  MEDIA_ROLES.flatMap((role) => {
    const recordedPath = source.row[MEDIA_COLUMNS[role]];
    return recordedPath ? describeCurrent(source, role, recordedPath) : [];
  });

function describeCurrent(source: MediaSource, role: MediaRole, recordedPath: string): CurrentMedium {
  const { row, versions } = source;
  const { filePath, file } = locateMedium(source, recordedPath);
  const jobLabel = `evidence ${row.id} ${role}`;
  // Looked up by role and current path together, so what the history says of an earlier file isn't
  // applied to this one.
  const version = versions.get(mediaKey(role, recordedPath));

  // A photo is judged by the history even if that has no entry, because only attachments have a
  // hash in the row to fall back on. An attachment without an entry is judged by that hash alone.
  const { baseline, blocker } =
    version || role === 'photo' ? judgeRecorded(row, role, version) : judgeStored(row);

  // The state of the file outranks the baseline: a missing attachment with conflicting hashes is
  // reported as missing.
  function findBlocker(): BackupBlocker | null {
    if (file === 'missing') return missingMedium(row.id, role);
    return file === 'unreadable' ? unreadable(jobLabel, PHASE.evidence) : blocker;
  }

  return {
    ...evidenceIdentity(row),
    kind: `custody_${role}`,
    itemId: `evidence:${row.id}:${role}`,
    label: `${evidenceLabel(row)} (${role})`,
    jobLabel,
    filePath,
    file,
    baseline,
    blocker: findBlocker(),
    mediaRole: role,
    recordedPath,
  };
}

/** The recorded file; if it is missing, the one of that name in the item's own folder. */
export function locateMedium({ row: { id }, evidenceRoot }: MediaSource, recordedPath: string): LocatedFile {
  const recorded = locate(recordedPath.trim());
  // Only a missing file leads to the second lookup. An unreadable one is returned as it is, so
  // that another file of the same name doesn't take its place.
  if (recorded.file !== 'missing') return recorded;
  return locate(resolvePhysicalMediaPath(evidenceRoot, { id, image_path: recordedPath }, 'image_path'));
}

/**
 * `medium` goes into the message as it stands: 7 and `photo` give "evidence 7 is missing its
 * photo".
 */
export const missingMedium = (evidenceId: number, medium: string): BackupBlocker =>
  block(
    'missing_file',
    PHASE.evidence,
    `Backup cannot continue because evidence ${evidenceId} is missing its ${medium}.`,
    EVIDENCE_MISSING,
  );

/** The baseline that the custody history records for a medium. */
export function judgeVersion(
  { id }: EvidenceOriginalsRow,
  role: MediaRole,
  version?: CustodyMediaReference,
): Judged {
  // A conflict is settled before any hash is read, since no single hash of the history could then
  // be relied on as the baseline.
  if (version?.conflict) {
    const message = conflictMessage(role, id);
    return {
      baseline: CONFLICTING,
      blocker: block('conflicting_baseline', PHASE.evidence, message, 'CUSTODY_BASELINE_CONFLICT'),
    };
  }
  // `||` also turns an empty hash into null, so it counts as none.
  const baseline = readBaseline(version?.sha256 || null, version?.origin ?? undefined);
  return { baseline, blocker: baselineBlocker(baseline, PHASE.evidence, noRecordedBaselineMessage(role)) };
}

/** An attachment's hash stands in its row too, and both must agree. */
function judgeRecorded(row: EvidenceOriginalsRow, role: MediaRole, version?: CustodyMediaReference): Judged {
  const judged = judgeVersion(row, role, version);
  // A photo has no second hash to compare, and a conflict within the history already blocks the
  // backup.
  if (role === 'photo' || judged.baseline.status === 'conflicting') return judged;
  const { hash, status } = judged.baseline;
  if (!hash) {
    // The history has no hash but the row does, so the two disagree. The test is against null, so
    // even an empty text in the row counts as stored. A history hash that is present but unusable
    // keeps its own status.
    const isStored = status === 'absent' && row.attachment_hash !== null;
    const baseline = isStored ? CONFLICTING : judged.baseline;
    return { baseline, blocker: baselineBlocker(baseline, PHASE.evidence, noRecordedBaselineMessage(role)) };
  }
  // Only the row's side is normalised: ` AB12 ` in the row matches `ab12` in the history. A null
  // in the row matches nothing and ends as a conflict below.
  if (row.attachment_hash?.trim().toLowerCase() === hash) return judged;
  const message = `Backup cannot continue because evidence ${row.id} attachment no longer matches its recorded SHA-256 baseline.`;
  return { baseline: CONFLICTING, blocker: block('conflicting_baseline', PHASE.evidence, message) };
}

/** An attachment that is older than its custody history has only the hash in its row. */
function judgeStored({ id, attachment_hash }: EvidenceOriginalsRow): Judged {
  // No origin is passed, as the row holds nothing but the hash. The blocker carries the
  // stored-hash phase, unlike those based on the history.
  const baseline = readBaseline(attachment_hash);
  const message = `Backup cannot continue because evidence ${id} attachment has no valid stored SHA-256. Retain the original and contact support.`;
  return { baseline, blocker: baselineBlocker(baseline, PHASE.storedHash, message, HASH_MISSING) };
}
