/** The rows of a case's tasks, findings and comments, as they are stored and as the page gets them. */

export interface TaskRow {
  readonly id: number;
  readonly case_id: number;
  readonly title: string | null;
  /** A calendar date, YYYY-MM-DD. */
  readonly due_date: string | null;
  readonly priority: string | null;
  readonly assignee: string | null;
  readonly status: string | null;
  /** NULL while the task is open. */
  readonly completed_at: string | null;
  readonly created_at: string | null;
  readonly updated_at: string | null;
}

export interface OverdueTaskRow extends TaskRow {
  readonly case_no: string | null;
  readonly case_title: string | null;
}

export interface FindingRow {
  readonly id: number;
  readonly case_id: number;
  readonly title: string | null;
  readonly description: string | null;
  readonly severity: string | null;
  readonly status: string | null;
  readonly created_at: string | null;
  readonly updated_at: string | null;
}

/** In lower case. A finding with any other status counts as open. */
export const RESOLVED_FINDING_STATUSES: readonly string[] = ['resolved', 'closed'];

export interface CommentRow {
  readonly id: number;
  readonly case_id: number;
  readonly context: string | null;
  readonly author: string | null;
  readonly body: string | null;
  readonly created_at: string | null;
  readonly reply_to: number | null;
}

export interface TaskDetails {
  readonly title?: string;
  /** A calendar date, or '' for none. */
  readonly dueDate?: string;
  readonly priority?: string;
  readonly assignee?: string;
  readonly status?: string;
}

/** What the page has shown of the entry that it changes. The host keeps another user's changes, or refuses. */
interface Expected {
  readonly expected?: object;
}

/** Null opens a task again. */
export type TaskPatch = TaskDetails & Expected & { readonly completedAt?: string | null };

export interface FindingDetails {
  readonly title?: string;
  readonly description?: string;
  readonly severity?: string;
  readonly status?: string;
}

export type FindingPatch = FindingDetails & Expected;

export interface NewComment {
  readonly body: string;
  readonly context?: string;
  readonly replyTo?: number | null;
}
