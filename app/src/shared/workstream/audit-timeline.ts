import { QelTimeFormat } from '../time-format.ts';
import { isRecord, readList, readRecord } from '../values/read.ts';

export const AUDIT_TIMELINE_PAGE_SIZE = 250;

/** How many calendar dates each range holds, the last one included. */
export const AUDIT_TIMELINE_PRESET_DAYS = { '7d': 7, '14d': 14, '30d': 30, '90d': 90 } as const;

export const AUDIT_TIMELINE_RANGES = ['7d', '14d', '30d', '90d', 'all'] as const;

/** `audit` chooses rows by their level, the others but `all` by their type. */
export const AUDIT_TIMELINE_FILTERS = [
  'all',
  'evidence',
  'tasks',
  'findings',
  'comments',
  'packages',
  'manual',
  'audit',
] as const;

export type AuditTimelineRange = (typeof AUDIT_TIMELINE_RANGES)[number];
export type AuditTimelineFilter = (typeof AUDIT_TIMELINE_FILTERS)[number];

/** What a row of the audit log is about. */
export type AuditTimelineType =
  'manual' | 'comments' | 'tasks' | 'findings' | 'packages' | 'evidence' | 'audit' | 'general';

/** A row of the audit log as it is stored. */
export interface LogRow {
  readonly id: number;
  readonly ts: string;
  readonly level: string;
  readonly category: string;
  readonly case_id: number | null;
  readonly actor: string | null;
  readonly message: string | null;
  readonly meta_json: string | null;
}

export interface AuditTimelineRow extends LogRow {
  readonly timeline_type: AuditTimelineType;
}

/** Calendar dates, YYYY-MM-DD in local time. */
export interface DateSpan {
  readonly startDate: string;
  readonly endDate: string;
}

export interface AuditTimelineWindow {
  readonly fromDate: string;
  readonly toDate: string;
}

/** Sent back with the next request, so that paging ignores rows written since. */
export interface AuditTimelineSnapshot {
  readonly maxId: number;
  readonly endIso: string;
}

export interface AuditActivity {
  readonly unit: 'day' | 'week' | 'month';
  readonly buckets: readonly (DateSpan & { readonly count: number })[];
  readonly maxCount: number;
}

export interface AuditTimelinePage {
  /** Newest first. */
  readonly rows: readonly AuditTimelineRow[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
  readonly pageCount: number;
  readonly hasPrevious: boolean;
  readonly hasNext: boolean;
  readonly snapshot: AuditTimelineSnapshot;
  readonly domain: DateSpan;
  /** The same as `domain`. */
  readonly range: DateSpan;
  readonly window: AuditTimelineWindow | null;
  /** Of the whole domain, whatever the window. */
  readonly activity: AuditActivity;
}

/** The first rule that matches "<category>\n<message>" wins. */
const TYPE_RULES: readonly (readonly [pattern: RegExp, type: AuditTimelineType])[] = [
  [/^.*(manual|annotation)/, 'manual'],
  [/^.*comment/, 'comments'],
  [/^.*task/, 'tasks'],
  [/^.*finding/, 'findings'],
  [/^.*export/, 'packages'],
  [/^.*(file|evidence|custody|integrity|access|intake)/, 'evidence'],
  [/^(workstream)?\ncomment (added|updated|deleted)\b/, 'comments'],
  [/^(workstream)?\ntask (added|updated|deleted)\b/, 'tasks'],
  [/^(workstream)?\nfinding (added|updated|deleted)\b/, 'findings'],
  [/^\n(package (created|deleted)|export package created)\b/, 'packages'],
  [/^\n((file|evidence) (imported|added)|hash mismatch|integrity verified)\b/, 'evidence'],
];

export function auditTimelineTypeOf(level: string, category: string, message: string): AuditTimelineType {
  const text = `${category.trim()}\n${message.trim()}`.toLowerCase();
  const rule = TYPE_RULES.find(([pattern]) => pattern.test(text));
  return rule?.[1] ?? (level.toLowerCase() === 'audit' ? 'audit' : 'general');
}

/** A changed field with the names of its codes instead of the codes. Older rows have only codes. */
export const wordAuditChange = <Change>(change: Change): Change => {
  const { before, after, beforeName = before, afterName = after } = readRecord(change);
  return isRecord(change) ? { ...change, before: beforeName, after: afterName } : change;
};

/** The row's metadata for people, not yet redacted. Empty unless it is a JSON object. */
export function readAuditMetadata({
  meta_json,
  meta,
}: {
  readonly meta_json?: unknown;
  readonly meta?: unknown;
}): Readonly<Record<string, unknown>> {
  const given = meta_json ?? meta;
  try {
    const stored = readRecord(typeof given === 'string' ? JSON.parse(given) : given);
    return stored.changes ? { ...stored, changes: readList(stored.changes).map(wordAuditChange) } : stored;
  } catch {
    return {};
  }
}

const STORED_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d)?$/;

const FULL_MINUTE = /T\d\d:\d\d(?::00(?:\.0+)?)?(?:Z|[+-]|$)/;

/**
 * A changed value for people: the log keeps times as they are stored, and people know them as the case shows them. The
 * start of a recording is often put right by seconds.
 */
export const wordAuditValue = (text: string): string =>
  STORED_TIME.test(text)
    ? QelTimeFormat.formatLocalDateTimeWithOffset(text, { includeSeconds: !FULL_MINUTE.test(text) })
    : text;

/** Whether a changed value is a list or a record, also as JSON text. Nobody can read it; the row's message names it. */
export function isStructuredAuditValue(value: unknown): boolean {
  if (typeof value !== 'string') return typeof value === 'object' && value !== null;
  if (!/^\s*[[{]/.test(value)) return false;
  try {
    JSON.parse(value);
    return true;
  } catch {
    return false;
  }
}
