import type {
  BackupReadinessItem,
  BackupReadinessSummary,
  BlockerReason,
  OriginalKind,
} from '../../../src/shared/backup/readiness.ts';
import { countOf } from '../../../src/shared/text.ts';

const REASON_TEXT: Readonly<Record<BlockerReason, string>> = {
  missing_file: 'The original file is missing.',
  unreadable_file: 'The original file could not be read.',
  no_baseline: 'No SHA-256 baseline was ever recorded for this original.',
  invalid_baseline: 'The recorded SHA-256 baseline is not valid.',
  conflicting_baseline: 'The recorded SHA-256 baselines do not agree.',
  unrecorded_current_file:
    'The custody history does not name this file, but records a SHA-256 for another file of this item. It cannot be given a first-observed baseline.',
  unmanaged_identity: 'The original is outside managed evidence storage or has no managed identity.',
};

export const reasonText = (reason: BlockerReason | undefined): string =>
  (reason && REASON_TEXT[reason]) ?? 'This original cannot be backed up yet.';

type Named = Pick<BackupReadinessItem, 'kind' | 'mediaRole' | 'entityType' | 'label' | 'caseNo'>;

const KIND_TEXT: Readonly<Record<Exclude<OriginalKind, 'custody_retained' | 'entity_photo'>, string>> = {
  evidence_primary: 'Evidence file',
  custody_photo: 'Custody photo',
  custody_attachment: 'Custody file',
};

const ENTITY_TEXT: Readonly<Record<string, string>> = {
  person: 'Person photo',
  asset: 'Asset photo',
  device: 'Device photo',
  vehicle: 'Vehicle photo',
};

function kindText({ kind, mediaRole, entityType }: Named): string {
  if (kind === 'custody_retained') {
    return mediaRole === 'photo' ? 'Earlier custody photo' : 'Earlier custody file';
  }
  return kind === 'entity_photo' ? (ENTITY_TEXT[entityType ?? ''] ?? 'Entity photo') : KIND_TEXT[kind];
}

export const itemText = (item: Named): string => `${kindText(item)}: ${item.label}`;
export const placeText = ({ caseNo }: Named): string => `Case ${caseNo || 'unknown'}.`;

export function summaryText(summary: BackupReadinessSummary): string {
  const { total, blocked, firstObservedEligible, firstObservedBaselines } = summary;
  const found = blocked
    ? `${blocked} of ${countOf(total, 'original')} would stop a complete backup. ${countOf(firstObservedEligible, 'original')} can receive a first-observed baseline.`
    : `No blockers found in ${countOf(total, 'original')}. Backup still checks each original's SHA-256 when it runs.`;
  return firstObservedBaselines ? `${found} ${qualification(firstObservedBaselines)}` : found;
}

export const backupResultMessage = (firstObservedBaselines: number): string =>
  firstObservedBaselines
    ? `Backup created. ${qualification(firstObservedBaselines)}`
    : 'Backup saved successfully';

const qualification = (count: number): string =>
  `${countOf(count, 'original')} ${count === 1 ? 'carries' : 'carry'} a first-observed baseline: integrity before that date is unknown.`;
