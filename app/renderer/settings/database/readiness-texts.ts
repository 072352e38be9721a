/*
 * Words the state of originals before and after a backup: what kind of item one is, why it is
 * blocked, and how many would stop a complete backup. The functions are pure and return finished
 * sentences. The reservation about first-observed baselines is worded in one place, so the summary
 * and the result of a backup say the same.
 */
import {
  type BackupReadinessItem,
  type BackupReadinessSummary,
  BLOCKER_TEXTS,
  type BlockerReason,
  type OriginalKind,
} from '../../../src/shared/backup/readiness.ts';
import { countOf } from '../../../src/shared/text.ts';

/**
 * A missing reason and one without a text both fall through to the general sentence.
 */
export const reasonText = (reason: BlockerReason | undefined): string =>
  (reason && BLOCKER_TEXTS[reason]) ?? 'This original cannot be backed up yet.';

type Named = Pick<BackupReadinessItem, 'kind' | 'mediaRole' | 'entityType' | 'label' | 'caseNo'>;

/**
 * The two excluded kinds need more than the kind to be worded, so kindText handles them. Any other
 * kind added to OriginalKind must get a text here before this compiles.
 */
const KIND_TEXT: Readonly<Record<Exclude<OriginalKind, 'custody_retained' | 'entity_photo'>, string>> = {
  evidence_primary: 'Evidence file',
  custody_photo: 'Custody photo',
  custody_attachment: 'Custody file',
};

/**
 * Keyed by plain strings, so a type that isn't listed is possible and becomes 'Entity photo' in
 * kindText.
 */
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
export const placeText = ({ caseNo }: Pick<Named, 'caseNo'>): string => `Case ${caseNo || 'unknown'}.`;

/** `otherFiles` is the number of files of maps, statements and reconstructions that would stop a backup. */
export function summaryText(summary: BackupReadinessSummary, otherFiles = 0): string {
  const { total, blocked, firstObservedEligible, firstObservedBaselines } = summary;
  // Starts with a space because it is joined directly to the sentence before it, and is empty for
  // zero.
  const others = otherFiles ? ` ${countOf(otherFiles, 'other file')} would stop it, too.` : '';
  const known =
    blocked || otherFiles
      ? `${blocked} of ${countOf(total, 'original')} would stop a complete backup.${others} ${countOf(firstObservedEligible, 'original')} can receive a first-observed baseline.`
      : `No blockers found in ${countOf(total, 'original')}.`;
  // Added whatever the counts are, so that 'No blockers found' isn't read as a promise that the
  // backup will succeed.
  const found = `${known} Backup still checks each original's SHA-256 when it runs.`;
  return firstObservedBaselines ? `${found} ${qualification(firstObservedBaselines)}` : found;
}

export const backupResultMessage = (firstObservedBaselines: number): string =>
  firstObservedBaselines
    ? `Backup created. ${qualification(firstObservedBaselines)}`
    : 'Backup saved successfully';

/**
 * The verb follows the count: 1 takes 'carries', 3 takes 'carry'. Both callers leave the sentence
 * out for 0.
 */
const qualification = (count: number): string =>
  `${countOf(count, 'original')} ${count === 1 ? 'carries' : 'carry'} a first-observed baseline: integrity before that date is unknown.`;
