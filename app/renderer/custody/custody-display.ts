import { custodyStateLabel, STATE_LABELS } from '../../src/shared/custody/custody-record-format.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { icon, make } from '../page/elements.ts';
import { keepFocus } from '../page/keep-focus.ts';

const STATE_ICONS: Readonly<Record<string, string>> = { missing: 'triangle-exclamation', on_hold: 'lock' };

/** The class that gives an element the state's tone. */
export const stateClass = (state: string | null): string =>
  `state-${state !== null && Object.hasOwn(STATE_LABELS, state) ? state : 'unknown'}`;

/** A custody state as a chip with its icon. */
export function cocStatePill(state: string): HTMLElement {
  const mark = Object.hasOwn(STATE_ICONS, state) && STATE_ICONS[state];
  return make(
    'span',
    { class: `chip ${stateClass(state)}` },
    mark ? icon(mark) : make('span', { class: 'dot' }),
    custodyStateLabel(state) || 'Unknown',
  );
}

/** Local time with seconds and UTC offset, as in the custody PDF. */
export const formatCustodyTime = (time: string): string =>
  time && QelTimeFormat.formatLocalDateTimeWithOffset(time, { includeSeconds: true });

export const warningText = (...content: readonly (Node | string)[]): HTMLElement =>
  make('span', { class: 'tone-warning tone-text' }, icon('triangle-exclamation'), ' ', ...content);

/** One term and its value, for a `dl`. */
export const fact = (label: string, ...value: readonly (Node | string)[]): HTMLElement[] => [
  make('dt', {}, label),
  make('dd', {}, ...value),
];

/** Disables a button and shows a spinner in place of its icon. A disabled button loses the focus, which then returns. */
export function setBusy(button: HTMLButtonElement, isBusy: boolean): void {
  button.disabled = isBusy;
  button.ariaBusy = isBusy ? 'true' : null;
  if (!isBusy) keepFocus(button);
}
