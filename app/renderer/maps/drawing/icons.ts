import { createEvent } from '../../page/event.ts';

const images = new Map<string, HTMLImageElement>();
/** The icons at the sizes in which they are drawn: scaling a large image for each pin would take most of a frame. */
const scaled = new Map<string, ImageBitmap>();
const arrived = createEvent();

/** Runs when an icon that was asked for has loaded. */
export const onIconLoaded = arrived.on;

/** The image for a square of this size in layout pixels; undefined until it has loaded. */
export function iconOf(
  url: string,
  size: number,
  density: number = devicePixelRatio,
): ImageBitmap | undefined {
  const pixels = Math.ceil(size * density);
  const key = `${pixels} ${url}`;
  const found = scaled.get(key);
  if (found) return found;
  const image = images.get(url) ?? load(url);
  if (!image.complete || !image.naturalWidth) return undefined;
  const canvas = new OffscreenCanvas(pixels, pixels);
  const painter = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
  painter.imageSmoothingQuality = 'high';
  painter.drawImage(image, 0, 0, pixels, pixels);
  const icon = canvas.transferToImageBitmap();
  scaled.set(key, icon);
  return icon;
}

/** Resolves once these icons can be drawn, and rejects if one can't be loaded. */
export async function loadIcons(urls: readonly string[]): Promise<void> {
  await Promise.all([...new Set(urls)].map((url) => (images.get(url) ?? load(url)).decode()));
}

function load(url: string): HTMLImageElement {
  const image = new Image();
  image.onload = () => arrived.emit();
  image.src = url;
  images.set(url, image);
  return image;
}
