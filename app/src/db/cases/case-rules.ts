import { QelTimeFormat } from '../../shared/time-format.ts';

/** What a missing text of a case stands for. */
export const CASE_DEFAULTS: { readonly [column: string]: string } = { priority: 'MED', status: 'Active' };

/** A status compares without regard to letter case and the blanks around it. */
export const statusKey = (status: unknown): string =>
  String(status ?? '')
    .trim()
    .toLowerCase();

/** Only the archive workflow archives, since it also sets the flag, the time and the due dates. */
export function refuseArchivedStatus(status: unknown): void {
  if (statusKey(status) === 'archived') {
    throw new Error('Cases must be archived through the controlled archive workflow.');
  }
}

export function refuseReversedIncident(start: unknown, end: unknown): void {
  const { valid, error } = QelTimeFormat.validateIncidentChronology(start, end);
  if (!valid) throw new Error(error);
}

/** Cases that were closed before the time was kept have their last change instead. */
export const closingTime = (
  status: string | null,
  closedAt: string | null,
  updatedAt: string | null,
): string => closedAt || (statusKey(status) === 'closed' && updatedAt) || '';
