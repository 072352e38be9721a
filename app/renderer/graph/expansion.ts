import { countOf } from '../../src/shared/text.ts';
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { setActiveCase } from '../page/open-case.ts';
import { redraw } from './canvas.ts';
import { missingCases } from './case-queries.ts';
import { startRipple } from './drawing/marks.ts';
import { showDetail } from './inspector.ts';
import { loadCase, loadNetwork } from './loading.ts';
import { stopMotion } from './motion.ts';
import type { NetworkNode } from './network.ts';
import { graph, selectedNode, showAllTypes } from './state.ts';
import { drawStatus } from './toolbar.ts';

let context: Pick<PageContext, 'state' | 'showToast' | 'switchView'>;

/** The way from a record into the other cases in which it is known, and back. */
export const qelGraphExpansion = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'graph-expand': () => expandSelected(),
      'graph-add-case': ({ dataset }) => expandSelected(Number(dataset.caseId)),
      'graph-open-case': ({ dataset }) => openCase(Number(dataset.caseId)),
      'graph-reset-layout': resetView,
      'graph-clear-expand': resetView,
    });
  },
});

async function expandSelected(caseId?: number): Promise<void> {
  const node = selectedNode();
  if (node) await expandNode(node, caseId);
}

/** Adds the cases in which the record is known, or only this one of them. What is shown stays in its place. */
export async function expandNode(node: NetworkNode, onlyCaseId?: number): Promise<void> {
  const { showToast } = context;
  const isWanted = ({ id }: { readonly id: number }) => onlyCaseId === undefined || id === onlyCaseId;
  const linked = node.linkedCases.filter(isWanted);
  if (node.type === 'case') {
    mark(node);
    showToast('That case is already expanded.', 'info', 3200);
  } else if (!linked.length) {
    mark(node);
    showToast('No linked cases were found for this node.', 'warning', 3200);
  } else if (!missingCases(node, graph).some(isWanted)) {
    mark(node);
    showToast('All linked cases for this node are already visible.', 'info', 3200);
  } else {
    graph.mode = 'all';
    graph.caseIds = [...new Set([...graph.caseIds, ...linked.map(({ id }) => id)])];
    graph.anchorId = graph.selectedId = graph.focusedId = node.id;
    if (!(await loadNetwork({ keepsPlaces: true, anchorId: node.id }))) return;
    const count = countOf(linked.length, 'linked case');
    const expanded = selectedNode();
    if (expanded) showDetail(expanded);
    graph.expansion = { label: node.label, detail: `Showing ${count}` };
    drawStatus();
    showToast(`Showing ${count} from ${node.label}.`, 'info', 4200);
  }
}

/** Selects and focuses the node where it stands. */
function mark(node: NetworkNode): void {
  stopMotion();
  graph.selectedId = graph.focusedId = node.id;
  startRipple(node);
  showDetail(node);
  drawStatus();
  redraw();
}

/** Back to the open case alone, laid out afresh. */
export async function resetView(): Promise<void> {
  Object.assign(graph, { selectedId: '', focusedId: '' });
  showAllTypes();
  await loadCase(context.state.activeCaseId ?? 0);
}

async function openCase(caseId: number): Promise<void> {
  if (await setActiveCase(caseId)) context.switchView('case');
}
