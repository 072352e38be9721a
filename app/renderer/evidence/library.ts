/*
 * Runs the evidence library view: it fetches one page of items for the current filters and draws
 * it as a table or a grid, with counts, paging and a selection. A filter change clears the cursors
 * and asks for the first page; the answer reaches showPage, which stores it in `shown` and
 * redraws. Ticks and the view switch redraw from `shown` without a request. The selection is kept
 * by id apart from the page, so it can hold items that aren't on screen. init must come first, as
 * it sets the context and both lists that the drawing needs.
 */
import type {
  EvidenceLibraryPage,
  EvidenceLibrarySummary,
  LibraryCase,
  LocatedLibraryItem,
} from '../../src/shared/evidence/library.ts';
import { countOf, fmtBytes } from '../../src/shared/text.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { debounce } from '../page/debounce.ts';
import { el, icon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { createNewestAnswer } from '../page/newest-answer.ts';
import { followSession, onOtherUser, onSessionEnd } from '../page/session.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { provideView } from '../page/view-work.ts';
import { createWindowedList, type WindowedList } from '../page/windowed-list.ts';
import { compressFiles } from './compress-files.ts';
import { openEvDetailPopup } from './detail-popup.ts';
import { caseFilterItem, libraryCard, libraryCaseName, libraryRow } from './library-items.ts';
import { createLibraryState, type FilterGroup, type LibraryFilters, libraryQuery } from './library-state.ts';

let context: Pick<PageContext, 'api' | 'showToast' | 'roles' | 'operations' | 'reveal'>;
let library = createLibraryState();
/** The page on screen. */
let shown: EvidenceLibraryPage<LocatedLibraryItem> | undefined;
/** The items on screen whose case is not that of the item above. */
let caseBeginnings: ReadonlySet<number> = new Set();
const newestPage = createNewestAnswer(followSession);
let rows: WindowedList<LocatedLibraryItem>;
let caseItems: WindowedList<LibraryCase>;

/** The Evidence Library: the items of all cases that aren't archived, one page at a time. */
export const qelEvidenceLibraryUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    // The callback reads `library` and `caseBeginnings` at each draw instead of keeping their
    // values, because both variables are reassigned: drawItems makes a new set and forgetFilters a
    // new state.
    rows = createWindowedList(el('lib-tbody'), {
      scroller: el('lib-list-view'),
      keyOf: ({ id }) => id,
      drawRow: (item) =>
        libraryRow(item, {
          isSelected: library.selected.has(item.id),
          beginsCase: caseBeginnings.has(item.id),
        }),
    });
    caseItems = createWindowedList(el('lib-case-filters'), {
      keyOf: ({ id }) => id,
      drawRow: (one) => caseFilterItem(one, library.filters.caseId === String(one.id)),
    });
    provideView('library', { enter: renderEvidenceLibraryView, leave: newestPage.drop });
    answerControls();
    onSessionEnd(forgetPage);
    onOtherUser(forgetFilters);
  },
});

const fieldValue = (id: string): string => el<HTMLInputElement>(id).value;

function answerControls(): void {
  // The search field is read when the 200 ms have passed, not at the keystroke, so the request
  // carries the latest text. A date change sends both dates at once.
  onMarkup('data-qel-input', {
    'lib-search': debounce(() => changeFilters({ search: fieldValue('lib-search') }), 200),
    'lib-dates': () =>
      changeFilters({ dateFrom: fieldValue('lib-date-from'), dateTo: fieldValue('lib-date-to') }),
  });
  onMarkup('data-qel-action', {
    'lib-filter'({ dataset: { group, value } }) {
      // A press on the active filter clears it: with caseId at '7', pressing '7' again sets 'all'.
      const isActive = library.filters[group as FilterGroup] === value;
      return changeFilters({ [group as FilterGroup]: isActive ? 'all' : value });
    },
    'lib-toggle-sort': () => changeFilters({ sortDate: library.filters.sortDate === 'asc' ? 'desc' : 'asc' }),
    'lib-toggle-view'({ dataset }) {
      library.viewMode = dataset.mode === 'grid' ? 'grid' : 'list';
      drawControls();
      drawItems();
    },
    'lib-toggle-section'(toggle) {
      const section = el('lib-case-filters');
      section.hidden = !section.hidden;
      toggle.ariaExpanded = String(!section.hidden);
    },
    'lib-previous': () => loadPage(library.pageCursors.slice(0, -1)),
    'lib-next': () => library.nextCursor && loadPage([...library.pageCursors, library.nextCursor]),
    'lib-compress': compressSelection,
    'lib-retry': renderEvidenceLibraryView,
    'lib-select-all': () => toggleSelection(shown?.items ?? []),
    'lib-open-item'({ dataset }) {
      // Looks only among the items on screen, so an id that a newer page has replaced opens
      // nothing.
      const item = shown?.items.find(({ id }) => id === Number(dataset.evidenceId));
      if (item) openEvDetailPopup(item);
    },
  });
  onMarkup('data-bridge-action', {
    'lib-select-item': ({ dataset }) =>
      toggleSelection(shown?.items.filter(({ id }) => id === Number(dataset.evidenceId)) ?? []),
  });
}

function changeFilters(change: Partial<LibraryFilters>): Promise<void> {
  library.filters = { ...library.filters, ...change };
  // A cursor marks a place in the result of the old filters. Left in place, it would be sent along
  // with the new ones.
  library.pageCursors = [];
  library.nextCursor = null;
  return renderEvidenceLibraryView();
}

function renderEvidenceLibraryView(): Promise<void> {
  drawControls();
  // This must be the state's own array, not a copy: loadPage tells a reload from a paging step by
  // identity, and a failed reload would otherwise end in a toast above rows that may not fit the
  // filters.
  return loadPage(library.pageCursors);
}

/** Paging moves only when the page has come, so that a failed Next can be pressed again. */
async function loadPage(cursors: readonly string[]): Promise<void> {
  // A delayed search can still arrive after the user has left the view.
  if (getCurrentView() !== 'library') return;
  // The last cursor leads to the wanted page: [a, b] asks for the third page with b, and an empty
  // list gives undefined, the first page.
  await newestPage.draw(
    context.api.evidenceLibrary(libraryQuery(library.filters, cursors.at(-1))),
    (page) => {
      library.pageCursors = cursors;
      library.nextCursor = page.nextCursor;
      showPage(page);
    },
    (error) => {
      const message = formatActionError('Loading the evidence library', error);
      // After a failed paging step the rows are still right. Otherwise they may not match the filters.
      if (cursors !== library.pageCursors) return context.showToast(message, 'error', 7000);
      el('lib-failure').hidden = false;
      el('lib-failure-text').textContent = message;
      // No page came, but changeFilters may have cleared the cursors already, and then both
      // buttons have to be disabled.
      drawPagerButtons();
    },
  );
}

function showPage(page: NonNullable<typeof shown>): void {
  // The first item stands for the whole page. A reload that begins with the same item keeps the
  // scroll position; another page starts at the top.
  const isOtherPage = page.items[0]?.id !== shown?.items[0]?.id;
  shown = page;
  el('lib-failure').hidden = true;
  el('lib-page-status').textContent =
    `Page ${library.pageCursors.length + 1} · ${page.total.toLocaleString()} matching`;
  drawPagerButtons();
  drawSummary(page.summary);
  if (isOtherPage) for (const area of ['lib-list-view', 'lib-grid-view']) el(area).scrollTop = 0;
  drawItems();
}

/** The search and date fields are only read: writing an answer's filters back would undo what was typed since. */
function drawControls(): void {
  const { filters, viewMode } = library;
  // Marks the pressed filters at once, without waiting for the page they ask for.
  for (const item of el('view-library').querySelectorAll<HTMLElement>('.lib-filter')) {
    item.ariaPressed = String(filters[item.dataset.group as FilterGroup] === item.dataset.value);
  }
  const isAscending = filters.sortDate === 'asc';
  el('lib-sort').replaceChildren(icon('sort'), isAscending ? 'Sort: Date ↑' : 'Sort: Date ↓');
  el('lib-sort').title = isAscending ? 'Oldest first' : 'Newest first';
  for (const mode of ['list', 'grid']) el(`lib-view-${mode}`).ariaPressed = String(mode === viewMode);
}

function drawPagerButtons(): void {
  const offer = (id: string, isPossible: boolean, whyNot: string) =>
    Object.assign(el(id), { disabled: !isPossible, title: isPossible ? '' : whyNot });
  offer('lib-previous', library.pageCursors.length > 0, 'This is the first page');
  offer('lib-next', library.nextCursor !== null, 'This is the last page');
}

function drawSummary({
  total,
  totalSizeBytes,
  flagged,
  hasComments,
  coc,
  fileTypes,
  cases,
}: EvidenceLibrarySummary): void {
  el('lib-total').textContent = total.toLocaleString();
  el('lib-flagged').textContent = flagged.toLocaleString();
  el('lib-size').textContent = fmtBytes(totalSizeBytes);
  // Of the items with the value "all", only "All Cases" has a count.
  for (const [value, count] of Object.entries({
    all: cases.length,
    coc,
    flagged,
    hasComments,
    ...fileTypes,
  })) {
    // A count that has no badge in the view is skipped.
    const badge = el('view-library').querySelector(`[data-value="${value}"] > .lib-count`);
    badge?.replaceChildren(count.toLocaleString());
  }
  caseItems.show(cases);
}

function drawItems(): void {
  const items = shown?.items ?? [];
  const isGrid = library.viewMode === 'grid';
  // Before the first page has come, neither the list nor the note about an empty result is shown.
  el('lib-empty').hidden = !shown || items.length > 0;
  el('lib-list-view').hidden = isGrid || !items.length;
  el('lib-grid-view').hidden = !isGrid || !items.length;
  el('lib-grid-view').replaceChildren(...(isGrid ? items.map(libraryCard) : []));
  // The first item always begins a case, as there is none before it. Cases 7, 7, 9, 7 give the
  // items at 0, 2 and 3: a case that returns later begins again.
  const beginnings = items.filter(({ caseId }, index) => caseId !== items[index - 1]?.caseId);
  // Has to be set before rows.show, because drawing a row reads it.
  caseBeginnings = new Set(beginnings.map(({ id }) => id));
  rows.show(items);
  // A case that all rows share is named once, in the table's head.
  const [onlyCase, ...others] = beginnings;
  // With one beginning or none, `others` is empty. An empty page therefore gets the class too, but
  // no case name.
  el('lib-table').classList.toggle('of-one-case', others.length === 0);
  el('lib-only-case').textContent = onlyCase && !others.length ? libraryCaseName(onlyCase) : '';
  const { selected } = library;
  el('lib-selected').textContent = `${selected.size} selected`;
  // every() is true for an empty list, so the length is checked as well; otherwise an empty page
  // would look fully selected.
  el('lib-select-all').ariaChecked = String(items.length > 0 && items.every(({ id }) => selected.has(id)));
}

/** Deselects the items when all of them are selected, else selects them. */
function toggleSelection(items: readonly LocatedLibraryItem[]): void {
  const { selected } = library;
  // A partly selected page is completed first: with two of three ticked, a press selects the
  // third, and the next press clears all three.
  const areSelected = items.every(({ id }) => selected.has(id));
  for (const { id, caseNo, originalName } of items) {
    // The name is stored with the id because compressSelection must name items that are no longer
    // on screen.
    if (areSelected) selected.delete(id);
    else selected.set(id, [caseNo, originalName].filter(Boolean).join(' · '));
  }
  drawItems();
}

async function compressSelection(button: HTMLElement): Promise<void> {
  const { selected } = library;
  // A copy taken before the wait, so that only the items sent for export are deselected
  // afterwards.
  const ids = [...selected.keys()];
  const hidden = ids.filter((id) => !shown?.items.some((item) => item.id === id));
  const why = 'Selected, but not in the list at the moment:';
  const successMessage = (count: number) => `Exported ${countOf(count, 'file')} to ZIP.`;
  const outcome = await compressFiles(context, button, {
    caseId: null,
    ids,
    unseen: [{ why, names: hidden.map((id) => selected.get(id) ?? '') }],
    successMessage,
  });
  // The selection stays as it was, ready for another try.
  if (outcome === 'incomplete') return;
  // A stale selection is cleared too: a removed item has no row, so it could never be unticked.
  for (const id of ids) selected.delete(id); // What was ticked meanwhile stays.
  drawItems();
  await renderEvidenceLibraryView();
}

/**
 * Drops the items and the selection but leaves the filters, which forgetFilters resets. The case
 * list is emptied separately, since drawItems doesn't touch it.
 */
function forgetPage(): void {
  library.selected.clear();
  shown = undefined;
  caseItems.show([]);
  drawItems();
}

function forgetFilters(): void {
  library = createLibraryState();
  // drawControls never writes these fields, so the old text would stay on screen beside the fresh
  // filters.
  for (const field of el('view-library').querySelectorAll('input')) field.value = '';
}
