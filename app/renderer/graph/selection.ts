import { centreOnNode, redraw } from './canvas.ts';
import { startRipple } from './drawing/marks.ts';
import { clearDetail, showDetail } from './inspector.ts';
import { stopMotion } from './motion.ts';
import type { NetworkNode } from './network.ts';
import { graph, selectedNode } from './state.ts';
import { drawStatus } from './toolbar.ts';

const FOCUS_SCALE = 1.05;

export function selectNode(node: NetworkNode): void {
  stopMotion(); // The layout that the user begins to work with stays as it is.
  graph.selectedId = node.id;
  startRipple(node);
  showDetail(node);
  redraw();
}

export function selectNothing(): void {
  stopMotion();
  graph.selectedId = '';
  clearDetail();
  redraw();
}

/** Centres the view on the node and marks what it is connected with. */
export function focusNode(node: NetworkNode): void {
  stopMotion();
  graph.focusedId = node.id;
  graph.selectedId = node.id;
  centreOnNode(node, FOCUS_SCALE);
  startRipple(node);
  showDetail(node);
  drawStatus();
}

/** The node stays selected. */
export function clearFocus(): void {
  graph.focusedId = '';
  const selected = selectedNode();
  if (selected) showDetail(selected);
  drawStatus();
  redraw();
}
