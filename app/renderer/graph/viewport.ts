import { type Box, joinBoxes, NOWHERE, type Point } from '../../src/shared/graph/geometry.ts';

/** Which part of the world is on screen: a place in the world is at `place * scale + (x, y)` on the canvas. */
export interface Viewport {
  readonly x: number;
  readonly y: number;
  readonly scale: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** Whether the box lies on the canvas as a whole. */
export const isInside = ({ left, right, top, bottom }: Box, { width, height }: Size): boolean =>
  left >= 0 && top >= 0 && right <= width && bottom <= height;

export const UNMOVED: Viewport = { x: 0, y: 0, scale: 1 };

/** How far the wheel zooms, or until a large network fits. */
const SMALLEST_SCALE = 0.2;
const LARGEST_SCALE = 3;
const ZOOM_IN = 1.14;
const ZOOM_OUT = 0.88;

export const toScreen = ({ x, y, scale }: Viewport, place: Point): Point => ({
  x: place.x * scale + x,
  y: place.y * scale + y,
});

export const toWorld = ({ x, y, scale }: Viewport, at: Point): Point => ({
  x: (at.x - x) / scale,
  y: (at.y - y) / scale,
});

/** Zooms by steps of the wheel. What is under the pointer stays there. `fitted` is the scale that shows everything. */
export function zoomAt(view: Viewport, steps: number, at: Point, fitted: number): Viewport {
  // A limit never moves the scale against the wheel, also where the view lies beyond it.
  const scale =
    steps > 0
      ? Math.min(view.scale * ZOOM_IN ** steps, Math.max(LARGEST_SCALE, view.scale))
      : Math.max(view.scale * ZOOM_OUT ** -steps, Math.min(SMALLEST_SCALE, fitted, view.scale));
  if (scale === view.scale) return view;
  const change = scale / view.scale;
  return { scale, x: at.x - change * (at.x - view.x), y: at.y - change * (at.y - view.y) };
}

/** Centres the view on a place, at a scale at which the captions can be read. */
export function centreOn(place: Point, { width, height }: Size, wanted: number): Viewport {
  const scale = Math.min(1.35, Math.max(0.7, wanted));
  return { scale, x: width / 2 - place.x * scale, y: height / 2 - place.y * scale };
}

const LARGEST_FITTED_SCALE = 1.5;
/** Around the nodes, and around everything that is drawn with them. */
const INSET = 80;
const MARGIN = 16;

/** Shows all nodes, as large as they fit. `boxOf` returns what is drawn for a node at a place on the canvas. */
export function fitAll<Node extends Point>(
  nodes: readonly Node[],
  { width, height }: Size,
  boxOf: (node: Node, at: Point, scale: number) => Box,
): Viewport {
  const drawnAt = (scale: number): Box =>
    joinBoxes(nodes.map((node) => boxOf(node, { x: node.x * scale, y: node.y * scale }, scale)));
  const places = boxAround(nodes);
  let scale = Math.min(shareOf(places, width - 2 * INSET, height - 2 * INSET), LARGEST_FITTED_SCALE);
  if (nodes.length === 1) scale = 1;
  let drawn = drawnAt(scale);
  // Captions hardly shrink with the scale, so smaller ones are tried until everything fits.
  for (let tries = 0; tries < 8; tries++) {
    const share = shareOf(drawn, width - 2 * MARGIN, height - 2 * MARGIN);
    if (share >= 1 || nodes.length === 1) break;
    scale *= Math.min(share, 0.95);
    drawn = drawnAt(scale);
  }
  return {
    scale,
    x: (width - drawn.left - drawn.right) / 2,
    y: (height - drawn.top - drawn.bottom) / 2,
  };
}

/** How many times larger the box may be to fill the room. */
const shareOf = ({ left, right, top, bottom }: Box, width: number, height: number): number =>
  Math.max(1e-3, Math.min(width / (right - left), height / (bottom - top)));

export function boxAround(places: readonly Point[]): Box {
  let { left, right, top, bottom } = NOWHERE;
  for (const { x, y } of places) {
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
  }
  return { left, right, top, bottom };
}
