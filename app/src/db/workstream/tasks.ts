/*
 * Adds, edits, deletes and lists the tasks of a case. The three writes run inside `changeCase` and
 * hand back their result together with the message and meta that describe the change; the lists
 * and the count go straight to prepared statements. An edit passes through `reconcile`, then one
 * general update, then up to two small statements that clear a column. The stored task is read
 * before it is changed or removed, because the description needs its earlier state.
 */
import type { MergedFields } from '../../shared/cases/note-merge.ts';
import { QelTimeFormat } from '../../shared/time-format.ts';
import { readRecord, readText, sentText } from '../../shared/values/read.ts';
import type { OverdueTaskRow, TaskRow } from '../../shared/workstream/case-work.ts';
import { describeEdits, describeFields } from '../concurrent-edits.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { createChangedEntries } from './changed-entry.ts';
import { taskRecord } from './entry-records.ts';

export interface Tasks {
  addTask(caseId: number, payload: unknown, actor: string): number;
  /**
   * Members that the patch lacks stay as they are. An empty `dueDate` or a null `completedAt` clears its column. The
   * patch's `expected` holds the task as the page had shown it, so that another user's changes are kept.
   */
  updateTask(caseId: number, taskId: number, patch: unknown, actor: string): MergedFields;
  /** Open tasks first, the earliest due date first. */
  listTasks(caseId: number): TaskRow[];
  /** Throws if the task isn't `expected` any more. */
  deleteTask(caseId: number, taskId: number, actor: string, expected?: unknown): true;
  /** Open tasks of all cases whose due date has passed, the longest overdue first; 25 without a limit. */
  listOverdueTasks(limit?: number): OverdueTaskRow[];
  countOverdueTasks(): number;
}

const NOT_FOUND = 'Task not found in the requested case';

export function createTasks(unit: CaseUnit): Tasks {
  const { db, statements, changeCase } = unit;
  const { reconcile, titleWith, readEntry, refuseChanged } = createChangedEntries(unit, 'tasks', taskRecord);
  // The general update gets null both for a member that wasn't sent and for one that was emptied,
  // and null leaves the column alone there. Clearing a column therefore takes a statement of its
  // own.
  const clearDueDate = db.prepare<[id: number]>('UPDATE tasks SET due_date = NULL WHERE id = ?');
  const reopen = db.prepare<[id: number]>('UPDATE tasks SET completed_at = NULL WHERE id = ?');
  const remove = db.prepare<[id: number, caseId: number], Pick<TaskRow, 'title'>>(
    'DELETE FROM tasks WHERE id = ? AND case_id = ? RETURNING title',
  );

  return {
    addTask: (caseId, payload, actor) =>
      changeCase(caseId, actor, { category: 'Workstream' }, (now) => {
        const given = readRecord(payload);
        const title = readText(given.title);
        if (!title) throw new Error('Task title required');
        const dueDate = readDueDate(given.dueDate);
        // An empty priority or status falls back to its default just as a missing one does.
        const details = {
          priority: sentText(given.priority) || 'Medium',
          assignee: sentText(given.assignee) ?? '',
          status: sentText(given.status) || 'Open',
        };
        // No due date is stored as NULL, which `listTasks` sorts behind the dated tasks. An empty
        // text would sort before them.
        const row = {
          case_id: caseId,
          title,
          due_date: dueDate || null,
          ...details,
          created_at: now,
          updated_at: now,
        };
        const { lastInsertRowid } = statements.stmtInsertTask.run(row);
        return {
          result: Number(lastInsertRowid),
          message: `Task added: ${title}`,
          meta: { title, dueDate, ...details },
        };
      }),

    updateTask: (caseId, taskId, given, actor) =>
      changeCase(caseId, actor, { category: 'Workstream' }, (now) => {
        // `expected` is split off so that it isn't taken for an edit. What `reconcile` returns
        // besides the edits becomes the answer to the caller.
        const { expected, ...edits } = readRecord(given);
        const { edits: patch, ...result } = reconcile(caseId, taskId, edits, expected);
        const message = `Task updated: ${titleWith(caseId, taskId, patch)}`;
        const before = readEntry(caseId, taskId);
        // A blank date that was sent gives '' here: the update gets null and keeps the old date,
        // then `clearDueDate` removes it. A date that wasn't sent gives null and stays as it is.
        const dueDate = 'dueDate' in patch ? readDueDate(patch.dueDate) : null;
        const { changes } = statements.stmtUpdateTask.run({
          id: taskId,
          case_id: caseId,
          title: sentText(patch.title),
          due_date: dueDate || null,
          priority: sentText(patch.priority),
          assignee: sentText(patch.assignee),
          status: sentText(patch.status),
          completed_at: sentText(patch.completedAt) || null,
          updated_at: now,
        });
        // The update matches id and case together, so a task of another case counts as not found.
        // The two clearing statements go by id alone and rely on this check.
        if (!changes) throw new Error(NOT_FOUND);
        if (dueDate === '') clearDueDate.run(taskId);
        // Only an explicit null reopens the task; an empty text changes nothing.
        if (patch.completedAt === null) reopen.run(taskId);
        const meta = { taskId, ...describeEdits(patch, before, readEntry(caseId, taskId)) };
        return { result, message, meta };
      }),

    listTasks: (caseId) => statements.stmtListTasks.all(caseId),

    deleteTask: (caseId, taskId, actor, expected) =>
      changeCase(caseId, actor, { level: 'Info', category: 'Task' }, () => {
        refuseChanged(caseId, taskId, expected);
        // Has to be read before the DELETE, after which there is nothing left to describe.
        const meta = { taskId, ...describeFields(readEntry(caseId, taskId)) };
        const removed = remove.get(taskId, caseId);
        if (!removed) throw new Error(NOT_FOUND);
        return { result: true, message: `Task deleted: ${removed.title ?? ''}`, meta };
      }),

    // A limit of 0 also gives 25.
    listOverdueTasks: (limit) => statements.stmtOverdueTasks.all(limit || 25),
    countOverdueTasks: () => statements.stmtCountOverdueTasks.get()?.n ?? 0,
  };
}

/** Returns a trimmed calendar date (SQLite can't parse one with blanks), or '' for none. */
function readDueDate(value: unknown): string {
  const date = QelTimeFormat.normalizeDateOnly(value);
  // null stands for an unreadable date, '' for no date.
  if (date === null) throw new Error('Task due date must be a valid date in YYYY-MM-DD format.');
  return date;
}
