import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { GraphNodeType } from '../../src/shared/graph/graph-data.ts';
import type { PageContext, PageModule } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft, onCaseLoaded, refreshCase } from '../page/open-case.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { fitView, openCanvas, redraw } from './canvas.ts';
import { qelGraphCasePicker } from './case-picker.ts';
import { qelGraphExpansion, resetView } from './expansion.ts';
import { qelGraphExport } from './export-pdf.ts';
import { showHidden } from './hiding.ts';
import { clearDetail, isDetailShown, toggleInspector } from './inspector.ts';
import { cancelLink, qelGraphLinks } from './links.ts';
import { loadCase, loadNetwork, qelGraphLoading } from './loading.ts';
import { closeMenu, isMenuOpen, qelGraphMenu } from './menu.ts';
import { listenToCanvas } from './pointer.ts';
import { clearFocus, focusNode, selectNothing } from './selection.ts';
import { graph, isShown, selectedNode } from './state.ts';
import { addFilters, drawFilters, hasAllTypes } from './toolbar.ts';

let context: Pick<PageContext, 'state' | 'modals'>;

/** Link Analysis: how people, vehicles, places, files and cases are connected. */
const qelGraphView = Object.freeze({
  init(given: typeof context): void {
    context = given;
    addFilters();
    openCanvas();
    listenToCanvas();
    document.addEventListener('keydown', stepBack);
    onCaseLoaded(followOpenCase);
    onCaseLoaded(followChanges);
    onCaseLeft(() => queueMicrotask(followOpenCase)); // Another case may be taking its place.
    onMarkup('data-qel-action', {
      'graph-mode': ({ dataset }) => showMode(dataset.mode === 'all' ? 'all' : 'case'),
      'graph-filter': ({ dataset }) => toggleType(dataset.type as GraphNodeType),
      'graph-fit-view': fitView,
      'graph-show-hidden'() {
        showHidden(graph.network, isShown);
        redraw();
      },
      'graph-retry': () => loadNetwork({ keepsPlaces: true }),
      'graph-toggle-inspector': toggleInspector,
      'graph-close-detail': clearDetail,
      'graph-clear-focus': clearFocus,
      'graph-focus'() {
        const selected = selectedNode();
        if (selected) focusNode(selected);
      },
    });
  },
});

export const modules: readonly PageModule[] = [
  qelGraphLoading,
  qelGraphExpansion,
  qelGraphLinks,
  qelGraphMenu,
  qelGraphCasePicker,
  qelGraphExport,
  qelGraphView,
];

const openCaseId = (): number => context.state.activeCaseId ?? 0;

export const returnsOnFailure = true;

/** What was arranged stays, unless another case has been opened meanwhile. */
export async function enter(): Promise<void> {
  const { bundle } = context.state;
  if (bundle) newestParts = shownPartsOf(bundle);
  else refreshCase(); // The top bar names the open case.
  const isUnchanged = graph.mode === 'all' || graph.shownCaseId === openCaseId();
  await (isUnchanged ? loadNetwork({ keepsPlaces: true }) : loadCase(openCaseId()));
}

/** A case can be opened without leaving the view. Several chosen cases stay as they are. */
function followOpenCase(): void {
  if (getCurrentView() !== 'graph' || graph.mode === 'all' || graph.caseId === openCaseId()) return;
  void loadCase(openCaseId());
}

/** What the network shows of its case. A link drawn by hand stands only in the log. */
const shownPartsOf = ({ case: record, evidence, logs }: CaseBundle): readonly unknown[] => {
  const { id, people, vehicles, orgs, places, assets, alarms, tags } = record;
  const newestLink = logs.find(({ category }) => category === 'Link Analysis')?.id;
  return [id, people, vehicles, orgs, places, assets, alarms, tags, evidence, newestLink];
};

let newestParts: readonly unknown[] = [];

/** Brings in what a colleague has changed in the open case. Everything else stays in its place. */
function followChanges(bundle: CaseBundle): void {
  const before = newestParts;
  newestParts = shownPartsOf(bundle);
  if (before[0] !== bundle.case.id || newestParts.every((part, index) => part === before[index])) return;
  const isShown = getCurrentView() === 'graph' && graph.caseIds.includes(bundle.case.id);
  if (isShown && graph.network.nodes.length) void loadNetwork({ keepsPlaces: true, isQuiet: true });
}

async function showMode(mode: 'case' | 'all'): Promise<void> {
  if (mode === 'case') return void (await loadCase(openCaseId()));
  graph.mode = 'all';
  if (!graph.caseIds.length && openCaseId()) graph.caseIds = [openCaseId()];
  await loadNetwork();
}

function toggleType(type: GraphNodeType): void {
  const types = new Set(graph.shownTypes);
  if (!types.delete(type)) types.add(type);
  graph.shownTypes = types;
  drawFilters();
  redraw();
}

/** Escape takes the view back one step at a time: the menu, a link being drawn, the selection, and then the network. */
function stepBack(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || getCurrentView() !== 'graph' || context.modals.getActiveModal()) return;
  if (isMenuOpen()) closeMenu();
  else if (graph.linkSourceId) cancelLink();
  else if (isDetailShown()) {
    clearFocus();
    selectNothing();
  } else if (graph.mode === 'all' || !hasAllTypes() || graph.expansion) void resetView();
}
