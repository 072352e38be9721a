/*
 * Checks the two retention periods of a settings record. Each is either absent, which means
 * Unlimited, or one of the listed numbers of days; a single wrong period rejects the whole record.
 */
import { QelError } from '../errors.ts';
import { readRecord, readText } from '../values/read.ts';

const RETENTION_DAYS = [30, 60, 90, 180, 365];

/** Periods in days; null is Unlimited. */
export interface RetentionSettings {
  readonly closed_to_archive_days: number | null;
  readonly archived_to_purge_days: number | null;
}

/** Throws for a period that isn't offered. */
export function validateRetentionSettings(value: unknown): RetentionSettings {
  const given = readRecord(value);
  return {
    closed_to_archive_days: validatePeriod(given.closed_to_archive_days, 'Archive retention'),
    archived_to_purge_days: validatePeriod(given.archived_to_purge_days, 'Purge retention'),
  };
}

function validatePeriod(value: unknown, label: string): number | null {
  if (value == null) return null;
  // The text "90" counts as 90. A blank text becomes 0, which isn't in the list, so it throws
  // instead of meaning Unlimited.
  const days = Number(readText(value));
  if (RETENTION_DAYS.includes(days)) return days;
  throw new QelError(
    'QEL_RETENTION_DAYS_INVALID',
    `${label} must be Unlimited or one of the supported retention periods.`,
  );
}
