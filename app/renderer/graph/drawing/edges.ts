import { arrowheadOn, labelWithArrow } from '../../../src/shared/graph/directions.ts';
import type { Line, Point } from '../../../src/shared/graph/geometry.ts';
import { POSSIBLE_MATCHES } from '../../../src/shared/graph/graph-data.ts';
import { isolateDirection } from '../../../src/shared/reports/html.ts';
import type { TakenRoom } from '../../../src/shared/taken-room.ts';
import type { Highlight } from '../highlight.ts';
import type { NetworkEdge } from '../network.ts';
import { boxAround, type Size, toScreen, type Viewport } from '../viewport.ts';
import { type Caption, SMALLEST_TEXT } from './captions.ts';
import { placeEdgeLabels } from './edge-labels.ts';
import { lineOf } from './edge-lines.ts';
import type { Palette } from './palette.ts';
import { fontOf, measureText, radiusOf, type Stage } from './stage.ts';

interface Style {
  readonly color: keyof Palette;
  readonly opacity: number;
  /** In world units, as the dashes are. */
  readonly width: number;
  /** In pixels, however small the network is shown. */
  readonly thinnest?: number;
  readonly dashes?: readonly number[];
}

/** In the order in which they are drawn. */
const STYLES = {
  plain: { color: 'line', opacity: 0.45, width: 1 },
  match: { color: 'amber', opacity: 0.75, width: 2, dashes: [5, 5] },
  manual: { color: 'accent', opacity: 0.75, width: 2, thinnest: 1.5, dashes: [6, 3] },
  marked: { color: 'accent', opacity: 0.9, width: 2.5 },
  markedManual: { color: 'accent', opacity: 1, width: 2.5, thinnest: 2, dashes: [6, 3] },
} satisfies Readonly<Record<string, Style>>;

/** More marked edges than this would cover the canvas: they are drawn finely, and without their labels. */
export const MANY_MARKED = 60;
const FINE: Style = { color: 'accent', opacity: 0.3, width: 1 };

const THINNEST = 0.5;
const SMALLEST_DASH_SCALE = 0.7;
/** Above this scale, lines don't grow any more: they would outshine the names. */
const LARGEST_LINE_SCALE = 1.25;
/** The opacity of edges at a hidden node. */
const FAINT = 0.08;
/** The length of an arrowhead, and its distance from the disc, where the ring of a shared record is. In pixels. */
const ARROWHEAD = 10;
const RING = 4;
/** Below this scale, labels of edges would cover everything, but for those of a few links drawn by hand. */
const LABEL_SCALE = 0.5;
const SMALLEST_LABEL_SCALE = 0.2;
const FEW_LINKS = 20;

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
    const isCrowded = kind === 'marked' && highlight.edges.size > MANY_MARKED;
    const { color, opacity, width, thinnest = THINNEST, dashes = [] } = isCrowded ? FINE : style;
    const bundle = bundles.get(kind as keyof typeof STYLES) ?? [];
    painter.strokeStyle = palette[color];
    painter.lineWidth = Math.max(thinnest, width * Math.min(view.scale, LARGEST_LINE_SCALE));
    const dashScale = Math.max(view.scale, SMALLEST_DASH_SCALE);
    painter.setLineDash(dashes.map((dash) => dash * dashScale));
    painter.lineDashOffset = kind === 'match' ? -march * dashScale : 0;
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

const pointOn = ({ from, to }: Line, share: number): Point => ({
  x: from.x + (to.x - from.x) * share,
  y: from.y + (to.y - from.y) * share,
});

const isInSight = ({ from, to }: Line, { width, height }: Size): boolean =>
  Math.max(from.x, to.x) >= 0 &&
  Math.min(from.x, to.x) <= width &&
  Math.max(from.y, to.y) >= 0 &&
  Math.min(from.y, to.y) <= height;

function strokeLines({ painter, size, view }: Stage, edges: readonly NetworkEdge[]): void {
  painter.beginPath();
  for (const edge of edges) {
    const line = lineOf(edge, view);
    if (!isInSight(line, size)) continue;
    painter.moveTo(line.from.x, line.from.y);
    painter.lineTo(line.to.x, line.to.y);
  }
  painter.stroke();
}

/** Shows which way added links lead. `captions` are those that are drawn; labels will find no room on an arrowhead. */
export function drawArrowheads(
  { painter, size, view, palette }: Stage,
  edges: readonly NetworkEdge[],
  captions: readonly Caption[],
  room?: TakenRoom,
): void {
  const added = edges.filter(({ type }) => type === 'manual');
  if (!added.length) return;
  const boxes = new Map(captions.map(({ node, box }) => [node, box]));
  painter.fillStyle = palette.accent;
  for (const edge of added) {
    const line = lineOf(edge, view);
    if (!isInSight(line, size)) continue;
    const target = {
      middle: toScreen(view, edge.target),
      radius: radiusOf(edge.target, view) + RING,
      caption: boxes.get(edge.target),
    };
    const corners = arrowheadOn((share) => pointOn(line, share), target, ARROWHEAD);
    if (!corners) continue;
    room?.take(boxAround(corners));
    painter.globalAlpha = isFaint(edge) ? FAINT : 1;
    painter.beginPath();
    for (const { x, y } of corners) painter.lineTo(x, y);
    painter.fill();
  }
  painter.globalAlpha = 1;
}

/** The edges drawn by hand and, as long as there is room for their names, the marked ones. */
export function edgesWithNames(
  { scale }: Viewport,
  edges: readonly NetworkEdge[],
  { edges: marked }: Highlight,
): readonly NetworkEdge[] {
  const areMarkedNamed = scale > LABEL_SCALE && marked.size <= MANY_MARKED;
  return edges.filter(
    (edge) => !isFaint(edge) && (edge.type === 'manual' || (areMarkedNamed && marked.has(edge))),
  );
}

/** Whether so many links are drawn by hand that names hardly find a free place between them. */
export const hasManyLinks = (edges: readonly NetworkEdge[]): boolean =>
  edges.filter((edge) => edge.type === 'manual' && !isFaint(edge)).length > FEW_LINKS;

/** Writes the names on these edges, first on those drawn by hand. */
export function drawEdgeLabels(
  { painter, size, view, palette }: Stage,
  named: readonly NetworkEdge[],
  room: TakenRoom,
): void {
  const isSmall = view.scale <= LABEL_SCALE;
  if (isSmall && (view.scale < SMALLEST_LABEL_SCALE || named.length > FEW_LINKS)) return;
  const manualFirst = named.toSorted(
    (one, other) => Number(other.type === 'manual') - Number(one.type === 'manual'),
  );
  const lines = manualFirst.flatMap((edge) => {
    const line = lineOf(edge, view);
    if (!isInSight(line, size)) return [];
    const { type, label, source, target } = edge;
    const text = isolateDirection(type === 'manual' ? labelWithArrow(label, line) : label);
    return { ...line, text, pair: [source.id, target.id].sort().join(' ') };
  });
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
