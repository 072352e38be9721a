import { QelTimeFormat, typedTimeOf } from '../time-format.ts';
import { readText } from './read.ts';

/** Calendar days as the machine's own time zone counts them. A value that can't be read gives null, '' or false. */

export const localDateOf = (time: Date): string =>
  [String(time.getFullYear()).padStart(4, '0'), time.getMonth() + 1, time.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-');

/** Local midnight of a date, `days` calendar days later, regardless of daylight saving. */
export function startOfLocalDate(date: string, days = 0): Date {
  const [year = 0, month = 0, day = 0] = date.split('-').map(Number);
  return new Date(year, month - 1, day + days);
}

type EndOfDay = boolean | { readonly endOfDay?: boolean };

/**
 * The first moment, or the last one, of the day that a text names. A date is that day everywhere; a date with its time
 * is the local day in which this instant falls.
 */
export function parseLocalDateValue(value: unknown, end: EndOfDay = false): Date | null {
  const text = readText(value);
  const isDate = /^\d{4}-\d{2}-\d{2}$/.test(text);
  const instant = isDate ? null : instantOf(text);
  if (!isDate && !instant) return null;
  const day = startOfLocalDate(instant ? localDateOf(instant) : text);
  if (typeof end === 'object' ? end.endOfDay : end) day.setHours(23, 59, 59, 999);
  return day;
}

export const getLocalDateStartMs = (value: unknown): number | null =>
  parseLocalDateValue(value)?.getTime() ?? null;

/** The local date for file names: "2024-03-05". */
export const formatLocalDateStamp = (value: Date | number | string = new Date()): string =>
  toLocalParts(new Date(value)).date;

/** What a date field holds: the same form. */
export const formatLocalDateInput = formatLocalDateStamp;

/** The value of a datetime-local input: "2024-03-05T09:07". */
export function formatLocalDateTimeInput(value: Date | number | string): string {
  const { date, time } = toLocalParts(value);
  return date && `${date}T${time.slice(0, 5)}`;
}

/** Shared by the rows of long lists: making a formatter takes far longer than using one. */
let monthAndDay: Intl.DateTimeFormat | undefined;

/** The day in the words of the page's language: "Mar 5", unless other fields are asked for. */
export function formatLocalDateLabel(
  value: Date | number | string | null | undefined,
  fields?: Intl.DateTimeFormatOptions,
): string {
  const day = parseLocalDateValue(value) ?? instantOf(value);
  if (!day) return '';
  if (fields) return day.toLocaleDateString(undefined, fields);
  // A formatter keeps its time zone even if the machine's changes, so it gets the local day as a UTC day.
  monthAndDay ??= new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric', timeZone: 'UTC' });
  return monthAndDay.format(Date.UTC(day.getFullYear(), day.getMonth(), day.getDate()));
}

/** How many calendar days a date lies ahead: 0 for today, negative for the past. */
export function countLocalDaysUntil(value: unknown, now = new Date()): number | null {
  const start = getLocalDateStartMs(value);
  // Days of 23 and 25 hours are days too.
  return start === null ? null : Math.round((start - startOfToday(now)) / 86_400_000);
}

/** "Today", "1 day ago", "12 days ago". */
export function getRelativeLocalDayLabel(value: unknown, now = new Date()): string {
  const ahead = countLocalDaysUntil(value, now);
  if (ahead === null) return '';
  const days = -ahead;
  if (days <= 0) return 'Today';
  return days === 1 ? '1 day ago' : `${days} days ago`;
}

/** The local date and time of day of an instant: "2024-03-05" and "09:07:59". */
export function toLocalParts(timestamp: Date | number | string | null | undefined) {
  const instant = instantOf(timestamp);
  return {
    date: instant ? localDateOf(instant) : '',
    time:
      typedTimeOf(timestamp) ??
      QelTimeFormat.formatLocalTime(instant, { includeSeconds: true, fallback: '' }),
  };
}

/** What is due today isn't overdue yet. */
export function isOverdue(dueDate: unknown, now = new Date()): boolean {
  const due = getLocalDateStartMs(dueDate);
  return due !== null && due < startOfToday(now);
}

const startOfToday = (now: Date): number => startOfLocalDate(localDateOf(now)).getTime();

/** Only texts that begin with a whole date: JavaScript would also read "Room 5" as a day in May. */
function instantOf(value: Date | number | string | null | undefined): Date | null {
  if (value == null || (typeof value === 'string' && !/^\d{4}-\d{2}-\d{2}[T ]/.test(value))) return null;
  const instant = new Date(value);
  return Number.isNaN(instant.getTime()) ? null : instant;
}
