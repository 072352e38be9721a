import { readFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { messageOf } from '../shared/errors.ts';
import { isDescendantPath, targetPathKey } from '../utils/files/paths.ts';
import type { BrowserSession } from './browser-connection.ts';

interface PausedRequest {
  readonly requestId: string;
  readonly frameId: string;
  readonly resourceType: string;
  readonly request: { readonly url: string };
}

export interface WallOptions {
  /** The application's document, and the only frame that may load it. */
  readonly documentPath: string;
  readonly frame: string;
  /** Whether the host has granted this file to the page as an image, audio or video. */
  readonly isGranted: (path: string) => boolean;
  /** Whether the document may load now. */
  readonly admitDocument: (url: string) => boolean;
  readonly onDenied: (url: string) => void;
  readonly onFailed: (url: string, reason: string) => void;
}

/**
 * Stops what never reaches the request filter: new windows, downloads, and workers started from a file outside the
 * page's folder. `'self'` wouldn't do for workers: on a `file:` page it matches every file.
 */
function documentPolicy(pageFolder: string): string {
  const path = pathToFileURL(pageFolder).pathname.replace(/[;,]/g, encodeURIComponent);
  return `sandbox allow-scripts allow-same-origin allow-forms allow-modals; worker-src file://*${path}/`;
}

/** Filters every request of the page: only its own files and granted media pass. */
export async function buildPageWall(page: BrowserSession, options: WallOptions): Promise<void> {
  const { documentPath, frame, isGranted, admitDocument, onDenied, onFailed } = options;
  const home = dirname(resolve(documentPath));

  page.on('Fetch.requestPaused', (paused: PausedRequest) => {
    answer(paused).catch(() => {}); // The page has closed, and the request with it.
  });
  await page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });

  async function answer(paused: PausedRequest): Promise<unknown> {
    const { requestId, frameId, resourceType, request } = paused;
    if (resourceType === 'Document') {
      if (frameId !== frame) return refuse(requestId);
      if (isAllowedMainNavigation(request.url, documentPath)) return answerDocument(requestId, request.url);
      onDenied(request.url);
      return refuse(requestId);
    }
    const path = pathOf(request.url);
    const isMedia = resourceType === 'Image' || resourceType === 'Media';
    const passes = path && (isDescendantPath(home, path) || (isMedia && isGranted(path)));
    return passes ? page.send('Fetch.continueRequest', { requestId }) : refuse(requestId);
  }

  async function answerDocument(requestId: string, url: string): Promise<unknown> {
    const document = admitDocument(url) && (await readDocument(url));
    if (!document) return refuse(requestId);
    return page.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: [
        { name: 'Content-Type', value: 'text/html; charset=utf-8' },
        { name: 'Content-Security-Policy', value: documentPolicy(home) },
      ],
      body: document.toString('base64'),
    });
  }

  const readDocument = (url: string): Promise<Buffer | undefined> =>
    readFile(documentPath).catch((error) => {
      onFailed(url, messageOf(error));
      return undefined;
    });

  /** `Aborted` leaves the page as it is; `BlockedByClient` would replace it with an error page. */
  const refuse = (requestId: string) => page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
}

/** Whether the window may navigate to this URL: only to its own document, with any fragment and no query. */
export function isAllowedMainNavigation(targetUrl: string, allowedFilePath: string): boolean {
  const hasQuery = URL.canParse(targetUrl) && new URL(targetUrl).search !== '';
  return !hasQuery && targetPathKey(pathOf(targetUrl)) === targetPathKey(resolve(allowedFilePath));
}

/** The path of a `file:` URL, or '' for any other URL. */
function pathOf(url: string): string {
  try {
    return fileURLToPath(url);
  } catch {
    return '';
  }
}
