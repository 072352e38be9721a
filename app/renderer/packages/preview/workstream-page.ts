/*
 * Builds the preview page that lists a case's findings, tasks and comments. Each of the three
 * kinds has a row function that boils a record down to the same layout, drawn by `entry`: a lead,
 * a remark at the right and perhaps a text below. `entries` applies the row function to the items,
 * or shows a sentence when there are none. Comments are first grouped into threads and then
 * flattened again, so that replies follow the comment they answer.
 */
import type {
  CaseBundle,
  CaseComment,
  CaseFinding,
  CaseTask,
} from '../../../src/shared/cases/case-bundle.ts';
import { buildCommentThread } from '../../../src/shared/reports/report-shared.ts';
import { formatLocalDateLabel, isOverdue } from '../../../src/shared/values/local-date.ts';
import { severityBadge } from '../../cases/case-state.ts';
import { icon, make, outlineIcon } from '../../page/elements.ts';
import { creationStamp } from '../../workstream/entry-parts.ts';
import {
  eyebrow,
  growingList,
  joinTexts,
  moreLine,
  mutedLine,
  type Part,
  present,
  section,
} from './page-parts.ts';

const MAX_THREADS = 20;

export function buildWorkstreamPage({ findings, tasks, comments }: CaseBundle): Part[] {
  const threads = buildCommentThread(comments);
  // The limit counts threads, not comments, so a shown thread keeps its replies however many there
  // are: 25 threads with 3 replies each give 20 × 4 = 80 rows. The number in the section's title
  // still counts every comment.
  const shownComments = threads
    .slice(0, MAX_THREADS)
    .flatMap((root) => [
      { comment: root, look: '' },
      ...root.replies.map((comment) => ({ comment, look: 'exp-reply' })),
    ]);
  return [
    eyebrow('list-check', 'Workstream — Findings, Tasks & Comments'),
    section(
      { symbol: 'lightbulb', title: 'Findings', count: findings.length },
      entries(findings, findingRow, 'No findings recorded.'),
    ),
    section(
      { symbol: 'square-check', title: 'Tasks', count: tasks.length },
      entries(tasks, taskRow, 'No tasks recorded.'),
    ),
    section(
      { symbol: 'comments', title: 'Comments', count: comments.length },
      entries(shownComments, commentRow, 'No comments recorded.'),
      moreLine(threads, MAX_THREADS, 'comments'),
    ),
  ];
}

/**
 * An empty list never reaches `growingList`; the reader gets `emptyText` instead of a bare `ul`.
 */
const entries = <Item>(
  items: readonly Item[],
  draw: (item: Item) => HTMLElement,
  emptyText: string,
): HTMLElement =>
  items.length ? growingList(make('ul', { class: 'exp-entries' }), items, draw) : mutedLine(emptyText);

/** A line with a remark at its right end, and an optional text below. */
const entry = (look: string, lead: readonly Part[], remark: string, text = ''): HTMLElement =>
  make(
    'li',
    { class: look || null },
    make('div', {}, ...present(lead)),
    make('span', { class: 'exp-remark' }, remark),
    ...present([text && make('p', {}, text)]),
  );

function findingRow({ severity, title, createdAt, description }: CaseFinding): HTMLElement {
  const { cls, label } = severityBadge(severity);
  const lead = [make('span', { class: `sev-badge ${cls}` }, label), make('strong', {}, title)];
  return entry('', lead, createdAt ? `Raised ${creationStamp(createdAt)}` : '', description);
}

/**
 * Completion outranks the due date, both in the remark and in the look. A task due on 1 May and
 * completed on 3 May reads "Completed", not "Due".
 */
function taskRow({ title, createdAt, completedAt, dueDate, assignee }: CaseTask): HTMLElement {
  const due = dueDate ? `Due ${formatLocalDateLabel(dueDate)}` : 'No due date';
  const state = completedAt ? `Completed ${formatLocalDateLabel(completedAt)}` : due;
  const remark = joinTexts([state, assignee && `Assigned to ${assignee}`]); // Somebody else may have done it.
  const created =
    createdAt && make('span', { class: 'field-hint' }, ` · Created ${creationStamp(createdAt)}`);
  const name = make('span', {}, completedAt ? make('s', { class: 'muted' }, title) : title, created ?? '');
  // This has to come before the overdue test, or a finished task whose due date has passed could
  // be drawn as a danger.
  if (completedAt) return entry('tone-success', [icon('circle-check'), name], remark);
  if (isOverdue(dueDate)) return entry('tone-danger', [icon('circle-exclamation'), name], remark);
  return entry('', [outlineIcon('circle'), name], remark);
}

/**
 * `look` is '' for the comment that starts a thread, which `entry` turns into no class at all, and
 * 'exp-reply' for an answer.
 */
const commentRow = ({
  comment,
  look,
}: {
  readonly comment: CaseComment;
  readonly look: string;
}): HTMLElement =>
  entry(
    look,
    [make('strong', {}, comment.author || 'Unknown')],
    formatLocalDateLabel(comment.createdAt),
    comment.body,
  );
