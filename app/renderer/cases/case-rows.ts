import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { parseLocalDateValue } from '../../src/shared/values/local-date.ts';
import { icon, make } from '../page/elements.ts';
import { priorityChip, priorityChipClass } from './case-state.ts';

/** Formats a stored time as its local day: "Dec 26, 2026". */
export const localCaseDate = (stored: string): string =>
  QelTimeFormat.formatLocalDateTime(parseLocalDateValue(stored), {
    includeTime: false,
    fallback: stored.slice(0, 10),
  });

export const priorityMark = (priority: string): HTMLElement =>
  make(
    'span',
    { class: `chip chip-plain ${priorityChipClass(priority)}` },
    icon('flag'),
    priorityChip(priority).label,
  );

/** A table row that opens its case. */
export const caseRow = ({ id }: CaseSummary, ...cells: readonly HTMLTableCellElement[]): HTMLElement =>
  make(
    'tr',
    { 'data-case-id': id, tabindex: 0, 'data-qel-activatable': 'true', 'data-qel-action': 'open-case' },
    ...cells,
  );

export const cell = (content: Node | string | number, style?: string): HTMLTableCellElement =>
  make('td', { class: style }, content instanceof Node ? content : String(content));

/** For what users have written, which may be longer than its column. */
export const textCell = (text: string, style = 'short'): HTMLTableCellElement =>
  make('td', { class: style, title: text, dir: 'auto' }, text);

/** A full-width row that shows a message in place of data. */
export const messageRow = (columns: number, ...message: readonly (Node | string)[]): HTMLElement =>
  make('tr', {}, make('td', { class: 'muted', colspan: columns }, ...message));
