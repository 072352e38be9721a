import type { Box } from '../../../src/shared/graph/geometry.ts';
import { createTakenRoom } from '../../../src/shared/taken-room.ts';
import { findHighlight, type Highlight } from '../highlight.ts';
import { motion } from '../motion.ts';
import { type NetworkNode, otherEnd } from '../network.ts';
import { graph, homeNode, isShown, nodeById, selectedNode, shownNodes } from '../state.ts';
import { boxAround, toScreen, type Viewport } from '../viewport.ts';
import { type Caption, captionOf, fitCaptions } from './captions.ts';
import { drawArrowheads, drawEdgeLabels, drawEdges } from './edges.ts';
import { type DrawnNode, drawCaption, drawNode } from './nodes.ts';
import { CAPTION_SCALE, growthOf, isInView, measureText, radiusOf, type Stage } from './stage.ts';

const GRID = 28;
/** What belongs to a node that lies just outside: its marks and its caption. */
const OUTSKIRTS = 90;

/** Where the network is on the canvas, with everything that belongs to its nodes. */
export function sceneBox(view: Viewport): Box {
  const { left, right, top, bottom } = boxAround(shownNodes().map((node) => toScreen(view, node)));
  return {
    left: left - OUTSKIRTS,
    right: right + OUTSKIRTS,
    top: top - OUTSKIRTS,
    bottom: bottom + OUTSKIRTS,
  };
}

const CROWDED = 5000;

const isDrawnHere = (node: NetworkNode): boolean => isShown(node) && node.id !== graph.draggedId;

/** Draws the network as it stands. What moves by itself or with the pointer is drawn above it, in `marks.ts`. */
export function drawScene(stage: Stage, march: number): void {
  const highlight = currentHighlight();
  const edges = graph.network.edges.filter(
    ({ source, target }) => isDrawnHere(source) && isDrawnHere(target),
  );
  const drawn: DrawnNode[] = [];
  for (const node of graph.network.nodes) {
    const isSeen = isDrawnHere(node) && isInView(toScreen(stage.view, node), stage.size, OUTSKIRTS);
    if (isSeen) drawn.push(onCanvas(stage, node, highlight));
  }
  drawEdges(stage, edges, highlight, march);
  for (const one of drawn) drawNode(stage, one, graph.hasTypeLetters);

  const room = createTakenRoom();
  const isSmall = stage.view.scale <= CAPTION_SCALE;
  // Among thousands of dots, few others would find room; while a network settles, they would only flicker.
  const isCrowded = isSmall && (motion.strength > 0 || drawn.length > CROWDED);
  const named = isCrowded ? drawn.filter(({ node, emphasis }) => emphasis || node.type === 'case') : drawn;
  const captions = fitCaptions(named, isSmall, (one) => captionFor(stage, one), room);
  for (const caption of captions) drawCaption(stage, caption);
  drawArrowheads(stage, edges, captions, room);
  drawEdgeLabels(stage, edges, highlight, room);
}

const currentHighlight = (): Highlight =>
  findHighlight(
    graph.network,
    { selected: selectedNode(), focused: nodeById(graph.focusedId), home: homeNode() },
    isShown,
  );

function onCanvas({ view }: Stage, node: NetworkNode, highlight: Highlight): DrawnNode {
  const at = toScreen(view, node);
  const radius = radiusOf(node, view);
  const growth = growthOf(node, performance.now());
  return { node, at, radius, growth, emphasis: emphasisOf(node, highlight) };
}

function emphasisOf(node: NetworkNode, { nodes }: Highlight): DrawnNode['emphasis'] {
  if (node.id === graph.selectedId || node.id === graph.focusedId) return 'strong';
  return nodes.has(node) ? 'light' : null;
}

const captionFor = ({ view }: Stage, { node, at, radius }: DrawnNode): Caption =>
  captionOf(node, { at, radius, scale: view.scale, isBold: node.id === graph.selectedId }, measureText);

/** Draws the node that follows the pointer, with its edges. */
export function drawDragged(stage: Stage): void {
  const node = nodeById(graph.draggedId);
  if (!node) return;
  const highlight = currentHighlight();
  const edges = (graph.network.edgesAt.get(node) ?? []).filter((edge) => isShown(otherEnd(edge, node)));
  drawEdges(stage, edges, highlight, 0);
  const drawn = onCanvas(stage, node, highlight);
  drawNode(stage, drawn, graph.hasTypeLetters);
  const caption = captionFor(stage, drawn);
  drawCaption(stage, caption);
  drawArrowheads(stage, edges, [caption]);
}

/** Follows the view when it is moved, but not its scale. */
export function drawGrid({ painter, size, view, palette }: Stage): void {
  painter.fillStyle = palette.text;
  painter.globalAlpha = 0.06;
  for (let x = view.x % GRID; x < size.width; x += GRID) {
    for (let y = view.y % GRID; y < size.height; y += GRID) painter.fillRect(x - 1, y - 1, 2, 2);
  }
  painter.globalAlpha = 1;
}
