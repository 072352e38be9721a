import { findHighlight, type Highlight } from '../highlight.ts';
import type { NetworkNode } from '../network.ts';
import { graph, homeNode, isShown, nodeById, selectedNode } from '../state.ts';
import { toScreen } from '../viewport.ts';
import { captionOf, fitCaptions } from './captions.ts';
import { drawEdgeLabels, drawEdges } from './edges.ts';
import { type DrawnNode, drawCaption, drawNode } from './nodes.ts';
import { CAPTION_SCALE, discBox, growthOf, isInView, measureText, radiusOf, type Stage } from './stage.ts';
import { createTakenRoom } from './taken-room.ts';

const GRID = 28;
/** What belongs to a node that lies just outside: its marks and its caption. */
const OUTSKIRTS = 90;

/** Draws the network as it stands. What moves by itself is drawn above it, in `marks.ts`. */
export function drawScene(stage: Stage, march: number): void {
  const now = performance.now();
  const { view } = stage;
  const nodes = graph.network.nodes.filter(isShown);
  const edges = graph.network.edges.filter(({ source, target }) => isShown(source) && isShown(target));
  const focused = nodeById(graph.focusedId);
  const highlight = findHighlight(
    graph.network,
    { selected: selectedNode(), focused, home: homeNode() },
    isShown,
  );
  const drawn = nodes.flatMap((node): DrawnNode[] => {
    const at = toScreen(view, node);
    if (!isInView(at, stage.size, OUTSKIRTS)) return [];
    const radius = radiusOf(node, view);
    const emphasis = emphasisOf(node, highlight);
    return [{ node, at, radius, disc: discBox(at, radius), growth: growthOf(node, now), emphasis }];
  });
  const write = ({ node, at, radius }: DrawnNode) => {
    const isBold = node.id === graph.selectedId;
    return captionOf(node, { at, radius, scale: view.scale, isBold }, measureText);
  };

  drawGrid(stage);
  drawEdges(stage, edges, highlight, march);
  for (const one of drawn) drawNode(stage, one, graph.hasTypeLetters);
  const room = createTakenRoom();
  for (const caption of fitCaptions(drawn, view.scale <= CAPTION_SCALE, write, room))
    drawCaption(stage, caption);
  drawEdgeLabels(stage, edges, highlight, room);
}

function emphasisOf(node: NetworkNode, { nodes }: Highlight): DrawnNode['emphasis'] {
  if (node.id === graph.selectedId || node.id === graph.focusedId) return 'strong';
  return nodes.has(node) ? 'light' : null;
}

/** Follows the view when it is moved, but not its scale. */
function drawGrid({ painter, size, view, palette }: Stage): void {
  painter.fillStyle = palette.text;
  painter.globalAlpha = 0.06;
  for (let x = view.x % GRID; x < size.width; x += GRID) {
    for (let y = view.y % GRID; y < size.height; y += GRID) painter.fillRect(x - 1, y - 1, 2, 2);
  }
  painter.globalAlpha = 1;
}
