/*
 * Builds the small texts and elements that the Workstream lists share, from time stamps and chips
 * to action buttons and the placeholder row of an empty list.
 */
import { initials } from '../../src/shared/text.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { formatLocalDateLabel } from '../../src/shared/values/local-date.ts';
import { priorityChip, priorityChipClass } from '../cases/case-state.ts';
import { icon, make } from '../page/elements.ts';
import type { ListRow } from '../page/growing-list.ts';

/** "Mar 5 09:07"; empty without a time. */
export const creationStamp = (time: string | null): string =>
  time ? `${formatLocalDateLabel(time)} ${QelTimeFormat.formatLocalTime(time)}` : '';

/**
 * Hidden from screen readers, which would otherwise read out the initials as well as the name.
 */
export const avatar = (name: string): HTMLElement =>
  make('span', { class: 'comment-initials', 'aria-hidden': 'true' }, initials(name));

export const priorityMark = (priority: string): HTMLElement =>
  make('span', { class: `chip chip-plain ${priorityChipClass(priority)}` }, priorityChip(priority).label);

/**
 * The given attributes are spread last, so a caller can override the defaults. The action name
 * must match a key that a list registers with `onMarkup` for `data-bridge-action`.
 */
export const actionButton = (
  action: string,
  attributes: Parameters<typeof make>[1],
  ...content: readonly (Node | string)[]
): HTMLElement => make('button', { type: 'button', 'data-bridge-action': action, ...attributes }, ...content);

/** The rows, or the empty state if there are none. */
export const orEmptyState = (rows: readonly ListRow[], symbol: string, text: string): readonly ListRow[] =>
  rows.length
    ? rows
    : [{ key: 'empty', draw: () => make('div', { class: 'empty' }, icon(symbol), make('p', {}, text)) }];
