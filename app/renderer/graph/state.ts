import { GRAPH_NODE_TYPES, type GraphNodeType } from '../../src/shared/graph/graph-data.ts';
import { caseNodeId, type Network, type NetworkNode, NO_NETWORK } from './network.ts';

/** What Link Analysis shows. Motion and the view of it are in `motion.ts`. */
export interface GraphState {
  /** One case, or several chosen ones with the edges between them. */
  mode: 'case' | 'all';
  /** The case that the user works on here; several cases are shown around it. 0 without one. */
  caseId: number;
  /** The case whose network is shown; 0 while several are. */
  shownCaseId: number;
  /** The chosen cases, in the order of their choice. */
  caseIds: readonly number[];
  /** The record from which the user went on to other cases. Its neighbours stay in the network. */
  anchorId: string;
  network: Network;
  shownTypes: ReadonlySet<GraphNodeType>;
  hasTypeLetters: boolean;
  /** Ids, because each load brings new nodes. '' for none. */
  selectedId: string;
  focusedId: string;
  hoveredId: string;
  draggedId: string;
  /** While the user draws a link: the node that it starts from. */
  linkSourceId: string;
  /** The last expansion, in words for the status line. */
  expansion: { readonly label: string; readonly detail: string } | null;
}

const freshState = (): GraphState => ({
  mode: 'case',
  caseId: 0,
  shownCaseId: 0,
  caseIds: [],
  anchorId: '',
  network: NO_NETWORK,
  shownTypes: new Set(GRAPH_NODE_TYPES),
  hasTypeLetters: false,
  selectedId: '',
  focusedId: '',
  hoveredId: '',
  draggedId: '',
  linkSourceId: '',
  expansion: null,
});

export const graph: GraphState = freshState();

export function forgetGraph(): void {
  Object.assign(graph, freshState());
}

export const nodeById = (id: string): NetworkNode | undefined => graph.network.nodeById.get(id);
export const selectedNode = () => nodeById(graph.selectedId);
export const homeNode = () => nodeById(caseNodeId(graph.caseId));

export const isShown = ({ type }: NetworkNode): boolean => graph.shownTypes.has(type);
export const shownNodes = (): readonly NetworkNode[] => graph.network.nodes.filter(isShown);

export function showAllTypes(): void {
  graph.shownTypes = new Set(GRAPH_NODE_TYPES);
}
