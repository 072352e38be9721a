import { initials } from '../../../src/shared/text.ts';
import { icon, make } from '../../page/elements.ts';

interface Row {
  /** A person's row begins with their initials, a team's with an icon. */
  readonly kind: 'person' | 'team';
  readonly name: string;
  /** Muted text behind the name. */
  readonly note?: string;
  readonly meta?: string;
  readonly chips?: readonly (HTMLElement | false)[];
  readonly buttons?: readonly HTMLElement[];
}

export const chip = (text: string | undefined, tone = 'tone-neutral'): HTMLElement | false =>
  text ? make('span', { class: `chip ${tone}` }, make('span', { class: 'truncate' }, text)) : false;

/** A row of the lists of teams, investigators and users. */
export const peopleRow = ({ kind, name, note, meta, chips = [], buttons }: Row): HTMLElement =>
  make(
    'div',
    { class: 'stt-row' },
    make(
      'span',
      { class: 'stt-initials', 'aria-hidden': 'true' },
      kind === 'team' ? icon('users') : initials(name),
    ),
    make(
      'div',
      { class: 'list-row-body' },
      make('span', { class: 'list-row-title' }, name),
      note ? make('span', { class: 'muted' }, ` ${note}`) : '',
      meta ? make('span', { class: 'list-row-meta' }, meta) : '',
    ),
    make('span', { class: 'stt-row-chips' }, ...chips.filter((one) => one !== false)),
    buttons ? make('span', { class: 'row-actions' }, ...buttons) : '',
  );

/** A row that stands in for the list: empty, loading, or withheld. */
export const noticeRow = (...content: readonly (Node | string)[]): HTMLElement =>
  make('div', { class: 'stt-row muted' }, ...content);

/** Replaces the rows. The focus stays on the button of the same id; if that is gone, it moves to the add button. */
export function drawRows(list: HTMLElement, rows: readonly HTMLElement[], emptyText: string): void {
  const focused = list.contains(document.activeElement) ? document.activeElement : null;
  list.replaceChildren(...(rows.length ? rows : [noticeRow(emptyText)]));
  if (focused) (document.getElementById(focused.id) ?? (list.nextElementSibling as HTMLElement)).focus();
}
