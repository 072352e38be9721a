/*
 * Lets the user write replies to comments, in forms that outlive the redrawing of the list around
 * them. `forms` holds the form elements themselves: `replyControls` puts a kept form back beside
 * its button at each draw, and `repliesToDeleted` gives a row of its own to a form whose comment
 * is gone. An entry leaves the map when its reply is sent, cancelled or closed, when the user
 * deletes the comment or its thread, or when another user takes over.
 */
import type { CaseComment } from '../../src/shared/cases/case-bundle.ts';
import { workstreamChannels } from '../../src/shared/channels/workstream.ts';
import { make } from '../page/elements.ts';
import type { ListRow } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { redrawCase } from '../page/open-case.ts';
import { onListUnsaved } from '../page/pending-edits.ts';
import { gateOf } from '../page/role-gates.ts';
import { onOtherUser } from '../page/session.ts';
import { markDeleted, submitForm } from './entry-forms.ts';
import { actionButton } from './entry-parts.ts';
import { addComment, describeComment, entryAt, idAt, openCaseId } from './workstream-changes.ts';

const GATE = gateOf(workstreamChannels.commentsAdd);
const PLACEHOLDERS = { panel: 'Reply…', view: 'Write a reply…' } as const;
type Place = keyof typeof PLACEHOLDERS;

/**
 * What is noted about a form when its button is pressed, so that it can still be placed once its
 * comment has vanished from the page.
 */
interface ReplyForm {
  readonly form: HTMLElement;
  readonly place: Place;
  readonly caseId: number | null;
  readonly commentId: number;
  /** The comment with which the thread begins. */
  readonly threadId: number;
}

/** Open reply forms by the id of their Reply button. They survive a change of case and a workstation lock. */
const forms = new Map<string, ReplyForm>();

export const qelRepliesUi = Object.freeze({
  init(): void {
    onOtherUser(() => forms.clear());
    // Hidden forms count too, as they keep their text. Blank ones don't.
    onListUnsaved(() => [...forms.values()].some(({ form }) => textIn(form).value.trim()) && 'replies');
    onMarkup('data-bridge-action', {
      'write-reply': toggleForm,
      'cancel-reply': (button) => closeForm(formOf(button)),
      'close-comment'(button) {
        // The entry must go before the redraw, or `repliesToDeleted` would list the form again.
        forms.delete(formOf(button).dataset.opener ?? '');
        redrawCase();
      },
      'send-reply': send,
    });
  },
});

/** A comment's Reply button, and its form if one is open. An element around them must carry `data-comment-id`. */
export function replyControls(place: Place, comment: CaseComment): readonly HTMLElement[] {
  // The place is part of the id, so the same comment can have a form in each place:
  // `panel-reply-7` and `view-reply-7` are separate entries.
  const id = `${place}-reply-${comment.id}`;
  const form = forms.get(id)?.form;
  const attributes = {
    class: 'link',
    id,
    'aria-label': `Reply to ${describeComment(comment)}`,
    'data-place': place,
    ...GATE,
  };
  const button = actionButton('write-reply', attributes, 'Reply');
  return form ? [button, form] : [button];
}

/** The replies that were being written to comments which another user has deleted. */
export const repliesToDeleted = (place: Place, comments: readonly CaseComment[]): ListRow[] =>
  [...forms].flatMap(([id, reply]) => {
    // A form with text for another case stays in the map and is listed when that case is open
    // again. A blank one is left out, since nothing would be lost with it.
    const isLost =
      reply.place === place &&
      reply.caseId === openCaseId() &&
      textIn(reply.form).value.trim() !== '' &&
      !comments.some((comment) => comment.id === reply.commentId);
    if (!isLost) return [];
    // The user may have folded the form away before the comment was deleted. It has no Reply
    // button now that could show it.
    reply.form.hidden = false;
    return [{ key: id, draw: () => markDeleted(reply.form, 'comment') }];
  });

/** The user has deleted the comment, and with it what they were writing in its thread. */
export function dropReplies(comment: CaseComment): void {
  for (const [id, { commentId, threadId }] of forms) {
    // If comment 5 begins a thread, deleting it also drops the reply being written to comment 8 of
    // that thread. A Map permits deleting entries while it is looped over.
    if ([commentId, threadId].includes(comment.id)) forms.delete(id);
  }
  redrawCase();
}

/** A hidden form keeps its text until the reply is sent or cancelled. */
function toggleForm(button: HTMLElement): void {
  const form = forms.get(button.id)?.form ?? newForm(button);
  // A form that is already on the page is folded or unfolded. A new one isn't connected yet, so it
  // is inserted and starts out visible.
  if (form.isConnected) form.hidden = !form.hidden;
  else button.after(form);
  // Noted again at each press. For a comment that is itself a reply, the thread is the comment it
  // answers; otherwise the comment begins its own thread.
  const commentId = idAt('comments', button);
  forms.set(button.id, {
    form,
    place: button.dataset.place as Place,
    caseId: openCaseId(),
    commentId,
    threadId: entryAt('comments', button)?.replyTo ?? commentId,
  });
  textIn(form).focus();
  form.scrollIntoView({ block: 'nearest' });
}

/**
 * `data-opener` leads from the form back to its map entry and to its button, which closing needs.
 */
const newForm = ({ id, dataset }: HTMLElement): HTMLElement =>
  make(
    'div',
    { class: 'ws-reply', 'data-bridge-stop-prop': true, 'data-opener': id },
    make('textarea', { placeholder: PLACEHOLDERS[dataset.place as Place], 'aria-label': 'Reply', ...GATE }),
    actionButton('cancel-reply', { class: 'btn btn-sm btn-ghost' }, 'Cancel'),
    actionButton('send-reply', { class: 'btn btn-sm btn-primary', ...GATE }, 'Send'),
  );

const textIn = (form: HTMLElement) => form.querySelector('textarea') as HTMLTextAreaElement;
const formOf = (control: HTMLElement) => control.closest('.ws-reply') as HTMLElement;

function closeForm(form: HTMLElement): void {
  const { opener = '' } = form.dataset;
  forms.delete(opener);
  form.remove();
  // Removing the focused element sends the focus to the body. Only then does it return to the
  // Reply button, so a user who has moved on isn't pulled back.
  if (document.activeElement === document.body)
    document.getElementById(opener)?.focus({ preventScroll: true });
}

async function send(button: HTMLElement): Promise<void> {
  const form = formOf(button);
  const text = textIn(form);
  const body = text.value.trim();
  const answered = entryAt('comments', form);
  // Neither a blank reply nor one whose comment can't be found is sent. The form stays open with
  // its text.
  if (!body || !answered) return text.focus();
  // The form closes only on a truthy result, so a reply that wasn't accepted can be sent again.
  if (await submitForm(form, () => addComment(body, answered))) closeForm(form);
}
