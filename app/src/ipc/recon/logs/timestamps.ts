/** Reads the times of a log, in whatever form its device writes them. */
import type { DateOrderInference } from '../../../shared/recon/recon-answers.ts';
import type { DateOrder } from '../../../shared/recon/recon-records.ts';
import type { ZoneClock } from './zone-clock.ts';

const MINUTE_MS = 60_000;

/** Databases write more than milliseconds. */
const TIME = String.raw`(\d{1,2}):(\d{2})(?::(\d{2})(?:[.,](\d{1,3})\d*)?)?`;
/**
 * Web pages put a comma between date and time, some devices a dash or a colon. A colon needs a year before it: in
 * "Jan 15 22:14:15" and "01/15-14:05:09", which have none, it follows the hour. After a year of two digits, it is read
 * only where a time with seconds comes next.
 */
const COLON = String.raw`(?:(?<=\d{4}.*):|(?<=(?:/\w+/|-\w+-|\.\w+\.)\d\d):(?=\d\d?:\d\d:))`;
const AND_TIME = String.raw`(?:(?:T|\s*,\s*|\s+|-|${COLON})${TIME})?`;
const MONTH = String.raw`([a-z]{3,9})\.?`;
const WEEKDAY = String.raw`(?:[a-z]{3,9},?\s+)?`;
const GAP = String.raw`[\s/-]+`;
const COMMA_OR_GAP = String.raw`(?:\s*,\s*|${GAP})`;

/** Phones' logs write "(UTC+1)". One digit is an offset only behind such a name. */
const ZONE =
  /\s*\(?(?:(Z|UTC?|GMT)|([ECMP][SD]T)|(?:UTC|GMT)?([+-])(\d{2}|(?<=(?:UTC|GMT)[+-])\d):?(\d{2})?)\)?$/i;
const HALF_DAY = new RegExp(String.raw`^(.*?)${TIME}\s*([AP])\.?M\.?$`, 'is');
/** No time is longer. A hostile log could otherwise keep the patterns busy for hours. */
const MAX_LENGTH = 100;
/** Unix seconds or milliseconds. Other numbers, such as 240115143000, are a date without signs between its parts. */
const EPOCH = /^(\d{9,10}|\d{13})$/;
/**
 * A smaller number counts something else, such as the seconds since 2001 in the databases of some phones. Devices that
 * have lost the time begin again in 2000, which comes first at UTC+14.
 */
const FIRST_EPOCH_TIME = Date.UTC(1999, 11, 31, 10);
const NUMERIC_DATE = new RegExp(
  String.raw`^${WEEKDAY}(\d{1,2})[./-](\d{1,2})[./-](\d{2,4})(?!\d|(?<!\d{4}):(?!\d\d?:\d\d:))`,
  'i',
);

/** Hours east of UTC. */
const ZONES: Readonly<Record<string, number>> = {
  EST: -5,
  EDT: -4,
  CST: -6,
  CDT: -5,
  MST: -7,
  MDT: -6,
  PST: -8,
  PDT: -7,
};
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];

type Part = 'year' | 'month' | 'day';
type Parts = readonly (string | undefined)[];

/** The forms of a date, each with the order of its parts. The first one that matches the whole text is read. */
const FORMS: readonly (readonly [pattern: RegExp, order: readonly Part[] | 'numeric'])[] = [
  [form(String.raw`(\d{4})[/.-](\d{1,2})[/.-](\d{1,2})`), ['year', 'month', 'day']],
  [form(String.raw`(\d{1,2})[./-](\d{1,2})[./-](\d{2,4})`), 'numeric'],
  [form(String.raw`(\d{1,2})${GAP}${MONTH}${COMMA_OR_GAP}(\d{2,4})`), ['day', 'month', 'year']],
  [form(String.raw`${MONTH}${GAP}(\d{1,2})${COMMA_OR_GAP}(\d{2,4})`), ['month', 'day', 'year']],
  [
    new RegExp(String.raw`^(\d{2,4})${GAP}${MONTH}${GAP}(\d{1,2})${AND_TIME}$`, 'i'),
    ['year', 'month', 'day'],
  ],
];

function form(date: string): RegExp {
  return new RegExp(`^${WEEKDAY}${date}${AND_TIME}$`, 'i');
}

export interface LogTime {
  /** In milliseconds. */
  readonly instant: number;
  /** Whether the text names no zone, so that the given clock was assumed. */
  readonly isZoneAssumed: boolean;
  /** Whether that clock shows this time twice, since it is put back in autumn. The first pass is taken. */
  readonly isRepeated: boolean;
  /** Whether the text has no time of day. Midnight is taken. */
  readonly isDateOnly: boolean;
}

/** Reads a text without a zone by the clock. Returns null for a text that is no time. */
export function parseTimestamp(raw: string, dateOrder: DateOrder, clock: ZoneClock): LogTime | null {
  const whole = raw.trim();
  if (whole.length > MAX_LENGTH) return null;
  const zone = readZone(whole);
  if (!zone) return null;
  const text = to24Hours(zone.rest);
  if (text === null) return null;
  if (EPOCH.test(text)) {
    const instant = text.length === 13 ? Number(text) : Number(text) * 1000;
    return instant < FIRST_EPOCH_TIME ? null : exactly(instant);
  }
  for (const [pattern, order] of FORMS) {
    const found = pattern.exec(text);
    if (!found) continue;
    const wallTime = wallTimeOf(found.slice(1), order === 'numeric' ? orderOf(found, dateOrder) : order);
    if (wallTime === null) return null;
    const isDateOnly = found[4] === undefined;
    if (zone.offset !== undefined) return { ...exactly(wallTime - zone.offset * MINUTE_MS), isDateOnly };
    const [first, second] = clock.instantsOf(wallTime);
    return first === undefined
      ? null
      : { instant: first, isZoneAssumed: true, isRepeated: second !== undefined, isDateOnly };
  }
  return null;
}

const exactly = (instant: number): LogTime => ({
  instant,
  isZoneAssumed: false,
  isRepeated: false,
  isDateOnly: false,
});

interface Zone {
  readonly rest: string;
  /** Minutes east of UTC; undefined if the text names no zone. */
  readonly offset: number | undefined;
}

/** Returns null for an offset that no place has. */
function readZone(text: string): Zone | null {
  const found = ZONE.exec(text);
  const none = { rest: text, offset: undefined };
  if (!found) return none;
  const [suffix, utc, named, sign, hours, minutes = '0'] = found;
  const rest = text.slice(0, -suffix.length).trim();
  if (utc) return { rest, offset: 0 };
  if (named) {
    const offset = ZONES[named.toUpperCase()];
    return offset === undefined ? none : { rest, offset: offset * 60 };
  }
  if (!rest.includes(':')) return none; // The year of 15-01-2024, or the time of 15/01/2024-13:30.
  const total = Number(hours) * 60 + Number(minutes);
  // 08:30-09:45 is no time in a zone, but a span.
  const isKnown =
    sign === '-'
      ? total <= 12 * 60 && /^(0|00|30)$/.test(minutes)
      : total <= 14 * 60 && /^(0|00|30|45)$/.test(minutes);
  return isKnown ? { rest, offset: sign === '-' ? -total : total } : null;
}

/** Returns null for an hour that a 12-hour clock doesn't have. */
function to24Hours(text: string): string | null {
  const found = HALF_DAY.exec(text);
  if (!found) return text;
  const [, date, hour, minute, second, fraction, half] = found;
  if (Number(hour) < 1 || Number(hour) > 12) return null;
  const hours = (Number(hour) % 12) + (half?.toUpperCase() === 'P' ? 12 : 0);
  return `${date}${String(hours).padStart(2, '0')}:${minute}${second ? `:${second}` : ''}${fraction ? `.${fraction}` : ''}`;
}

function orderOf([, first, second]: Parts, dateOrder: DateOrder): readonly Part[] {
  if (dateOrder === 'ymd') return ['year', 'month', 'day'];
  const isMonthFirst =
    dateOrder === 'mdy' || (dateOrder === 'auto' && Number(first) <= 12 && Number(second) > 12);
  return isMonthFirst ? ['month', 'day', 'year'] : ['day', 'month', 'year'];
}

/** What a clock shows, in milliseconds as if it stood at UTC. Returns null unless calendar and clock have this time. */
function wallTimeOf(parts: Parts, order: readonly Part[]): number | null {
  const partOf = (part: Part) => parts[order.indexOf(part)] ?? '';
  const year = yearOf(partOf('year'));
  const month = monthOf(partOf('month'));
  const day = Number(partOf('day'));
  const [hour = 0, minute = 0, second = 0] = parts.slice(3, 6).map((part) => Number(part ?? 0));
  const ms = Number((parts[6] ?? '').padEnd(3, '0'));
  const time = new Date(Date.UTC(year, month, day, hour, minute, second, ms));
  const isOnCalendar =
    time.getUTCFullYear() === year && time.getUTCMonth() === month && time.getUTCDate() === day;
  return isOnCalendar && minute <= 59 && second <= 59 ? time.getTime() : null;
}

/** Many languages share these beginnings. Only Finnish has a November that begins like March. */
function monthOf(text: string): number {
  if (/^\d/.test(text)) return Number(text) - 1;
  return /^marras/i.test(text) ? 10 : MONTHS.indexOf(text.slice(0, 3).toLowerCase());
}

function yearOf(text: string): number {
  const year = Number(text);
  if (text.length > 2) return year;
  return year > 50 ? 1900 + year : 2000 + year;
}

/** Judges whether a log's numeric dates begin with the day or with the month. */
export function createDateOrderInference() {
  let isDayFirst = false;
  let isMonthFirst = false;
  let isNumeric = false;
  /** Of dates such as 24-01-15, which may begin with the day or with the year. */
  const firstNumbers = new Set<number>();
  const lastNumbers = new Set<number>();
  return {
    add(value: string): void {
      const found = NUMERIC_DATE.exec(value);
      if (!found) return;
      const [first = 0, second = 0, last = 0] = found.slice(1).map(Number);
      isNumeric = true;
      isMonthFirst ||= second > 12 && first <= 12;
      if (first <= 12 || second > 12) return;
      if (last > 31) isDayFirst = true;
      else {
        firstNumbers.add(first);
        lastNumbers.add(last);
      }
    },
    result(): DateOrderInference {
      if (isMonthFirst && (isDayFirst || firstNumbers.size)) return 'conflict';
      // Days change more often than years.
      if (isDayFirst || firstNumbers.size > lastNumbers.size) return 'dmy';
      if (isMonthFirst) return 'mdy';
      return isNumeric ? 'ambiguous' : 'none';
    },
  };
}
