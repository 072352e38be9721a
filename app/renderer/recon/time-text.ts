import { lastMomentOf, QelTimeFormat } from '../../src/shared/time-format.ts';
import { toLocalParts } from '../../src/shared/values/local-date.ts';

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];

const TICKS = [
  ...[1000, 2000, 5000, 10_000, 30_000],
  ...[1, 2, 5, 10, 30].map((minutes) => minutes * MINUTE),
  ...[1, 2, 6, 12].map((hours) => hours * HOUR),
  ...[1, 2, 7, 14, 30, 90, 180, 365].map((days) => days * DAY),
];

/** The interval between the ticks of a ruler that shows this much time and has room for about `maxTicks` labels. */
export function niceTickInterval(rangeMs: number, maxTicks: number): number {
  const wanted = Math.max(1000, rangeMs / Math.max(1, maxTicks || 1));
  const tick = TICKS.find((one) => one >= wanted);
  if (tick) return tick;
  const years = wanted / (365 * DAY);
  const scale = 10 ** Math.floor(Math.log10(years));
  return ([1, 2, 5].find((one) => one * scale >= years) ?? 10) * scale * 365 * DAY;
}

/** Shared by all ticks: making a formatter takes far longer than using one. */
let tickDate: Intl.DateTimeFormat | undefined;

/** "Mar 4, 2026". The formatter gets the local day as a UTC day, since it keeps its time zone. */
function dateOfTick(ms: number): string {
  const day = new Date(ms);
  tickDate ??= new Intl.DateTimeFormat(undefined, {
    month: 'short',
    day: 'numeric',
    year: 'numeric',
    timeZone: 'UTC',
  });
  return tickDate.format(Date.UTC(day.getFullYear(), day.getMonth(), day.getDate()));
}

/** The label of a tick. `range`: how much time the ruler shows. */
export function fmtTick(ms: number, interval: number, range = interval): string {
  const date = range >= DAY ? dateOfTick(ms) : '';
  if (interval >= DAY) return date;
  const time = toLocalParts(ms).time.slice(0, interval >= MINUTE ? 5 : 8);
  return date ? `${date} ${time.slice(0, 5)}` : time;
}

/** "03/04 22:14:55", or "--" for an event without a time. */
export function fmtTs(ms: number | null): string {
  const { date, time } = toLocalParts(ms);
  return date ? `${date.slice(-5).replace('-', '/')} ${time}` : '--';
}

/** Clocks are never changed twice within this time. */
const SAME_CLOCK = 14 * DAY;

/** "Times in UTC-05:00 and UTC-04:00". The times are in order, and those that are missing come first, as NaN. */
export function offsetText(times: Float64Array): string {
  const offsets = new Set<string>();
  /** Looks only as closely as the clocks may differ: a log may have a million times. */
  function look(first: number, last: number): void {
    const [start, end] = [times[first] as number, times[last] as number];
    for (const time of [start, end]) offsets.add(QelTimeFormat.formatUtcOffset(time));
    if (end - start <= SAME_CLOCK || last - first < 2) return;
    const middle = (first + last) >>> 1;
    look(first, middle);
    look(middle, last);
  }
  const first = times.findIndex((time) => !Number.isNaN(time));
  if (first < 0) return '';
  look(first, times.length - 1);
  return `Times in ${[...offsets].join(' and ')}`;
}

/** What a field for an exact time holds: "2026-03-04 22:14:55 +01:00". */
export function msToDateTime24Input(ms: number | null): string {
  const { date, time } = toLocalParts(ms);
  if (ms === null || !date) return '';
  const minutesEast = -new Date(ms).getTimezoneOffset();
  const distance = Math.abs(minutesEast);
  const [hours, minutes] = [Math.floor(distance / 60), distance % 60].map((part) =>
    String(part).padStart(2, '0'),
  );
  return `${date} ${time} ${minutesEast < 0 ? '-' : '+'}${hours}:${minutes}`;
}

const LOCAL_DATE_TIME = /^(\d{4}-\d\d-\d\d)\s+(\d\d:\d\d)(:\d\d)?$/;

/**
 * Adds this computer's offset to a date and time that have none. Other texts stay as they are, and so does a time that
 * clocks skip or show twice: it has no offset, or two. `before` is the text that was changed: if its offset was this
 * computer's at that time, the new time gets its own.
 */
export function withLocalOffset(text: string, before = ''): string {
  const offset = /\s*[+-]\d\d:\d\d$/.exec(text.trimEnd())?.[0] ?? '';
  const isKept = offset && text !== before && before.endsWith(offset);
  const wasLocal = isKept && msToDateTime24Input(dateTime24InputToMs(before)) === before;
  const typed = wasLocal ? text.trimEnd().slice(0, -offset.length) : text;
  const [, date, minute, second = ':00'] = LOCAL_DATE_TIME.exec(typed.trim()) ?? [];
  const time = `${minute}${second}`;
  const ms = Date.parse(`${date}T${time}`);
  const full = lastMomentOf(ms) === ms ? msToDateTime24Input(ms) : '';
  return full.startsWith(`${date} ${time} `) ? full : text;
}

const DATE_TIME_24 = /^(\d{4}-\d\d-\d\d) ((?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d) ([+-])(\d\d):([0-5]\d)$/;
const MAX_OFFSET_MINUTES = 14 * 60;

/** Reads that form; null for any other text and for a time that doesn't exist. */
export function dateTime24InputToMs(text: string): number | null {
  const [, date = '', time, sign, hours, minutes] = DATE_TIME_24.exec(text.trim()) ?? [];
  const written = `${date}T${time}.000Z`;
  const ms = Date.parse(written);
  // JavaScript would read 30 February as 2 March.
  if (Number.isNaN(ms) || new Date(ms).toISOString() !== written || date < '0100') return null;
  const offset = Number(hours) * 60 + Number(minutes);
  return offset > MAX_OFFSET_MINUTES ? null : ms - Number(`${sign}1`) * offset * MINUTE;
}
