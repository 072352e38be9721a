import { readId, readRecord, readText, sentText } from '../../shared/values/read.ts';
import type { CommentRow } from '../../shared/workstream/case-work.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface Comments {
  /** The author is whoever acts, never a name in the payload. */
  addComment(caseId: number, payload: unknown, author: string): number;
  /** Newest first. */
  listComments(caseId: number): CommentRow[];
  /** Deletes the direct replies, too. */
  deleteComment(caseId: number, commentId: number, actor: string): true;
}

export function createComments({ db, statements, changeCase }: CaseUnit): Comments {
  const options = { level: 'Info', category: 'Comment' } as const;
  const find = db.prepare<[id: number, caseId: number], Pick<CommentRow, 'body'>>(
    'SELECT body FROM comments WHERE id = ? AND case_id = ?',
  );
  const removeReplies = db.prepare<[id: number, caseId: number]>(
    'DELETE FROM comments WHERE reply_to = ? AND case_id = ?',
  );
  const remove = db.prepare<[id: number]>('DELETE FROM comments WHERE id = ?');

  return {
    addComment: (caseId, payload, author) =>
      changeCase(caseId, author, options, (now) => {
        const given = readRecord(payload);
        const body = readText(given.body);
        if (!body) throw new Error('Comment body required');
        const replyTo = given.replyTo ? readId(given.replyTo) : null;
        if (replyTo !== null && !find.get(replyTo, caseId)) {
          throw new Error('Reply target not found in the requested case');
        }
        const context = sentText(given.context) || 'All evidence';
        const { lastInsertRowid } = statements.stmtInsertComment.run({
          case_id: caseId,
          context,
          author: author || 'System',
          body,
          created_at: now,
          reply_to: replyTo,
        });
        return {
          result: Number(lastInsertRowid),
          message: `Comment added (${context})`,
          meta: { context, body: body.slice(0, 140) },
        };
      }),

    listComments: (caseId) => statements.stmtListComments.all(caseId),

    deleteComment: (caseId, commentId, actor) =>
      changeCase(caseId, actor, options, () => {
        const comment = find.get(commentId, caseId);
        if (!comment) throw new Error('Comment not found in the requested case');
        const repliesDeleted = removeReplies.run(commentId, caseId).changes;
        remove.run(commentId);
        const replies = { 0: '', 1: ' (and 1 reply)' }[repliesDeleted] ?? ` (and ${repliesDeleted} replies)`;
        return {
          result: true,
          message: `Comment deleted${replies}`,
          meta: { commentId, body: (comment.body ?? '').slice(0, 80), repliesDeleted },
        };
      }),
  };
}
