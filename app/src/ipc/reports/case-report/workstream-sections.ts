/*
 * Builds the report's sections for findings, tasks and comments. Each exported builder gives
 * `listSection` its rows, a function that renders one row, and the text for an empty list.
 * Findings are sorted and comment threads flattened beforehand, while tasks keep the order they
 * come in. Findings and tasks share one scale that turns free text into a pill colour.
 */
import type { CaseComment, CaseFinding, CaseTask } from '../../../shared/cases/case-bundle.ts';
import { type Content, type Html, html } from '../../../shared/reports/html.ts';
import type { CommentNode } from '../../../shared/reports/report-shared.ts';
import { isDateOnlyOverdue } from '../report-export-primitives.ts';
import { fmtDateTime, line, listSection, pill, pills, plainText, type Tone } from './report-blocks.ts';

/** By rank, from the least severe. A severity is recognised by how it begins. */
const SEVERITIES: readonly (readonly [prefix: string, tone: Tone])[] = [
  ['', 'green'],
  ['low', 'green'],
  ['med', 'violet'],
  ['high', 'amber'],
  ['crit', 'red'],
];
/**
 * A comment lifted out of its thread; depth 0 is a root. Its replies are still attached but get
 * entries of their own, so a row must not render them again.
 */
interface PlacedComment {
  readonly comment: CommentNode<CaseComment>;
  readonly depth: number;
}

/** Deeper replies are indented no further, or their text would have no room. */
const MAX_INDENT = 12;

/**
 * Searches from the end because the empty prefix matches any text: "Critical" gives 4, "Medium" 2,
 * and an unknown word 0.
 */
const rankOf = (severity: string): number =>
  SEVERITIES.findLastIndex(([prefix]) => severity.toLowerCase().startsWith(prefix));

const toneOf = (severity: string): Tone => SEVERITIES[rankOf(severity)]?.[1] ?? 'green';

export function buildFindings(findings: readonly CaseFinding[]): Content {
  // Sorts a copy, so the bundle keeps its order. Findings of equal rank stay in the order given.
  const worstFirst = findings.toSorted((one, other) => rankOf(other.severity) - rankOf(one.severity));
  return listSection('Findings', worstFirst, buildFinding, {
    layout: 'stack',
    emptyText: 'No findings recorded.',
  });
}

const buildFinding = ({ severity, title, status, createdAt, description }: CaseFinding): Html =>
  html`<div class="card">
    <div class="spread">
      <div>${pill(severity.toUpperCase(), toneOf(severity))} <span class="name">${title}</span> ${pill(status, 'grey')}</div>
      ${line(fmtDateTime(createdAt), 'when')}
    </div>
    ${plainText(description, 'body')}
  </div>`;

export const buildTasks = (tasks: readonly CaseTask[]): Content =>
  listSection('Tasks', tasks, buildTask, { layout: 'tasks', emptyText: 'No tasks recorded.' });

function buildTask({ title, assignee, priority, status, dueDate, completedAt, createdAt }: CaseTask): Html {
  // Either sign is enough: a completion time, or a status such as " Closed ". The pattern is
  // anchored, so "not done" doesn't count.
  const isDone = !!completedAt || /^(done|completed?|closed)$/i.test(status.trim());
  const isOverdue = !isDone && isDateOnlyOverdue(dueDate);
  const mark = isDone ? pill('OK', 'green') : isOverdue ? pill('!', 'red') : pill('o', 'grey');
  // The trim removes the space after "Done" if no completion date is printed.
  const when = isDone ? `Done ${fmtDateTime(completedAt)}`.trim() : dueDate && `Due ${fmtDateTime(dueDate)}`;
  return html`<div class="task">
    ${mark}
    <div>
      <span class="${isDone ? 'done' : 'name'}">${title}</span> ${assignee && html`- assigned to ${assignee}`}
      ${pills([pill(priority && `${priority} priority`, toneOf(priority)), pill(status, 'grey')])}
      ${line(createdAt && `Created ${fmtDateTime(createdAt)}`, 'small')}
    </div>
    ${line(when, isOverdue ? 'when toned red strong' : 'when')}
  </div>`;
}

export function buildComments(roots: readonly CommentNode<CaseComment>[]): Content {
  const placed: PlacedComment[] = [];
  // A loop, not recursion: a thread may be deeper than the call stack.
  const waiting: PlacedComment[] = roots.map((comment) => ({ comment, depth: 0 })).reverse();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    placed.push(next);
    const depth = next.depth + 1;
    // Pushed in reverse, so the first reply is popped next. Roots A and B, with replies A1 and A2
    // to A, come out as A, A1, A2, B.
    for (const comment of next.comment.replies.toReversed()) waiting.push({ comment, depth });
  }
  return listSection('Comments', placed, buildComment, {
    layout: 'stack',
    emptyText: 'No comments recorded.',
  });
}

/**
 * Each level adds 14pt, up to 168pt from depth 12 on.
 */
const buildComment = ({ comment, depth }: PlacedComment): Html =>
  html`<div class="card ${depth > 0 && 'reply'}" style="margin-left:${Math.min(depth, MAX_INDENT) * 14}pt">
    <div class="spread">
      <div>${depth > 0 && pill('Reply', 'grey')} <span class="name">${comment.author}</span></div>
      ${line(fmtDateTime(comment.createdAt), 'when')}
    </div>
    ${plainText(comment.body, 'body')}
  </div>`;
