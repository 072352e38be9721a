/*
 * Checks the filters, groups, threads and counters of the workstream, and the merged list of
 * overdue tasks, against small hand-made entries. The tests share the `findings` and `tasks`
 * arrays, so changing one entry there can alter the expected ids in several tests. Due dates are
 * relative to today, while creation times are fixed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseBundle, CaseComment, CaseFinding, CaseTask } from '../../src/shared/cases/case-bundle.ts';
import type { SignedIn } from '../../src/shared/channels/access.ts';
import { localDateOf, startOfLocalDate } from '../../src/shared/values/local-date.ts';
import type { OverdueTaskRow } from '../../src/shared/workstream/case-work.ts';
import { forgetSession, holdSession, publishSession } from '../page/session.ts';
import { collectOverdue } from './overdue-tasks.ts';
import { countWork, groupTasks, selectFindings, selectTasks, threadsOf } from './workstream-filters.ts';

/**
 * Counts in local calendar days from today: `day(-1)` is yesterday and `day(0)` is today, whenever
 * the tests run.
 */
const day = (offset: number) => localDateOf(startOfLocalDate(localDateOf(new Date()), offset));
const task = (id: number, more: Partial<CaseTask>) =>
  ({
    id,
    dueDate: '',
    assignee: '',
    status: 'Open',
    completedAt: null,
    createdAt: null,
    ...more,
  }) as CaseTask;
const idsOf = (entries: readonly { readonly id: number }[]) => entries.map(({ id }) => id);

/**
 * The index serves as the id, 0 to 5. Mixed case and the leading blank in " in review" test that
 * statuses are normalized.
 */
const findings = ['', 'In Progress', 'Under Review', ' in review', 'Resolved', 'CLOSED'].map(
  (status, id) => ({ id, status, severity: id ? 'Low' : 'critical' }) as CaseFinding,
);
/**
 * Task 4 is done by its completion time although its status is "Open"; task 5 is done by its
 * status alone.
 */
const tasks = [
  task(1, { dueDate: day(-1), assignee: ' ADA ' }),
  task(2, { dueDate: day(0), assignee: 'Adam', createdAt: '2026-03-02T08:00:00.000Z' }),
  task(3, { assignee: 'ada lovelace', createdAt: '2026-03-01T08:00:00.000Z' }),
  task(4, { dueDate: day(-3), completedAt: '2026-03-03T08:00:00.000Z' }),
  task(5, { dueDate: day(-3), status: 'Done' }),
];

test('each filter selects its entries', (t) => {
  // The "mine" filter compares names with the session, so one must be published first; it is
  // forgotten afterwards so that it does not reach other tests.
  holdSession({ token: 'token', session: { username: 'ada', displayName: 'Ada Lovelace' } } as SignedIn);
  publishSession();
  t.after(forgetSession);
  const ofFindings = {
    all: [0, 1, 2, 3, 4, 5],
    open: [0, 1],
    progress: [1],
    review: [2, 3],
    resolved: [4, 5],
  };
  for (const [filter, ids] of Object.entries(ofFindings)) {
    assert.deepEqual(idsOf(selectFindings(findings, filter)), ids, filter);
  }
  // Names are compared whole: " ADA " matches the user name and "ada lovelace" the display name,
  // but "Adam" matches neither.
  for (const [filter, ids] of Object.entries({ overdue: [1], mine: [1, 3], done: [4, 5] })) {
    assert.deepEqual(idsOf(selectTasks(tasks, filter)), ids, filter);
  }
});

test('a task due today is open, and each group lists its oldest task first', () => {
  assert.deepEqual(Object.values(groupTasks(tasks)).map(idsOf), [[1], [3, 2], [4, 5]]);
});

test('closed findings are not counted as open', () => {
  // The four open findings include the two under review. Task 5 counts as overdue, and not as
  // completed, because the counters look at `completedAt` and not at its status.
  assert.deepEqual(countWork({ findings, tasks }), {
    openFindings: 4,
    criticalFindings: 1,
    openTasks: 3,
    overdueTasks: 2,
    completedTasks: 1,
  });
});

test('every comment is in a thread, also a reply to a reply and one without its parent', () => {
  const parents = [null, 1, null, 2, 99, 1];
  // Reversed because `threadsOf` expects the newest first. Comment 4 answers 2 and so lands in the
  // thread of 1; comment 5 names the absent parent 99 and starts its own.
  const comments = parents.map((replyTo, index) => ({ id: index + 1, replyTo }) as CaseComment).reverse();
  assert.deepEqual(
    threadsOf(comments).map(({ comment, replies }) => idsOf([comment, ...replies])),
    [[1, 2, 4, 6], [3], [5]],
  );
});

test("the overdue list adds the open case's tasks to the host's, each once", () => {
  const overdue = [{ id: 9 }, { id: 1 }] as OverdueTaskRow[];
  const bundle = { case: { id: 7, caseNo: 'HO-7', title: '' }, tasks } as unknown as CaseBundle;
  const merged = collectOverdue({ overdue, overdueCount: 2, bundle });
  // Task 1 is in both lists and appears once; task 5 is new, which makes three.
  assert.deepEqual([idsOf(merged.tasks), merged.total], [[9, 1, 5], 3]);
  assert.deepEqual([merged.tasks[2]?.caseId, merged.tasks[2]?.caseLabel], [7, 'HO-7']);
  // A host count larger than the merged list remains the total.
  assert.equal(collectOverdue({ overdue, overdueCount: 40, bundle }).total, 40);
});
