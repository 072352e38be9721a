import type { Box, Point } from '../../src/shared/graph/geometry.ts';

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

export const UNMOVED: Viewport = { x: 0, y: 0, scale: 1 };

/** How far the wheel zooms. A large network is fitted below this. */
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

/** Zooms by steps of the wheel. What is under the pointer stays there. */
export function zoomAt(view: Viewport, steps: number, at: Point): Viewport {
  // A limit never moves the scale against the wheel, also where a fitted network lies beyond it.
  const scale =
    steps > 0
      ? Math.min(view.scale * ZOOM_IN ** steps, Math.max(LARGEST_SCALE, view.scale))
      : Math.max(view.scale * ZOOM_OUT ** -steps, Math.min(SMALLEST_SCALE, view.scale));
  const change = scale / view.scale;
  return { scale, x: at.x - change * (at.x - view.x), y: at.y - change * (at.y - view.y) };
}

/** Centres the view on a place, at a scale at which the captions can be read. */
export function centreOn(place: Point, { width, height }: Size, wanted: number): Viewport {
  const scale = Math.min(1.35, Math.max(0.7, wanted));
  return { scale, x: width / 2 - place.x * scale, y: height / 2 - place.y * scale };
}

export const boxAround = (points: readonly Point[], margin = 0): Box =>
  points.reduce<Box>(
    (box, { x, y }) => ({
      left: Math.min(box.left, x - margin),
      right: Math.max(box.right, x + margin),
      top: Math.min(box.top, y - margin),
      bottom: Math.max(box.bottom, y + margin),
    }),
    { left: Infinity, right: -Infinity, top: Infinity, bottom: -Infinity },
  );
