import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { codeOf, messageOf, QelError } from '../shared/errors.ts';
import { MAP_FOLDER } from '../shared/maps/map-fetch.ts';
import type { Html } from '../shared/reports/html.ts';
import type { PicturePage, PicturePageOptions, RequestHandler, Shell } from '../shell/shell.ts';
import { builtFile } from '../utils/build-folder.ts';
import { withTimeout } from '../utils/flow.ts';

export interface MapPageOptions extends Omit<PicturePageOptions, 'answerRequest'> {
  /** A document with the head and the map of `map-snapshot-runtime.ts`. It can refer to no file. */
  readonly html: Html;
  /** An image for the document's scripts, which fetch it in parts: `plan/0`, `plan/1` and so on, until one is empty. */
  readonly planImage?: Uint8Array | undefined;
  /** How long the basemap may take once the page has loaded. By default, it depends on the scale. */
  readonly mapWaitMs?: number;
}

/**
 * Shows a document with a basemap in a hidden, private page, and resolves once its map has been drawn. The caller takes
 * its pictures and closes it. Rejects with the page's own failure, or with QEL_MAP_RENDER_TIMEOUT; the page is closed
 * then.
 */
export type OpenMapPage = (options: MapPageOptions) => Promise<PicturePage>;

/** Whether only the map is to blame, and a picture without it may succeed. */
export const isMapFailure = (error: unknown): boolean =>
  codeOf(error) === 'QEL_MAP_RENDER_ERROR' || messageOf(error) === 'QEL_MAP_RENDER_TIMEOUT';

/** The application's own files that a document can refer to. The map runtime lies beside the page. */
const OWN_FILE = /^(map-runtime\/[\w-]+\.(?:js|css)|assets\/map-markers\/[\w-]+\.png|print-fonts\.css)$/;
const TYPES: Readonly<Record<string, string>> = {
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.png': 'image/png',
};
/** For a map at scale 1. A larger one gets more time: without a graphics card, the drawing takes longer with its pixels. */
const MAP_LIMIT_MS = 30_000;
/** A large image in a single message would keep the host busy. */
const PART_BYTES = 256 * 1024;

/** Resolves in the page with the text of its first failure, or '' once the map has been drawn. */
const MAP_OUTCOME = `new Promise((done) => {
  const look = () => {
    if (!globalThis.__qelMapExportExpected) done('QEL_MAP_RUNTIME_UNAVAILABLE');
    else if (__qelMapExportError || __qelMapExportReady) done(__qelMapExportError);
    else setTimeout(look, 25);
  };
  look();
})`;

export function createMapPages(
  { openPicturePage }: Pick<Shell, 'openPicturePage'>,
  answerMapRequest: RequestHandler,
): OpenMapPage {
  return async ({ html, planImage, mapWaitMs, ...size }) => {
    const limitMs = mapWaitMs ?? MAP_LIMIT_MS * Math.max(1, size.scale ?? 1);
    const page = await openPicturePage({ ...size, answerRequest });
    try {
      const failure = await withTimeout(page.evaluate(MAP_OUTCOME), limitMs, 'QEL_MAP_RENDER_TIMEOUT');
      if (failure) throw new QelError('QEL_MAP_RENDER_ERROR', String(failure));
      return page;
    } catch (error) {
      await page.close();
      throw error;
    }

    async function answerRequest(request: Request): Promise<Response> {
      const path = new URL(request.url).pathname.slice(1);
      const [folder, name = ''] = path.split('/');
      if (!path)
        return new Response(html.toString(), { headers: { 'Content-Type': 'text/html; charset=utf-8' } });
      if (folder === MAP_FOLDER) {
        const { method, headers } = request;
        return answerMapRequest(
          new Request(decodeURIComponent(decodeURIComponent(name)), { method, headers }),
        );
      }
      if (folder === 'plan') {
        const start = Number(name) * PART_BYTES;
        return new Response(planImage?.slice(start, start + PART_BYTES) ?? null);
      }
      if (!OWN_FILE.test(path)) return new Response(null, { status: 404 });
      const file = await readFile(builtFile(...(folder === 'map-runtime' ? ['renderer'] : []), path));
      return new Response(file, { headers: { 'Content-Type': TYPES[extname(path)] ?? '' } });
    }
  };
}
