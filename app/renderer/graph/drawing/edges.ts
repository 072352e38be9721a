import { POSSIBLE_MATCHES } from '../../../src/shared/graph/graph-data.ts';
import type { TakenRoom } from '../../../src/shared/taken-room.ts';
import type { Highlight } from '../highlight.ts';
import type { NetworkEdge } from '../network.ts';
import { toScreen } from '../viewport.ts';
import { SMALLEST_TEXT } from './captions.ts';
import { placeEdgeLabels } from './edge-labels.ts';
import type { Palette } from './palette.ts';
import { fontOf, measureText, type Stage } from './stage.ts';

interface Style {
  readonly color: keyof Palette;
  readonly opacity: number;
  /** In world units, as the dashes are. */
  readonly width: number;
  readonly dashes?: readonly number[];
}

/** In the order in which they are drawn. */
const STYLES = {
  plain: { color: 'line', opacity: 0.45, width: 1 },
  match: { color: 'amber', opacity: 0.75, width: 2, dashes: [5, 5] },
  manual: { color: 'accent', opacity: 0.75, width: 2, dashes: [6, 3] },
  marked: { color: 'accent', opacity: 0.9, width: 2.5 },
  markedManual: { color: 'accent', opacity: 1, width: 2.5, dashes: [6, 3] },
} satisfies Readonly<Record<string, Style>>;

/** More marked edges than this would cover the canvas: they are drawn finely, and without their labels. */
const MANY = 60;
const MANY_MARKED: Style = { color: 'accent', opacity: 0.3, width: 1 };

const THINNEST = 0.5;
/** The opacity of edges at a hidden node. */
const FAINT = 0.08;
/** Below this scale, labels of edges would cover everything. */
const LABEL_SCALE = 0.7;

function kindOf(edge: NetworkEdge, { edges }: Highlight): keyof typeof STYLES {
  if (POSSIBLE_MATCHES.has(edge.type)) return 'match';
  if (edge.type === 'manual') return edges.has(edge) ? 'markedManual' : 'manual';
  return edges.has(edge) ? 'marked' : 'plain';
}

const isFaint = ({ source, target }: NetworkEdge): boolean => source.isHidden || target.isHidden;

/** Draws the edges, one path for each kind. `march` moves the dashes of possible matches. */
export function drawEdges(
  stage: Stage,
  edges: readonly NetworkEdge[],
  highlight: Highlight,
  march: number,
): void {
  const { painter, view, palette } = stage;
  const bundles = Map.groupBy(edges, (edge) => kindOf(edge, highlight));
  for (const [kind, style] of Object.entries<Style>(STYLES)) {
    const isCrowded = kind === 'marked' && highlight.edges.size > MANY;
    const { color, opacity, width, dashes = [] } = isCrowded ? MANY_MARKED : style;
    const bundle = bundles.get(kind as keyof typeof STYLES) ?? [];
    painter.strokeStyle = palette[color];
    painter.lineWidth = Math.max(THINNEST, width * view.scale);
    painter.setLineDash(dashes.map((dash) => dash * view.scale));
    painter.lineDashOffset = kind === 'match' ? -march * view.scale : 0;
    painter.globalAlpha = opacity;
    strokeLines(
      stage,
      bundle.filter((edge) => !isFaint(edge)),
    );
    painter.globalAlpha = opacity * FAINT;
    strokeLines(stage, bundle.filter(isFaint));
  }
  painter.globalAlpha = 1;
  painter.setLineDash([]);
}

function strokeLines({ painter, size, view }: Stage, edges: readonly NetworkEdge[]): void {
  const { x, y, scale } = view;
  painter.beginPath();
  for (const { source, target } of edges) {
    const fromX = source.x * scale + x;
    const fromY = source.y * scale + y;
    const toX = target.x * scale + x;
    const toY = target.y * scale + y;
    if (Math.max(fromX, toX) < 0 || Math.min(fromX, toX) > size.width) continue;
    if (Math.max(fromY, toY) < 0 || Math.min(fromY, toY) > size.height) continue;
    painter.moveTo(fromX, fromY);
    painter.lineTo(toX, toY);
  }
  painter.stroke();
}

/** Names the marked edges and those drawn by hand, these first. */
export function drawEdgeLabels(
  { painter, size, view, palette }: Stage,
  edges: readonly NetworkEdge[],
  highlight: Highlight,
  room: TakenRoom,
): void {
  if (view.scale <= LABEL_SCALE) return;
  const marked = highlight.edges.size > MANY ? new Set<NetworkEdge>() : highlight.edges;
  const named = edges.filter((edge) => (edge.type === 'manual' || marked.has(edge)) && !isFaint(edge));
  named.sort((one, other) => Number(other.type === 'manual') - Number(one.type === 'manual'));
  const lines = named.map(({ label, source, target }) => ({
    text: label,
    from: toScreen(view, source),
    to: toScreen(view, target),
  }));
  const labels = placeEdgeLabels(lines, (text) => measureText(text, SMALLEST_TEXT, false), room, size);
  painter.font = fontOf(SMALLEST_TEXT, false);
  painter.textAlign = 'center';
  painter.textBaseline = 'middle';
  for (const { text, at, box } of labels) {
    painter.fillStyle = palette.paper;
    painter.fillRect(box.left, box.top, box.right - box.left, box.bottom - box.top);
    painter.fillStyle = palette.quietText;
    painter.fillText(text, at.x, at.y + 0.5);
  }
  painter.textBaseline = 'alphabetic';
}
