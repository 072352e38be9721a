/*
 * Lists the cases in a table and narrows them by a search text and four filters. A load puts its
 * rows in `listed`, refills the filter choices and then filters; typing afterwards works on those
 * rows without a new request. The status filter also decides what is requested, because archived
 * cases are read by a separate call. A failed load clears the rows and sets `hasFailed`, which
 * turns the next input into another attempt.
 */
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { shownCaseTitle } from '../../src/shared/cases/case-title.ts';
import { PRIORITIES } from '../../src/shared/cases/priorities.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { fillTable } from '../page/long-table.ts';
import { onMarkup } from '../page/markup.ts';
import { createNewestAnswer } from '../page/newest-answer.ts';
import { createRowSearch } from '../page/row-search.ts';
import { followSession, onOtherUser, onSessionEnd } from '../page/session.ts';
import { provideView } from '../page/view-work.ts';
import { onStateLoaded, readCases } from '../page/workspace.ts';
import {
  asChoice,
  distinct,
  getAssignableUserOptions,
  getCaseTypeOptions,
  setSelectWithBlank,
} from '../settings/settings-options.ts';
import { caseRow, cell, localCaseDate, messageRow, priorityMark, textCell } from './case-rows.ts';
import { statusBadge } from './case-state.ts';

/**
 * Equals the number of cells that `rowOf` passes to `caseRow`. Change both together, or the
 * message rows no longer fit the table.
 */
const COLUMNS = 8;

let context: Pick<PageContext, 'api' | 'state'>;
/** The rows of the last load; null before the first one and after a failure. */
let listed: readonly CaseSummary[] | null = null;
/**
 * Without this flag, typing after a failure would do nothing, since `filterAllCases` returns at
 * once while there are no rows.
 */
let hasFailed = false;
/**
 * All loads go through this one object, because a second load can begin while the first is still
 * running.
 */
const newestList = createNewestAnswer(followSession);

/** The list of all cases, with its search and filters. */
export const qelAllCasesUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideView('all-cases', { enter: renderAllCasesView });
    onMarkup('data-qel-input', {
      'filter-all-cases': () => (hasFailed ? renderAllCasesView() : filterAllCases()),
      'load-all-cases': renderAllCasesView,
    });
    onMarkup('data-qel-action', { 'load-all-cases': renderAllCasesView });
    onStateLoaded(fillFilters);
    // The rows belong to the session that read them, so they leave both the memory and the table
    // with it.
    onSessionEnd(() => {
      listed = null;
      showMessage('');
    });
    // The filters outlive the session's rows and are emptied only for a different user.
    onOtherUser(() => {
      const filters = el('view-all-cases').querySelectorAll<HTMLInputElement>('input, select');
      for (const filter of filters) filter.value = '';
    });
  },
});

/**
 * The three texts are joined into one, so a search can match the case number, the title or the
 * investigator.
 */
const searchCases = createRowSearch(
  ({ caseNo, title, investigator }: CaseSummary) => `${caseNo} ${title} ${investigator}`,
);

const chosenIn = (id: string): string => el<HTMLSelectElement | HTMLInputElement>(id).value;
/**
 * "Archived" is a status filter and a mode at once: it selects the request, the wording of the
 * count and the rows.
 */
const isArchivedMode = (): boolean => chosenIn('ac-status') === 'Archived';

/** Offers what the settings list and what the cases bear: a person may have left, and a type may be retired. */
function fillFilters(): void {
  const { settings, cases } = context.state;
  const withThoseOfCases = (member: 'type' | 'investigator', texts: readonly string[]) =>
    distinct([...texts, ...(listed ?? cases).map((one) => one[member])]).map(asChoice);
  // Passes the select's present value back in, so that refilling the choices during a reload
  // doesn't reset what the user has chosen.
  const offer = (id: string, choices: Parameters<typeof setSelectWithBlank>[1], blank: string) => {
    const select = el<HTMLSelectElement>(id);
    setSelectWithBlank(select, choices, select.value, blank);
  };
  const priorities = PRIORITIES.map(({ code, label }) => ({ value: code, label }));
  offer('ac-priority', priorities, 'All Priorities');
  offer('ac-type', withThoseOfCases('type', getCaseTypeOptions(settings)), 'All Types');
  offer('ac-inv', withThoseOfCases('investigator', getAssignableUserOptions(settings)), 'All Investigators');
}

async function renderAllCasesView(): Promise<void> {
  const { api, state } = context;
  // Read once before the request, so that the answer is handled in the mode it was asked for, even
  // if the user changes the status filter meanwhile.
  const includeArchived = isArchivedMode();
  hasFailed = false;
  // Only a list without rows shows this; a reload leaves the old rows in place until the answer
  // comes.
  if (!listed) showMessage('Loading cases…');
  const request = Promise.all([
    includeArchived ? api.casesList({ includeArchived }) : readCases(),
    api.caseCountArchived().catch(() => state.archivedCount),
  ]);
  await newestList.draw(
    request,
    ([cases, archivedCount]) => {
      state.archivedCount = archivedCount;
      // An answer that includes archived cases stays out of the shared state, where the sidebar
      // and the filter choices also read the cases.
      if (!includeArchived) state.cases = cases;
      listed = cases;
      // Comes after `listed` is set, whose types and investigators it offers, and before the
      // filtering, which reads the values of the selects.
      fillFilters();
      filterAllCases();
    },
    showFailure,
  );
}

function showFailure(error: unknown): void {
  console.error('The cases could not be listed.', error);
  listed = null;
  hasFailed = true;
  const retry = make(
    'button',
    { type: 'button', class: 'link', 'data-qel-action': 'load-all-cases' },
    'Retry',
  );
  showMessage('Unable to load cases. Try again.', ' ', retry);
}

function showMessage(message: string, ...more: readonly (Node | string)[]): void {
  el('allcases-tbody').replaceChildren(messageRow(COLUMNS, message, ...more));
  el('allcases-count').textContent = message;
}

function filterAllCases(): void {
  if (!listed) return;
  const found = searchCases(listed, chosenIn('allcases-search')).filter(passesFilters());
  const { archivedCount } = context.state;
  const body = el('allcases-tbody');
  if (found.length) fillTable(body, found, rowOf);
  else body.replaceChildren(messageRow(COLUMNS, 'No cases match your filters.'));
  const noun = found.length === 1 ? 'case' : 'cases';
  el('allcases-count').textContent = isArchivedMode()
    ? `${found.length} archived ${noun}`
    : `${found.length} current ${noun} · ${archivedCount} archived excluded`;
}

function passesFilters(): (one: CaseSummary) => boolean {
  const filters: readonly (readonly [keyof CaseSummary, wanted: string])[] = [
    ['status', chosenIn('ac-status')],
    ['priority', chosenIn('ac-priority')],
    ['type', chosenIn('ac-type')],
    ['investigator', chosenIn('ac-inv')],
  ];
  // An empty value is the blank choice, such as "All Types", and filters nothing. With all four
  // blank, `every` is true for each case.
  const active = filters.filter(([, wanted]) => wanted);
  // Compares without regard to case, so a stored priority "med" still matches the choice "MED".
  return (one) =>
    active.every(([member, wanted]) => String(one[member]).toUpperCase() === wanted.toUpperCase());
}

/**
 * The order of the cells is the order of the table's columns.
 */
const rowOf = (one: CaseSummary): HTMLElement =>
  caseRow(
    one,
    cell(one.caseNo, 'mono'),
    textCell(shownCaseTitle(one), 'wide'),
    cell(one.type),
    cell(priorityMark(one.priority)),
    cell(statusBadge(one.status)),
    textCell(one.investigator),
    cell(localCaseDate(one.openedAt), 'muted'),
    cell(one.evidenceCount, 'number'),
  );
