import type { Box } from '../../../src/shared/graph/geometry.ts';
import { createTakenRoom } from '../../../src/shared/taken-room.ts';
import { findHighlight, type Highlight } from '../highlight.ts';
import { motion } from '../motion.ts';
import { type NetworkNode, otherEnd } from '../network.ts';
import { graph, homeNode, isShown, nodeById, selectedNode, shownNodes } from '../state.ts';
import { boxAround, toScreen, type Viewport } from '../viewport.ts';
import { type Caption, fitCaptions, type Place, placeCaption, usualPlace, writeCaption } from './captions.ts';
import {
  drawArrowheads,
  drawEdgeLabels,
  drawEdges,
  edgesWithNames,
  hasManyLinks,
  MANY_MARKED,
} from './edges.ts';
import { findNamedLinks } from './named-links.ts';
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

/** The room that a dot needs for itself and its caption, in square pixels. With less, few would find any. */
const ROOM_FOR_CAPTION = 3500;

const isDrawnHere = (node: NetworkNode): boolean => isShown(node) && node.id !== graph.draggedId;

/**
 * Draws the network as it stands. What moves by itself or with the pointer is drawn above it, in `marks.ts`. Returns
 * whether all nodes in view have their captions.
 */
export function drawScene(stage: Stage, march: number): boolean {
  const highlight = currentHighlight();
  const shown = graph.network.edges.filter(({ source, target }) => isShown(source) && isShown(target));
  const edges = shown.filter(
    ({ source, target }) => source.id !== graph.draggedId && target.id !== graph.draggedId,
  );
  const drawn: DrawnNode[] = [];
  for (const node of graph.network.nodes) {
    const isSeen = isDrawnHere(node) && isInView(toScreen(stage.view, node), stage.size, OUTSKIRTS);
    if (isSeen) drawn.push(onCanvas(stage, node, highlight));
  }
  drawEdges(stage, edges, highlight, march);
  for (const one of drawn) drawNode(stage, one, graph.hasTypeLetters);

  const room = createTakenRoom();
  const named = edgesWithNames(stage.view, edges, highlight);
  const links = findNamedLinks(named, stage.view, stage.size);
  const captions = fitCaptions(
    // The links of a dragged node count, too, or names would vanish during the drag.
    { named: findNamed(stage, drawn, highlight), drawn, links, mayCoverLinks: hasManyLinks(shown) },
    (node) => usualPlace(graph.network, node),
    (node, isNarrow) => writeCaption(node, lookOf(stage, node, isNarrow), measureText),
    room,
    stage.size,
  );
  captionPlaces = new WeakMap(captions.map(({ node, place }) => [node, place]));
  for (const caption of captions) {
    const behind = links.listBehind(caption.box, caption.node);
    const drawLinks = () => drawEdges(stage, behind, highlight, march);
    drawCaption(stage, caption, behind.length ? drawLinks : undefined);
  }
  drawArrowheads(stage, edges, captions, room);
  drawEdgeLabels(stage, named, room);
  return drawn.every(({ node, at }) => captionPlaces.has(node) || !isInView(at, stage.size, 0));
}

/** Where the captions of the last picture stand. */
let captionPlaces = new WeakMap<NetworkNode, Place>();

/** Where the caption stands or, without one, where it would. */
const placeOfCaption = (node: NetworkNode): Place =>
  captionPlaces.get(node) ?? usualPlace(graph.network, node);

/** In a crowd, and while a large network settles, only the cases and what belongs to the selection have captions. */
function findNamed(
  { size: { width, height }, view }: Stage,
  drawn: readonly DrawnNode[],
  { edges }: Highlight,
): readonly DrawnNode[] {
  const isCrowded = drawn.length * ROOM_FOR_CAPTION > (width + 2 * OUTSKIRTS) * (height + 2 * OUTSKIRTS);
  if (!isCrowded && !(motion.strength > 0 && view.scale <= CAPTION_SCALE)) return drawn;
  return drawn.filter(
    ({ node, emphasis }) =>
      node.type === 'case' || emphasis === 'strong' || (emphasis === 'light' && edges.size <= MANY_MARKED),
  );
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

const lookOf = ({ view: { scale } }: Stage, { id }: NetworkNode, isNarrow: boolean) => ({
  scale,
  isSelected: id === graph.selectedId,
  isNarrow,
});

export function captionFor(
  stage: Stage,
  drawn: Pick<DrawnNode, 'node' | 'at' | 'radius'>,
  place = placeOfCaption(drawn.node),
): Caption {
  const { node } = drawn;
  return placeCaption(writeCaption(node, lookOf(stage, node, place.isNarrow), measureText), drawn, place);
}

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
