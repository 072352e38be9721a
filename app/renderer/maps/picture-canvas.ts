import type { LockedMapView } from '../../src/shared/maps/locked-view.ts';
import { el } from '../page/elements.ts';
import { BOLD, PLAIN } from './drawing/texts.ts';

/** The data that the host has put into the document of a picture; undefined if it shows something else. */
export function readPictureData<Data>(id: string): Data | undefined {
  const text = document.getElementById(id)?.textContent;
  return text ? JSON.parse(text) : undefined;
}

/** Returns what draws on the picture's canvas, in layout pixels. */
export function openPictureCanvas({ width, height }: LockedMapView): CanvasRenderingContext2D {
  const canvas = el<HTMLCanvasElement>('map-items');
  canvas.width = width * devicePixelRatio;
  canvas.height = height * devicePixelRatio;
  const painter = canvas.getContext('2d') as CanvasRenderingContext2D;
  painter.scale(devicePixelRatio, devicePixelRatio);
  return painter;
}

/** Loads the fonts that these texts need. On a canvas, a text is not drawn again when its font has loaded. */
export const loadFonts = (texts: readonly string[]): Promise<unknown> =>
  Promise.all([BOLD, PLAIN].map((font) => document.fonts.load(font, texts.join(''))));
