import { workstreamChannels } from '../../src/shared/channels/workstream.ts';
import { make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { gateOf } from '../page/role-gates.ts';
import { onOtherUser } from '../page/session.ts';
import { submitForm } from './entry-forms.ts';
import { actionButton } from './entry-parts.ts';
import { addComment, entryAt } from './workstream-changes.ts';

const GATE = gateOf(workstreamChannels.commentsAdd);
const PLACEHOLDERS = { panel: 'Reply…', view: 'Write a reply…' } as const;
type Place = keyof typeof PLACEHOLDERS;

/** Open reply forms by the id of their Reply button. They survive a change of case and a workstation lock. */
const forms = new Map<string, HTMLElement>();

export const qelRepliesUi = Object.freeze({
  init(): void {
    onOtherUser(() => forms.clear());
    onMarkup('data-bridge-action', {
      'write-reply': toggleForm,
      'cancel-reply': (button) => closeForm(formOf(button)),
      'send-reply': send,
    });
  },
});

/** A comment's Reply button, and its form if one is open. An element around them must carry `data-comment-id`. */
export function replyControls(place: Place, commentId: number): readonly HTMLElement[] {
  const id = `${place}-reply-${commentId}`;
  const form = forms.get(id);
  const button = actionButton('write-reply', { class: 'link', id, 'data-place': place, ...GATE }, 'Reply');
  return form ? [button, form] : [button];
}

/** A hidden form keeps its text until the reply is sent or cancelled. */
function toggleForm(button: HTMLElement): void {
  const form = forms.get(button.id) ?? newForm(button);
  if (form.isConnected) form.hidden = !form.hidden;
  else button.after(form);
  forms.set(button.id, form);
  form.querySelector('textarea')?.focus();
  form.scrollIntoView({ block: 'nearest' });
}

const newForm = ({ id, dataset }: HTMLElement): HTMLElement =>
  make(
    'div',
    { class: 'ws-reply', 'data-bridge-stop-prop': true, 'data-opener': id },
    make('textarea', { placeholder: PLACEHOLDERS[dataset.place as Place], 'aria-label': 'Reply', ...GATE }),
    actionButton('cancel-reply', { class: 'btn btn-sm btn-ghost' }, 'Cancel'),
    actionButton('send-reply', { class: 'btn btn-sm btn-primary', ...GATE }, 'Send'),
  );

const formOf = (control: HTMLElement) => control.closest('.ws-reply') as HTMLElement;

function closeForm(form: HTMLElement): void {
  const { opener = '' } = form.dataset;
  forms.delete(opener);
  form.remove();
  if (document.activeElement === document.body)
    document.getElementById(opener)?.focus({ preventScroll: true });
}

async function send(button: HTMLElement): Promise<void> {
  const form = formOf(button);
  const text = form.querySelector('textarea') as HTMLTextAreaElement;
  const body = text.value.trim();
  const answered = entryAt('comments', form);
  if (!body || !answered) return text.focus();
  if (await submitForm(form, () => addComment(body, answered))) closeForm(form);
}
