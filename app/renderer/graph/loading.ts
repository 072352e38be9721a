import type { GraphData } from '../../src/shared/graph/graph-data.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onOtherUser, onSessionEnd, onSessionStart } from '../page/session.ts';
import { fadeIn, fittedView, fitView, redraw, showNewcomers } from './canvas.ts';
import { applyHiding } from './hiding.ts';
import { clearDetail, redrawDetail } from './inspector.ts';
import { clearNewLinks, layOutAll, placeNewcomers } from './layout/layout.ts';
import { isPlaced } from './layout/rings.ts';
import { jumpTo, motion, startGrowth, startSettling } from './motion.ts';
import { buildNetwork, type Network, NO_NETWORK, settlesAtOnce, WORLD_CENTRE } from './network.ts';
import { forgetGraph, graph, isShown, nodeById, selectedNode } from './state.ts';
import { drawCases, drawFilters, drawMode, drawStatus } from './toolbar.ts';

interface Load {
  /** Nodes that are there already stay where they are, and so does the view. */
  readonly keepsPlaces?: boolean;
  /** New nodes appear near this one. */
  readonly anchorId?: string;
  /** The user hasn't asked for it, so they needn't be told that it takes a moment. */
  readonly isQuiet?: boolean;
}

/** A step of more nodes takes several frames, and moves them by less than can be seen. */
const MAX_ANIMATED = 5000;

let context: Pick<PageContext, 'api' | 'state'>;
let newestLoad = 0;
/** The arrangement of a user who has left the workstation locked. */
let arranged: Partial<typeof graph> = {};

export const qelGraphLoading = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onOtherUser(() => {
      arranged = {};
    });
    onSessionStart(() => {
      Object.assign(graph, arranged);
      arranged = {};
      if (motion.isFitting) jumpTo(fittedView()); // The window may have another size by now.
    });
    onSessionEnd(() => {
      newestLoad += 1;
      keepArranged();
      forgetGraph();
      showLoading(false);
      clearDetail();
      drawToolbar();
      redraw();
    });
  },
});

/** Keeps the arrangement, unless the user has already gone on to another case, which is still loading. */
function keepArranged(): void {
  const { mode, caseId, shownCaseId, caseIds, anchorId, network, shownTypes } = graph;
  const isCurrent = mode === 'all' || caseId === shownCaseId;
  if (!isCurrent || !network.nodes.length) return;
  arranged = { mode, caseId, shownCaseId, caseIds, anchorId, network, shownTypes };
}

/** Returns a check to call after each await: whether the network is still the one that was shown. */
export function followLoad(): () => boolean {
  const thisLoad = newestLoad;
  return () => newestLoad === thisLoad;
}

/** Shows one case in place of whatever is shown. */
export function loadCase(caseId: number): Promise<boolean> {
  Object.assign(graph, {
    mode: 'case',
    caseId,
    caseIds: caseId ? [caseId] : [],
    anchorId: '',
    expansion: null,
  });
  return loadNetwork();
}

/** Loads the chosen cases. Returns whether their network is shown: a later load outdoes an earlier one. */
export async function loadNetwork(load: Load = {}): Promise<boolean> {
  const { keepsPlaces = false, isQuiet = false } = load;
  newestLoad += 1;
  const isCurrent = followLoad();
  drawToolbar();
  showLoading(graph.caseIds.length > 0 && !isQuiet);
  if (!graph.caseIds.length) {
    replaceWith(NO_NETWORK);
    showMessage(graph.mode === 'case' ? 'Open a case to see its network' : 'No cases selected yet.');
    return false;
  }
  try {
    const data = await request();
    if (!isCurrent()) return false;
    console.info('[graph] Loaded data:', data.nodes.length, data.edges.length);
    const network = buildNetwork(data);
    await answerUser();
    if (!isCurrent()) return false;
    if (keepsPlaces && graph.network.nodes.length) updateTo(network, load);
    else {
      layOutAll(network);
      await answerUser();
      if (!isCurrent()) return false;
      replaceWith(network);
    }
    showMessage(data.nodes.length ? '' : 'No entities found');
    return true;
  } catch (error) {
    if (!isCurrent()) return false;
    console.error('[graph] Load failed', error);
    // Another case's network must not stay under this one's name.
    if (!keepsPlaces) replaceWith(NO_NETWORK);
    showMessage('Error loading network data', true);
    return false;
  } finally {
    if (isCurrent()) showLoading(false);
  }
}

function request(): Promise<GraphData> {
  const { mode, caseId, caseIds, anchorId } = graph;
  if (mode === 'case') return context.api.graphGetCaseData(caseId);
  return context.api.graphGetAllData({ caseIds, expandedCaseIds: caseIds, anchorNodeId: anchorId });
}

/** A large network takes long to build, to lay out and to draw. Between these, the page answers the user. */
const answerUser = () => new Promise((resolve) => setTimeout(resolve));

/** Shows a network that has been laid out. */
function replaceWith(network: Network): void {
  graph.network = network;
  fitView();
  if (network.nodes.length <= MAX_ANIMATED) {
    startGrowth(network.nodes);
    if (!settlesAtOnce(network)) startSettling();
    fadeIn();
  }
  showLoaded();
}

/** What was there stays in its place; only newcomers get one, near the anchor. */
function updateTo(network: Network, { anchorId = '', isQuiet = false }: Load): void {
  const old = graph.network;
  graph.network = network;
  for (const node of network.nodes) {
    const { x, y, home, isPinned, placedAt } = old.nodeById.get(node.id) ?? node;
    Object.assign(node, { x, y, home, isPinned, placedAt });
  }
  const newcomers = network.nodes.filter((node) => !isPlaced(node));
  motion.strength = 0; // What was settling has been replaced.
  placeNewcomers(network, nodeById(anchorId) ?? WORLD_CENTRE, isShown);
  clearNewLinks(network, old);
  startGrowth(newcomers);
  // A colleague's change moves no view that the user has chosen, and no record that they have just pressed.
  if (!isQuiet || (motion.isFitting && !graph.selectedId)) showNewcomers(newcomers);
  showLoaded();
}

function showLoaded(): void {
  graph.shownCaseId = graph.mode === 'case' ? graph.caseId : 0;
  applyHiding(graph.network);
  redrawDetail(selectedNode());
  if (!nodeById(graph.linkSourceId)) graph.linkSourceId = ''; // Or every click would look for the link's other end.
  drawToolbar();
  redraw();
}

function drawToolbar(): void {
  drawMode();
  drawFilters();
  drawCases(context.state.cases);
  drawStatus();
}

function showLoading(isLoading: boolean): void {
  el('graph-loading').hidden = !isLoading;
}

/** Covers the network with a sentence; '' uncovers it. */
function showMessage(text: string, isFailure = false): void {
  el('graph-empty').hidden = !text;
  el('graph-empty-text').textContent = text;
  el('graph-retry').hidden = !isFailure;
  el('graph-empty-hint').hidden = isFailure || graph.mode === 'all';
}
