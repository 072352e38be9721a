import { writeFile } from 'node:fs/promises';
import type { PicturePage } from '../shell/shell.ts';
import { type PickedPath, throwIfAborted, vouchNotNamedByPage } from '../utils/files/index.ts';
import { withTimeout } from '../utils/flow.ts';
import { writeJoinedPng } from './join-png.ts';
import type { MapPageOptions, OpenMapPage } from './map-page.ts';

export interface MapCapture extends MapPageOptions {
  /** Where the PNG goes; the name must be free. */
  readonly path: string;
  readonly signal?: AbortSignal | undefined;
}

/** Each strip arrives in one message, which the host has to decode. */
const STRIP_PIXELS = 2 * 1024 * 1024;
/** Strips of a multiple of 8 rows give exactly the pixels of the whole, at any scale in eighths. */
const ROWS = 8;
const STRIP_LIMIT_MS = 60_000;

/** Draws a map in a hidden page and writes a picture of it. Returns its path, as that of a file of the host's own. */
export async function captureHtmlSnapshot(
  openMapPage: OpenMapPage,
  { path, signal, ...options }: MapCapture,
): Promise<PickedPath> {
  const page = await openMapPage(options);
  let pictures: readonly Buffer[];
  try {
    pictures = await takeStrips(page, options, signal);
  } finally {
    await page.close();
  }
  const [only, ...others] = pictures;
  if (only && !others.length) await writeFile(path, only, { flag: 'wx' });
  else await writeJoinedPng(path, pictures);
  return vouchNotNamedByPage(path);
}

async function takeStrips(
  page: PicturePage,
  { width, height, scale = 1 }: MapPageOptions,
  signal: AbortSignal | undefined,
): Promise<readonly Buffer[]> {
  const rows = ROWS * Math.max(1, Math.floor(STRIP_PIXELS / (width * scale * scale * ROWS)));
  const pictures: Buffer[] = [];
  for (let y = 0; y < height; y += rows) {
    throwIfAborted(signal, 'The map picture was canceled.');
    const strip = page.takePicture({ x: 0, y, width, height: Math.min(rows, height - y) });
    pictures.push(await withTimeout(strip, STRIP_LIMIT_MS, 'Map snapshot timeout'));
  }
  return pictures;
}
