import type { CaseBundle, CaseComment, CaseFinding, CaseTask } from '../../src/shared/cases/case-bundle.ts';
import { isOverdue } from '../../src/shared/values/local-date.ts';
import { RESOLVED_FINDING_STATUSES } from '../../src/shared/workstream/case-work.ts';
import { isTaskOpen } from '../cases/case-state.ts';
import { currentSession } from '../page/session.ts';

export const TABS = ['findings', 'tasks', 'comments'] as const;
export type WorkstreamTab = (typeof TABS)[number];

export const normalizeStatusValue = (value: string): string => value.trim().toLowerCase();

export const isResolvedFindingStatus = (status: string): boolean =>
  RESOLVED_FINDING_STATUSES.includes(normalizeStatusValue(status));

export const isReviewFindingStatus = (status: string): boolean =>
  ['review', 'in review', 'under review'].includes(normalizeStatusValue(status));

/** Whether the name is the signed-in user's user name or display name, apart from letter case and outer blanks. */
export function matchesCurrentUserName(name: string): boolean {
  const session = currentSession();
  const candidate = normalizeStatusValue(name);
  if (!session || !candidate) return false;
  return [session.username, session.displayName].map(normalizeStatusValue).includes(candidate);
}

export const isTaskDone = ({ completedAt, status }: CaseTask): boolean =>
  Boolean(completedAt) || normalizeStatusValue(status) === 'done';

export const isTaskOverdue = (task: CaseTask): boolean => !isTaskDone(task) && isOverdue(task.dueDate);

/** The rule of all counters. Like the host's count, it ignores the task's status. */
export const countsAsOverdue = ({ completedAt, dueDate }: CaseTask): boolean =>
  !completedAt && isOverdue(dueDate);

type Rules<Entry> = Readonly<Record<string, (entry: Entry) => boolean>>;

const FINDING_RULES: Rules<CaseFinding> = {
  open: ({ status }) => !isResolvedFindingStatus(status) && !isReviewFindingStatus(status),
  progress: ({ status }) => normalizeStatusValue(status) === 'in progress',
  review: ({ status }) => isReviewFindingStatus(status),
  resolved: ({ status }) => isResolvedFindingStatus(status),
};
const TASK_RULES: Rules<CaseTask> = {
  overdue: isTaskOverdue,
  mine: ({ assignee }) => matchesCurrentUserName(assignee),
  done: isTaskDone,
};
const COMMENT_RULES: Rules<CaseComment> = { mine: ({ author }) => matchesCurrentUserName(author) };

/** A filter without a rule, such as "all", selects every entry. */
const selectBy =
  <Entry>(rules: Rules<Entry>) =>
  (entries: readonly Entry[], filter: string): readonly Entry[] => {
    const rule = rules[filter];
    return rule ? entries.filter(rule) : entries;
  };

export const selectFindings = selectBy(FINDING_RULES);
export const selectTasks = selectBy(TASK_RULES);
export const selectComments = selectBy(COMMENT_RULES);

const byCreation = (one: CaseTask, other: CaseTask): number =>
  Date.parse(one.createdAt ?? '') - Date.parse(other.createdAt ?? '') || 0;

/** The tasks under their headings, oldest first. */
export function groupTasks(tasks: readonly CaseTask[]) {
  const groups = { Overdue: [] as CaseTask[], Open: [] as CaseTask[], Completed: [] as CaseTask[] };
  for (const task of tasks.toSorted(byCreation)) {
    groups[isTaskDone(task) ? 'Completed' : isOverdue(task.dueDate) ? 'Overdue' : 'Open'].push(task);
  }
  return groups;
}

export interface Thread {
  readonly comment: CaseComment;
  readonly replies: CaseComment[];
}

/**
 * Takes comments newest first and returns threads oldest first. A reply whose parent is filtered out starts a thread;
 * a reply to a reply joins its parent's thread.
 */
export function threadsOf(comments: readonly CaseComment[]): readonly Thread[] {
  const threadById = new Map<number | null, Thread>();
  for (const comment of comments.toReversed()) {
    const thread = threadById.get(comment.replyTo);
    thread?.replies.push(comment);
    threadById.set(comment.id, thread ?? { comment, replies: [] });
  }
  return [...new Set(threadById.values())];
}

/** The counters, which no filter affects. */
export const countWork = ({ findings, tasks }: Pick<CaseBundle, 'findings' | 'tasks'>) => ({
  openFindings: findings.filter(({ status }) => !isResolvedFindingStatus(status)).length,
  criticalFindings: findings.filter(({ severity }) => severity.toLowerCase() === 'critical').length,
  openTasks: tasks.filter(isTaskOpen).length,
  overdueTasks: tasks.filter(countsAsOverdue).length,
  completedTasks: tasks.filter(({ completedAt }) => completedAt).length,
});
