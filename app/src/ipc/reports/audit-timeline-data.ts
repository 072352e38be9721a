import { toLocalParts } from '../../shared/values/local-date.ts';
import { readText } from '../../shared/values/read.ts';
import { type AuditTimelineType, auditTimelineTypeOf } from '../../shared/workstream/audit-timeline.ts';
import { sanitizeAuditMetaJson } from './audit-redaction.ts';

/** An audit row, from the `logs` table or from the timeline's query. */
export interface AuditLogEntry {
  readonly id?: number | null;
  readonly ts?: string | null;
  readonly level?: string | null;
  readonly category?: string | null;
  readonly actor?: string | null;
  readonly message?: string | null;
  readonly meta_json?: unknown;
  /** Read when there is no `meta_json`. */
  readonly meta?: unknown;
  readonly timeline_type?: string;
}

export interface AuditBundle {
  readonly case: {
    readonly id?: number;
    readonly caseNo?: string;
    readonly title?: string;
    readonly classificationCode?: string;
  };
  readonly logs?: readonly AuditLogEntry[];
}

export type AuditTimelineData = ReturnType<typeof buildAuditTimelineData>;

/** In the order of the document's totals. */
export const TYPE_STYLE = {
  evidence: { label: 'Evidence', colour: '#2563eb' },
  tasks: { label: 'Tasks', colour: '#b7791f' },
  findings: { label: 'Findings', colour: '#c2413b' },
  comments: { label: 'Comments', colour: '#7c3aed' },
  packages: { label: 'Packages', colour: '#15805f' },
  manual: { label: 'Manual', colour: '#b76500' },
  audit: { label: 'Audit', colour: '#087f8c' },
  general: { label: 'General', colour: '#64748b' },
} as const satisfies Record<AuditTimelineType, unknown>;

export function classifyAuditEvent(row: AuditLogEntry): AuditTimelineType {
  const given = readText(row.timeline_type).toLowerCase();
  if (Object.hasOwn(TYPE_STYLE, given)) return given as AuditTimelineType;
  return auditTimelineTypeOf(row.level ?? '', row.category ?? '', row.message ?? '');
}

/** False for a technical row, which is counted but not printed. */
export const isAuditTimelineEvent = ({ category, message }: AuditLogEntry): boolean =>
  readText(category).toLowerCase() !== 'trace' &&
  !readText(message).toLowerCase().endsWith(' mutation processed');

const timeOf = ({ ts }: AuditLogEntry): number => Date.parse(ts ?? '') || 0;

/** Newest first. */
export const compareAuditEvents = (one: AuditLogEntry, other: AuditLogEntry): number =>
  timeOf(other) - timeOf(one) || (other.id ?? 0) - (one.id ?? 0);

export const sortedAuditEvents = ({ logs }: AuditBundle): AuditLogEntry[] =>
  Array.isArray(logs) ? [...logs].sort(compareAuditEvents) : [];

/** Equal events of one user and day that follow each other: while someone writes a note, each pause saves it. */
export interface EventRun<Entry> {
  /** Of the newest event. */
  readonly event: Entry;
  /** Of the oldest one; the same if there is only one. */
  readonly first: Entry;
  readonly count: number;
}

/** Joins equal events that follow each other, so that each run prints as one line. */
export function joinEqualEvents<Entry extends AuditLogEntry>(
  newestFirst: readonly Entry[],
): readonly EventRun<Entry>[] {
  const contentOf = ({ ts, actor, level, category, message, meta_json, meta }: AuditLogEntry) =>
    JSON.stringify([toLocalParts(ts).date, actor, level, category, message, meta_json ?? meta]);
  const runs: EventRun<Entry>[] = [];
  let content = '';
  for (const event of newestFirst) {
    const contentBefore = content;
    content = contentOf(event);
    const run = content === contentBefore && runs.pop();
    runs.push(run ? { ...run, first: event, count: run.count + 1 } : { event, first: event, count: 1 });
  }
  return runs;
}

/** The machine-readable timeline of an export package. It keeps the technical rows. */
export function buildAuditTimelineData(
  bundle: AuditBundle,
  { generatedAt = new Date() }: { readonly generatedAt?: Date | string } = {},
) {
  const rows = sortedAuditEvents(bundle);
  const displayedEventCount = rows.filter(isAuditTimelineEvent).length;
  return {
    formatVersion: 2,
    generatedAt: new Date(generatedAt).toISOString(),
    case: { id: bundle.case.id || null, caseNo: bundle.case.caseNo ?? '', title: bundle.case.title ?? '' },
    eventCount: rows.length,
    displayedEventCount,
    technicalEventCount: rows.length - displayedEventCount,
    events: rows.map((row) => ({
      id: row.id || null,
      timestamp: row.ts ?? '',
      level: row.level ?? '',
      category: row.category ?? '',
      actor: row.actor ?? '',
      message: row.message ?? '',
      metaJson: sanitizeAuditMetaJson(row.meta_json ?? row.meta),
    })),
  };
}
