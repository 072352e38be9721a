import { cutText, wrapCaption } from '../../../shared/graph/captions.ts';
import { type Box, boxesOverlap, type Point } from '../../../shared/graph/geometry.ts';
import { type GraphEdge, type GraphNode, POSSIBLE_MATCHES } from '../../../shared/graph/graph-data.ts';
import { type Html, html } from '../../../shared/reports/html.ts';
import { type EdgeRoute, pointOnRoute, routeGraphEdges } from './edge-routing.ts';
import { NODE_STYLES } from './node-styles.ts';
import { layoutGraph, type ViewBox } from './print-layout.ts';

export interface Diagram {
  readonly nodes: readonly Pick<GraphNode, 'id' | 'type' | 'label'>[];
  /** Each joins two of the nodes. */
  readonly edges: readonly Pick<GraphEdge, 'source' | 'target' | 'label' | 'type'>[];
  /** Where the page shows the nodes. */
  readonly nodePositions: unknown;
}

interface EdgeStyle {
  readonly colour: string;
  readonly width: number;
  /** '' for a solid line. */
  readonly dashes: string;
}

export const EDGE_STYLES: Readonly<Record<'recorded' | 'added' | 'possible', EdgeStyle>> = {
  recorded: { colour: '#475569', width: 2, dashes: '' },
  added: { colour: '#1d4ed8', width: 2.8, dashes: '8 4' },
  possible: { colour: '#92400e', width: 2.8, dashes: '3 5' },
};

function edgeStyleOf({ type }: Pick<GraphEdge, 'type'>): EdgeStyle {
  if (POSSIBLE_MATCHES.has(type)) return EDGE_STYLES.possible;
  return type === 'manual' ? EDGE_STYLES.added : EDGE_STYLES.recorded;
}

const LONGEST_CAPTION = 30;
/** Where a caption may stand on its edge, the best place first. */
const CAPTION_PLACES = [0.5, 0.35, 0.65, 0.2, 0.8];

/** Draws the graph as SVG. Its texts stay texts, which can be searched and enlarged. `onEdge` may stop the work. */
export function drawDiagram({ nodes, edges, nodePositions }: Diagram, onEdge = () => {}): string {
  const layout = layoutGraph(nodes, nodePositions);
  const { routes, viewBox } = routeGraphEdges(edges, layout, onEdge);
  const places = nodes.map(({ id }) => layout.positions.get(id) as Point);
  const { x, y, width, height } = viewBox;
  return html`<svg viewBox="${[x, y, width, height].map(short).join(' ')}" role="img" aria-label="Link Analysis relationship diagram">
    ${routes.map((route, index) => drawLine(edgeStyleOf(edges[index] as GraphEdge), route))}
    ${placeCaptions(edges, routes, places, viewBox)}
    ${nodes.map((node, index) => drawNode(node, places[index] as Point))}
  </svg>`.toString();
}

const short = (coordinate: number): number => Math.round(coordinate * 10) / 10;
const pointText = ({ x, y }: Point): string => `${short(x)} ${short(y)}`;

function drawLine(
  { colour, width, dashes }: EdgeStyle,
  { source, target, control, control2 }: EdgeRoute,
): Html {
  const controls = control2 ? `C${pointText(control)} ${pointText(control2)}` : `Q${pointText(control)}`;
  return html`<path d="M${pointText(source)}${controls} ${pointText(target)}" fill="none" stroke="${colour}" stroke-width="${width}" ${dashes && html`stroke-dasharray="${dashes}"`}/>`;
}

function drawNode({ type, label }: Pick<GraphNode, 'type' | 'label'>, { x, y }: Point): Html {
  const { marker, colour, fill } = NODE_STYLES[type];
  const [radius, outline] = type === 'case' ? [32, 4] : [25, 2.5];
  const captions = wrapCaption(label).map((line, index) => {
    const baseline = y + 47 + 14 * index;
    const width = Math.min(6.5 * line.length, 176);
    // Covers the edges behind the caption. An outline around its letters would double the text for a search.
    return html`<rect x="${short(x - width / 2)}" y="${short(baseline - 11)}" width="${short(width)}" height="14" fill="#ffffff"/>
      <text class="caption" x="${short(x)}" y="${short(baseline)}">${line}</text>`;
  });
  return html`<circle cx="${short(x)}" cy="${short(y)}" r="${radius}" fill="${fill}" stroke="${colour}" stroke-width="${outline}"/>
    <text class="marker" x="${short(x)}" y="${short(y + 4)}" fill="${colour}">${marker}</text>${captions}`;
}

/** Names added links and possible matches, where a name covers no node and no other name. */
function placeCaptions(
  edges: Diagram['edges'],
  routes: readonly EdgeRoute[],
  places: readonly Point[],
  viewBox: ViewBox,
): Html[] {
  const taken: Box[] = places.flatMap(({ x, y }) => [
    { left: x - 36, right: x + 36, top: y - 36, bottom: y + 36 },
    { left: x - 86, right: x + 86, top: y + 35, bottom: y + 67 },
  ]);
  const isInside = ({ left, right, top, bottom }: Box) =>
    left >= viewBox.x &&
    right <= viewBox.x + viewBox.width &&
    top >= viewBox.y &&
    bottom <= viewBox.y + viewBox.height;

  return edges.flatMap((edge, index) => {
    const { colour } = edgeStyleOf(edge);
    const text =
      edge.label.length > LONGEST_CAPTION ? `${cutText(edge.label, LONGEST_CAPTION - 1)}…` : edge.label;
    if (!text || colour === EDGE_STYLES.recorded.colour) return [];
    const width = Math.max(40, 6.5 * text.length + 12);
    const box = CAPTION_PLACES.map((t) => pointOnRoute(routes[index] as EdgeRoute, t))
      .map(({ x, y }): Box => ({ left: x - width / 2, right: x + width / 2, top: y - 10, bottom: y + 10 }))
      .find((one) => isInside(one) && !taken.some((other) => boxesOverlap(one, other)));
    if (!box) return [];
    taken.push(box);
    return html`<rect x="${short(box.left)}" y="${short(box.top)}" width="${short(width)}" height="20" rx="4" fill="#ffffff" stroke="${colour}" stroke-width="0.7"/>
      <text class="relation" x="${short(box.left + width / 2)}" y="${short(box.top + 14)}" fill="${colour}">${text}</text>`;
  });
}
