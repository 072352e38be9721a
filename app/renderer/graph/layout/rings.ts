import type { Point } from '../../../src/shared/graph/geometry.ts';
import type { NetworkNode } from '../network.ts';

/** Concentric rings. The lists name the inner ones; further out, each ring is larger by the same step. */
interface Rings {
  readonly capacities: readonly number[];
  readonly radii: readonly number[];
  /** The distance to keep between neighbours on a ring. */
  readonly spacing: number;
}

export const CASE_RINGS: Rings = { capacities: [8, 14, 20], radii: [230, 390, 560], spacing: 150 };
export const RECORD_RINGS: Rings = {
  capacities: [6, 10, 14, 18],
  radii: [125, 205, 295, 390],
  spacing: 90,
};

const CAPACITY_STEP = 6;
const RADIUS_STEP = 170;
/** Room for the nodes on the outermost ring. */
const RIM = 34;
const GAP_BETWEEN_CLUSTERS = 60;

export const UPWARDS = -Math.PI / 2;

function extend(list: readonly number[], ring: number, step: number): number {
  const last = list.length - 1;
  return (list[ring] ?? list[last] ?? 0) + Math.max(0, ring - last) * step;
}

interface Ring {
  readonly start: number;
  readonly end: number;
  readonly radius: number;
}

/** `footprints`: the radius that each item needs around itself. */
function* fillRings(count: number, rings: Rings, footprints: readonly number[] = []): Generator<Ring> {
  for (let ring = 0, start = 0; start < count; ring++) {
    const end = Math.min(count, start + extend(rings.capacities, ring, CAPACITY_STEP));
    const widest = Math.max(0, ...footprints.slice(start, end));
    const spacing = widest ? Math.max(rings.spacing, 2 * widest + GAP_BETWEEN_CLUSTERS) : rings.spacing;
    const radius = Math.max(
      extend(rings.radii, ring, RADIUS_STEP),
      ((end - start) * spacing) / (2 * Math.PI),
    );
    yield { start, end, radius };
    start = end;
  }
}

/** The radius of the circle that holds this many records around their case. */
export function clusterRadius(count: number): number {
  let outermost = -RIM;
  for (const { radius } of fillRings(count, RECORD_RINGS)) outermost = radius;
  return outermost + RIM;
}

interface Placing {
  readonly startAngle?: number;
  readonly footprints?: readonly number[];
}

export const isPlaced = ({ x, y }: Point): boolean => Number.isFinite(x) && Number.isFinite(y);

export function moveTo(node: NetworkNode, x: number, y: number): void {
  node.x = x;
  node.y = y;
  node.vx = node.vy = 0;
}

/** Places the nodes on rings around the centre. One that has a place takes its slot, but stays where it is. */
export function placeOnRings(
  centre: Point,
  nodes: readonly NetworkNode[],
  rings: Rings,
  { startAngle = UPWARDS, footprints }: Placing = {},
): void {
  let isOdd = false;
  for (const { start, end, radius } of fillRings(nodes.length, rings, footprints)) {
    const step = (2 * Math.PI) / (end - start);
    nodes.slice(start, end).forEach((node, index) => {
      if (isPlaced(node)) return;
      const angle = startAngle + (index + (isOdd ? 0.5 : 0)) * step;
      moveTo(node, centre.x + Math.cos(angle) * radius, centre.y + Math.sin(angle) * radius);
    });
    isOdd = !isOdd;
  }
}
