import { cutText, wrapCaption } from '../../../shared/graph/captions.ts';
import { arrowheadOn, labelWithArrow } from '../../../shared/graph/directions.ts';
import {
  type Box,
  boxesOverlap,
  discBox,
  isInBox,
  joinBoxes,
  type Line,
  type Point,
  runsThrough,
} from '../../../shared/graph/geometry.ts';
import { type GraphEdge, type GraphNode, POSSIBLE_MATCHES } from '../../../shared/graph/graph-data.ts';
import { type Html, html } from '../../../shared/reports/html.ts';
import { cutRoute, type EdgeRoute, pointOnRoute, routeGraphEdges } from './edge-routing.ts';
import { NODE_STYLES } from './node-styles.ts';
import { CAPTION_END, layoutGraph, type PlacedNode, type ViewBox, widthOfLine } from './print-layout.ts';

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
  recorded: { colour: '#7b8aa0', width: 1.5, dashes: '' },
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
const CAPTION_PLACES = [0.5, 0.42, 0.58, 0.35, 0.65, 0.27, 0.73, 0.2, 0.8];
/** A curve is as good as this many straight lines. */
const LINES_OF_CURVE = 24;
/** Two links that are as near to each other as this for longer than that are taken for one another. */
const BESIDE = 14;
const LONGEST_BESIDE = 150;
/** So many places where it may be cut off. */
const CUTS = 200;

/** The size in which the diagram fills its page, and dashes have the length of those in the legend. */
const PLAIN_SIZE = { width: 2000, height: 1000 };

/** Draws the graph as SVG. Its texts stay texts, which can be searched and enlarged. `onEdge` may stop the work. */
export function drawDiagram({ nodes, edges, nodePositions }: Diagram, onEdge = () => {}): string {
  const layout = layoutGraph(nodes, nodePositions, edges);
  const { routes, viewBox } = routeGraphEdges(edges, layout, onEdge);
  const places = nodes.map(({ id }) => layout.positions.get(id) as PlacedNode);
  const arrowheads = findArrowheads({ nodes, edges }, places, routes);
  const { x, y, width, height } = viewBox;
  // A PDF holds each dash by itself. Thousands of long lines with dashes too small to see take minutes and 40 MB.
  const dashScale = Math.max(1, width / PLAIN_SIZE.width, height / PLAIN_SIZE.height);
  const captions = nodes.map(({ label }, index) => captionLines(label, places[index] as PlacedNode));
  const roomOf = new Map(
    nodes.map(({ id }, index) => [id, joinBoxes((captions[index] ?? []).map(({ box }) => box))]),
  );
  const lines = edges.map((edge, index) => {
    const style = edgeStyleOf(edge);
    const route = routes[index] as EdgeRoute;
    const hasName = style !== EDGE_STYLES.recorded;
    const ends = [edge.source, edge.target].map((id) => roomOf.get(id) as Box);
    return { hasName, line: drawLine(style, hasName ? cutAtCaptions(route, ends) : route, dashScale) };
  });
  return html`<svg viewBox="${[x, y, width, height].map(short).join(' ')}" role="img" aria-label="Link Analysis relationship diagram">
    ${lines.map(({ hasName, line }) => !hasName && line)}
    ${captions.flat().map(({ box }) => drawPlate(box))}
    ${lines.map(({ hasName, line }) => hasName && line)}
    ${placeCaptions(edges, routes, [...roomOfNodes(places), ...arrowheads.map(boxOf)], viewBox)}
    ${nodes.map((node, index) => drawNode(node, places[index] as PlacedNode, captions[index] ?? []))}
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

/** From the node's point. */
const CAPTION_START = 36;
const LINE_HEIGHT = 15;

/** Each line of a node's caption, with its room. */
const captionLines = (label: string, { x, y, isCaptionAbove }: PlacedNode) =>
  wrapCaption(label).map((text, index, { length }) => {
    const halfWidth = widthOfLine(text) / 2;
    const start = isCaptionAbove ? -CAPTION_START - LINE_HEIGHT * length : CAPTION_START;
    const top = y + start + LINE_HEIGHT * index;
    return { text, box: { left: x - halfWidth, right: x + halfWidth, top, bottom: top + LINE_HEIGHT } };
  });

/** The corners of the arrowheads, which show which way the added links lead. */
function findArrowheads(
  { nodes, edges }: Pick<Diagram, 'nodes' | 'edges'>,
  places: readonly PlacedNode[],
  routes: readonly EdgeRoute[],
): (readonly Point[])[] {
  const byId = new Map(
    nodes.map((node, index) => [node.id, { ...node, place: places[index] as PlacedNode }]),
  );
  return edges.flatMap(({ type, target }, index) => {
    const node = byId.get(target);
    if (type !== 'manual' || !node) return [];
    const route = routes[index] as EdgeRoute;
    const drawn = {
      middle: route.target,
      radius: radiusOf(node.type) + 3,
      caption: joinBoxes(captionLines(node.label, node.place).map(({ box }) => box)),
    };
    const corners = arrowheadOn((share) => pointOnRoute(route, share), drawn, ARROWHEAD);
    return corners ? [corners] : [];
  });
}

const boxOf = (corners: readonly Point[]): Box => joinBoxes(corners.map((corner) => discBox(corner, 0)));

const roomOfNodes = (places: readonly PlacedNode[]): Box[] =>
  places.flatMap(({ x, y, captionWidth, isCaptionAbove }) => [
    discBox({ x, y }, CAPTION_START),
    {
      left: x - captionWidth / 2,
      right: x + captionWidth / 2,
      top: isCaptionAbove ? y - CAPTION_END : y + CAPTION_START,
      bottom: isCaptionAbove ? y - CAPTION_START : y + CAPTION_END,
    },
  ]);

/** Covers the recorded edges behind a caption. An outline around its letters would double the text for a search. */
const drawPlate = ({ left, right, top }: Box): Html =>
  html`<rect x="${short(left)}" y="${short(top)}" width="${short(right - left)}" height="${LINE_HEIGHT}" fill="#ffffff"/>`;

/**
 * An edge with a name runs over the plates of other captions, or it would seem to end there, at the wrong person. Where
 * the captions of its own ends cover it, it is cut off.
 */
function cutAtCaptions(route: EdgeRoute, [source, target]: readonly Box[]): EdgeRoute {
  const isCovered = (step: number, caption: Box | undefined) =>
    caption && isInBox(pointOnRoute(route, step / CUTS), caption);
  let [from, to] = [0, CUTS];
  for (let step = 0; step < CUTS / 2; step++) {
    if (isCovered(step, source)) from = step;
    if (isCovered(CUTS - step, target)) to = CUTS - step;
  }
  return cutRoute(route, from / CUTS, to / CUTS);
}

function drawNode(
  { type }: Pick<GraphNode, 'type'>,
  { x, y }: Point,
  caption: ReturnType<typeof captionLines>,
): Html {
  const { marker, colour, fill } = NODE_STYLES[type];
  const outline = type === 'case' ? 4 : 2.5;
  const lines = caption.map(
    ({ text, box }) =>
      html`<text class="caption ${type}" x="${short(x)}" y="${short(box.top + 11)}">${text}</text>`,
  );
  return html`<circle cx="${short(x)}" cy="${short(y)}" r="${radiusOf(type)}" fill="${fill}" stroke="${colour}" stroke-width="${outline}"/>
    <text class="marker" x="${short(x)}" y="${short(y + 4)}" fill="${colour}">${marker}</text>${lines}`;
}

/** A curve as straight lines, and the room around them. */
interface DrawnCurve {
  readonly lines: readonly Line[];
  readonly around: Box;
}

function linesOf(route: EdgeRoute): DrawnCurve {
  const points = Array.from({ length: LINES_OF_CURVE + 1 }, (_, step) =>
    pointOnRoute(route, step / LINES_OF_CURVE),
  );
  const lines = points.slice(1).map((to, index) => ({ from: points[index] as Point, to }));
  return { lines, around: boxOf(points) };
}

/**
 * Names added links and possible matches, where a name covers nothing of this room, no other name and no other such
 * edge: it would seem to be about that one.
 */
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

  const pairOf = ({ source, target }: Diagram['edges'][number]) => [source, target].sort().join(' ');
  const named = edges.flatMap((edge, index) =>
    edgeStyleOf(edge) === EDGE_STYLES.recorded
      ? []
      : [
          {
            pair: pairOf(edge),
            ends: [edge.source, edge.target],
            ...linesOf(routes[index] as EdgeRoute),
          },
        ],
  );

  /** Whether a link runs beside another one for so long that nobody could tell which of them the name is on. */
  function isMistakable({ source, target }: Diagram['edges'][number], { lines }: DrawnCurve): boolean {
    return named.some(({ ends, around, lines: others }) => {
      if (ends.includes(source) || ends.includes(target)) return false;
      const isBeside = ({ to }: Line) => {
        const near = discBox(to, BESIDE);
        return boxesOverlap(near, around) && others.some((line) => runsThrough(line, near));
      };
      const lengths = lines.filter(isBeside).map(({ from, to }) => Math.hypot(to.x - from.x, to.y - from.y));
      return lengths.reduce((sum, length) => sum + length, 0) > LONGEST_BESIDE;
    });
  }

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
    const pair = pairOf(edge);
    const isClear = (box: Box) =>
      isInside(box) &&
      !taken.some((other) => boxesOverlap(box, other)) &&
      !named.some(
        ({ pair: other, around, lines }) =>
          other !== pair && boxesOverlap(box, around) && lines.some((line) => runsThrough(line, box)),
      );
    const place = CAPTION_PLACES.find((t) => isClear(boxAt(t)));
    if (!place || isMistakable(edge, linesOf(route))) return [];
    const box = boxAt(place);
    taken.push(box);
    return html`<rect x="${short(box.left)}" y="${short(box.top)}" width="${short(width)}" height="20" rx="4" fill="#ffffff" stroke="${colour}" stroke-width="0.7"/>
      <text class="relation" x="${short(box.left + width / 2)}" y="${short(box.top + 14)}" fill="${colour}">${textAt(place)}</text>`;
  });
}
