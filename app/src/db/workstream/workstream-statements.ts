/*
 * Prepares the SQL for tasks, findings, comments and log rows on one connection and returns the
 * statements as one object for other code to run. Inserts and updates are built by `writesTo` from
 * lists of columns, while the queries are written out. The overdue list and the overdue count
 * share `OVERDUE_TASKS`, so both go by the same conditions and differ only in the limit.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { LogRow } from '../../shared/workstream/audit-timeline.ts';
import type { CommentRow, FindingRow, OverdueTaskRow, TaskRow } from '../../shared/workstream/case-work.ts';
import type { SystemLogRow } from '../../shared/workstream/system-log.ts';
import { writesTo } from '../table-writes.ts';

/** A due date that the database can't read as a date gives NULL here, so such a task is never overdue. */
const OVERDUE_TASKS = `
  FROM tasks JOIN cases ON cases.id = tasks.case_id
  WHERE cases.archived = 0 AND tasks.completed_at IS NULL
    AND date(tasks.due_date) < date('now', 'localtime')`;

/**
 * The tables must exist before this is called, since better-sqlite3 compiles a statement as it is
 * prepared and throws for an unknown table. In the task list, `completed_at IS NOT NULL` is 0 for
 * open tasks and 1 for completed ones, which puts the open ones first; among equal due dates the
 * newest id leads. A task due today is not overdue yet, one due yesterday is, by the local
 * calendar.
 */
export function prepareWorkstreamStatements(db: Database) {
  // In an update, null for a column under `keep` leaves the stored value, so callers can't clear a
  // column that way.
  const tasks = writesTo<TaskRow>(db, 'tasks');
  const findings = writesTo<FindingRow>(db, 'findings');
  return {
    stmtInsertTask: tasks.insert([
      'case_id',
      'title',
      'due_date',
      'priority',
      'assignee',
      'status',
      'created_at',
      'updated_at',
    ]),
    stmtListTasks: db.prepare<[case_id: number], TaskRow>(`
      SELECT * FROM tasks WHERE case_id = ?
      ORDER BY completed_at IS NOT NULL, due_date IS NULL, due_date, id DESC`),
    stmtUpdateTask: tasks.update({
      by: ['id', 'case_id'],
      set: ['updated_at'],
      keep: ['title', 'due_date', 'priority', 'assignee', 'status', 'completed_at'],
    }),
    stmtOverdueTasks: db.prepare<[limit: number], OverdueTaskRow>(`
      SELECT tasks.*, cases.case_no, cases.title AS case_title ${OVERDUE_TASKS}
      ORDER BY tasks.due_date LIMIT ?`),
    stmtCountOverdueTasks: db.prepare<[], { readonly n: number }>(`SELECT count(*) AS n ${OVERDUE_TASKS}`),

    stmtInsertFinding: findings.insert([
      'case_id',
      'title',
      'description',
      'severity',
      'status',
      'created_at',
      'updated_at',
    ]),
    stmtListFindings: db.prepare<[case_id: number], FindingRow>(
      'SELECT * FROM findings WHERE case_id = ? ORDER BY id DESC',
    ),
    stmtUpdateFinding: findings.update({
      by: ['id', 'case_id'],
      set: ['updated_at'],
      keep: ['title', 'description', 'severity', 'status'],
    }),

    stmtInsertComment: writesTo<CommentRow>(db, 'comments').insert([
      'case_id',
      'context',
      'author',
      'body',
      'created_at',
      'reply_to',
    ]),
    stmtListComments: db.prepare<[case_id: number], CommentRow>(
      'SELECT * FROM comments WHERE case_id = ? ORDER BY id DESC',
    ),

    stmtInsertLog: writesTo<LogRow>(db, 'logs').insert([
      'ts',
      'level',
      'category',
      'case_id',
      'actor',
      'message',
      'meta_json',
    ]),
    stmtFindLog: db.prepare<[category: string, meta_json: string], Pick<LogRow, 'id'>>(
      'SELECT id FROM logs WHERE category = ? AND meta_json = ? LIMIT 1',
    ),
    stmtListLogsForCase: db.prepare<[case_id: number, from: string, to: string, limit: number], LogRow>(`
      SELECT * FROM logs WHERE case_id = ? AND ts BETWEEN ? AND ? ORDER BY ts DESC LIMIT ?`),
    stmtListLogsSystem: db.prepare<[from: string, to: string, limit: number], SystemLogRow>(`
      SELECT logs.*, cases.case_no FROM logs LEFT JOIN cases ON cases.id = logs.case_id
      WHERE logs.ts BETWEEN ? AND ? ORDER BY logs.ts DESC, logs.id DESC LIMIT ?`),
  };
}
