import type { Point } from '../../../src/shared/graph/geometry.ts';
import type { NetworkNode } from '../network.ts';
import { type Size, toScreen, type Viewport } from '../viewport.ts';
import type { MeasureText } from './captions.ts';
import { currentPalette, type Palette } from './palette.ts';

/** What every drawing function needs. All of them draw in layout pixels. */
export interface Stage {
  readonly painter: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
  readonly size: Size;
  readonly view: Viewport;
  readonly palette: Palette;
}

/** Below this scale, captions are shown only where they cover nothing. */
export const CAPTION_SCALE = 0.4;
/** However far the user zooms out, a node stays visible and can be hit. */
const SMALLEST_RADIUS = 2.5;
/** Cases and people stay larger than the files around them. */
const USUAL_RADIUS = 12;
const FULL_CIRCLE = 2 * Math.PI;

/** New nodes grow to their size. */
const GROWTH_MS = 400;

export const radiusOf = ({ radius }: NetworkNode, { scale }: Viewport): number =>
  Math.max(SMALLEST_RADIUS, (SMALLEST_RADIUS * radius) / USUAL_RADIUS, radius * scale);

/** How far a new node has grown, from 0 to 1. */
export const growthOf = ({ placedAt }: NetworkNode, now: number): number =>
  Math.min(1, (now - placedAt) / GROWTH_MS);

export function circle(painter: Stage['painter'], { x, y }: Point, radius: number): void {
  painter.beginPath();
  painter.arc(x, y, radius, 0, FULL_CIRCLE);
}

/** Whether anything within this many pixels of the place is on the canvas. */
export const isInView = ({ x, y }: Point, { width, height }: Size, margin: number): boolean =>
  x > -margin && y > -margin && x < width + margin && y < height + margin;

export const placeOf = (node: NetworkNode, { view }: Stage): Point => toScreen(view, node);

/** Widths at 100 pixels: measuring is slow, and widths grow with the size. */
const widths = new Map<string, number>();
const ruler = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D;

export const fontOf = (size: number, isBold: boolean): string =>
  `${isBold ? 600 : 400} ${size}px ${currentPalette().font}`;

export const measureText: MeasureText = (text, size, isBold) => {
  const key = `${isBold}${text}`;
  let width = widths.get(key);
  if (width === undefined) {
    ruler.font = fontOf(100, isBold);
    width = ruler.measureText(text).width;
    widths.set(key, width);
  }
  return (width * size) / 100;
};

/** Runs when a font has loaded, since texts were measured without it. */
export function forgetWidths(): void {
  widths.clear();
}
