import type { Point } from '../../../src/shared/graph/geometry.ts';
import type { GraphNode } from '../../../src/shared/graph/graph-data.ts';
import { type Network, type NetworkNode, otherEnd, settlesAtOnce, WORLD_CENTRE } from '../network.ts';
import { settleAtOnce } from '../simulation.ts';
import { boxAround } from '../viewport.ts';
import { separate } from './collisions.ts';
import { ownerOf, placeContacts } from './contacts.ts';
import { clearLines, MOST_PASSES } from './lines.ts';
import { CASE_RINGS, clusterRadius, isPlaced, moveTo, placeOnRings, RECORD_RINGS, UPWARDS } from './rings.ts';

/** Around a single case, with room for its edges' labels. */
const WIDE_RINGS = { ...RECORD_RINGS, radii: [165, 275, 405, 545] };
/** For records that join a network without belonging to one of its cases. */
const GUEST_RINGS = { ...RECORD_RINGS, radii: [140, 240, 340, 460] };
const SMALLEST_FOOTPRINT = 320;
/** Between what was there and a case that joins it. */
const GAP = 90;

const byText = new Intl.Collator().compare;

/** In an order that doesn't depend on how the host has read them: by type, then by label. */
function sortNodes<Node extends GraphNode>(nodes: Iterable<Node>): Node[] {
  const keyed = Array.from(nodes, (node) => ({
    node,
    key: `${node.type}|${node.label}|${node.id}`.toLowerCase(),
  }));
  return keyed.sort((one, other) => byText(one.key, other.key)).map(({ node }) => node);
}

const unplacedOf = (nodes: readonly NetworkNode[]): readonly NetworkNode[] =>
  nodes.filter((node) => !isPlaced(node));

/** Lays the whole network out afresh, also what was placed by hand. */
export function layOutAll(network: Network): void {
  for (const node of network.nodes) {
    Object.assign(node, { x: Number.NaN, y: Number.NaN, home: WORLD_CENTRE, isPinned: false });
  }
  const nodes = sortNodes(network.nodes);
  const standsAlone = (node: NetworkNode) => !isPlaced(node) && !ownerOf(network, node);
  const cases = nodes.filter(({ type }) => type === 'case');
  const [first] = cases;
  if (first && cases.length === 1) {
    moveTo(first, WORLD_CENTRE.x, WORLD_CENTRE.y);
    // These rings leave each record the room that it needs.
    placeOnRings(WORLD_CENTRE, nodes.filter(standsAlone), WIDE_RINGS);
    placeContacts(network, nodes);
    settleAtOnce(network);
    return;
  }
  const clusters = gatherClusters(network, cases);
  placeOnRings(WORLD_CENTRE, cases, CASE_RINGS, { footprints: clusters.map(footprintOf) });
  placeRecords(network, clusters, WORLD_CENTRE);
  placeOnRings(WORLD_CENTRE, nodes.filter(standsAlone), WIDE_RINGS); // What belongs to no case.
  placeContacts(network, nodes);
  separate(nodes, [], { padding: 6, passes: 3 });
  settleAtOnce(network);
}

/**
 * Places the nodes that have no place yet; the others stay where they are. New cases stand by themselves, on the
 * anchor's side of the network.
 */
export function placeNewcomers(
  network: Network,
  anchor: Point,
  isShown: (node: NetworkNode) => boolean,
): void {
  const newcomers = sortNodes(unplacedOf(network.nodes));
  if (!newcomers.length) return;
  const settled = network.nodes.filter(isPlaced);
  const clusters = gatherClusters(network, sortNodes(network.nodes.filter(({ type }) => type === 'case')));
  const middle = middleOf(settled) ?? anchor;
  placeBeside(
    settled,
    anchor,
    clusters.filter(({ centre }) => !isPlaced(centre)),
  );
  placeRecords(network, clusters, middle);
  placeOnRings(
    anchor,
    unplacedOf(newcomers).filter((node) => !ownerOf(network, node)),
    GUEST_RINGS,
  );
  placeContacts(network, newcomers);
  separate(newcomers, settled.filter(isShown), { padding: 6, passes: 3 });
  findRoom(network, newcomers);
}

/** For each newcomer. So many nodes times passes take some 5 ms, for which the page can't answer its user. */
const MOST_WORK = 4000;
/** So many of the nearest records make way for each newcomer. */
const MOST_MOVED = 40;

/** Moves these nodes until no line runs under a foreign one. Without room for that, those around them make way a little. */
function findRoom(network: Network, wanted: readonly NetworkNode[]): void {
  if (!wanted.length || !settlesAtOnce(network)) return;
  const { nodes, edges } = network;
  const passes = Math.min(MOST_PASSES, Math.ceil((MOST_WORK * wanted.length) / nodes.length));
  const places = nodes.map(({ x, y }) => ({ x, y }));
  if (clearLines(nodes, edges, { movable: wanted, passes, isTight: true })) return;
  for (const [index, { x, y }] of places.entries()) moveTo(nodes[index] as NetworkNode, x, y);
  const distanceTo = ({ x, y }: Point) => Math.min(...wanted.map((one) => Math.hypot(one.x - x, one.y - y)));
  const around = nodes
    .filter(({ type }) => type !== 'case')
    .map((node) => ({ node, distance: distanceTo(node) }))
    .sort((one, other) => one.distance - other.distance)
    .slice(0, MOST_MOVED * wanted.length)
    .map(({ node }) => node);
  // Half as many passes, since each takes longer.
  clearLines(nodes, edges, { movable: [...wanted, ...around], passes: passes / 2, isTight: true });
}

/** Moves the ends of links that were not in the old network, until these run under no foreign node. */
export function clearNewLinks(network: Network, old: Network): void {
  const known = new Set(old.edges.map(({ linkId }) => linkId));
  const ends = network.edges
    .filter(({ linkId }) => linkId && !known.has(linkId))
    .flatMap(({ source, target }) => [source, target])
    .filter(({ type }) => type !== 'case');
  // An expansion brings links along, and leaves everything else in its place.
  if (ends.every(({ id }) => old.nodeById.has(id))) findRoom(network, ends);
}

interface Cluster {
  readonly centre: NetworkNode;
  /** The records around the case that have no place yet. */
  readonly records: readonly NetworkNode[];
}

/** What a case takes once the simulation has drawn its edges to their length, however few they are. */
const footprintOf = ({ records }: Cluster): number =>
  Math.max(SMALLEST_FOOTPRINT, clusterRadius(records.length));

/** Each case gets its own records first, then their neighbours. One that several cases share goes to the first. */
function gatherClusters({ edgesAt }: Network, cases: readonly NetworkNode[]): readonly Cluster[] {
  const taken = new Set<NetworkNode>(cases);
  const takeNeighbours = (nodes: readonly NetworkNode[]): readonly NetworkNode[] =>
    nodes.flatMap((node) =>
      (edgesAt.get(node) ?? []).flatMap((edge) => {
        const other = otherEnd(edge, node);
        if (taken.has(other) || isPlaced(other)) return [];
        taken.add(other);
        return [other];
      }),
    );
  const own = cases.map((centre) => ({ centre, records: takeNeighbours([centre]) }));
  return own.map(({ centre, records }) => ({
    centre,
    records: sortNodes([...records, ...takeNeighbours(records)]),
  }));
}

/** Places each case's records around it, the first one away from the middle. */
function placeRecords(network: Network, clusters: readonly Cluster[], middle: Point): void {
  for (const { centre, records } of clusters) {
    const [across, down] = [centre.x - middle.x, centre.y - middle.y];
    const startAngle = Math.hypot(across, down) < 1 ? UPWARDS : Math.atan2(down, across);
    const alone = records.filter((node) => !ownerOf(network, node));
    const around = findAround(network, centre);
    if (settlesAtOnce(network) && around.length > alone.length) placeInGaps(centre, alone, around);
    else placeOnRings(centre, alone, RECORD_RINGS, { startAngle });
    const home = { x: centre.x, y: centre.y };
    for (const node of [centre, ...records]) node.home = home;
  }
}

/** The records of a case, and their neighbours, that have a place. */
function findAround({ edgesAt }: Network, centre: NetworkNode): readonly NetworkNode[] {
  const neighboursOf = (node: NetworkNode) => (edgesAt.get(node) ?? []).map((edge) => otherEnd(edge, node));
  const own = neighboursOf(centre);
  return [...new Set([...own, ...own.flatMap(neighboursOf)])].filter(
    (node) => node !== centre && isPlaced(node),
  );
}

/** Places each node in the widest gap between those around the centre, about as far away as the two beside it. */
function placeInGaps(centre: Point, nodes: readonly NetworkNode[], around: readonly Point[]): void {
  const seen = around.map(({ x, y }) => ({
    angle: Math.atan2(y - centre.y, x - centre.x),
    distance: Math.hypot(x - centre.x, y - centre.y),
  }));
  for (const node of nodes) {
    seen.sort((one, other) => one.angle - other.angle);
    const gaps = seen.map((one, index) => {
      const next = seen[index + 1] ?? seen[0] ?? one;
      const width = next.angle - one.angle + (index === seen.length - 1 ? 2 * Math.PI : 0);
      return { width, angle: one.angle + width / 2, distance: (one.distance + next.distance) / 2 };
    });
    const widest = gaps.reduce((one, other) => (other.width > one.width ? other : one));
    seen.push(widest);
    const { angle, distance } = widest;
    moveTo(node, centre.x + Math.cos(angle) * distance, centre.y + Math.sin(angle) * distance);
  }
}

/** Places new cases around everything that is there, side by side, beginning where the anchor is. */
function placeBeside(settled: readonly NetworkNode[], anchor: Point, clusters: readonly Cluster[]): void {
  const middle = middleOf(settled) ?? anchor;
  const inner = Math.max(0, ...settled.map(({ x, y }) => Math.hypot(x - middle.x, y - middle.y)));
  const footprint = Math.max(0, ...clusters.map(footprintOf));
  const towardsAnchor = Math.atan2(anchor.y - middle.y, anchor.x - middle.x);
  let radius = inner + footprint + GAP;
  let waiting = clusters;
  while (waiting.length) {
    const step = 2 * Math.asin((footprint + GAP / 2) / radius);
    const ring = waiting.slice(0, Math.floor((2 * Math.PI) / step));
    ring.forEach(({ centre }, index) => {
      // To the right and to the left in turn.
      const side = Math.ceil(index / 2) * (index % 2 ? 1 : -1);
      const angle = towardsAnchor + side * step;
      moveTo(centre, middle.x + Math.cos(angle) * radius, middle.y + Math.sin(angle) * radius);
    });
    waiting = waiting.slice(ring.length);
    radius += 2 * footprint + GAP;
  }
}

function middleOf(nodes: readonly Point[]): Point | null {
  if (!nodes.length) return null;
  const { left, right, top, bottom } = boxAround(nodes);
  return { x: (left + right) / 2, y: (top + bottom) / 2 };
}

/** Whether a layout can be read: not fallen together, and not so flat that everything would be tiny. */
export function looksHealthy(nodes: readonly Point[]): boolean {
  if (!nodes.every(isPlaced)) return false;
  if (nodes.length < 3) return true;
  const { left, right, top, bottom } = boxAround(nodes);
  const [shorter = 0, longer = 0] = [right - left, bottom - top].sort((one, other) => one - other);
  return shorter >= Math.min(150, 55 + 7 * nodes.length) && shorter >= 0.12 * longer;
}
