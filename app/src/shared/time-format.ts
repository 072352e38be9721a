import { readText } from './values/read.ts';

/** An instant: a time object, milliseconds since 1970 or an ISO 8601 text. Anything else is invalid. */
export type TimeValue = Date | number | string | null | undefined;

export interface TimeFormatOptions {
  /** Shown for an invalid value. Defaults to the value's own text. */
  readonly fallback?: string;
  readonly includeSeconds?: boolean;
  /** When false, only the date is shown. */
  readonly includeTime?: boolean;
}

export interface IncidentTimestamp {
  readonly valid: boolean;
  readonly value: string;
  /** Milliseconds since 1970; null for an empty or invalid text. */
  readonly timestamp: number | null;
}

export interface IncidentChronology {
  readonly valid: boolean;
  readonly field: '' | 'start' | 'end';
  readonly error: string;
}

const DEFAULT_TIME_FORMAT = '24';
export const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** Typed to the minute, it is stored with the seconds 00, which would claim more than is known. */
const TYPED_TIME = /^(\d{4}-\d{2}-\d{2})(?:T(\d{2}:\d{2})(?::00(?:\.0+)?|(:\d{2})(?:\.\d+)?)?)?$/;

const TIME_WITHOUT_ZONE = /^\d{4}-\d{2}-\d{2}T((?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?)(?:\.\d+)?$/;

const twoDigits = (value: number): string => String(value).padStart(2, '0');

/** JavaScript would read 30 February as 2 March, and a text like "Room 5" as a day in May. */
function isCalendarDate(text: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return false;
  const date = new Date(text);
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text);
}

function instantOf(value: TimeValue): Date | null {
  if (value == null || (typeof value === 'string' && !isCalendarDate(value.slice(0, 10)))) return null;
  const instant = new Date(value);
  return Number.isNaN(instant.getTime()) ? null : instant;
}

/**
 * The digits "02:30:00" of a text without a zone. They were typed, and stay: JavaScript would read a time that clocks skip
 * in spring as an hour later.
 */
export function typedTimeOf(value: TimeValue): string | undefined {
  const [, time] = (typeof value === 'string' && TIME_WITHOUT_ZONE.exec(value)) || [];
  return time?.padEnd(8, ':00');
}

function format(
  value: TimeValue,
  options: TimeFormatOptions,
  write: (instant: Date, time: string) => string,
): string {
  const instant = instantOf(value);
  if (!instant) return options.fallback ?? String(value ?? '-');
  const time = typedTimeOf(value) ?? timeOf(instant);
  return write(instant, time.slice(0, options.includeSeconds ? 8 : 5));
}

const timeOf = (instant: Date): string =>
  [instant.getHours(), instant.getMinutes(), instant.getSeconds()].map(twoDigits).join(':');

const dateText = (instant: Date): string =>
  `${MONTHS[instant.getMonth()]} ${twoDigits(instant.getDate())}, ${instant.getFullYear()}`;

function offsetText(instant: Date): string {
  const minutesEast = -instant.getTimezoneOffset();
  if (minutesEast === 0) return 'UTC';
  const distance = Math.abs(minutesEast);
  const hours = twoDigits(Math.floor(distance / 60));
  return `UTC${minutesEast > 0 ? '+' : '-'}${hours}:${twoDigits(distance % 60)}`;
}

const formatLocalTime = (value: TimeValue, options: TimeFormatOptions = {}): string =>
  format(value, options, (_instant, time) => time);

const formatLocalDateTime = (value: TimeValue, options: TimeFormatOptions = {}): string =>
  format(value, options, (instant, time) =>
    options.includeTime === false ? dateText(instant) : `${dateText(instant)}, ${time}`,
  );

const formatUtcOffset = (value: TimeValue, options: TimeFormatOptions = {}): string =>
  format(value, options, offsetText);

/**
 * A time that was typed without a zone, such as an incident's, keeps its digits and gets no offset on any computer. A
 * bare date has no time of day, and is the same day everywhere.
 */
function formatLocalDateTimeWithOffset(value: TimeValue, options: TimeFormatOptions = {}): string {
  const [, date, time, seconds = ''] = TYPED_TIME.exec(String(value)) ?? [];
  return format(value, options, (instant) => {
    if (!date) return `${formatLocalDateTime(instant, options)} ${offsetText(instant)}`;
    const day = dateText(new Date(`${date}T00:00`));
    return time ? `${day}, ${time}${options.includeSeconds ? seconds : ''}` : day;
  });
}

/** When a case was opened or closed. */
const formatCaseLifecycleDateTime = (
  value: string | null | undefined,
  { fallback = '' }: Pick<TimeFormatOptions, 'fallback'> = {},
): string => formatLocalDateTimeWithOffset(readText(value), { fallback, includeSeconds: true });

/** A typed time of day, also one without the colon, as HH:MM; '' for an empty text, null for an invalid one. */
function normalizeTimeOfDay(value: unknown): string | null {
  const text = readText(value).replace(/^(\d{2})(\d{2})$/, '$1:$2');
  return text === '' || /^([01]?\d|2[0-3]):[0-5]\d$/.test(text) ? text.replace(/^\d:/, '0$&') : null;
}

/** The same as HHMM. */
const normalizeCompactTimeOfDay = (value: unknown): string | null =>
  normalizeTimeOfDay(value)?.replace(':', '') ?? null;

/** A typed date YYYY-MM-DD as it is; '' for an empty text, null for a day that doesn't exist. */
function normalizeDateOnly(value: unknown): string | null {
  const text = readText(value);
  return text === '' || isCalendarDate(text) ? text : null;
}

const formatTimeOfDay = (value: unknown, { fallback }: Pick<TimeFormatOptions, 'fallback'> = {}): string =>
  normalizeTimeOfDay(value) ?? fallback ?? String(value);

const INCIDENT_TIMESTAMP =
  /^(\d{4}-\d{2}-\d{2}T([01]\d|2[0-3]):[0-5]\d(?::[0-5]\d(?:\.\d{1,3})?)?)(Z|[+-]\d{2}:?\d{2})?$/;

function parseIncidentTimestamp(value: unknown): IncidentTimestamp {
  const text = readText(value);
  if (text === '') return { valid: true, value: text, timestamp: null };
  const [, local = '', , zone = ''] = INCIDENT_TIMESTAMP.exec(text) ?? [];
  const instant = instantOf(local + zone.replace(/^(...)(\d\d)$/, '$1:$2'));
  return { valid: instant !== null, value: text, timestamp: instant?.getTime() ?? null };
}

/**
 * The last moment at which clocks show the same time as at this one. When they are put back, they show an hour twice, and
 * JavaScript reads its times as the first.
 */
export function lastMomentOf(time: number): number {
  const offsetAt = (moment: number) => new Date(moment).getTimezoneOffset() * 60_000;
  const later = time + offsetAt(time + 86_400_000) - offsetAt(time);
  return later > time && later - offsetAt(later) === time - offsetAt(time) ? later : time;
}

/** Typed times may look reversed where the clocks were changed between them. */
function isReversed(start: IncidentTimestamp, end: IncidentTimestamp): boolean {
  if (start.timestamp === null || end.timestamp === null || end.timestamp >= start.timestamp) return false;
  const areTyped = [start, end].every(({ value }) => typedTimeOf(value));
  return !areTyped || (end.value < start.value && lastMomentOf(end.timestamp) < start.timestamp);
}

function validateIncidentChronology(startValue: unknown, endValue: unknown): IncidentChronology {
  const refuse = (field: 'start' | 'end', error: string) => ({ valid: false, field, error });
  const start = parseIncidentTimestamp(startValue);
  const end = parseIncidentTimestamp(endValue);
  if (!start.valid) return refuse('start', 'Incident start date and time is invalid.');
  if (!end.valid) return refuse('end', 'Incident end date and time is invalid.');
  if (isReversed(start, end)) {
    return refuse('end', 'Incident end must be the same as or later than incident start.');
  }
  return { valid: true, field: '', error: '' };
}

/** Every time that a person reads or types: local time, always on the 24-hour clock. */
export const QelTimeFormat = Object.freeze({
  DEFAULT_TIME_FORMAT,
  normalizeTimeFormat: (_value?: unknown): typeof DEFAULT_TIME_FORMAT => DEFAULT_TIME_FORMAT,
  formatLocalTime,
  formatLocalDateTime,
  formatUtcOffset,
  formatLocalDateTimeWithOffset,
  formatCaseLifecycleDateTime,
  normalizeTimeOfDay,
  normalizeCompactTimeOfDay,
  normalizeDateOnly,
  formatTimeOfDay,
  parseIncidentTimestamp,
  validateIncidentChronology,
});
