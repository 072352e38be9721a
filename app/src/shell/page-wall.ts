import { readFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { messageOf } from '../shared/errors.ts';
import { MAP_FOLDER } from '../shared/maps/map-fetch.ts';
import { MARKER_FOLDER } from '../shared/maps/markers.ts';
import { isDescendantPath, targetPathKey } from '../utils/files/paths.ts';
import { answerRequest, type PausedRequest, refuseRequest } from './answer-request.ts';
import type { BrowserSession } from './browser-connection.ts';
import type { RequestHandler } from './shell.ts';

export interface WallOptions {
  /** The application's document, and the only frame that may load it. */
  readonly documentPath: string;
  readonly frame: string;
  /** Whether the host has granted this file to the page as an image, audio or video. */
  readonly isGranted: (path: string) => boolean;
  /** Answers the page's requests for `qel-map:` addresses. */
  readonly answerMapRequest: RequestHandler;
  /** Whether the document may load now. */
  readonly admitDocument: (url: string) => boolean;
  readonly onDenied: (url: string) => void;
  readonly onFailed: (url: string, reason: string) => void;
}

/**
 * Stops what never reaches the request filter: new windows, downloads, and workers started from a file. A worker starts
 * from a blob, which holds what the page has read.
 */
const DOCUMENT_POLICY = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals; worker-src blob:';

/** Of what a browser offers to pages, ours uses only the writing of text to the clipboard. */
const PERMISSIONS_POLICY = [
  'camera',
  'clipboard-read',
  'display-capture',
  'geolocation',
  'idle-detection',
  'local-fonts',
  'microphone',
  'midi',
  'window-management',
]
  .map((feature) => `${feature}=()`)
  .join(', ');

/** Filters every request of the page: only its own files and granted media pass. */
export async function buildPageWall(page: BrowserSession, options: WallOptions): Promise<void> {
  const { documentPath, frame, isGranted, answerMapRequest, admitDocument, onDenied, onFailed } = options;
  const home = dirname(resolve(documentPath));
  const mapFolder = join(home, MAP_FOLDER);
  const markerFolder = resolve(home, MARKER_FOLDER);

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
    if (!path) return refuse(requestId);
    if (isDescendantPath(mapFolder, path)) {
      return resourceType === 'XHR' || resourceType === 'Fetch' ? answerMap(paused, path) : refuse(requestId);
    }
    const isMedia = resourceType === 'Image' || resourceType === 'Media';
    const passes =
      isDescendantPath(home, path) || (isMedia && (isDescendantPath(markerFolder, path) || isGranted(path)));
    return passes ? page.send('Fetch.continueRequest', { requestId }) : refuse(requestId);
  }

  const answerMap = (paused: PausedRequest, path: string): Promise<unknown> =>
    answerRequest(page, paused, async (init) =>
      answerMapRequest(new Request(decodeURIComponent(basename(path)), init)),
    );

  async function answerDocument(requestId: string, url: string): Promise<unknown> {
    const document = admitDocument(url) && (await readDocument(url));
    if (!document) return refuse(requestId);
    return page.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: [
        { name: 'Content-Type', value: 'text/html; charset=utf-8' },
        { name: 'Content-Security-Policy', value: DOCUMENT_POLICY },
        { name: 'Permissions-Policy', value: PERMISSIONS_POLICY },
      ],
      body: document.toString('base64'),
    });
  }

  const readDocument = (url: string): Promise<Buffer | undefined> =>
    readFile(documentPath).catch((error) => {
      onFailed(url, messageOf(error));
      return undefined;
    });

  const refuse = (requestId: string) => refuseRequest(page, requestId);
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
