/*
 * Draws one page of system log rows under day headings, and the pager that leads to the other
 * pages. The caller filters the rows and cuts out the page, using the same page size and
 * `pageCountOf` as the pager, so that rows and entry ranges agree. No state is kept here: the
 * pager's buttons carry a page number, and the view that answers their action draws again.
 */
import { formatLocalDateLabel, toLocalParts } from '../../../src/shared/values/local-date.ts';
import { el, icon, make } from '../../page/elements.ts';
import { type ListRow, showRows } from '../../page/growing-list.ts';
import { getLogDisplayMessage, getLogSecondaryDetail } from '../log-message.ts';
import type { SysLogViewModel } from './log-filters.ts';

export const SYSLOG_PAGE_SIZE = 1000;

const LONG_DATE = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const;
/**
 * Looked up with the level in lower case. Levels that aren't listed get no extra class.
 */
const LEVEL_CLASSES: ReadonlyMap<string, string> = new Map([
  ['error', 'sl-error tone-danger'],
  ['warning', 'sl-warn tone-warning'],
  ['warn', 'sl-warn tone-warning'],
]);

/**
 * No rows still make one page, so the current page always has a number: 0 and 1000 rows give 1,
 * and 1001 rows give 2.
 */
export const pageCountOf = (rowCount: number): number => Math.max(1, Math.ceil(rowCount / SYSLOG_PAGE_SIZE));

/** The rows, with a divider before each local day. More of them are drawn as the user scrolls. */
export function buildLogStream(rows: readonly SysLogViewModel[]): HTMLElement {
  const stream = make('div');
  // The day of the row before. It is compared while the lines are built and not in `draw`, which
  // may run later. Starting undefined, it gives the first row a divider.
  let day: string | undefined;
  const lines = rows.flatMap((row): ListRow[] => {
    const { date, time } = toLocalParts(row.raw.ts);
    const line = { key: row.raw.id, draw: () => logRow(row, time) };
    const isSameDay = date === day;
    day = date;
    // Keyed by the row that follows and not by the date, so keys stay distinct even if a date
    // turns up again further down.
    return isSameDay ? [line] : [{ key: `before ${row.raw.id}`, draw: () => divider(row, date) }, line];
  });
  showRows(stream, lines);
  return stream;
}

/**
 * If no label can be made of the date, the row's own timestamp stands in the heading.
 */
const divider = ({ raw }: SysLogViewModel, date: string): HTMLElement =>
  make('h2', { class: 'sl-divider' }, formatLocalDateLabel(date, LONG_DATE) || raw.ts);

function logRow({ level, category, user, raw }: SysLogViewModel, time: string): HTMLElement {
  const message = getLogDisplayMessage(raw);
  const detail = getLogSecondaryDetail(raw, message);
  return make(
    'div',
    { class: `sl-row ${LEVEL_CLASSES.get(level.toLowerCase()) ?? ''}`, title: detail || null },
    make('time', { class: 'mono muted', datetime: raw.ts }, time),
    make('span', { class: 'chip sl-level' }, level.toUpperCase()),
    make('span', { class: 'sl-category' }, category || 'System'),
    make('span', { class: 'sl-user' }, user),
    make('p', { class: 'sl-message' }, message || '-'),
    ...(raw.case_no ? [make('span', { class: 'mono sl-case' }, raw.case_no)] : []),
    ...(detail ? [make('p', { class: 'sl-detail' }, detail)] : []),
  );
}

export function renderSysLogPager(rowCount: number, current: number): void {
  const pager = el('syslogs-pager');
  const pageCount = pageCountOf(rowCount);
  // Page 2 of 1500 rows reads "1001-1500". With no rows, page 1 would read "1-0", so both users of
  // the range check for that first.
  const entriesOf = (page: number) =>
    `${(page - 1) * SYSLOG_PAGE_SIZE + 1}-${Math.min(rowCount, page * SYSLOG_PAGE_SIZE)}`;
  const goTo = (page: number) => ({ type: 'button', 'data-qel-action': 'syslogs-page', 'data-page': page });
  // Pages 0 and `pageCount + 1` give a disabled button, so the callers below can pass the current
  // page minus or plus one unchecked.
  const arrow = (page: number, title: string, glyph: string) =>
    make(
      'button',
      { ...goTo(page), class: 'icon-btn', title, disabled: page < 1 || page > pageCount },
      icon(glyph),
    );
  const numbered = Array.from({ length: pageCount }, (_, index) => index + 1).map((page) =>
    make(
      'button',
      {
        ...goTo(page),
        class: `btn btn-sm btn-ghost sl-page-btn${page === current ? ' active' : ''}`,
        title: rowCount > 0 && `Entries ${entriesOf(page)}`,
        'aria-current': page === current && 'page',
      },
      String(page),
    ),
  );
  const note = rowCount
    ? `Showing ${entriesOf(current)} of ${rowCount.toLocaleString()}`
    : 'No matching entries';
  // Must be read before the buttons are replaced, because the focus is lost with the old ones.
  const hadFocus = pager.contains(document.activeElement);
  pager.replaceChildren(
    make('span', { class: 'sl-page-note muted spacer' }, note),
    arrow(current - 1, 'Previous page', 'chevron-left'),
    ...numbered,
    arrow(current + 1, 'Next page', 'chevron-right'),
  );
  // The current page's button takes over the focus, so someone paging by keyboard keeps their
  // place. Pages count from 1 and the array from 0.
  if (hadFocus) numbered[current - 1]?.focus();
}
