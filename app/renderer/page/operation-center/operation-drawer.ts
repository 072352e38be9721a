/*
 * Draws one snapshot of the operations into elements that the page already has. The snapshot
 * decides whether the drawer or its button shows, then fills the button's counts, the rows and the
 * detail of the selected operation. Two things outlive a call: the rows by operation id, and the
 * status that the title last showed. The focus is read before the first change and repaired after
 * the last, because a redraw can hide or remove the control that has it.
 */
import { el, icon, make } from '../elements.ts';
import { formatElapsed, type Operation, type OperationStep } from './operation.ts';
import { createRow, fillBar, percentText, statusMark } from './operation-row.ts';
import type { ShownOperations } from './operations.ts';

/**
 * States without an entry, `active` and `pending`, get the hollow circle in `stepLine`.
 */
const STEP_ICONS: Readonly<Record<string, string>> = {
  done: 'check',
  success: 'check',
  error: 'xmark',
  cancelled: 'minus',
};

/**
 * The key order is the order of the words: two running operations and one failure read "2 active,
 * 1 failed".
 */
const COUNTS = { active: 'active', error: 'failed', cancelled: 'cancelled', success: 'finished' } as const;

const rows = new Map<string, ReturnType<typeof createRow>>();
let announced = '';

/** Shows the operations in their drawer, or behind the button in the top bar that opens it again. */
export function drawOperations({ operations, selected, isOpen }: ShownOperations): void {
  const drawer = el('operation-drawer');
  const button = el('file-activity');
  const focused = document.activeElement;
  // Must be read before anything is hidden, since hiding or removing an element can take the focus
  // from it.
  const hadFocus = [drawer, button].some((part) => part.contains(focused));

  // With nothing selected, both the drawer and its button are hidden; otherwise exactly one of
  // them shows.
  drawer.hidden = !selected || !isOpen;
  drawer.classList.toggle('has-one-row', operations.length === 1);
  drawer.classList.toggle('is-idle', !operations.some(({ status }) => status === 'active'));
  button.hidden = !selected || isOpen;
  drawCounts(button, operations);
  drawRows(operations, selected);
  if (selected) drawDetail(selected);
  if (hadFocus && !focused?.checkVisibility()) moveFocusFrom(focused);
}

function drawCounts(button: HTMLElement, operations: readonly Operation[]): void {
  const counts = Object.entries(COUNTS).flatMap(([status, word]) => {
    const count = operations.filter((operation) => operation.status === status).length;
    // The empty list makes `flatMap` drop a status that no operation has, so "0 failed" is not
    // shown.
    return count ? [`${count} ${word}`] : [];
  });
  const text = counts.join(', ');
  el('file-activity-count').textContent = text;
  // The name contains the visible words in their order, so that speech input can press the button.
  button.ariaLabel = `File activity ${text}. Open file activity drawer`;
  const hasFailed = operations.some(({ status }) => status === 'error');
  for (const name of ['topbar-alert', 'tone-danger']) button.classList.toggle(name, hasFailed);
}

function drawRows(operations: readonly Operation[], selected: Operation | undefined): void {
  const list = el('operation-list');
  // A Map allows the current entry to be deleted during its iteration without skipping the next.
  for (const [id, { element }] of rows) {
    if (operations.some((operation) => operation.id === id)) continue;
    element.remove();
    rows.delete(id);
  }
  for (const [place, operation] of operations.entries()) {
    const row = rows.get(operation.id) ?? createRow(operation.id);
    rows.set(operation.id, row);
    // Compared by identity, so `selected` must be an object from this same list, not a copy.
    row.show(operation, operation === selected);
    // Moving an element takes the focus from it.
    if (list.children[place] !== row.element) list.insertBefore(row.element, list.children[place] ?? null);
  }
}

function drawDetail(operation: Operation): void {
  const { id, title, status, currentStep, startedAt, finishedAt } = operation;
  // The title is read out when it changes, and only then.
  if (announced !== `${id} ${status}`) el('operation-title').replaceChildren(statusMark(status), title);
  announced = `${id} ${status}`;

  el('operation-detail').hidden = operation.isMinimized;
  el('operation-detail-percent').textContent = percentText(operation);
  // The time stands still once `finishedAt` is set; until then each redraw counts up to now.
  el('operation-detail-elapsed').textContent = formatElapsed((finishedAt ?? Date.now()) - startedAt);
  fillBar(el('operation-detail-bar'), operation);
  // The current step leads the list with the operation's own status, so a failure message gets the
  // error mark. A planned step with the same label is left out, or it would appear twice.
  const others = operation.steps.filter(({ label }) => label !== currentStep);
  el('operation-steps').replaceChildren(...[{ label: currentStep, state: status }, ...others].map(stepLine));
  el('operation-details').replaceChildren(...operation.details.map((line) => make('li', {}, line)));
}

function stepLine({ label, state = 'pending' }: OperationStep): HTMLElement {
  const mark = STEP_ICONS[state];
  const sign = mark ? icon(mark) : make('i', { class: 'fa-regular fa-circle', 'aria-hidden': 'true' });
  // The reason for a failure is never truncated.
  const text = make('span', { class: state === 'error' ? '' : 'truncate' }, label);
  return make('li', { class: state, title: label }, sign, text);
}

/** When the focused control disappears, focus its row, else the drawer, else the drawer's button. */
function moveFocusFrom(gone: Element | null): void {
  // A removed row still contains its buttons, so `closest` finds it, but they fail the visibility
  // check and the search goes on to the drawer.
  const places = [
    ...(gone?.closest('.operation-row')?.querySelectorAll<HTMLElement>('button') ?? []),
    ...el('operation-drawer').querySelectorAll<HTMLElement>('button'),
    el('file-activity'),
    el('nav-dashboard'),
  ];
  places.find((place) => place.checkVisibility())?.focus({ preventScroll: true });
}
