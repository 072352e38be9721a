/*
 * Builds the row for one operation, plus the status mark, the progress text and the bar that the
 * detail view uses too. `createRow` makes the elements once and returns them with a `show`
 * function, which is called for each update and changes only texts, classes and visibility. No
 * click handlers are attached here: the buttons carry their action names as data attributes, and
 * the row carries its operation's id.
 */
import { fileChannels } from '../../../src/shared/channels/files.ts';
import { icon, make } from '../elements.ts';
import type { Operation, OperationStatus } from './operation.ts';

/**
 * There is no entry for `active`, which `statusMark` answers before the lookup.
 */
const MARKS = {
  success: ['check', 'tone-success', 'Finished'],
  error: ['xmark', 'tone-danger', 'Failed'],
  cancelled: ['minus', 'tone-neutral', 'Cancelled'],
} as const;

/** The status icon, with a label for screen readers. */
export function statusMark(status: OperationStatus): HTMLElement {
  if (status === 'active') return make('span', { class: 'spinner', role: 'img', 'aria-label': 'Running' });
  const [name, tone, label] = MARKS[status];
  const mark = icon(name);
  mark.classList.add(tone, 'tone-text');
  return make('span', { role: 'img', 'aria-label': label }, mark);
}

/**
 * A failure or a cancel hides the number, whatever was reached. Otherwise 66.6 becomes "67%", and
 * an unknown percentage "Working".
 */
export function percentText({ status, percent }: Operation): string {
  if (status === 'error') return 'Failed';
  if (status === 'cancelled') return 'Cancelled';
  return percent === null ? 'Working' : `${Math.round(percent)}%`;
}

export function fillBar(bar: HTMLElement, { status, percent }: Operation): void {
  bar.classList.toggle('indeterminate', status === 'active' && percent === null);
  bar.classList.toggle('success', status === 'success');
  bar.classList.toggle('error', status === 'error');
  // The bar must have its fill as the first child, as `createRow` builds it.
  const fill = bar.firstElementChild as HTMLElement;
  // Without a percentage the inline width is cleared, so that an earlier value such as 40% doesn't
  // stay behind.
  fill.style.width = percent === null ? '' : `${percent}%`;
}

/** One row of the list. The element is reused across updates, so that it keeps the focus. */
export function createRow(id: string) {
  const mark = make('span', { class: 'operation-mark' });
  const title = make('span', { class: 'list-row-title truncate' });
  const currentStep = make('span', { class: 'list-row-meta' });
  const select = make('button', { type: 'button', class: 'operation-select' }, title, currentStep);
  const percent = make('span', { class: 'operation-percent' });
  const result = make('button', {
    type: 'button',
    class: 'btn btn-sm btn-ghost',
    'data-qel-action': 'operation-result',
  });
  // Has no icon yet, because `show` picks plus or minus by the row's state.
  const minimize = rowButton('operation-minimize');
  const cancel = rowButton('operation-cancel', 'ban', {
    'data-qel-min-role': fileChannels.cancelFileJob.access,
    'data-qel-channel': fileChannels.cancelFileJob.name,
  });
  const close = rowButton('operation-close', 'xmark');
  const bar = make('span', { class: 'progress' }, make('span', { class: 'progress-fill' }));
  const element = make(
    'li',
    { class: 'operation-row', 'data-op-id': id, 'data-qel-action': 'operation-select' },
    mark,
    select,
    percent,
    make('span', { class: 'row-actions' }, result, minimize, cancel, close),
    bar,
  );
  // Undefined at first, so that the first `show` draws the mark for any status.
  let shownStatus: OperationStatus | undefined;

  function show(operation: Operation, isSelected: boolean): void {
    const { status, isMinimized, resultAction } = operation;
    element.classList.toggle('active', isSelected);
    element.classList.toggle('minimized', isMinimized);
    // Null takes the attribute away from a row that is no longer selected.
    element.ariaCurrent = isSelected ? 'true' : null;
    if (status !== shownStatus) mark.replaceChildren(statusMark(status)); // Replacing the icon would restart its spinner.
    shownStatus = status;
    title.textContent = operation.title;
    currentStep.textContent = operation.currentStep;
    currentStep.title = operation.currentStep;
    percent.textContent = percentText(operation);
    fillBar(bar, operation);

    // The result button needs both an end and an action to run; most of the row's other controls
    // depend on the status alone.
    result.hidden = status === 'active' || !resultAction;
    result.textContent = resultAction?.label ?? '';
    minimize.replaceChildren(icon(isMinimized ? 'plus' : 'minus'));
    nameButton(minimize, `${isMinimized ? 'Expand' : 'Minimize'} ${operation.title}`);
    // Without an attached job there is nothing to ask the host to cancel, so the button waits for
    // the first job id.
    cancel.hidden = status !== 'active' || !operation.jobIds.length;
    nameButton(cancel, `Cancel ${operation.title}`);
    // Cancel and close are not shown together: a running operation can't be closed from its row.
    close.hidden = status === 'active';
    nameButton(close, `Close progress drawer for ${operation.title}`);
  }

  return { element, show };
}

/**
 * The extra attributes are spread last, so they would win over the defaults. An empty icon name
 * gives a button without content.
 */
const rowButton = (action: string, iconName = '', attributes = {}): HTMLElement =>
  make(
    'button',
    { type: 'button', class: 'icon-btn', 'data-qel-action': action, ...attributes },
    ...(iconName ? [icon(iconName)] : []),
  );

/**
 * These buttons show only an icon, so the label serves screen readers and the title serves the
 * mouse. Both contain the operation's title, which tells apart the same buttons of different rows.
 */
function nameButton(button: HTMLElement, name: string): void {
  button.ariaLabel = name;
  button.title = name;
}
