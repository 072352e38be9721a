import { readFile } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { QelError } from '../shared/errors.ts';
import { MAP_FOLDER } from '../shared/maps/map-fetch.ts';
import type { Html } from '../shared/reports/html.ts';
import type { PicturePage, PicturePageOptions, RequestHandler, Shell } from '../shell/shell.ts';
import { builtFile } from '../utils/build-folder.ts';
import { withTimeout } from '../utils/flow.ts';

export interface MapPageOptions extends Omit<PicturePageOptions, 'answerRequest'> {
  /** A document with the head and the map of `map-snapshot-runtime.ts`. It can refer to no file. */
  readonly html: Html;
  /** How long the basemap may take; 30 seconds unless given. */
  readonly mapWaitMs?: number;
}

/**
 * Shows a document with a basemap in a hidden, private page, and resolves once its map has been drawn. The caller takes
 * its pictures and closes it. Rejects with the page's own failure, or with QEL_MAP_RENDER_TIMEOUT; the page is closed
 * then.
 */
export type OpenMapPage = (options: MapPageOptions) => Promise<PicturePage>;

const TYPES: Readonly<Record<string, string>> = { '.js': 'text/javascript', '.css': 'text/css' };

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
  return async ({ html, mapWaitMs = 30_000, ...size }) => {
    const deadline = performance.now() + mapWaitMs;
    const page = await openPicturePage({ ...size, answerRequest });
    try {
      const outcome = page.evaluate(MAP_OUTCOME);
      const failure = await withTimeout(outcome, deadline - performance.now(), 'QEL_MAP_RENDER_TIMEOUT');
      if (failure) throw new QelError('QEL_MAP_RENDER_ERROR', String(failure));
      return page;
    } catch (error) {
      await page.close();
      throw error;
    }

    async function answerRequest(request: Request): Promise<Response> {
      const [folder, name = ''] = new URL(request.url).pathname.slice(1).split('/');
      if (!folder)
        return new Response(html.toString(), { headers: { 'Content-Type': 'text/html; charset=utf-8' } });
      if (folder === MAP_FOLDER) {
        const { method, headers } = request;
        return answerMapRequest(
          new Request(decodeURIComponent(decodeURIComponent(name)), { method, headers }),
        );
      }
      const type = TYPES[extname(name)];
      if (folder !== 'map-runtime' || !type) return new Response(null, { status: 404 });
      const file = await readFile(builtFile('renderer', 'map-runtime', basename(name)));
      return new Response(file, { headers: { 'Content-Type': type } });
    }
  };
}
