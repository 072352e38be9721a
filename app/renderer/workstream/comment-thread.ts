/*
 * Draws the comments of the Workstream view, each thread's first comment followed by its replies,
 * and handles their delete buttons. `renderWorkstreamComments` turns the filtered threads into
 * keyed rows whose draw functions call `buildCommentEl`, and `showRows` receives the result. A
 * press on a delete button finds its comment again from the button itself, so the elements hold no
 * handlers of their own.
 */
import type { CaseComment } from '../../src/shared/cases/case-bundle.ts';
import { workstreamChannels } from '../../src/shared/channels/workstream.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { el, icon, make } from '../page/elements.ts';
import { showRows } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { gateOf } from '../page/role-gates.ts';
import { actionButton, avatar, orEmptyState } from './entry-parts.ts';
import { dropReplies, repliesToDeleted, replyControls } from './replies.ts';
import { deleteComment, describeComment, entryAt } from './workstream-changes.ts';
import { selectComments, threadsOf } from './workstream-filters.ts';

export const qelCommentThreadUi = Object.freeze({
  init(): void {
    onMarkup('data-bridge-action', {
      async 'delete-comment'(button) {
        const comment = entryAt('comments', button);
        // `dropReplies` waits for the deletion to succeed; after a refusal it isn't called.
        if (comment && (await deleteComment(comment))) dropReplies(comment);
      },
    });
  },
});

export function renderWorkstreamComments(comments: readonly CaseComment[], filter: string): void {
  // `repliesToDeleted` gets the unfiltered comments, so one that the filter hides still counts as
  // existing. Its rows also keep the empty state away.
  const rows = [
    ...threadsOf(selectComments(comments, filter)).flatMap(({ comment, replies }) => [
      { key: comment.id, draw: () => buildCommentEl(comment) },
      ...replies.map((reply) => ({ key: reply.id, draw: () => buildCommentEl(reply, comment) })),
    ]),
    ...repliesToDeleted('view', comments),
  ];
  const none = filter === 'all' ? 'No comments yet.' : 'No comments match the current filter.';
  showRows(el('wkst-comments'), orEmptyState(rows, 'comments', none), { fromEnd: true });
}

/**
 * A `parent` is passed for replies only and changes the class, the label and the meta line.
 */
function buildCommentEl(comment: CaseComment, parent?: CaseComment): HTMLElement {
  const { id, author, context, createdAt, body } = comment;
  const name = author || 'Unknown';
  // An empty time is filtered out of the meta line below, which then reads "All evidence" without
  // a trailing separator.
  const time = QelTimeFormat.formatLocalDateTime(createdAt, { fallback: '' });
  const remove = {
    class: 'icon-btn danger',
    title: 'Delete comment',
    'aria-label': `Delete comment by ${describeComment(comment)}`,
    ...gateOf(workstreamChannels.commentsDelete),
  };
  return make(
    'article',
    {
      class: `wkst-comment${parent ? ' reply' : ''}`,
      'aria-label': `${parent ? 'Reply' : 'Comment'} by ${name}`,
      'data-comment-id': id,
    },
    avatar(author),
    make(
      'div',
      { class: 'wkst-comment-head' },
      make('span', { class: 'comment-author' }, name),
      make(
        'span',
        { class: 'wkst-meta' },
        ...(parent ? [icon('reply'), ` Reply to ${parent.author || 'comment'} · `] : []),
        [context || 'All evidence', time].filter(Boolean).join(' · '),
      ),
    ),
    actionButton('delete-comment', remove, icon('trash-can')),
    make('p', {}, body),
    ...replyControls('view', comment),
  );
}
