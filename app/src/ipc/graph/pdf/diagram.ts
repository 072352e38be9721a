import { cutText, wrapCaption } from '../../../shared/graph/captions.ts';
import { arrowheadOn, labelWithArrow } from '../../../shared/graph/directions.ts';
import { type Box, boxesOverlap, discBox, joinBoxes, type Point } from '../../../shared/graph/geometry.ts';
import { type GraphEdge, type GraphNode, POSSIBLE_MATCHES } from '../../../shared/graph/graph-data.ts';
import { type Html, html } from '../../../shared/reports/html.ts';
import { type EdgeRoute, pointOnRoute, routeGraphEdges } from './edge-routing.ts';
import { NODE_STYLES } from './node-styles.ts';
import { layoutGraph, type ViewBox, widthOfLine } from './print-layout.ts';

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

const ARROWHEAD = 13;
const LONGEST_CAPTION = 30;
/** Where a caption may stand on its edge, the best place first. */
const CAPTION_PLACES = [0.5, 0.35, 0.65, 0.2, 0.8];

/** The size in which the diagram fills its page, and dashes have the length of those in the legend. */
const PLAIN_SIZE = { width: 2000, height: 1000 };

/** Draws the graph as SVG. Its texts stay texts, which can be searched and enlarged. `onEdge` may stop the work. */
export function drawDiagram({ nodes, edges, nodePositions }: Diagram, onEdge = () => {}): string {
  const layout = layoutGraph(nodes, nodePositions);
  const { routes, viewBox } = routeGraphEdges(edges, layout, onEdge);
  const places = nodes.map(({ id }) => layout.positions.get(id) as Point);
  const arrowheads = findArrowheads(nodes, edges, routes);
  const { x, y, width, height } = viewBox;
  // A PDF holds each dash by itself. Thousands of long lines with dashes too small to see take minutes and 40 MB.
  const dashScale = Math.max(1, width / PLAIN_SIZE.width, height / PLAIN_SIZE.height);
  return html`<svg viewBox="${[x, y, width, height].map(short).join(' ')}" role="img" aria-label="Link Analysis relationship diagram">
    ${routes.map((route, index) => drawLine(edgeStyleOf(edges[index] as GraphEdge), route, dashScale))}
    ${placeCaptions(edges, routes, [...roomOfNodes(places), ...arrowheads.map(boxOf)], viewBox)}
    ${nodes.map((node, index) => drawNode(node, places[index] as Point))}
    ${arrowheads.map((corners) => html`<path d="M${corners.map(pointText).join('L')}Z" fill="${EDGE_STYLES.added.colour}"/>`)}
  </svg>`.toString();
}

const short = (coordinate: number): number => Math.round(coordinate * 10) / 10;
const pointText = ({ x, y }: Point): string => `${short(x)} ${short(y)}`;

function drawLine(
  { colour, width, dashes }: EdgeStyle,
  { source, target, control, control2 }: EdgeRoute,
  dashScale: number,
): Html {
  const pattern = dashes.replace(/\d+/g, (length) => String(short(Number(length) * dashScale)));
  const controls = control2 ? `C${pointText(control)} ${pointText(control2)}` : `Q${pointText(control)}`;
  return html`<path d="M${pointText(source)}${controls} ${pointText(target)}" fill="none" stroke="${colour}" stroke-width="${width}" ${pattern && html`stroke-dasharray="${pattern}"`}/>`;
}

const radiusOf = (type: GraphNode['type']): number => (type === 'case' ? 32 : 25);

/** Each line of a node's caption, with its room. */
const captionLines = (label: string, { x, y }: Point) =>
  wrapCaption(label).map((text, index) => {
    const halfWidth = widthOfLine(text) / 2;
    const top = y + 36 + 14 * index;
    return { text, box: { left: x - halfWidth, right: x + halfWidth, top, bottom: top + 14 } };
  });

/** The corners of the arrowheads, which show which way the added links lead. */
function findArrowheads(
  nodes: Diagram['nodes'],
  edges: Diagram['edges'],
  routes: readonly EdgeRoute[],
): (readonly Point[])[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return edges.flatMap(({ type, target }, index) => {
    const node = byId.get(target);
    if (type !== 'manual' || !node) return [];
    const route = routes[index] as EdgeRoute;
    const drawn = {
      middle: route.target,
      radius: radiusOf(node.type) + 3,
      caption: joinBoxes(captionLines(node.label, route.target).map(({ box }) => box)),
    };
    const corners = arrowheadOn((share) => pointOnRoute(route, share), drawn, ARROWHEAD);
    return corners ? [corners] : [];
  });
}

const boxOf = (corners: readonly Point[]): Box => joinBoxes(corners.map((corner) => discBox(corner, 0)));

const roomOfNodes = (places: readonly Point[]): Box[] =>
  places.flatMap(({ x, y }) => [
    { left: x - 36, right: x + 36, top: y - 36, bottom: y + 36 },
    { left: x - 86, right: x + 86, top: y + 35, bottom: y + 67 },
  ]);

function drawNode({ type, label }: Pick<GraphNode, 'type' | 'label'>, { x, y }: Point): Html {
  const { marker, colour, fill } = NODE_STYLES[type];
  const outline = type === 'case' ? 4 : 2.5;
  // The box covers the edges behind the caption. An outline around its letters would double the text for a search.
  const captions = captionLines(label, { x, y }).map(
    ({ text, box }) =>
      html`<rect x="${short(box.left)}" y="${short(box.top)}" width="${short(box.right - box.left)}" height="14" fill="#ffffff"/>
      <text class="caption" x="${short(x)}" y="${short(box.top + 11)}">${text}</text>`,
  );
  return html`<circle cx="${short(x)}" cy="${short(y)}" r="${radiusOf(type)}" fill="${fill}" stroke="${colour}" stroke-width="${outline}"/>
    <text class="marker" x="${short(x)}" y="${short(y + 4)}" fill="${colour}">${marker}</text>${captions}`;
}

/** Names added links and possible matches, where a name covers nothing of this room and no other name. */
function placeCaptions(
  edges: Diagram['edges'],
  routes: readonly EdgeRoute[],
  room: readonly Box[],
  viewBox: ViewBox,
): Html[] {
  const taken = [...room];
  const isInside = ({ left, right, top, bottom }: Box) =>
    left >= viewBox.x &&
    right <= viewBox.x + viewBox.width &&
    top >= viewBox.y &&
    bottom <= viewBox.y + viewBox.height;

  return edges.flatMap((edge, index) => {
    const { colour } = edgeStyleOf(edge);
    const label =
      edge.label.length > LONGEST_CAPTION ? `${cutText(edge.label, LONGEST_CAPTION - 1)}…` : edge.label;
    if (!label || colour === EDGE_STYLES.recorded.colour) return [];
    const route = routes[index] as EdgeRoute;
    const textAt = (t: number) =>
      edge.type === 'manual'
        ? labelWithArrow(label, { from: pointOnRoute(route, t - 0.05), to: pointOnRoute(route, t + 0.05) })
        : label;
    const width = Math.max(40, 6.5 * textAt(0.5).length + 12);
    const boxAt = (t: number): Box => {
      const { x, y } = pointOnRoute(route, t);
      return { left: x - width / 2, right: x + width / 2, top: y - 10, bottom: y + 10 };
    };
    const place = CAPTION_PLACES.find(
      (t) => isInside(boxAt(t)) && !taken.some((other) => boxesOverlap(boxAt(t), other)),
    );
    if (!place) return [];
    const box = boxAt(place);
    taken.push(box);
    return html`<rect x="${short(box.left)}" y="${short(box.top)}" width="${short(width)}" height="20" rx="4" fill="#ffffff" stroke="${colour}" stroke-width="0.7"/>
      <text class="relation" x="${short(box.left + width / 2)}" y="${short(box.top + 14)}" fill="${colour}">${textAt(place)}</text>`;
  });
}
