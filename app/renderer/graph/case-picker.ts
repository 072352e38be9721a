/*
 * Lets the user choose which cases the graph shows together, and drop single ones from that
 * choice. Opening the picker fetches the cases, sorts them once and shows them in a searchable
 * dialog. Ticks collect in a set of their own; the shared `graph` state changes only on
 * confirming, and the network is then loaded again. Removing a case skips the dialog and changes
 * `graph` at once.
 */
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import type { PageContext } from '../page/context.ts';
import { make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { createRowSearch } from '../page/row-search.ts';
import { hideDbModal, showDbModal } from '../page/shared-dialog.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { createWindowedList } from '../page/windowed-list.ts';
import { loadNetwork } from './loading.ts';
import { graph } from './state.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/**
 * Numbers the openings, so that an answer can tell whether a later press has overtaken it.
 */
let newestOpening = 0;
const searchCases = createRowSearch(({ caseNo, title }: CaseSummary) => `${caseNo}\n${title}`);

/** The choice of the cases that are shown together. */
export const qelGraphCasePicker = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'graph-pick-cases': pickCases,
      'graph-remove-case': ({ dataset }) => removeCase(Number(dataset.caseId)),
    });
  },
});

async function removeCase(caseId: number): Promise<void> {
  // The last case stays, since the network would otherwise have no case to show.
  if (graph.caseIds.length === 1) {
    context.showToast('Keep at least one case selected in Multi-Case mode.', 'warning');
    return;
  }
  graph.caseIds = graph.caseIds.filter((id) => id !== caseId);
  await loadNetwork({ keepsPlaces: true });
}

async function pickCases(): Promise<void> {
  newestOpening += 1;
  const thisOpening = newestOpening;
  const cases = await listCases();
  // After two quick presses the counter is 2, so the first answer, holding 1, opens nothing. The
  // view is checked too, as the user may have left the graph while the list was loading.
  if (thisOpening === newestOpening && getCurrentView() === 'graph') showPicker(cases);
}

/** The page's own list is a little older, and better than none. */
async function listCases(): Promise<readonly CaseSummary[]> {
  try {
    return await context.api.casesList();
  } catch (error) {
    console.error('The cases could not be listed again.', error);
    return context.state.cases;
  }
}

function showPicker(cases: readonly CaseSummary[]): void {
  const connected = connectedCases();
  // Sorted once per opening, so rows don't jump when they are ticked.
  const sorted = inOrder(cases, connected);
  // A copy: closing the dialog without confirming leaves `graph.caseIds` as it was.
  const chosen = new Set(graph.caseIds);
  const search = make('input', {
    type: 'search',
    autocomplete: 'off',
    placeholder: 'Search case number or title',
    'aria-label': 'Search cases',
  });
  const rows = make('div', { class: 'list graph-case-list', role: 'group', 'aria-label': 'Cases' });
  const nothing = make('p', { class: 'muted', role: 'status' }, 'No matching cases found.');
  const list = createWindowedList<CaseSummary>(rows, {
    keyOf: ({ id }) => id,
    // Reads `chosen` at the time of drawing, so a row that is drawn again shows its current tick.
    drawRow: (summary) => caseRow(summary, connected.has(summary.id), chosen.has(summary.id)),
  });
  const show = (): void => {
    const found = searchCases(sorted, search.value);
    rows.hidden = !found.length;
    nothing.hidden = found.length > 0;
    list.show(found);
  };
  search.addEventListener('input', show);
  // What a search hides stays chosen.
  rows.addEventListener('change', ({ target }) => {
    const { checked, value } = target as HTMLInputElement;
    if (checked) chosen.add(Number(value));
    else chosen.delete(Number(value));
  });
  const hint =
    'Choose the cases to include in Multi-Case mode. Expanding a node can still pull in connected cases later.';
  showDbModal({
    title: 'Add Cases',
    body: [make('p', {}, hint), search, rows, nothing],
    confirmLabel: 'Apply Cases',
    onConfirm: () => apply([...chosen]),
  });
  // No input event has come yet, so without this call the list would stay empty until the user
  // types.
  show();
}

function apply(caseIds: readonly number[]): void {
  // Returns before the dialog is hidden, so the user can still tick a case.
  if (!caseIds.length) {
    context.showToast('Select at least one case for Multi-Case mode.', 'warning');
    return;
  }
  hideDbModal('confirmed');
  Object.assign(graph, { mode: 'all', caseIds, anchorId: '' });
  void loadNetwork();
}

/** The cases to which something in the network leads. */
function connectedCases(): ReadonlySet<number> {
  // A set, because several nodes may lead to the same case. Nodes without manual links may lack
  // that list, hence the default.
  return new Set(
    graph.network.nodes.flatMap(({ linkedCases, manualCrossCaseLinks = [] }) => [
      ...linkedCases.map(({ id }) => id),
      ...manualCrossCaseLinks.map(({ otherCaseId }) => otherCaseId),
    ]),
  );
}

/** The chosen cases first, then the connected ones, each by number. */
function inOrder(cases: readonly CaseSummary[], connected: ReadonlySet<number>): readonly CaseSummary[] {
  const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });
  // Chosen wins over connected: with case 3 chosen and cases 3 and 5 connected, 3 gets rank 0, 5
  // gets 1 and 7 gets 2.
  const rankOf = ({ id }: CaseSummary) => (graph.caseIds.includes(id) ? 0 : connected.has(id) ? 1 : 2);
  // Builds each key once rather than at every comparison. Sorting this new array also leaves the
  // given one alone, which may be the page's own list.
  const keyed = cases.map((summary) => ({
    summary,
    rank: rankOf(summary),
    key: `${summary.caseNo}|${summary.title}|${summary.id}`,
  }));
  keyed.sort((one, other) => one.rank - other.rank || compare(one.key, other.key));
  return keyed.map(({ summary }) => summary);
}

function caseRow(
  { id, caseNo, title, status, investigator }: CaseSummary,
  isConnected: boolean,
  isChosen: boolean,
): HTMLElement {
  const details = [isConnected && 'Connected to visible graph', status, investigator];
  const meta = details.filter(Boolean).join(' | ') || 'No additional case details';
  return make(
    'label',
    { class: 'list-row' },
    make('input', { type: 'checkbox', value: id, checked: isChosen }),
    make(
      'span',
      { class: 'list-row-body' },
      make(
        'span',
        { class: 'list-row-title truncate block' },
        make('span', { class: 'mono' }, caseNo || `Case ${id}`),
        ` ${title}`,
      ),
      make('span', { class: 'list-row-meta', title: meta }, meta),
    ),
  );
}
