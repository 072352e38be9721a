import { readText } from '../../shared/values/read.ts';
import { type AuditTimelineType, auditTimelineTypeOf } from '../../shared/workstream/audit-timeline.ts';
import { sanitizeAuditMetaJson } from './audit-redaction.ts';
import { createEventRuns, type EventRun } from './audit-timeline-runs.ts';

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

/** What the printed timeline tells of its rows. */
export interface TimelineEvents {
  /** All rows, the technical ones too. */
  readonly recordCount: number;
  /** The printed ones, newest first. */
  readonly shown: readonly AuditLogEntry[];
  readonly counts: ReadonlyMap<AuditTimelineType, number>;
  readonly runs: readonly EventRun<AuditLogEntry>[];
}

/** Some milliseconds of work. */
const ROWS_AT_ONCE = 1000;

/** Reads the rows for print. It pauses now and then, so that its caller can let the host answer. */
export function* readTimelineEvents(bundle: AuditBundle): Generator<undefined, TimelineEvents> {
  const all = sortedAuditEvents(bundle);
  const shown: AuditLogEntry[] = [];
  const counts = new Map<AuditTimelineType, number>();
  const { runs, add } = createEventRuns<AuditLogEntry>();
  for (const [index, event] of all.entries()) {
    if (index % ROWS_AT_ONCE === 0) yield;
    if (!isAuditTimelineEvent(event)) continue;
    shown.push(event);
    const type = classifyAuditEvent(event);
    counts.set(type, (counts.get(type) ?? 0) + 1);
    add(event);
  }
  return { recordCount: all.length, shown, counts, runs };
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
