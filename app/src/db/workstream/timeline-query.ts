import { QelTimeFormat } from '../../shared/time-format.ts';
import { localDateOf, startOfLocalDate } from '../../shared/values/local-date.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import {
  AUDIT_TIMELINE_FILTERS,
  AUDIT_TIMELINE_PRESET_DAYS,
  AUDIT_TIMELINE_RANGES,
  type AuditTimelineFilter,
  type AuditTimelineWindow,
} from '../../shared/workstream/audit-timeline.ts';

export interface TimelineQuery {
  readonly page: number;
  readonly filter: AuditTimelineFilter;
  /** The first moment of the range; null for all dates. */
  readonly start: Date | null;
  readonly end: Date;
  /** The last row of the snapshot; null for a new one. */
  readonly maxId: number | null;
  readonly window: AuditTimelineWindow | null;
}

/** Reads what the page asks for, or says what is wrong with it. */
export function readTimelineQuery(given: unknown): TimelineQuery {
  const options = readRecord(given);
  const page = readId(options.page ?? 1);
  if (!page) throw new Error('Audit timeline page must be a positive integer.');
  if ('limit' in options || 'pageSize' in options) {
    throw new Error('Audit timeline page size is fixed by QEL.');
  }
  const range = oneOf(AUDIT_TIMELINE_RANGES, options.range || '30d');
  if (!range) throw new Error('Unsupported audit timeline range.');
  const filter = oneOf(AUDIT_TIMELINE_FILTERS, options.filter || 'all');
  if (!filter) throw new Error('Unsupported audit timeline filter.');
  const window = options.window == null ? null : readWindow(readRecord(options.window));
  const snapshot = readSnapshot(options.snapshot);
  // The end lies ahead where a computer's clock did. The range still counts back from today.
  const lastDay = new Date(Math.min(snapshot.end.getTime(), Date.now()));
  const start =
    range === 'all' ? null : resolveAuditTimelinePresetStart(lastDay, AUDIT_TIMELINE_PRESET_DAYS[range]);
  return { page, filter, start, window, ...snapshot };
}

/** The first moment of the last so many calendar dates. */
export const resolveAuditTimelinePresetStart = (snapshotEnd: Date, days: number): Date =>
  startOfLocalDate(localDateOf(snapshotEnd), 1 - days);

function oneOf<Word extends string>(words: readonly Word[], given: unknown): Word | undefined {
  const text = readText(given).toLowerCase();
  return words.find((word) => word === text);
}

function readWindow(given: Readonly<Record<string, unknown>>): AuditTimelineWindow {
  const [fromDate, toDate] = [given.fromDate, given.toDate].map(QelTimeFormat.normalizeDateOnly);
  if (!fromDate || !toDate || fromDate > toDate) throw new Error('Audit timeline date window is invalid.');
  return { fromDate, toDate };
}

function readSnapshot(given: unknown): Pick<TimelineQuery, 'end' | 'maxId'> {
  if (typeof given !== 'object' || given === null) return { end: new Date(), maxId: null };
  const { endIso, maxId: lastId } = readRecord(given);
  const end = endIso ? new Date(readText(endIso)) : new Date();
  const maxId = Number(readText(lastId) || Number.NaN);
  if (Number.isNaN(end.getTime()) || !Number.isSafeInteger(maxId) || maxId < 0) {
    throw new Error('Audit timeline snapshot is invalid.');
  }
  return { end, maxId };
}
