/*
 * Fills the three lists beside the case and lets the user answer a comment there. A change to the
 * findings, tasks or comments leads to `renderWorkstreamSidebar`, which builds the rows anew.
 * Reply forms are the exception: `replyForms` holds the elements themselves, and `commentThread`
 * puts them back, so a half-written reply outlives a redraw. A reply goes out through
 * `saveToCase`, and its form is dropped once it has been saved.
 */
import type { CaseBundle, CaseComment, CaseFinding, CaseTask } from '../../src/shared/cases/case-bundle.ts';
import { workstreamChannels } from '../../src/shared/channels/workstream.ts';
import { initials } from '../../src/shared/text.ts';
import { formatLocalDateLabel, isOverdue } from '../../src/shared/values/local-date.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseSections } from '../page/open-case.ts';
import { setTabState } from '../page/panes.ts';
import { getCurrentUser, onOtherUser } from '../page/session.ts';
import { assertCaseEditable, saveToCase } from './case-changes.ts';
import { isTaskOpen, priorityChip, priorityChipClass, severityBadge } from './case-state.ts';

const TABS = ['findings', 'tasks', 'comments'] as const;
type Tab = (typeof TABS)[number];

let context: Pick<PageContext, 'api'>;
/** Open reply forms by comment id. They are kept while another case is open or the workstation is locked. */
const replyForms = new Map<number, HTMLElement>();

/** The findings, open tasks and comments beside the case. */
export const qelWorkstreamPanelUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseSections(({ findings, tasks, comments }) => [findings, tasks, comments], renderWorkstreamSidebar);
    // Unsent text belongs to the user who wrote it and must not appear to the next one.
    onOtherUser(() => replyForms.clear());
    onMarkup('data-qel-action', { 'ws-tab': ({ dataset }) => showTab(dataset.wsTab as Tab) });
    onMarkup('data-bridge-action', {
      'write-reply': toggleReplyForm,
      'cancel-reply': (button) => closeReplyForm(replyFormOf(button)),
      'send-reply': sendReply,
    });
  },
});

function showTab(shown: Tab): void {
  for (const tab of TABS) {
    setTabState(el(`ws-tab-${tab}`), tab === shown);
    el(`ws-${tab}`).hidden = tab !== shown;
  }
}

function renderWorkstreamSidebar({ findings, tasks, comments }: CaseBundle): void {
  // The list and the badge both use the filtered tasks, so the number agrees with the rows.
  const openTasks = tasks.filter(isTaskOpen);
  fill('findings', findings.map(findingRow), 'No findings yet.');
  fill('tasks', openTasks.map(taskRow), 'No open tasks.');
  fill('comments', threadsIn(comments), 'No comments yet.');
  showCount('findings', findings.length);
  showCount('tasks', openTasks.length);
}

/** Restores the focus to a reply that is being written. */
function fill(tab: Tab, rows: readonly HTMLElement[], none: string): void {
  const list = el(`ws-${tab}`).querySelector('.ws-list') as HTMLElement;
  // Read before the children are replaced, because the browser drops the focus of an element that
  // leaves the document.
  const focused = document.activeElement as HTMLElement;
  list.replaceChildren(...(rows.length ? rows : [make('p', { class: 'muted' }, none)]));
  // Fresh rows can't contain the old element. A reply form can, since the same element was put
  // back, and it gets the focus again without a jump of the page.
  if (list.contains(focused)) focused.focus({ preventScroll: true });
}

function showCount(tab: Tab, count: number): void {
  const badge = el(`ws-tab-${tab}`).querySelector('.ws-tab-badge') as HTMLElement;
  badge.textContent = String(count);
  badge.hidden = count === 0;
}

/** A row that opens its tab of the Workstream view. */
const row = (tab: Tab, look: string, ...lines: readonly HTMLElement[]): HTMLElement =>
  make(
    'button',
    {
      type: 'button',
      class: `list-row ${look}`,
      'data-qel-action': 'switch-workstream-tab',
      'data-workstream-tab': tab,
    },
    make('span', { class: 'list-row-body' }, ...lines),
  );
const line = (look: string, ...content: readonly (Node | string)[]): HTMLElement =>
  make('span', { class: `block ${look}` }, ...content);

const PREVIEW_LENGTH = 140;

function findingRow({ title, description, severity, status }: CaseFinding): HTMLElement {
  const text = description.trim();
  const { cls, label } = severityBadge(severity);
  // Room is kept for the three dots: a text of 200 characters gives 137 plus "...", which is 140
  // in all. One of exactly 140 stays whole.
  const preview = text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH - 3)}...` : text;
  // Without a title the description takes its place uncut, and "Untitled finding" appears if both
  // are blank.
  return row(
    'findings',
    'ws-finding',
    line('list-row-title', title.trim() || text || 'Untitled finding'),
    ...(preview ? [line('ws-preview', preview)] : []),
    line(
      'list-row-meta',
      make('span', { class: `sev-badge ${cls}` }, label),
      ` · ${status.trim() || 'Open'}`,
    ),
  );
}

function taskRow({ title, dueDate, priority, assignee }: CaseTask): HTMLElement {
  const isLate = isOverdue(dueDate);
  // A date that yields no label is shown as a dash, so the line keeps its form.
  const due = `Due ${formatLocalDateLabel(dueDate) || '—'}`;
  return row(
    'tasks',
    'ws-task-row',
    line('list-row-title', title),
    line(
      'list-row-meta',
      make('span', { class: `chip chip-plain ${priorityChipClass(priority)}` }, priorityChip(priority).label),
      ` · ${assignee ? `${due} · ${assignee}` : due}`,
      ...(isLate ? [' · ', make('span', { class: 'tone-danger tone-text' }, 'Overdue')] : []),
    ),
  );
}

function threadsIn(comments: readonly CaseComment[]): readonly HTMLElement[] {
  // Threads are one level deep. A comment that answers none starts a thread, and the replies that
  // point to its id follow in the order of the list. The Reply button carries the id of that first
  // comment, so replies written here fit this shape.
  const replies = comments.filter(({ replyTo }) => replyTo !== null);
  return comments
    .filter(({ replyTo }) => replyTo === null)
    .map((comment) =>
      commentThread(
        comment,
        replies.filter(({ replyTo }) => replyTo === comment.id),
      ),
    );
}

function commentThread(comment: CaseComment, replies: readonly CaseComment[]): HTMLElement {
  const { id, context: about } = comment;
  // The stored element is moved into the new thread with its text and its hidden state, instead of
  // being built again.
  const form = replyForms.get(id);
  return make(
    'div',
    { class: 'comment-item', 'data-qel-action': 'switch-workstream-tab', 'data-workstream-tab': 'comments' },
    commentBlock(comment),
    ...replies.map(commentBlock),
    replyButton('Reply', 'write-reply', { class: 'link', 'data-comment-id': id, 'data-about': about }),
    ...(form ? [form] : []),
  );
}

const commentBlock = ({ author, createdAt, body }: CaseComment): HTMLElement =>
  make(
    'div',
    { class: 'comment' },
    make('span', { class: 'comment-initials', 'aria-hidden': 'true' }, initials(author)),
    make('span', { class: 'comment-author' }, author),
    make('span', { class: 'muted' }, formatLocalDateLabel(createdAt)),
    make('p', {}, body),
  );

/**
 * Taken from the definition of the channel that sends a reply, so the controls ask for the same
 * role as the request. The text field carries it as well as the buttons.
 */
const GATE = {
  'data-qel-min-role': workstreamChannels.commentsAdd.access,
  'data-qel-channel': workstreamChannels.commentsAdd.name,
};

const replyButton = (label: string, action: string, attributes: Parameters<typeof make>[1]): HTMLElement =>
  make('button', { type: 'button', 'data-bridge-action': action, ...GATE, ...attributes }, label);

/** A hidden form keeps its text until the reply is sent or cancelled. */
function toggleReplyForm(button: HTMLElement): void {
  // Data attributes are strings, while the map is keyed by the numeric ids that `commentThread`
  // looks up. The key "7" would not find 7.
  const id = Number(button.dataset.commentId);
  const form = replyForms.get(id) ?? newReplyForm(button.dataset);
  // A new form isn't in the document yet and is placed after the button. From then on the button
  // just hides or shows it.
  if (form.isConnected) form.hidden = !form.hidden;
  else button.after(form);
  replyForms.set(id, form);
  // Has no effect when the form has just been hidden, as a field that isn't rendered can't take
  // the focus.
  form.querySelector('textarea')?.focus();
}

/**
 * The form carries the comment's id and context itself, so `sendReply` needs nothing from the
 * thread around it, which a redraw replaces.
 */
const newReplyForm = ({ commentId, about }: DOMStringMap): HTMLElement =>
  make(
    'div',
    { class: 'ws-reply', 'data-bridge-stop-prop': true, 'data-comment-id': commentId, 'data-about': about },
    make('textarea', { placeholder: 'Reply…', 'aria-label': 'Reply', ...GATE }),
    replyButton('Cancel', 'cancel-reply', { class: 'btn btn-sm btn-ghost' }),
    replyButton('Send', 'send-reply', { class: 'btn btn-sm btn-primary' }),
  );

const replyFormOf = (control: HTMLElement) => control.closest('.ws-reply') as HTMLElement;

function closeReplyForm(form: HTMLElement): void {
  // Removing the element alone would not do: the next redraw would find the form in the map and
  // put it back.
  replyForms.delete(Number(form.dataset.commentId));
  form.remove();
}

async function sendReply(button: HTMLElement): Promise<void> {
  const form = replyFormOf(button);
  const text = form.querySelector('textarea') as HTMLTextAreaElement;
  const body = text.value.trim();
  // A blank reply is not sent; the user is taken back to the field.
  if (!body) return text.focus();
  form.inert = true; // Prevents edits and a second send during the save.
  // Built once and used for both the request and the local copy, so the two can't differ. The text
  // is trimmed, and a missing context becomes an empty string.
  const reply = { body, context: form.dataset.about ?? '', replyTo: Number(form.dataset.commentId) };
  const saved = await saveToCase({
    action: 'Adding the reply',
    isAllowed: () => assertCaseEditable({ allowInReview: true }),
    send: (caseId) => context.api.commentsAdd(caseId, reply),
    // Builds a new bundle instead of changing the old one. A comment with the same id is filtered
    // out first, so the reply isn't listed twice if the bundle already has it.
    adopt: (bundle, { id }) => ({
      ...bundle,
      comments: [
        ...bundle.comments.filter((one) => one.id !== id),
        { ...reply, id, author: getCurrentUser(), createdAt: new Date().toISOString() },
      ],
    }),
  });
  // Must come before the focus call below, since nothing inside an inert element can be focused.
  form.inert = false;
  // If the reply wasn't saved, the form stays with its text for another try.
  if (saved) closeReplyForm(form);
  else text.focus();
}
