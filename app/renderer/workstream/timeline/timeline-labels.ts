/*
 * Builds the wording of the timeline from plain data: dates, counts, page positions, empty
 * messages and the ticks of the chart's axis. It holds no state and touches no elements, so the
 * feed, the controls, the chart and the tests can share it.
 */
import { formatLocalDateLabel, toLocalParts } from '../../../src/shared/values/local-date.ts';
import type {
  AuditActivity,
  AuditTimelineFilter,
  AuditTimelinePage,
  AuditTimelineWindow,
  LogRow,
} from '../../../src/shared/workstream/audit-timeline.ts';

/** The local days of the first and the last row of a page. */
export interface AuditPageSpan {
  readonly newestDate: string;
  readonly oldestDate: string;
}

type Buckets = AuditActivity['buckets'];
type Unit = AuditActivity['unit'];

const MAX_AXIS_STEPS = 7;

export const formatDay = (date: string): string =>
  formatLocalDateLabel(date, { month: 'short', day: 'numeric', year: 'numeric' });

/**
 * A missing second date counts as a different year.
 */
const isSameYear = (one: string, other = ''): boolean => one.slice(0, 4) === other.slice(0, 4);

/** "Sep 21 to Sep 24, 2026". */
export function formatDateSpan(first: string, second: string): string {
  if (first === second) return formatDay(first);
  return `${isSameYear(first, second) ? formatLocalDateLabel(first) : formatDay(first)} to ${formatDay(second)}`;
}

export const formatWindow = ({ fromDate, toDate }: AuditTimelineWindow): string =>
  formatDateSpan(fromDate, toDate);

/** "1 event", "1,234 events". */
export const countEvents = (count: number): string =>
  `${count.toLocaleString()} event${count === 1 ? '' : 's'}`;

/**
 * Expects the newest row first, as the first row supplies the newest day and the last row the
 * oldest.
 */
export function pageSpanOf(rows: readonly Pick<LogRow, 'ts'>[]): AuditPageSpan | null {
  const [newestDate, oldestDate] = [rows[0], rows.at(-1)].map((row) => toLocalParts(row?.ts).date);
  return newestDate && oldestDate ? { newestDate, oldestDate } : null;
}

export function subtitleOf({ domain, total, window }: AuditTimelinePage): string {
  const count = `${total.toLocaleString()} audit event${total === 1 ? '' : 's'}`;
  return `${formatDateSpan(domain.startDate, domain.endDate)} · ${count}${window ? ' in the selected window' : ''}`;
}

export function pageLabelOf({ rows, total, page, pageSize, pageCount }: AuditTimelinePage): string {
  if (!total) return 'Page 1 of 1 · 0 records';
  // Page 3 with a page size of 50 starts at record 101; with 20 rows on it the label reads
  // 101–120. The end comes from the rows present, so a short last page is counted correctly.
  const first = (page - 1) * pageSize + 1;
  return `Page ${page} of ${pageCount} · records ${first}–${first + rows.length - 1} of ${total}`;
}

export function coverageOf({ rows, total, page, pageCount }: AuditTimelinePage): string {
  if (!total) return 'No events on this page';
  // The newest day comes first here, in the order of the feed, unlike the spans of a window.
  const span = pageSpanOf(rows);
  return `Page ${page} of ${pageCount}${span ? `: ${formatDateSpan(span.newestDate, span.oldestDate)}` : ''}`;
}

export function emptyMessageOf(filter: AuditTimelineFilter, window: AuditTimelineWindow | null): string {
  const subject = filter === 'all' ? 'activity' : `${filter} activity`;
  return window ? `No ${subject} between ${formatWindow(window)}.` : `No ${subject} in the selected range.`;
}

export function bucketLabelOf(unit: Unit, { startDate, count }: Buckets[number]): string {
  const date =
    unit === 'month'
      ? formatLocalDateLabel(startDate, { month: 'long', year: 'numeric' })
      : formatDay(startDate);
  return `${unit === 'week' ? 'Week of ' : ''}${date}: ${countEvents(count)}`;
}

/** Evenly spaced ticks, and one at the last bar if its label has room. A year is named where it changes. */
export function axisTicksOf(
  unit: Unit,
  buckets: Buckets,
): { readonly index: number; readonly label: string }[] {
  // With 62 bars the step is 9, giving ticks from 0 to 54. The last bar, 61, is 7 past the tick
  // before it, at least half a step, and gets one too. With 22 bars the step is 4 and bar 21 is
  // only 1 past, so it gets none.
  const step = Math.ceil(buckets.length / MAX_AXIS_STEPS);
  const last = buckets.length - 1;
  const ticks = buckets
    .map(({ startDate }, index) => ({ startDate, index }))
    .filter(({ index }) => index % step === 0 || (index === last && index % step >= step / 2));
  // The first tick has none before it and so always names its year. Later ones are compared with
  // the previous tick, not the previous bar.
  return ticks.map(({ startDate, index }, at) => ({
    index,
    label: formatLocalDateLabel(startDate, {
      month: 'short',
      ...(unit !== 'month' && { day: 'numeric' }),
      ...(!isSameYear(startDate, ticks[at - 1]?.startDate) && { year: 'numeric' }),
    }),
  }));
}
