/*
 * Checks the paged timeline of a case and the bars of its chart. Rows go straight into the log,
 * then `listLogsForCase` is asked for pages, whose ids, totals, dates and bars are compared. Ids
 * count up from 1 in each new database, so the tests name rows by the order of writing. Times are
 * relative to the local date of today, except in the chart test, which gives
 * `buildAuditActivityBuckets` fixed dates.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { localDateOf, startOfLocalDate } from '../../shared/values/local-date.ts';
import { openTestDatabase } from '../test-database.ts';
import { buildAuditActivityBuckets } from './activity-buckets.ts';
import { createCaseTimeline } from './case-timeline.ts';

const today = localDateOf(new Date());
/**
 * The start of a local day; a negative number gives a day to come.
 */
const daysAgo = (days: number) => startOfLocalDate(today, -days).toISOString();

function openTimeline() {
  const { unit, statements } = openTestDatabase({}, {});
  // Bypasses `addLog`, which sets the time itself and so can't write rows of the past or the
  // future.
  const write = (row: {
    ts?: string;
    level?: string;
    category?: string;
    case_id?: number;
    message?: string;
  }) =>
    statements.stmtInsertLog.run({
      ts: daysAgo(0),
      level: 'Info',
      category: 'System',
      case_id: 1,
      actor: 'Ana',
      message: 'Row',
      meta_json: null,
      ...row,
    });
  return { ...createCaseTimeline(unit), write };
}

test('a timeline is paged over the rows of its first answer', () => {
  const { listLogsForCase, write } = openTimeline();
  // One row more than a page holds, over three days, so that many share a time and only the id can
  // order them.
  for (let number = 1; number <= 251; number++) write({ ts: daysAgo(number % 3) });
  write({ case_id: 2 });
  const first = listLogsForCase(1);
  // This row gets id 253, above the snapshot's 251, so page 2 must not count it. The row of case 2
  // took 252.
  write({ ts: daysAgo(1) });

  const { snapshot } = first;
  const second = listLogsForCase(1, { page: 2, snapshot });
  assert.deepEqual([first.total, first.pageCount, first.hasNext, snapshot.maxId], [251, 2, true, 251]);
  assert.deepEqual([second.total, second.rows.length, second.hasNext], [251, 1, false]);
  assert.deepEqual(second.activity, first.activity);
  // Padded, so that ids sort as text the way they do as numbers: 099 before 100.
  const order = [...first.rows, ...second.rows].map(({ ts, id }) => `${ts} ${String(id).padStart(3, '0')}`);
  assert.deepEqual(order, [...order].sort().reverse());
  assert.equal(listLogsForCase(1).total, 252);
  assert.throws(() => listLogsForCase(1, { page: 3, snapshot }), /page is out of range/);
});

test('filter, range and window choose the rows; the chart leaves the window out', () => {
  const { listLogsForCase, write } = openTimeline();
  write({ ts: daysAgo(100), category: 'Evidence' });
  // 29 days back is the first of the 30 dates in the default range; row 1 falls outside it.
  write({ ts: daysAgo(29), level: 'Audit', category: 'Workstream', message: 'Task added: Call' });
  write({ ts: daysAgo(2), category: 'Task' });
  // The last millisecond of the day before yesterday, which a window of that day must still
  // include.
  write({ ts: new Date(startOfLocalDate(today, -1).getTime() - 1).toISOString(), category: 'Task' });
  write({ ts: daysAgo(1), level: 'Audit', category: 'Case' });
  // This row and the next are never listed or counted: the query trims category and message before
  // it compares them.
  write({ category: ' trace ' });
  write({ message: 'settings:set mutation processed ' });
  const twoDaysAgo = localDateOf(startOfLocalDate(today, -2));
  const window = { fromDate: ` ${twoDaysAgo}`, toDate: twoDaysAgo };
  // `counted` is the sum of all bars. For the window of one day it stays 4, while only rows 4 and
  // 3 are listed.
  const rows: [options: object, ids: number[], counted: number, dates: number][] = [
    [{}, [5, 4, 3, 2], 4, 30],
    [{ range: ' 7D ' }, [5, 4, 3], 3, 7],
    [{ range: 'all' }, [5, 4, 3, 2, 1], 5, 101],
    [{ filter: 'tasks' }, [4, 3, 2], 3, 30],
    [{ filter: 'AUDIT' }, [5, 2], 2, 30],
    [{ window }, [4, 3], 4, 30],
    [{ window: { fromDate: '2001-01-01', toDate: '9999-12-31' } }, [5, 4, 3, 2], 4, 30],
  ];
  for (const [options, ids, counted, dates] of rows) {
    const { rows: shown, total, domain, activity } = listLogsForCase(1, options);
    const name = JSON.stringify(options);
    assert.deepEqual([shown.map(({ id }) => id), total], [ids, ids.length], name);
    assert.equal(
      activity.buckets.reduce((sum, { count }) => sum + count, 0),
      counted,
      name,
    );
    assert.deepEqual(
      domain,
      { startDate: localDateOf(startOfLocalDate(today, 1 - dates)), endDate: today },
      name,
    );
  }
});

test('a row from a computer whose clock runs ahead is listed, and the range still counts back from today', () => {
  const { listLogsForCase, write } = openTimeline();
  write({ ts: daysAgo(6) });
  // The snapshot must reach 40 days ahead to include this row, but 7 days counted back from there
  // would lose row 1.
  write({ ts: daysAgo(-40) });
  const { rows, snapshot, domain } = listLogsForCase(1, { range: '7d' });
  assert.deepEqual(
    rows.map(({ id }) => id),
    [2, 1],
  );
  assert.deepEqual(listLogsForCase(1, { range: '7d', snapshot }).domain, domain);
});

// Without a first date the span begins at its end, and the page count is at least 1, so that page
// 1 stays valid.
test('an empty timeline has one empty page', () => {
  const { total, pageCount, rows, domain } = openTimeline().listLogsForCase(1, { range: 'all' });
  assert.deepEqual([total, pageCount, rows], [0, 1, []]);
  assert.deepEqual(domain, { startDate: today, endDate: today });
});

describe('a timeline is refused', () => {
  const endIso = daysAgo(0);
  // A page size is refused even when it is undefined. JSON drops such a key, so that test is named
  // {}.
  const rows: [options: object, message: RegExp][] = [
    [{ page: 0 }, /page must be a positive integer/],
    [{ pageSize: undefined }, /page size is fixed/],
    [{ range: '1y' }, /Unsupported audit timeline range/],
    [{ filter: 'general' }, /Unsupported audit timeline filter/],
    [{ window: { fromDate: '2026-03-10', toDate: '2026-03-09' } }, /date window is invalid/],
    [{ window: [] }, /date window is invalid/],
    [{ snapshot: { maxId: -1, endIso } }, /snapshot is invalid/],
    [{ snapshot: { maxId: 2.5, endIso } }, /snapshot is invalid/],
    [{ snapshot: { maxId: 1, endIso: 'now' } }, /snapshot is invalid/],
  ];
  for (const [options, message] of rows) {
    test(JSON.stringify(options), () => {
      assert.throws(() => openTimeline().listLogsForCase(1, options), message);
    });
  }
});

test('the chart has a bar for each day, ISO week or month', () => {
  // 30 dates stay within the 62 for days, 89 within the 371 for weeks, and 392 go by months. The
  // 89 dates begin on a Wednesday: 5 days up to Sunday and 12 whole weeks make 13 bars.
  const rows: [start: string, end: string, unit: string, count: number, first: string, second: string][] = [
    ['2026-03-10', '2026-04-08', 'day', 30, '2026-03-10 2026-03-10', '2026-03-11 2026-03-11'],
    ['2026-03-04', '2026-05-31', 'week', 13, '2026-03-04 2026-03-08', '2026-03-09 2026-03-15'],
    ['2025-12-15', '2027-01-10', 'month', 14, '2025-12-15 2025-12-31', '2026-01-01 2026-01-31'],
  ];
  for (const [start, end, unit, count, ...bars] of rows) {
    // The count of 2020 lies outside the dates; if it were included, `maxCount` would be 9.
    const counts = [
      { day: '2020-01-01', count: 9 },
      { day: start, count: 2 },
      { day: end, count: 3 },
    ];
    const { buckets, ...activity } = buildAuditActivityBuckets(counts, start, end);
    assert.deepEqual([activity, buckets.length], [{ unit, maxCount: 3 }, count]);
    assert.deepEqual(
      buckets.slice(0, 2).map(({ startDate, endDate }) => `${startDate} ${endDate}`),
      bars,
    );
    assert.deepEqual([buckets[0]?.count, buckets.at(-1)?.count, buckets.at(-1)?.endDate], [2, 3, end]);
  }
});
