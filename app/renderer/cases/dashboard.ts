/*
 * Draws the dashboard from the lists in the shared state: figure cards, a sortable table of open
 * cases, a line per status and the cases opened lately. Entering the view, loading a case while it
 * is shown and sorting lead to renderDashboard, which rebuilds the page from context.state.
 * Entering also reloads the lists and draws a second time if their content differs from what was
 * drawn. The sort order is module state, so it outlasts a redraw. init has to run first, because
 * the drawing functions read the context that it stores.
 */
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { shownCaseTitle } from '../../src/shared/cases/case-title.ts';
import {
  formatLocalDateInput,
  parseLocalDateValue,
  startOfLocalDate,
} from '../../src/shared/values/local-date.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { fillTable } from '../page/long-table.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLoaded, setActiveCase } from '../page/open-case.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { provideView, type ViewEntry } from '../page/view-work.ts';
import { readLists } from '../page/workspace.ts';
import { caseRow, cell, localCaseDate, messageRow, priorityMark, textCell } from './case-rows.ts';
import { CASE_STATUSES, normalizeCaseStatusLabel, statusBadge, statusChipClass } from './case-state.ts';
import { recentCaseIds, trackRecentCases } from './recent-cases.ts';
import { type SortColumn, sortCases } from './sort-cases.ts';

let context: Pick<PageContext, 'state' | 'switchView'>;

let sortColumn: SortColumn = 'updatedAt';
let isDescending = true;

export const qelDashboardCasesUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    trackRecentCases();
    provideView('dashboard', { enter });
    onCaseLoaded(() => {
      // Another view needs no drawing here, since enter draws the dashboard from the state when it
      // is next shown.
      if (getCurrentView() === 'dashboard') renderDashboard();
    });
    onMarkup('data-qel-action', {
      'dash-sort': ({ dataset }) => dashSortBy(dataset.column as SortColumn),
      'open-case': async ({ dataset }) => {
        // The id comes out of the markup as text, hence Number. If setActiveCase does not answer
        // true, the user stays on the dashboard.
        if (await setActiveCase(Number(dataset.caseId))) context.switchView('case');
      },
    });
  },
});

/** Draws the lists that the page has, then reloads them and redraws if they have changed. */
function enter({ isCurrent }: ViewEntry): void {
  const { state } = context;
  renderDashboard();
  const drawn = { ...state }; // The overdue badge reloads its lists too, and may store them first.
  void readLists().then((lists) => {
    // If this entry is no longer the current one when the lists arrive, they are dropped, and
    // neither the state nor the page changes.
    if (!isCurrent()) return;
    Object.assign(state, lists);
    // A list that is the same object needs no further look. A reloaded list is a new object even
    // when nothing in it differs, so its content is compared as JSON, which spares the page a
    // needless redraw.
    const hasChanged = Object.entries(lists).some(([name, list]) => {
      const old = drawn[name as keyof typeof lists];
      return list !== old && JSON.stringify(list) !== JSON.stringify(old);
    });
    if (hasChanged) renderDashboard();
  });
}

function renderDashboard(): void {
  const { cases, archivedCount } = context.state;
  // A workspace with nothing but archived cases is not empty: it still gets its figures and the
  // Archived line.
  const isEmpty = !cases.length && !archivedCount;
  el('dashboard-empty').hidden = !isEmpty;
  el('dashboard-page').hidden = isEmpty;
  if (isEmpty) return;
  el('dashboard-figures').replaceChildren(...figures());
  drawOpenCases(cases);
  el('dashboard-statuses').replaceChildren(...statusLines(cases, archivedCount));
  drawRecentCases(cases);
}

const sum = (cases: readonly CaseSummary[], countOf: (one: CaseSummary) => number): number =>
  cases.reduce((total, one) => total + countOf(one), 0);

function figures(): readonly HTMLElement[] {
  const { cases, overdueCount } = context.state;
  // Counted back from today's local date: on March 31 this is March 1, and a case opened on March
  // 1 still counts.
  const monthAgo = startOfLocalDate(formatLocalDateInput(), -30);
  const openedLately = cases.filter(({ openedAt }) => {
    const day = parseLocalDateValue(openedAt);
    // A case whose opening date can't be read is missing from this detail, but still counts in the
    // total.
    return day !== null && day >= monthAgo;
  });
  const open = cases.filter(isOpen);
  // Any status that contains "review" counts, in whatever case it is written. Such a status can't
  // equal "closed", so this number is never above that of the open cases.
  const inReview = cases.filter(({ status }) => status.toLowerCase().includes('review'));
  const findings = sum(cases, ({ openFindingsCount }) => openFindingsCount);
  return [
    figure('All Cases', cases.length, openedLately.length, 'opened 30d'),
    figure('Open Cases', open.length, inReview.length, 'in review'),
    figure(
      'Items in Custody',
      sum(cases, ({ custodyCount }) => custodyCount),
    ),
    figure(
      'Overdue Tasks',
      overdueCount,
      findings,
      'findings open',
      overdueCount ? 'tone-danger tone-text' : '',
    ),
  ];
}

/**
 * A value of 0 is shown as "0", but a detail of 0 leaves its line blank: 5 and 2 with "in review"
 * give "5" above "2 in review", while 5 and 0 give just "5".
 */
const figure = (label: string, value: number, detail = 0, of = '', tone = ''): HTMLElement =>
  make(
    'div',
    { class: 'figure-card' },
    make('div', { class: 'figure-label' }, label),
    make('div', { class: `figure-value ${tone}`.trim() }, String(value)),
    make('div', { class: 'figure-detail' }, detail ? `${detail} ${of}` : ''),
  );

/**
 * Anything but "closed" is open, also an empty or unknown status. Blanks and capitals don't
 * matter, so " Closed " is closed.
 */
const isOpen = ({ status }: CaseSummary): boolean => status.trim().toLowerCase() !== 'closed';

function drawOpenCases(cases: readonly CaseSummary[]): void {
  for (const header of el('dashboard-columns').children) {
    // The first element in a header has to carry the data-column, as it is read without a check.
    // Setting ariaSort to null takes the attribute off the columns that aren't sorted.
    const button = header.firstElementChild as HTMLElement;
    const isSorted = button.dataset.column === sortColumn;
    header.ariaSort = isSorted ? (isDescending ? 'descending' : 'ascending') : null;
  }
  const open = sortCases(cases.filter(isOpen), sortColumn, isDescending);
  const body = el('dashboard-cases');
  // The message for an empty table is given a 6 to match the six cells that openCaseRow passes; a
  // new column changes both.
  if (open.length) fillTable(body, open, openCaseRow);
  else
    body.replaceChildren(
      messageRow(6, 'No open cases. Click ', make('b', {}, 'New Case'), ' to get started.'),
    );
}

/**
 * The cells have to stand in the order of the headers in dashboard-columns, which this code does
 * not create.
 */
const openCaseRow = (one: CaseSummary): HTMLElement =>
  caseRow(
    one,
    cell(one.caseNo, 'mono'),
    textCell(shownCaseTitle(one), 'wide'),
    textCell(one.investigator),
    cell(statusBadge(one.status)),
    cell(priorityMark(one.priority)),
    cell(localCaseDate(one.updatedAt), 'muted'),
  );

function dashSortBy(column: SortColumn): void {
  // The same column again turns the order round; another one starts ascending, except updatedAt,
  // which starts with the newest. This must come before sortColumn is set, or the two would always
  // be equal and each click would just flip the order.
  isDescending = column === sortColumn ? !isDescending : column === 'updatedAt';
  sortColumn = column;
  renderDashboard();
}

function statusLines(cases: readonly CaseSummary[], archivedCount: number): readonly HTMLElement[] {
  const countOf = (label: string) =>
    label === 'Archived'
      ? archivedCount
      : cases.filter(({ status }) => normalizeCaseStatusLabel(status) === label).length;
  // A status without cases keeps its line and says "0 cases"; Archived alone is left out at 0.
  return CASE_STATUSES.filter((label) => label !== 'Archived' || archivedCount).map((label) => {
    const count = countOf(label);
    const text = count === 1 ? '1 case' : `${count} cases`;
    return make('div', { class: 'status-line' }, statusBadge(label), make('span', {}, text));
  });
}

function drawRecentCases(cases: readonly CaseSummary[]): void {
  const recent = recentCaseIds().flatMap((id) => cases.find((one) => one.id === id) ?? []);
  const none = () => make('p', { class: 'card-body muted' }, 'No cases opened yet');
  el('dash-recent-list').replaceChildren(...(recent.length ? recent.map(recentLine) : [none()]));
}

/**
 * The two data attributes are what the open-case handler in init needs: one names the action, the
 * other the case.
 */
const recentLine = ({ id, title, caseNo, status }: CaseSummary): HTMLElement =>
  make(
    'button',
    {
      type: 'button',
      class: `list-row ${id === context.state.activeCaseId ? 'active' : ''}`.trim(),
      'data-case-id': id,
      'data-qel-action': 'open-case',
    },
    make(
      'span',
      { class: 'list-row-body' },
      make('span', { class: 'list-row-title truncate block', dir: 'auto' }, shownCaseTitle({ title })),
      make('span', { class: 'list-row-meta' }, make('span', { class: 'mono' }, caseNo)),
    ),
    make('span', {
      class: `dot ${statusChipClass(status)}`,
      title: status,
      role: 'img',
      'aria-label': status,
    }),
  );
