import type { AuditActivity } from '../../shared/workstream/audit-timeline.ts';

const AUDIT_TIMELINE_DAY_UNIT_MAX_DATES = 62;
const AUDIT_TIMELINE_WEEK_UNIT_MAX_DATES = 371;
const DAY_MS = 86_400_000;

/** Whether a date begins a new bucket. */
const BEGINS = {
  day: () => true,
  week: (date: Date) => date.getUTCDay() === 1,
  month: (date: Date) => date.getUTCDate() === 1,
} as const;

/** The bars of the activity chart over these dates. The first and the last week or month may be partial. */
export function buildAuditActivityBuckets(
  counts: readonly { readonly day: string | null; readonly count: number }[],
  startDate: string,
  endDate: string,
): AuditActivity {
  const countOf = new Map(counts.map(({ day, count }) => [day, count]));
  // Computed in UTC, where every day has 24 hours.
  const [start, end] = [Date.parse(startDate), Date.parse(endDate)];
  const dateCount = (end - start) / DAY_MS + 1;
  const longUnit = dateCount <= AUDIT_TIMELINE_WEEK_UNIT_MAX_DATES ? 'week' : 'month';
  const unit = dateCount <= AUDIT_TIMELINE_DAY_UNIT_MAX_DATES ? 'day' : longUnit;

  const buckets: { startDate: string; endDate: string; count: number }[] = [];
  for (let time = start; time <= end; time += DAY_MS) {
    const date = new Date(time);
    const day = date.toISOString().slice(0, 10);
    const count = countOf.get(day) ?? 0;
    const bucket = buckets.at(-1);
    if (!bucket || BEGINS[unit](date)) {
      buckets.push({ startDate: day, endDate: day, count });
    } else {
      bucket.endDate = day;
      bucket.count += count;
    }
  }
  return { unit, buckets, maxCount: Math.max(0, ...buckets.map(({ count }) => count)) };
}
