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
/** Measuring is slow, and the same texts are drawn in each frame. */
const fitted = new Map<string, FittedText>();

// A text that was measured before its font had loaded has another width.
document.fonts.addEventListener('loadingdone', () => fitted.clear());

/** The text on one line, cut where it would be wider than this. */
export function fitText(given: string, font: string, maxWidth: number): FittedText {
  const key = `${font}${maxWidth}${given}`;
  let found = fitted.get(key);
  if (!found) {
    ruler.font = font;
    found = cutToWidth(showHiddenControls(given.trim().replace(/\s+/g, ' ')), maxWidth);
    fitted.set(key, found);
  }
  return found;
}

function cutToWidth(whole: string, maxWidth: number): FittedText {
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
