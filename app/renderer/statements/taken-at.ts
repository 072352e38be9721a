import { QelTimeFormat, type TimeValue } from '../../src/shared/time-format.ts';

/**
 * Adds seconds and this computer's UTC offset at that time: "2024-05-02T14:30" gives "2024-05-02T14:30:00+02:00". Where the
 * instant is known, it tells which of two it is that clocks show as the same time.
 */
export const toOffsetIso = (local: string, instant: TimeValue = local): string =>
  `${local}:00${QelTimeFormat.formatUtcOffset(instant).slice('UTC'.length) || '+00:00'}`;

/** The stored wall-clock digits, never converted to the viewer's time zone. */
export function splitLocalInputValue(stored: string): { readonly date: string; readonly time: string } {
  const [, date = '', time = ''] = /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d)/.exec(stored) ?? [];
  return { date, time };
}

/** The zone of the digits that are shown, which may not be this computer's: "UTC+02:00". */
export const zoneOf = (takenAt: string): string =>
  takenAt && `UTC${/[+-]\d\d:\d\d$/.exec(takenAt)?.[0] ?? ''}`;

/**
 * Returns the time to store, '' for none, or null for incomplete input. Unchanged digits keep the stored offset, so
 * that an edit made in another time zone doesn't move the moment.
 */
export function collectTakenAt(date: string, typedTime: string, stored: string): string | null {
  const time = QelTimeFormat.normalizeTimeOfDay(typedTime);
  const shown = splitLocalInputValue(stored);
  if (date === shown.date && time === shown.time) return stored;
  if (date === '' && time === '') return '';
  return date && time ? toOffsetIso(`${date}T${time}`) : null;
}
