import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { cutText } from '../../../src/shared/graph/captions.ts';
import type { PixelPoint } from '../../../src/shared/maps/projection.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { INK, PAPER } from './colors.ts';

export type Painter = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

interface FittedText {
  readonly text: string;
  readonly width: number;
}

export const TEXT_SIZE = 12;
const RIM = 4;
const FAMILY = '"IBM Plex Sans", "Segoe UI", system-ui, sans-serif';
export const BOLD = `600 ${TEXT_SIZE}px ${FAMILY}`;
export const PLAIN = `500 ${TEXT_SIZE}px ${FAMILY}`;

const ruler = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D;

/**
 * Lays out an item's texts once instead of in each frame. An item that has changed is another object, and a text that was
 * measured before its font had loaded has another width.
 */
export function oncePerItem<Texts>(layOut: (item: MapItem) => Texts): (item: MapItem) => Texts {
  let known = new WeakMap<MapItem, Texts>();
  document.fonts.addEventListener('loadingdone', () => {
    known = new WeakMap();
  });
  return (item) => {
    const texts = known.get(item) ?? layOut(item);
    known.set(item, texts);
    return texts;
  };
}

/** The text on one line, cut where it would be wider than this. */
export function fitText(given: string, font: string, maxWidth: number): FittedText {
  const whole = showHiddenControls(given.trim().replace(/\s+/g, ' '));
  ruler.font = font;
  const widthOf = (text: string) => ruler.measureText(text).width;
  const width = widthOf(whole);
  if (width <= maxWidth) return { text: whole, width };
  let [fits, tooLong] = [0, whole.length];
  while (tooLong - fits > 1) {
    const middle = Math.floor((fits + tooLong) / 2);
    if (widthOf(`${cutText(whole, middle)}…`) <= maxWidth) fits = middle;
    else tooLong = middle;
  }
  const text = `${cutText(whole, fits).trimEnd()}…`;
  return { text, width: widthOf(text) };
}

/** White on a dark rim, which can be read on every ground. `at` is the middle of the baseline. */
export function drawText(painter: Painter, text: string, at: PixelPoint, font = BOLD): void {
  painter.font = font;
  painter.textAlign = 'center';
  painter.lineJoin = 'round';
  painter.lineWidth = RIM;
  painter.strokeStyle = INK;
  painter.strokeText(text, at.x, at.y);
  painter.fillStyle = PAPER;
  painter.fillText(text, at.x, at.y);
}
