import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { formatLocalDateInput, startOfLocalDate } from '../../src/shared/values/local-date.ts';
import { normalizeCaseStatusLabel, priorityChip } from '../cases/case-state.ts';
import { lookupLocationName } from '../settings/settings-options.ts';

/** A case as the Reports view counts it. */
export interface ReportCase {
  readonly id: number;
  readonly caseNo: string;
  readonly title: string;
  readonly type: string;
  /** `crit`, `high`, `med` or `low`. */
  readonly priority: string;
  readonly status: string;
  readonly investigator: string;
  /** The name of its place; '' without one. */
  readonly location: string;
  /** Local days, or ''. */
  readonly opened: string;
  readonly closed: string;
  readonly tags: readonly string[];
  readonly evidenceCount: number;
}

export interface ReportFilter {
  /** Local days; '' where the period has no bound. */
  readonly from: string;
  readonly to: string;
  /** '' for all. */
  readonly investigator: string;
}

const toLocalDay = (stored: string): string =>
  /^\d{4}-\d{2}-\d{2}$/.test(stored) ? stored : formatLocalDateInput(stored);

export const isClosed = ({ status }: Pick<ReportCase, 'status'>): boolean => status === 'Closed';

export function getCasesForReports(
  cases: readonly CaseSummary[],
  settings: Readonly<Record<string, unknown>>,
): readonly ReportCase[] {
  const places = new Map<string, string>();
  const placeOf = (code: string) => {
    const known = places.get(code) ?? lookupLocationName(code, settings);
    places.set(code, known);
    return known;
  };
  return cases.map((one) => {
    const status = normalizeCaseStatusLabel(one.status);
    return {
      id: one.id,
      caseNo: one.caseNo,
      title: one.title,
      type: one.type || 'Other',
      priority: priorityChip(one.priority).cls,
      status,
      investigator: one.investigator || 'Unknown',
      location: placeOf(one.locationCode),
      opened: toLocalDay(one.openedAt || one.updatedAt),
      closed: toLocalDay(one.closedAt || (isClosed({ status }) ? one.updatedAt : '')),
      tags: one.tags,
      evidenceCount: one.evidenceCount,
    };
  });
}

/** A case without an opening date passes only a period without bounds. */
export const filterCases = (
  cases: readonly ReportCase[],
  { from, to, investigator }: ReportFilter,
): readonly ReportCase[] =>
  cases.filter(
    (one) =>
      (!investigator || one.investigator === investigator) &&
      (!from || one.opened >= from) &&
      (!to || (one.opened !== '' && one.opened <= to)),
  );

export const REPORT_PRESETS = ['7d', '30d', '90d', '6m', 'ytd', 'all'] as const;
export type ReportPreset = (typeof REPORT_PRESETS)[number];

/** Up to today. A month's last days may begin the period in the next month: six months before 31 August is 3 March. */
export function periodOf(
  preset: ReportPreset,
  cases: readonly ReportCase[],
  now = new Date(),
): Pick<ReportFilter, 'from' | 'to'> {
  const to = formatLocalDateInput(now);
  const start = () => {
    if (preset.endsWith('d') && preset !== 'ytd') return startOfLocalDate(to, -Number.parseInt(preset, 10));
    if (preset === '6m') return new Date(now.getFullYear(), now.getMonth() - 6, now.getDate());
    return new Date(now.getFullYear(), 0, 1);
  };
  const earliest =
    preset === 'all' &&
    cases
      .map(({ opened }) => opened)
      .filter(Boolean)
      .sort()[0];
  return { from: earliest || formatLocalDateInput(start()), to };
}

export interface Category {
  readonly name: string;
  readonly count: number;
}

/** The most frequent first. Equal counts keep the order of the cases. */
export function countCategories(names: readonly string[]): readonly Category[] {
  const counts = new Map<string, number>();
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1);
  return [...counts].map(([name, count]) => ({ name, count })).sort((one, other) => other.count - one.count);
}

const isRealDay = (day: string): boolean => Boolean(QelTimeFormat.normalizeDateOnly(day));

export interface Closures {
  /** Rounded; null without any case whose dates can be used. */
  readonly averageDays: number | null;
  /** Closed cases with two real dates in the right order. */
  readonly observations: number;
  readonly closedCases: number;
}

export function measureClosures(cases: readonly ReportCase[]): Closures {
  const closed = cases.filter(isClosed);
  const days = closed
    .filter(({ opened, closed: end }) => isRealDay(opened) && isRealDay(end) && end >= opened)
    .map(({ opened, closed: end }) => (Date.parse(end) - Date.parse(opened)) / 86_400_000);
  const total = days.reduce((sum, one) => sum + one, 0);
  return {
    averageDays: days.length ? Math.round(total / days.length) : null,
    observations: days.length,
    closedCases: closed.length,
  };
}

export interface MonthCount {
  /** The first day of the month. */
  readonly start: Date;
  readonly count: number;
}

/** Every month of the period, those without cases too. None without both bounds. */
export function countMonths(
  cases: readonly ReportCase[],
  { from, to }: Pick<ReportFilter, 'from' | 'to'>,
): readonly MonthCount[] {
  const counts = new Map(
    countCategories(cases.map(({ opened }) => opened.slice(0, 7))).map(({ name, count }) => [name, count]),
  );
  const months: MonthCount[] = [];
  if (!from) return months;
  const start = startOfLocalDate(`${from.slice(0, 7)}-01`);
  while (formatLocalDateInput(start) <= to) {
    months.push({ start: new Date(start), count: counts.get(formatLocalDateInput(start).slice(0, 7)) ?? 0 });
    start.setMonth(start.getMonth() + 1);
  }
  return months;
}

/** About four steps of whole cases, and the maximum itself: 0, 2, 4, 5. */
export function reportCountTicks(maximum: number): readonly number[] {
  const step = Math.max(1, Math.ceil(maximum / 4));
  const ticks = Array.from({ length: Math.ceil(maximum / step) }, (_, index) => index * step);
  return [...ticks, maximum];
}

/** The status as the CSV file has it: "review", "hold". */
const statusKeyOf = (status: string): string =>
  status.toLowerCase().replace(/\s/g, '').replace('inreview', 'review').replace('legalhold', 'hold');

const PRIORITY_KEYS: Readonly<Record<string, string>> = { crit: 'critical', med: 'medium' };

export interface ReportSnapshot extends ReportFilter {
  readonly cases: readonly ReportCase[];
  /** When the cases were read. */
  readonly takenAt: Date;
  /** The label of the chosen preset. */
  readonly preset: string;
}

export const buildReportsCsvRows = ({
  cases,
  takenAt,
  from,
  to,
  preset,
  investigator,
}: ReportSnapshot): readonly (readonly (string | number)[])[] => [
  ['Export', 'QEL Reports'],
  ['Generated', QelTimeFormat.formatLocalDateTimeWithOffset(takenAt, { includeSeconds: true })],
  ['Date From', from],
  ['Date To', to],
  ['Preset', preset],
  ['Investigator', investigator || 'All'],
  ['Filtered Cases', cases.length],
  [],
  ['Case No', 'Title', 'Status', 'Priority', 'Type', 'Investigator', 'Location', 'Opened', 'Evidence Count'],
  ...cases.map((one) => [
    one.caseNo,
    one.title,
    statusKeyOf(one.status),
    PRIORITY_KEYS[one.priority] ?? one.priority,
    one.type,
    one.investigator,
    one.location,
    one.opened,
    one.evidenceCount,
  ]),
];
