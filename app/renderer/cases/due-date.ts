/*
 * Turns a due date into a label that also says how far off it is; a value without a day count
 * comes back unchanged.
 */
import { countLocalDaysUntil, formatLocalDateLabel } from '../../src/shared/values/local-date.ts';

const WORDS: Readonly<Record<number, string>> = { 0: 'today', 1: 'tomorrow' };

/** "Mar 5, 2026 (in 12 days)". */
export function formatDueDate(value: string, now = new Date()): string {
  const days = countLocalDaysUntil(value, now);
  if (days === null) return value;
  const date = formatLocalDateLabel(value, { year: 'numeric', month: 'short', day: 'numeric' });
  // Any day before today reads "overdue", without a number; 1 gives "tomorrow" and 2 "in 2 days".
  return `${date} (${days < 0 ? 'overdue' : (WORDS[days] ?? `in ${days} days`)})`;
}
