/*
 * Draws the controls around the network from the shared graph state: type filters, mode buttons,
 * chips of the chosen cases and the status line. Nothing here changes that state or listens for
 * clicks; the buttons made here carry an action name in data-qel-action instead. Each draw
 * function reads the state afresh, so it has to be called again after a change.
 */
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { GRAPH_NODE_TYPES } from '../../src/shared/graph/graph-data.ts';
import { readText } from '../../src/shared/values/read.ts';
import { el, icon, make } from '../page/elements.ts';
import { placeRows } from '../page/windowed-list.ts';
import { caseNodeId } from './network.ts';
import { LOOKS } from './node-looks.ts';
import { graph, nodeById } from './state.ts';

/** Makes one button for each type that can be switched off. Their dots are the legend of the network. */
export function addFilters(): void {
  // A type without a plural in LOOKS gets no button, so it can't be switched off here.
  const filters = GRAPH_NODE_TYPES.flatMap((type) => {
    const { plural, color } = LOOKS[type];
    if (!plural) return [];
    const dot = make('span', { class: 'dot' });
    dot.style.setProperty('--tone-mark', color);
    const attributes = {
      type: 'button',
      class: 'filter',
      'data-qel-action': 'graph-filter',
      'data-type': type,
    };
    return [make('button', attributes, dot, plural)];
  });
  el('graph-filters').replaceChildren(...filters);
}

/**
 * Comparing sizes is enough, because a set holds no type twice and shownTypes only takes graph
 * types.
 */
export const hasAllTypes = (): boolean => graph.shownTypes.size === GRAPH_NODE_TYPES.length;

/**
 * Has to run after addFilters too, since newly made buttons have no pressed state yet.
 */
export function drawFilters(): void {
  for (const button of el('graph-filters').children as HTMLCollectionOf<HTMLElement>) {
    button.ariaPressed = String(graph.shownTypes.has(button.dataset.type as never));
  }
}

/**
 * These buttons are not made here; each names its mode in data-mode.
 */
export function drawMode(): void {
  for (const button of el('graph-modes').children as HTMLCollectionOf<HTMLElement>) {
    button.ariaPressed = String(button.dataset.mode === graph.mode);
  }
}

/** The chosen cases, each with a button that takes it out again. */
export function drawCases(cases: readonly CaseSummary[]): void {
  el('graph-cases').hidden = graph.mode === 'case';
  const chips = graph.caseIds.map((id) => {
    // The node's own data comes first, then the summary, then the bare id: case 7 without either
    // reads "Case 7". A chosen case may have no node in the network.
    const data = nodeById(caseNodeId(id))?.data ?? {};
    const summary = cases.find((one) => one.id === id);
    const caseNo = readText(data.case_no) || summary?.caseNo || `Case ${id}`;
    const title = readText(data.title) || summary?.title || caseNo;
    const remove = {
      type: 'button',
      class: 'tag-remove',
      'aria-label': `Remove ${caseNo}`,
      'data-qel-action': 'graph-remove-case',
      'data-case-id': id,
    };
    return make('span', { class: 'tag-chip', title }, caseNo, make('button', remove, icon('xmark')));
  });
  placeRows(el('graph-case-chips'), chips.length ? chips : [make('span', {}, 'No cases selected yet.')]);
}

/** Says what the network is showing, or what the user has to do next. */
export function drawStatus(): void {
  // The class follows the id alone, while the words below also need the node to be in the network.
  el('graph-canvas').classList.toggle('linking', Boolean(graph.linkSourceId));
  const status = el('graph-status');
  const content = statusLine();
  status.hidden = !content.length;
  status.replaceChildren(...content);
}

/**
 * At most one message is shown, and the order decides which: drawing a link hides an expansion,
 * and an expansion hides the focus. An empty list hides the line.
 */
function statusLine(): readonly (Node | string)[] {
  const source = nodeById(graph.linkSourceId);
  if (source) {
    return [icon('link'), 'Click another node to link to ', make('b', {}, source.label), ' - ESC to cancel'];
  }
  if (graph.expansion) {
    const { label, detail } = graph.expansion;
    return [
      icon('diagram-project'),
      'Expanded: ',
      make('b', {}, label),
      detail,
      ending('graph-clear-expand', 'Reset', 'Reset to active case'),
    ];
  }
  // A focused id without a node in the network counts as no focus.
  const focused = nodeById(graph.focusedId);
  if (!focused) return [];
  return [
    icon('bullseye'),
    'Focused: ',
    make('b', {}, focused.label),
    ending('graph-clear-focus', 'Clear Focus', 'Clear focus'),
  ];
}

/**
 * The button that ends a state, placed last in its message. `title` is the tooltip, `label` the
 * visible text.
 */
const ending = (action: string, label: string, title: string): HTMLElement =>
  make(
    'button',
    { type: 'button', class: 'btn btn-sm btn-ghost', title, 'data-qel-action': action },
    icon('xmark'),
    label,
  );
