/*
 * Draws the panel beside an open case: findings, open tasks and comment threads, one tab each. One
 * render function is subscribed to those three sections of the case. It fills each list through a
 * shared helper and then sets the badges from the same bundle, so lists and counts can't disagree
 * about which data they show. Rows are handed over as keys with draw callbacks. Clicks aren't
 * bound row by row: elements name their action in `data-qel-action`, and only the switch between
 * the panel's own tabs is handled here.
 */
import type { CaseBundle, CaseComment, CaseFinding, CaseTask } from '../../src/shared/cases/case-bundle.ts';
import { formatLocalDateLabel, isOverdue } from '../../src/shared/values/local-date.ts';
import { isTaskOpen, severityBadge } from '../cases/case-state.ts';
import { el, make } from '../page/elements.ts';
import { type ListRow, showRows } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseSections } from '../page/open-case.ts';
import { setTabState } from '../page/panes.ts';
import { avatar, priorityMark } from './entry-parts.ts';
import { repliesToDeleted, replyControls } from './replies.ts';
import { taskCheck } from './task-list.ts';
import { countWork, TABS, type Thread, threadsOf, type WorkstreamTab } from './workstream-filters.ts';

/** The findings, open tasks and comments beside the case. */
export const qelWorkstreamPanelUi = Object.freeze({
  init(): void {
    onCaseSections(({ findings, tasks, comments }) => [findings, tasks, comments], renderWorkstreamSidebar);
    onMarkup('data-qel-action', { 'ws-tab': ({ dataset }) => wsTab(dataset.wsTab as WorkstreamTab) });
  },
});

/**
 * Visits every tab rather than just the old and the new one, so no record of the current tab is
 * needed. Each name in `TABS` must have both a `ws-tab-…` and a `ws-…` element.
 */
function wsTab(shown: WorkstreamTab): void {
  for (const tab of TABS) {
    setTabState(el(`ws-tab-${tab}`), tab === shown);
    el(`ws-${tab}`).hidden = tab !== shown;
  }
}

function renderWorkstreamSidebar(bundle: CaseBundle): void {
  const { findings, tasks, comments } = bundle;
  // `fill` keys its rows by a top-level `id`, which a thread has only inside its first comment.
  const threads = threadsOf(comments).map((thread) => ({ ...thread, id: thread.comment.id }));
  fill('findings', findings, findingRow, 'No findings yet.');
  fill('tasks', tasks.filter(isTaskOpen), taskRow, 'No open tasks.');
  // `toReversed` works on a copy and turns the order of `threadsOf` round. The rows for replies to
  // deleted comments go ahead of the threads.
  fill(
    'comments',
    threads.toReversed(),
    commentThread,
    'No comments yet.',
    repliesToDeleted('panel', comments),
  );
  const { openFindings, openTasks, overdueTasks } = countWork(bundle);
  showCount('findings', openFindings);
  // Overdue tasks take over the badge: with 5 open and 2 overdue it shows 2 in the danger tone,
  // and with none overdue `0 || 5` shows 5 in the warning tone.
  showCount('tasks', overdueTasks || openTasks, overdueTasks ? 'tone-danger' : 'tone-warning');
  // Replies count too, so one thread with two replies adds 3.
  showCount('comments', comments.length);
}

function fill<Entry extends { readonly id: number }>(
  tab: WorkstreamTab,
  entries: readonly Entry[],
  drawRow: (entry: Entry) => HTMLElement,
  none: string,
  first: readonly ListRow[] = [],
): void {
  const rows = [...first, ...entries.map((entry) => ({ key: entry.id, draw: () => drawRow(entry) }))];
  // Stands in only if there are neither leading rows nor entries. Its text key can't equal the
  // numeric id of an entry.
  const empty = { key: 'empty', draw: () => make('p', { class: 'muted' }, none) };
  showRows(el(`ws-${tab}`).querySelector('.ws-list') as HTMLElement, rows.length ? rows : [empty]);
}

function showCount(tab: WorkstreamTab, count: number, tone = ''): void {
  const badge = el(`ws-badge-${tab}`);
  // Replaces the whole class list, so the tone of an earlier render doesn't linger.
  badge.className = `count ws-tab-badge ${tone}`;
  badge.textContent = String(count);
  badge.hidden = count === 0;
}

/** A row that opens its tab of the Workstream view. */
const row = (tab: WorkstreamTab, look: string, ...lines: readonly HTMLElement[]): HTMLElement =>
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
  // The three dots count towards the limit: 200 characters become 137 plus the dots, which makes
  // 140, while a text of exactly 140 stays whole.
  const preview = text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH - 3)}...` : text;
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

function taskRow(task: CaseTask): HTMLElement {
  const { id, title, dueDate, priority, assignee } = task;
  const due = `Due ${formatLocalDateLabel(dueDate) || '—'}`;
  const opener = row(
    'tasks',
    'ws-task-body',
    line('list-row-title', title),
    line(
      'list-row-meta',
      priorityMark(priority),
      ` · ${assignee ? `${due} · ${assignee}` : due}`,
      ...(isOverdue(dueDate) ? [' · ', make('span', { class: 'tone-danger tone-text' }, 'Overdue')] : []),
    ),
  );
  // The check stands beside the opener, not inside it, because HTML allows no interactive content
  // within a button.
  return make('div', { class: 'ws-task-row', 'data-task-id': id }, taskCheck(task), opener);
}

/**
 * A `div` with the same action attributes as `row`, since it also holds the reply controls. The
 * first comment stays on top and the replies follow in reverse: replies 1, 2, 3 are drawn as 3, 2,
 * 1.
 */
const commentThread = ({ comment, replies }: Thread): HTMLElement =>
  make(
    'div',
    {
      class: 'comment-item',
      'data-comment-id': comment.id,
      'data-qel-action': 'switch-workstream-tab',
      'data-workstream-tab': 'comments',
    },
    ...[comment, ...replies.toReversed()].map(commentBlock),
    ...replyControls('panel', comment),
  );

const commentBlock = ({ author, createdAt, body }: CaseComment): HTMLElement =>
  make(
    'div',
    { class: 'comment' },
    avatar(author),
    make('span', { class: 'comment-author' }, author),
    make('span', { class: 'muted' }, formatLocalDateLabel(createdAt)),
    make('p', {}, body),
  );
