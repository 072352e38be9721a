/*
 * Checks the figures behind the Reports view: period bounds, filtering, month counts, days to
 * close, axis ticks and CSV rows. Sample cases pass through getCasesForReports first, so its
 * defaults and its conversion to local days are tested along with each calculation. Dates are
 * built and compared as local days, so that the results don't depend on the time zone of the
 * machine.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import {
  buildReportsCsvRows,
  countMonths,
  filterCases,
  getCasesForReports,
  measureClosures,
  periodOf,
  reportCountTicks,
} from './report-cases.ts';

const SETTINGS = { locations: [{ code: 'HO', name: 'Head Office' }] };

/**
 * Ids follow the position, from 1, so the expected lists below name cases by their place. A field
 * that is given replaces its blank default because it is spread last.
 */
const casesOf = (...given: readonly Partial<CaseSummary>[]) =>
  getCasesForReports(
    given.map((one, index) => ({
      id: index + 1,
      caseNo: `C-${index + 1}`,
      title: '',
      type: '',
      priority: '',
      status: '',
      investigator: '',
      locationCode: '',
      openedAt: '',
      updatedAt: '',
      closedAt: '',
      tags: [],
      evidenceCount: 0,
      ...one,
    })) as unknown as readonly CaseSummary[],
    SETTINGS,
  );

// Six months before 31 August is 31 February, which runs over into March: the 3rd in 2025, the 2nd
// in the leap year 2024.
test('a preset counts back from today', () => {
  const cases = casesOf({ openedAt: '2023-05-06' }, {}, { openedAt: '2022-11-30T12:00:00' });
  for (const [preset, today, from] of [
    ['7d', '2024-06-10', '2024-06-03'],
    ['6m', '2025-08-31', '2025-03-03'],
    ['6m', '2024-08-31', '2024-03-02'],
    ['ytd', '2024-06-10', '2024-01-01'],
    ['all', '2024-06-10', '2022-11-30'],
  ] as const) {
    // Half past eleven at night is already the next day in UTC for zones to the west, so a UTC
    // date would fail there.
    assert.deepEqual(periodOf(preset, cases, new Date(`${today}T23:30`)), { from, to: today });
  }
  // Without any opening day, "all" falls back on 1 January of the current year.
  assert.equal(periodOf('all', casesOf({}), new Date('2024-06-10T12:00')).from, '2024-01-01');
});

test('a case counts on its local opening day, and only with one', () => {
  const cases = casesOf(
    { openedAt: new Date('2024-03-01T00:00').toISOString(), investigator: 'Ana' },
    { openedAt: new Date('2024-03-31T23:59:59.999').toISOString() },
    { updatedAt: '2024-04-01' },
    {},
  );
  const idsIn = (from: string, to: string, investigator = '') =>
    filterCases(cases, { from, to, investigator }).map(({ id }) => id);
  assert.deepEqual(idsIn('2024-03-01', '2024-03-31'), [1, 2]);
  // The third case has no opening date and counts on the day of its last update. The fourth has
  // neither, and any bound excludes it.
  assert.deepEqual(idsIn('2024-03-02', ''), [2, 3]);
  assert.deepEqual(
    [idsIn('', '2024-04-01'), idsIn('', '')],
    [
      [1, 2, 3],
      [1, 2, 3, 4],
    ],
  );
  // A blank investigator has become "Unknown" and can be selected by that name.
  assert.deepEqual([idsIn('', '', 'Ana'), idsIn('', '', 'Unknown')], [[1], [2, 3, 4]]);
  const months = countMonths(cases, { from: '2024-02-29', to: '2024-04-01' });
  assert.deepEqual(
    months.map(({ count }) => count),
    [0, 2, 1],
  );
});

test('the days to close count only real days in their order', () => {
  const closed = (openedAt: string, closedAt: string) => ({ status: 'closed', openedAt, closedAt });
  const cases = casesOf(
    closed('2024-01-01', '2024-01-11'),
    closed('2024-03-30', '2024-04-01'),
    closed('2024-01-01', '2024-02-30'),
    closed('2024-02-01', '2024-01-01'),
    { openedAt: '2024-01-01', closedAt: '2024-06-01' },
  );
  // The usable spans are 10 and 2 days, so the average is 6. An impossible 30 February and a
  // closing before the opening still count as closed cases, but not as observations. The fifth
  // case has a closing date without the closed status and counts nowhere.
  assert.deepEqual(measureClosures(cases), { averageDays: 6, observations: 2, closedCases: 4 });
  assert.deepEqual(measureClosures([]), { averageDays: null, observations: 0, closedCases: 0 });
});

test('an axis counts in whole cases up to its maximum', () => {
  // For 5 the step is 5 / 4 rounded up, so 2: the ticks 0, 2, 4 and then the maximum.
  assert.deepEqual([1, 5, 10].map(reportCountTicks), [
    [0, 1],
    [0, 2, 4, 5],
    [0, 3, 6, 9, 10],
  ]);
});

test('the CSV names its filters, then lists the cases', () => {
  const cases = casesOf(
    { title: 'Theft', status: 'On Hold', priority: 'CRIT', locationCode: 'ho', openedAt: '2024-01-05' },
    { status: 'In Review', locationCode: 'XY', evidenceCount: 3 },
  );
  const filter = { from: '2024-01-01', to: '', investigator: '' };
  // The rows list the cases as given and don't filter again: the second case has no opening date,
  // yet appears despite the lower bound.
  const rows = buildReportsCsvRows({ cases, ...filter, takenAt: new Date(), preset: '' });
  assert.deepEqual(rows.slice(2, 8), [
    ['Date From', '2024-01-01'],
    ['Date To', ''],
    ['Preset', ''],
    ['Investigator', 'All'],
    ['Filtered Cases', 2],
    [],
  ]);
  assert.deepEqual(rows.slice(9), [
    ['C-1', 'Theft', 'hold', 'critical', 'Other', 'Unknown', 'Head Office', '2024-01-05', 0],
    ['C-2', '', 'review', 'medium', 'Other', 'Unknown', 'XY', '', 3],
  ]);
});
