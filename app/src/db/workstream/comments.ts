/*
 * Stores, lists and deletes the comments of a case. Adding and deleting run inside `changeCase`,
 * whose callback returns the result along with the message and `meta` for the log; listing reads
 * straight from a prepared statement. Deletion goes through a fixed order: find the comment in its
 * case, refuse if a reply has come that the user hasn't seen, delete the direct replies, then the
 * comment itself.
 */
import { readId, readRecord, readText, sentText } from '../../shared/values/read.ts';
import type { CommentRow } from '../../shared/workstream/case-work.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface Comments {
  /** The author is whoever acts, never a name in the payload. */
  addComment(caseId: number, payload: unknown, author: string): number;
  /** Newest first. */
  listComments(caseId: number): CommentRow[];
  /** Deletes the direct replies, too. Throws if there is one that isn't among the `replies` of `expected`. */
  deleteComment(caseId: number, commentId: number, actor: string, expected?: unknown): true;
}

/**
 * Adding a comment logs this part of its body, and `refuseUnseenReply` compares the same part to
 * find that log row. Both need the same length: a reply of 300 characters is logged with its first
 * 140 and looked up by these.
 */
const loggedPart = (body: string): string => body.slice(0, 140);

export function createComments({ db, statements, changeCase, changedMeanwhile }: CaseUnit): Comments {
  const options = { level: 'Info', category: 'Comment' } as const;
  const find = db.prepare<[id: number, caseId: number], Pick<CommentRow, 'body'>>(
    'SELECT body FROM comments WHERE id = ? AND case_id = ?',
  );
  const listReplies = db.prepare<[id: number, caseId: number], Pick<CommentRow, 'id' | 'body'>>(
    'SELECT id, body FROM comments WHERE reply_to = ? AND case_id = ?',
  );
  const removeReplies = db.prepare<[id: number, caseId: number]>(
    'DELETE FROM comments WHERE reply_to = ? AND case_id = ?',
  );
  // Takes no case id, so it relies on `find` having placed the comment in the case before.
  const remove = db.prepare<[id: number]>('DELETE FROM comments WHERE id = ?');

  function refuseUnseenReply(caseId: number, commentId: number, expected: unknown): void {
    const { replies } = readRecord(expected);
    // Without a list of the replies shown there is nothing to compare, and the deletion goes
    // ahead.
    if (!Array.isArray(replies)) return;
    const unseen = listReplies.all(commentId, caseId).find(({ id }) => !replies.includes(id));
    if (!unseen) return;
    const loggedBody = loggedPart(unseen.body ?? '');
    throw changedMeanwhile(caseId, 'This comment has a new reply', ({ meta }) => meta.body === loggedBody);
  }

  return {
    addComment: (caseId, payload, author) =>
      changeCase(caseId, author, options, (now) => {
        const given = readRecord(payload);
        const body = readText(given.body);
        if (!body) throw new Error('Comment body required');
        const replyTo = given.replyTo ? readId(given.replyTo) : null;
        // A reply can't point to a comment of another case, as `find` needs both ids to match.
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
          meta: { context, body: loggedPart(body) },
        };
      }),

    listComments: (caseId) => statements.stmtListComments.all(caseId),

    deleteComment: (caseId, commentId, actor, expected) =>
      changeCase(caseId, actor, options, () => {
        const comment = find.get(commentId, caseId);
        if (!comment) throw new Error('Comment not found in the requested case');
        refuseUnseenReply(caseId, commentId, expected);
        const repliesDeleted = removeReplies.run(commentId, caseId).changes;
        remove.run(commentId);
        // 0 adds nothing to the message, 1 gives " (and 1 reply)", and 3 falls through to " (and 3
        // replies)".
        const replies = { 0: '', 1: ' (and 1 reply)' }[repliesDeleted] ?? ` (and ${repliesDeleted} replies)`;
        return {
          result: true,
          message: `Comment deleted${replies}`,
          meta: { commentId, body: (comment.body ?? '').slice(0, 80), repliesDeleted },
        };
      }),
  };
}
