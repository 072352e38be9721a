/** Recorded baselines, and what is wrong with an original. */
import type { BlockerReason } from '../../../shared/backup/readiness.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import type { BaselineOrigin } from '../../custody/baseline-records.ts';
import type { BackupBlocker, BackupItemBaseline, Phase } from './inventory-types.ts';

const without = (status: BackupItemBaseline['status']): BackupItemBaseline =>
  Object.freeze({ hash: null, origin: null, status });
export const ABSENT = without('absent');
export const INVALID = without('invalid');
export const CONFLICTING = without('conflicting');

/** Only null counts as "no hash". Where '' means that too, pass `hash || null`. */
export function readBaseline(
  stored: string | null,
  origin: BaselineOrigin = 'recorded_origin_unknown',
): BackupItemBaseline {
  if (stored === null) return ABSENT;
  const hash = normalizeSha256(stored);
  return hash ? { hash, origin, status: 'valid' } : INVALID;
}

const BASELINE_REASONS = {
  absent: 'no_baseline',
  invalid: 'invalid_baseline',
  conflicting: 'conflicting_baseline',
} as const;

/** Returns null for a valid baseline. */
export function baselineBlocker(
  { status }: BackupItemBaseline,
  phase: Phase,
  message: string,
  code?: string,
): BackupBlocker | null {
  return status === 'valid' ? null : block(BASELINE_REASONS[status], phase, message, code);
}

export const block = (
  reason: BlockerReason,
  phase: Phase,
  message: string,
  code?: string,
): BackupBlocker => ({ reason, phase, message, ...(code && { code }) });

export const unreadable = (jobLabel: string, phase: Phase): BackupBlocker =>
  block(
    'unreadable_file',
    phase,
    `Backup cannot continue because ${jobLabel} could not be read.`,
    'QEL_BACKUP_EVIDENCE_UNREADABLE',
  );

export const EVIDENCE_MISSING = 'QEL_BACKUP_EVIDENCE_MISSING';
/** The hash that a row should have is missing or invalid. */
export const HASH_MISSING = 'QEL_BACKUP_EVIDENCE_HASH_MISSING';
