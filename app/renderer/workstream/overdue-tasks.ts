/*
 * Turns the overdue part of the page state into one list of uniform tasks, with a total for the
 * badge. It only reads the state, so it can be run again after each change.
 */
import type { PageState } from '../page/state.ts';
import { countsAsOverdue } from './workstream-filters.ts';

export interface OverdueTask {
  readonly id: number;
  readonly caseId: number;
  readonly title: string;
  readonly dueDate: string;
  readonly caseLabel: string;
  readonly assignee: string;
  readonly priority: string;
}

/**
 * Null and empty names are left out together with their separator. A missing number and the title
 * "Leak" give "Leak", and two missing names give an empty label.
 */
const caseLabelOf = (...names: readonly (string | null)[]): string => names.filter(Boolean).join(' - ');

/** The host's rows, then the open case's overdue tasks that they lack. The total can exceed the list's length. */
export function collectOverdue({
  overdue,
  overdueCount,
  bundle,
}: Pick<PageState, 'overdue' | 'overdueCount' | 'bundle'>): { tasks: readonly OverdueTask[]; total: number } {
  const tasks: OverdueTask[] = overdue.map((row) => ({
    id: row.id,
    caseId: row.case_id,
    title: row.title ?? '',
    dueDate: row.due_date ?? '',
    caseLabel: caseLabelOf(row.case_no, row.case_title),
    assignee: row.assignee ?? '',
    priority: row.priority ?? '',
  }));
  if (bundle) {
    const listed = new Set(tasks.map(({ id }) => id));
    const ofCase = { caseId: bundle.case.id, caseLabel: caseLabelOf(bundle.case.caseNo, bundle.case.title) };
    for (const task of bundle.tasks) {
      // The case's own id and label are spread last, so they win over fields of the same name in
      // the task.
      if (!listed.has(task.id) && countsAsOverdue(task)) tasks.push({ ...task, ...ofCase });
    }
  }
  // A count of 40 with 27 listed tasks stays 40. A count of 3 with 4 listed tasks becomes 4, so
  // the total is never below what the list shows.
  return { tasks, total: Math.max(overdueCount, tasks.length) };
}
