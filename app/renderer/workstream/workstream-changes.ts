/*
 * Sends the changes of findings, tasks and comments to the host and carries them over into the
 * open case's bundle. Each saving function hands `saveToCase` a description in which `send` makes
 * the host call and `adopt` builds the next bundle through `withNew`, `withPatch` or `without`.
 * `announce` reduces the outcome to a boolean and shows the success toast. Deletions first check
 * that the case may be edited, look the entry up afresh and ask the user. The functions read the
 * shared `context`, so `init` has to run before them.
 */
import type { CaseBundle, CaseComment, CaseFinding, CaseTask } from '../../src/shared/cases/case-bundle.ts';
import type { UpdatedRecord } from '../../src/shared/cases/case-changes.ts';
import type { FindingDetails, TaskPatch } from '../../src/shared/workstream/case-work.ts';
import { assertCaseEditable, findAfresh, saveToCase } from '../cases/case-changes.ts';
import type { PageContext } from '../page/context.ts';
import { ask, confirmAsync } from '../page/dialogs.ts';
import { make } from '../page/elements.ts';
import { followCase } from '../page/open-case.ts';
import { currentSession } from '../page/session.ts';
import { isTaskDone, isTaskOverdue, type WorkstreamTab } from './workstream-filters.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

/** Every change of a finding, task or comment. Each resolves to whether it was stored, and reports its own failure. */
export const qelWorkstreamChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

export const openCaseId = (): number | null => context.state.activeCaseId;

export type Entry<Tab extends WorkstreamTab> = CaseBundle[Tab][number];

/** The id that the control, or an element around it, carries in `data-task-id` or the like. */
export function idAt(tab: WorkstreamTab, control: HTMLElement): number {
  // Dropping the last letter gives the singular, so the tab "tasks" reads `data-task-id`.
  const attribute = `data-${tab.slice(0, -1)}-id`;
  // Without a matching element this is `Number(undefined)`, which is NaN. NaN equals no id, so
  // `entryAt` then finds nothing.
  return Number(control.closest(`[${attribute}]`)?.getAttribute(attribute));
}

/** The open case's entry with the id at the control. */
export function entryAt<Tab extends WorkstreamTab>(tab: Tab, control: HTMLElement): Entry<Tab> | undefined {
  return findEntry(tab, idAt(tab, control));
}

/** Tasks and comments are review work, which a case under review still accepts. */
const allowsReviewWork = (): boolean => assertCaseEditable({ allowInReview: true });

/**
 * Puts the new entry first, which keeps the lists newest first. An entry that already has this id
 * is dropped, so adopting an entry that the bundle holds already does not double it. `createdAt`
 * comes from the page's clock.
 */
const withNew =
  <Tab extends WorkstreamTab>(tab: Tab, entry: Omit<Entry<Tab>, 'id' | 'createdAt'>) =>
  (bundle: CaseBundle, { id }: { readonly id: number }): CaseBundle => ({
    ...bundle,
    [tab]: [
      { ...entry, id, createdAt: new Date().toISOString() },
      ...bundle[tab].filter((one) => one.id !== id),
    ],
  });

/**
 * The order of the spreads decides who wins: the patch overrides the stored entry, and the values
 * in `merged` override the patch. Entries with other ids are passed on as they are.
 */
const withPatch =
  (tab: WorkstreamTab, id: number, patch: object) =>
  (bundle: CaseBundle, { merged }: UpdatedRecord): CaseBundle => ({
    ...bundle,
    [tab]: bundle[tab].map((one) => (one.id === id ? { ...one, ...patch, ...merged } : one)),
  });

/**
 * Takes several ids so that a comment and its replies leave the bundle in one step.
 */
const without =
  (tab: WorkstreamTab, ids: readonly number[]) =>
  (bundle: CaseBundle): CaseBundle => ({
    ...bundle,
    [tab]: bundle[tab].filter(({ id }) => !ids.includes(id)),
  });

async function announce(saving: Promise<unknown>, success?: string): Promise<boolean> {
  // A falsy result of the save counts as not stored, and then no success toast appears.
  const isSaved = Boolean(await saving);
  if (isSaved && success) context.showToast(success, 'success');
  return isSaved;
}

/** The open case's entry with this id. */
export const findEntry = <Tab extends WorkstreamTab>(tab: Tab, id: number): Entry<Tab> | undefined =>
  context.state.bundle?.[tab].find((entry) => entry.id === id);

async function confirmDelete(title: string, name: string, ...more: readonly string[]): Promise<boolean> {
  // Taken before the dialog opens, so that the check belongs to the case the question is about.
  const isCurrent = followCase();
  const body = [`"${name}"`, ...more, 'This cannot be undone.'].map((text) => make('p', {}, text));
  return Boolean(await ask({ title, body, tone: 'danger', confirmLabel: 'Confirm' }, isCurrent));
}

/** How an add form words its outcome. */
export interface AddWording {
  readonly failurePrefix: string;
  readonly success?: string;
}

export const addFinding = (finding: Required<FindingDetails>, wording: AddWording): Promise<boolean> =>
  announce(
    saveToCase({
      action: 'Adding the finding',
      failurePrefix: wording.failurePrefix,
      subject: 'Finding',
      send: (caseId) => context.api.findingsAdd(caseId, finding),
      adopt: withNew('findings', { ...finding, updatedAt: null }),
    }),
    wording.success,
  );

/** `shown` is the finding that the user has edited. The host keeps what others have changed since. */
export const updateFinding = (id: number, patch: FindingDetails, shown: object): Promise<boolean> =>
  announce(
    saveToCase({
      action: 'Saving the finding',
      send: (caseId) => context.api.findingsUpdate(caseId, id, { ...patch, expected: shown }),
      adopt: withPatch('findings', id, patch),
    }),
    'Finding updated',
  );

export async function deleteFinding({ id }: CaseFinding): Promise<boolean> {
  if (!assertCaseEditable()) return false;
  // The list may have changed since the control was drawn, so the question names the finding as it
  // is found now.
  const finding = await findAfresh(() => findEntry('findings', id));
  if (!finding || !(await confirmDelete('Delete finding?', finding.title))) return false;
  return announce(
    saveToCase({
      action: 'Deleting the finding',
      // The host gets the same finding that the question was based on, not only its id.
      send: (caseId) => context.api.findingsDelete(caseId, id, finding),
      adopt: without('findings', [id]),
    }),
    'Finding deleted',
  );
}

export function addTask(
  details: Pick<CaseTask, 'title' | 'dueDate' | 'priority' | 'assignee'>,
  wording: AddWording,
): Promise<boolean> {
  // One object serves both the host call and the adopted entry, so the page shows the same status
  // that was sent.
  const task = { ...details, status: 'Open' };
  return announce(
    saveToCase({
      action: 'Adding the task',
      failurePrefix: wording.failurePrefix,
      subject: 'Task',
      isAllowed: allowsReviewWork,
      send: (caseId) => context.api.tasksAdd(caseId, task),
      adopt: withNew('tasks', { ...task, completedAt: null, updatedAt: null }),
    }),
    wording.success,
  );
}

/**
 * Returns the plain result without announcing it: `updateTask` adds a toast, while
 * `toggleTaskComplete` stays silent on success.
 */
const saveTask = (id: number, patch: TaskPatch, shown?: object) =>
  saveToCase({
    action: 'Saving the task',
    isAllowed: allowsReviewWork,
    // Without `shown` the inner spread adds nothing, and the patch goes out without an `expected`
    // key.
    send: (caseId) => context.api.tasksUpdate(caseId, id, { ...patch, ...(shown && { expected: shown }) }),
    adopt: withPatch('tasks', id, patch),
  });

/** As `updateFinding`. */
export const updateTask = (id: number, patch: TaskPatch, shown: object): Promise<boolean> =>
  announce(saveTask(id, patch, shown), 'Task updated');

/** Completes an open task and reopens a completed one, unless a colleague has done so meanwhile. */
export async function toggleTaskComplete(task: CaseTask): Promise<void> {
  if (!allowsReviewWork()) return;
  const isCurrent = followCase();
  // A task that is done is never overdue by this test, so only completing can raise the question;
  // reopening does not.
  if (isTaskOverdue(task)) {
    const title = `This task is overdue (due ${task.dueDate}).`;
    // The user may have moved to another case while the dialog was open, so a confirmed answer
    // counts only if the case is still current.
    if (!(await confirmAsync(title, 'Mark it as complete anyway?')) || !isCurrent()) return;
  }
  const now = await findAfresh(() => findEntry('tasks', task.id));
  // Compares the state the user saw with the present one. If the user saw an open task that a
  // colleague has since completed, the two differ and nothing is saved; otherwise the click would
  // be applied to a state the user did not see.
  if (!now || isTaskDone(now) !== isTaskDone(task)) return;
  // `isTaskDone` accepts either a completion time or the status "Done", so both fields have to
  // change together. Clearing only `completedAt` on a task with status "Done" would leave it
  // completed.
  const completedAt = isTaskDone(task) ? null : new Date().toISOString();
  await saveTask(task.id, { completedAt, status: completedAt ? 'Done' : 'Open' }, task);
}

export async function deleteTask({ id }: CaseTask): Promise<boolean> {
  if (!allowsReviewWork()) return false;
  const task = await findAfresh(() => findEntry('tasks', id));
  if (!task || !(await confirmDelete('Delete task?', task.title))) return false;
  return announce(
    saveToCase({
      action: 'Deleting the task',
      isAllowed: allowsReviewWork,
      send: (caseId) => context.api.tasksDelete(caseId, id, task),
      adopt: without('tasks', [id]),
    }),
    'Task deleted',
  );
}

/** An answer to a reply is attached to that reply's parent, so that threads stay one level deep. */
export function addComment(body: string, answered?: CaseComment): Promise<boolean> {
  // If comment 2 has `replyTo` 1, an answer to 2 is stored with `replyTo` 1; an answer to comment
  // 1, whose own `replyTo` is null, gets 1 as well. A reply takes over the context of the comment
  // it answers, and an empty context falls back to the general one.
  const comment = {
    body,
    context: answered?.context || 'All evidence',
    replyTo: answered ? (answered.replyTo ?? answered.id) : null,
  };
  // No success text is passed, so a stored comment raises no toast from here.
  return announce(
    saveToCase({
      action: answered ? 'Adding the reply' : 'Adding the comment',
      subject: answered ? 'Reply' : 'Comment',
      isAllowed: allowsReviewWork,
      send: (caseId) => context.api.commentsAdd(caseId, comment),
      adopt: withNew('comments', { ...comment, author: currentSession()?.username ?? '' }),
    }),
  );
}

const EXCERPT_LENGTH = 60;
const MAX_NAMED_REPLIES = 5;

/** Names a comment in one line: its author, and how it begins. */
export const describeComment = (comment: CaseComment): string =>
  `${comment.author || 'Unknown'}: "${excerptOf(comment)}"`;

function excerptOf({ body }: CaseComment): string {
  // Spreading splits by code point, so the cut cannot halve a surrogate pair such as an emoji. A
  // body of 60 characters stays whole; one of 61 is cut to 60, loses trailing blanks and gets the
  // ellipsis.
  const characters = [...body];
  return characters.length > EXCERPT_LENGTH
    ? `${characters.slice(0, EXCERPT_LENGTH).join('').trimEnd()}…`
    : body;
}

/** What the question about a comment says of its replies. */
function describeReplies(replies: readonly CaseComment[]): readonly string[] {
  // An empty list adds no paragraph to the question.
  if (!replies.length) return [];
  const named = replies.slice(0, MAX_NAMED_REPLIES).map(describeComment);
  // Seven replies give five names and "and 2 more"; with five or fewer this is 0 and the extra
  // line is left out.
  const more = replies.length - named.length;
  const lines = more ? [...named, `and ${more} more`] : named;
  const going = replies.length === 1 ? 'Its reply is' : `Its ${replies.length} replies are`;
  return [`${going} deleted with it:`, lines.join('\n')];
}

export async function deleteComment({ id }: CaseComment): Promise<boolean> {
  if (!allowsReviewWork()) return false;
  const comment = await findAfresh(() => findEntry('comments', id));
  if (!comment) return false;
  // The bundle holds new comments first, so reversing lists the replies oldest first.
  const replies = context.state.bundle?.comments.filter(({ replyTo }) => replyTo === id).toReversed() ?? [];
  if (!(await confirmDelete('Delete comment?', excerptOf(comment), ...describeReplies(replies))))
    return false;
  // Fixed from the list the question was built on. The host call and `without` then use the same
  // ids, even if the bundle has changed in the meantime.
  const replyIds = replies.map((reply) => reply.id);
  return announce(
    saveToCase({
      action: 'Deleting the comment',
      isAllowed: allowsReviewWork,
      send: (caseId) => context.api.commentsDelete(caseId, id, { replies: replyIds }),
      adopt: without('comments', [id, ...replyIds]),
    }),
    'Comment deleted',
  );
}
