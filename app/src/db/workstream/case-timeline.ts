import { localDateOf, startOfLocalDate } from '../../shared/values/local-date.ts';
import { readId } from '../../shared/values/read.ts';
import {
  AUDIT_TIMELINE_PAGE_SIZE,
  type AuditTimelinePage,
  type AuditTimelineRow,
  type AuditTimelineWindow,
  auditTimelineTypeOf,
  type DateSpan,
  type LogRow,
} from '../../shared/workstream/audit-timeline.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { buildAuditActivityBuckets } from './activity-buckets.ts';
import { readTimelineQuery } from './timeline-query.ts';

export interface CaseTimeline {
  /** One page of a case's audit log. The options are the page's and are checked here. */
  listLogsForCase(caseId: number, options?: unknown): AuditTimelinePage;
  /** The next rows of a case's log after the one with this id, oldest first. For `readCaseLog`. */
  listCaseLogAfter(caseId: number, logId: number, limit: number): LogRow[];
  /** All that the audit timeline document is made of; null when there is no such case. */
  getAuditTimelineExportBundle(caseId: number, logs: readonly LogRow[]): AuditTimelineExportBundle | null;
}

export interface AuditTimelineExportBundle {
  readonly case: {
    readonly id: number;
    readonly caseNo: string;
    readonly title: string;
    readonly classificationCode: string;
  };
  readonly logs: readonly LogRow[];
}

/** The rows of one snapshot and range. */
interface Domain {
  readonly caseId: number;
  readonly maxId: number;
  readonly start: string;
  readonly end: string;
}

/** The rows that the page shows of a domain. */
interface Feed extends Domain {
  readonly filter: string;
  readonly from: string;
  readonly to: string;
}

/** Trace rows are diagnostics, not events of the case. */
const DOMAIN = `
  case_id = :caseId AND ts BETWEEN :start AND :end AND id <= :maxId
  AND lower(trim(category)) <> 'trace' AND trim(coalesce(message, '')) NOT LIKE '% mutation processed'`;

const FILTERED = `${DOMAIN}
  AND CASE :filter
    WHEN 'all' THEN 1
    WHEN 'audit' THEN lower(level) = 'audit'
    ELSE qel_timeline_type(level, category, message) = :filter
  END`;

export function createCaseTimeline({ db, statements }: CaseUnit): CaseTimeline {
  db.function('qel_timeline_type', { deterministic: true }, (level, category, message) =>
    auditTimelineTypeOf(String(level), String(category), String(message ?? '')),
  );
  // The plus keeps SQLite from its index of times, which it would have to read whole.
  const latestId = db
    .prepare<[caseId: number, end: string], number>(
      'SELECT id FROM logs WHERE case_id = ? AND +ts <= ? ORDER BY id DESC LIMIT 1',
    )
    .pluck();
  const newestTime = db
    .prepare<[caseId: number], string | null>('SELECT max(ts) FROM logs WHERE case_id = ?')
    .pluck();
  const rowsAfter = db.prepare<[caseId: number, logId: number, limit: number], LogRow>(
    'SELECT * FROM logs WHERE case_id = ? AND id > ? ORDER BY id LIMIT ?',
  );
  const firstDate = db
    .prepare<[Domain], string | null>(`SELECT date(min(ts), 'localtime') FROM logs WHERE ${DOMAIN}`)
    .pluck();
  const countRows = db.prepare<[Feed], { readonly count: number; readonly shown: number }>(`
    SELECT count(*) AS count, total(ts BETWEEN :from AND :to) AS shown FROM logs WHERE ${FILTERED}`);
  const pageRows = db.prepare<[Feed & { readonly offset: number }], AuditTimelineRow>(`
    SELECT *, qel_timeline_type(level, category, message) AS timeline_type
    FROM logs WHERE ${FILTERED} AND ts BETWEEN :from AND :to
    ORDER BY ts DESC, id DESC LIMIT ${AUDIT_TIMELINE_PAGE_SIZE} OFFSET :offset`);

  function listLogsForCase(givenId: number, options?: unknown): AuditTimelinePage {
    const caseId = readId(givenId);
    if (!caseId) throw new Error('A valid case is required.');
    const query = readTimelineQuery(options);
    const { page, filter, window } = query;

    // A new snapshot ends at the newest row, whose computer's clock may have run ahead.
    const newest = query.maxId === null ? Date.parse(newestTime.get(caseId) ?? '') || 0 : 0;
    const lastMoment = new Date(Math.max(query.end.getTime(), newest));
    const end = lastMoment.toISOString();
    const maxId = query.maxId ?? latestId.get(caseId, end) ?? 0;
    const domain = { caseId, maxId, start: query.start?.toISOString() ?? '', end };
    const endDate = localDateOf(lastMoment);
    const startDate = query.start ? localDateOf(query.start) : (firstDate.get(domain) ?? endDate);
    const span = { startDate, endDate };

    const feed = { ...domain, filter, ...boundsOf(window, lastMoment) };
    const counts = countByDate(feed, span, lastMoment);
    const total = counts.reduce((sum, { shown }) => sum + shown, 0);
    const pageCount = Math.max(1, Math.ceil(total / AUDIT_TIMELINE_PAGE_SIZE));
    if (page > pageCount) throw new Error('Audit timeline page is out of range.');

    return {
      rows: pageRows.all({ ...feed, offset: (page - 1) * AUDIT_TIMELINE_PAGE_SIZE }),
      total,
      page,
      pageSize: AUDIT_TIMELINE_PAGE_SIZE,
      pageCount,
      hasPrevious: page > 1,
      hasNext: page < pageCount,
      snapshot: { maxId, endIso: end },
      domain: span,
      range: span,
      window,
      activity: buildAuditActivityBuckets(counts, startDate, endDate),
    };
  }

  /** Counts day by day: SQLite takes ten times as long to tell the local date of each row. */
  function countByDate(feed: Feed, { startDate, endDate }: DateSpan, lastMoment: Date) {
    const counts: { day: string; count: number; shown: number }[] = [];
    for (let days = 0; ; days += 1) {
      const day = localDateOf(startOfLocalDate(startDate, days));
      if (day > endDate) return counts;
      const { from: start, to: end } = boundsOf({ fromDate: day, toDate: day }, lastMoment);
      counts.push({ day, count: 0, shown: 0, ...countRows.get({ ...feed, start, end }) });
    }
  }

  function getAuditTimelineExportBundle(
    caseId: number,
    logs: readonly LogRow[],
  ): AuditTimelineExportBundle | null {
    const row = statements.stmtGetCase.get(caseId);
    if (!row) return null;
    return {
      case: {
        id: row.id,
        caseNo: row.case_no ?? '',
        title: row.title ?? '',
        classificationCode: row.classification_code ?? '',
      },
      logs,
    };
  }

  return {
    listLogsForCase,
    listCaseLogAfter: (caseId, logId, limit) => rowsAfter.all(caseId, logId, limit),
    getAuditTimelineExportBundle,
  };
}

/** The whole local days of the window; without one everything up to the end. */
function boundsOf(window: AuditTimelineWindow | null, end: Date): Pick<Feed, 'from' | 'to'> {
  if (!window) return { from: '', to: end.toISOString() };
  const lastMoment = startOfLocalDate(window.toDate, 1).getTime() - 1;
  return {
    from: startOfLocalDate(window.fromDate).toISOString(),
    to: new Date(Math.min(lastMoment, end.getTime())).toISOString(),
  };
}
