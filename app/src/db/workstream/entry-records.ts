/*
 * Turns database rows into records with camelCase members and fills the gaps on the way. Where
 * `??` is used, just null becomes an empty text; where `||` is used, an empty severity or status
 * gets its default, too.
 */
import type { CaseComment, CaseFinding, CaseTask } from '../../shared/cases/case-bundle.ts';
import type { CommentRow, FindingRow, TaskRow } from '../../shared/workstream/case-work.ts';

/** Tasks, findings and comments as the page gets them. */

export const taskRecord = (row: TaskRow): CaseTask => ({
  id: row.id,
  title: row.title ?? '',
  dueDate: row.due_date ?? '',
  priority: row.priority || 'Medium',
  assignee: row.assignee ?? '',
  status: row.status || 'Open',
  completedAt: row.completed_at || null,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});

export const findingRecord = (row: FindingRow): CaseFinding => ({
  id: row.id,
  title: row.title ?? '',
  description: row.description ?? '',
  severity: row.severity || 'Medium',
  status: row.status || 'Open',
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});

/**
 * The defaults for `context` and `author` equal those that `addComment` stores.
 */
export const commentRecord = (row: CommentRow): CaseComment => ({
  id: row.id,
  context: row.context || 'All evidence',
  author: row.author || 'System',
  body: row.body ?? '',
  createdAt: row.created_at,
  replyTo: row.reply_to || null,
});
