/*
 * Checks how free stored text becomes the fixed words and looks of the page, and how cases are
 * sorted and purge dates worded. Most tests walk a small table of inputs and results, in which
 * empty or unknown text stands beside the known words.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import {
  isTaskOpen,
  normalizeCaseStatusLabel,
  priorityChip,
  severityBadge,
  statusChipClass,
  statusOf,
} from './case-state.ts';
import { formatDueDate } from './due-date.ts';
import { sortCases } from './sort-cases.ts';

test('a stored status is read in the words that the page knows', () => {
  // "Pending" is not a known status: it keeps its own trimmed label but gets the look of a closed
  // case.
  for (const [stored, label, look] of [
    [' under REVIEW ', 'In Review', 'status-review'],
    ['On Hold', 'Legal Hold', 'status-hold'],
    ['', 'Active', 'status-active'],
    ['close', 'Closed', 'status-closed'],
    [' Pending ', 'Pending', 'status-closed'],
  ] as const) {
    assert.equal(normalizeCaseStatusLabel(stored), label);
    assert.equal(statusChipClass(label), look);
  }
  assert.equal(statusOf({ archived: true, status: 'Active' }), 'Archived');
});

test('priorities and severities have a look, whatever is stored', () => {
  assert.deepEqual(
    ['Critical', 'CRIT', 'low', '', 'P1'].map((priority) => priorityChip(priority).label),
    ['CRIT', 'CRIT', 'LOW', 'MED', 'MED'],
  );
  // An unknown severity keeps its text as the label, "ODD", whereas the unknown priority "P1"
  // above is labelled "MED".
  assert.deepEqual(
    ['critical', 'Medium', '', 'odd'].map((severity) => severityBadge(severity)),
    [
      { cls: 'critical', label: 'CRITICAL' },
      { cls: 'med', label: 'MED' },
      { cls: 'med', label: 'MED' },
      { cls: 'med', label: 'ODD' },
    ],
  );
});

test('a task is done when it says so in any way', () => {
  for (const [completedAt, status, isOpen] of [
    [null, 'Open', true],
    [null, ' Resolved', false],
    ['2026-01-01', 'Open', false],
  ] as const) {
    assert.equal(isTaskOpen({ completedAt, status }), isOpen);
  }
});

test('cases are sorted as people rank them, and keep their order among equals', () => {
  const cases = ['LOW', 'CRIT', 'odd', 'MED', 'CRIT'].map(
    (priority, place) => ({ id: place, priority, title: 'Fraud' }) as CaseSummary,
  );
  const ids = (...by: [column: 'priority' | 'title', isDescending: boolean]) =>
    sortCases(cases, ...by).map(({ id }) => id);
  assert.deepEqual(ids('priority', false), [1, 4, 3, 0, 2]);
  // Not simply the ascending list reversed, which would put case 4 before case 1. The two CRIT
  // cases keep their original order in both directions.
  assert.deepEqual(ids('priority', true), [2, 0, 3, 1, 4]);
  assert.deepEqual(ids('title', true), [0, 1, 2, 3, 4]);
});

test('the purge date says on which day it is, whatever the time of day', () => {
  // These are local times, and month 2 is March. Calendar days count, not hours: 07:00 has already
  // passed at 08:00 but is still today, and 01:00 on the next day is only 17 hours away but is
  // tomorrow.
  const now = new Date(2026, 2, 5, 8);
  const cases = [
    [new Date(2026, 2, 4, 23), '(overdue)'],
    [new Date(2026, 2, 5, 7), '(today)'],
    [new Date(2026, 2, 5, 23), '(today)'],
    [new Date(2026, 2, 6, 1), '(tomorrow)'],
    [new Date(2026, 2, 17, 8), '(in 12 days)'],
  ] as const;
  for (const [due, words] of cases) {
    // Cuts off the date before the bracket, so only the words are compared.
    assert.equal(formatDueDate(due.toISOString(), now).replace(/^.* \(/, '('), words);
  }
  assert.equal(formatDueDate('soon', now), 'soon');
});
