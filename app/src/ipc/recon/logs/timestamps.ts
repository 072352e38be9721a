/** Reads the times of a log, in whatever form its device writes them. A text without a zone is local time. */
import type { DateOrderInference } from '../../../shared/recon/recon-answers.ts';
import type { DateOrder } from '../../../shared/recon/recon-records.ts';

const MINUTE_MS = 60_000;
/** Numbers below are Unix seconds, from here on milliseconds. */
const FIRST_MILLISECONDS = 10 ** 11;

/** Databases write more than milliseconds. */
const TIME = String.raw`(\d{1,2}):(\d{2})(?::(\d{2})(?:[.,](\d{1,3})\d*)?)?`;
/** Web pages put a comma between date and time. */
const AND_TIME = String.raw`(?:(?:T|\s*,\s*|\s+)${TIME})?`;
const MONTH = String.raw`([a-z]{3,9})\.?`;
const WEEKDAY = String.raw`(?:[a-z]{3,9},?\s+)?`;
const GAP = String.raw`[\s/-]+`;
const COMMA_OR_GAP = String.raw`(?:\s*,\s*|${GAP})`;

const ZONE = /\s*(?:(Z|UTC?|GMT)|([ECMP][SD]T)|(?:UTC|GMT)?([+-])(\d{2})(:?)(\d{2})?)$/i;
const HALF_DAY = new RegExp(String.raw`^(.*?)${TIME}\s*([AP])\.?M\.?$`, 'is');
/** No time is longer. A hostile log could otherwise keep the patterns busy for hours. */
const MAX_LENGTH = 100;
const EPOCH = /^\d{9,13}$/;
const NUMERIC_DATE = new RegExp(String.raw`^${WEEKDAY}(\d{1,2})[/-](\d{1,2})[/-]\d{2,4}(?!\d)`, 'i');
const MONTH_WORD =
  /\b(jan(uary)?|feb(ruary)?|mar(ch)?|apr(il)?|may|june?|july?|aug(ust)?|sep(tember)?|oct(ober)?|nov(ember)?|dec(ember)?)\b/i;
/** What `Date.parse` reads alike everywhere; it takes "Door 5" for a day in May. */
const ISO = /^([+-]\d{6}|\d{4})-\d{2}(-\d{2})?(T\d{2}:\d{2}(:\d{2}([.,]\d+)?)?)?(Z|[+-]\d{2}:?\d{2})?$/i;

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
  [form(String.raw`(\d{1,2})[/-](\d{1,2})[/-](\d{2,4})`), 'numeric'],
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

/** Returns the instant in milliseconds, or null for a text that is no time. */
export function parseTimestamp(raw: string, dateOrder: DateOrder): number | null {
  const whole = raw.trim();
  if (whole.length > MAX_LENGTH) return null;
  const zone = readZone(whole);
  if (!zone) return null;
  const text = to24Hours(zone.rest);
  if (text === null) return null;
  if (EPOCH.test(text)) return Number(text) < FIRST_MILLISECONDS ? Number(text) * 1000 : Number(text);
  for (const [pattern, order] of FORMS) {
    const found = pattern.exec(text);
    if (found)
      return instantOf(found.slice(1), order === 'numeric' ? orderOf(found, dateOrder) : order, zone.offset);
  }
  if (MONTH_WORD.test(text)) return null;
  const iso = zone.offset === undefined ? text : whole;
  const instant = ISO.test(iso) ? Date.parse(iso.replace(',', '.')) : Number.NaN;
  return Number.isNaN(instant) ? null : instant;
}

interface Zone {
  readonly rest: string;
  /** Minutes east of UTC; undefined for local time. */
  readonly offset: number | undefined;
}

/** Returns null for an offset that no place has. */
function readZone(text: string): Zone | null {
  const found = ZONE.exec(text);
  const none = { rest: text, offset: undefined };
  if (!found) return none;
  const [suffix, utc, named, sign, hours, colon, minutes = '0'] = found;
  const rest = text.slice(0, -suffix.length).trim();
  if (utc) return { rest, offset: 0 };
  if (named) {
    const offset = ZONES[named.toUpperCase()];
    return offset === undefined ? none : { rest, offset: offset * 60 };
  }
  if (!colon && !rest.includes(':')) return none; // The year of 15-01-2024.
  const total = Number(hours) * 60 + Number(minutes);
  if (total > 14 * 60 || Number(minutes) > 59) return null;
  return { rest, offset: sign === '-' ? -total : total };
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
  const isMonthFirst =
    dateOrder === 'mdy' || (dateOrder === 'auto' && Number(first) <= 12 && Number(second) > 12);
  return isMonthFirst ? ['month', 'day', 'year'] : ['day', 'month', 'year'];
}

/** Returns null unless the calendar and the clock have exactly this time. */
function instantOf(parts: Parts, order: readonly Part[], offset: number | undefined): number | null {
  const partOf = (part: Part) => parts[order.indexOf(part)] ?? '';
  const year = yearOf(partOf('year'));
  const month = monthOf(partOf('month'));
  const day = Number(partOf('day'));
  const [hour = 0, minute = 0, second = 0] = parts.slice(3, 6).map((part) => Number(part ?? 0));
  const ms = Number((parts[6] ?? '').padEnd(3, '0'));
  const asUtc = new Date(Date.UTC(year, month, day, hour, minute, second, ms));
  const isOnCalendar =
    asUtc.getUTCFullYear() === year && asUtc.getUTCMonth() === month && asUtc.getUTCDate() === day;
  if (!isOnCalendar || minute > 59 || second > 59) return null;
  if (offset !== undefined) return asUtc.getTime() - offset * MINUTE_MS;
  const local = new Date(year, month, day, hour, minute, second, ms);
  // A clock that is put forward leaves out an hour, and once left out a day.
  const isOnClock = local.getDate() === day && local.getHours() === hour && local.getMinutes() === minute;
  return isOnClock ? local.getTime() : null;
}

const monthOf = (text: string): number =>
  /^\d/.test(text) ? Number(text) - 1 : MONTHS.indexOf(text.slice(0, 3).toLowerCase());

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
  return {
    add(value: string): void {
      const found = NUMERIC_DATE.exec(value);
      if (!found) return;
      const [first, second] = [Number(found[1]), Number(found[2])];
      isNumeric = true;
      isDayFirst ||= first > 12 && second <= 12;
      isMonthFirst ||= second > 12 && first <= 12;
    },
    result(): DateOrderInference {
      if (isDayFirst && isMonthFirst) return 'conflict';
      if (isDayFirst) return 'dmy';
      if (isMonthFirst) return 'mdy';
      return isNumeric ? 'ambiguous' : 'none';
    },
  };
}
