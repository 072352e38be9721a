/*
 * Opens a hidden page whose requests the caller's own function answers, then lets the caller run
 * expressions in it and take screenshots. Commands go through `ask`, so a crash or a close rejects
 * the pending ones with `pageGone`. The request listener is set before `load` turns interception
 * on and navigates, and the caller gets the page only after that load has finished. If it fails,
 * the page is closed before the error is passed on.
 */
import { QelError } from '../../shared/errors.ts';
import { withTimeout } from '../../utils/flow.ts';
import { answerRequest, type PausedRequest, refuseRequest } from '../answer-request.ts';
import type { BrowserConnection } from '../browser-connection.ts';
import { ADDRESS_BLOCKED, addressBlocked, PICTURE_ORIGIN } from '../browser-policies.ts';
import type { PicturePage, PicturePageOptions } from '../shell.ts';
import { loadDocument, nameForbidden, openPrivatePage } from './private-page.ts';

/**
 * The slash at the end matters: without it, `startsWith` would also accept a longer host name that
 * merely begins with the origin.
 */
const ADDRESS = `${PICTURE_ORIGIN}/`;
const LOAD_LIMIT_MS = 30_000;

interface Evaluation {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?: {
    readonly text: string;
    readonly exception?: { readonly description?: string };
  };
}

export async function openPicturePage(
  connection: BrowserConnection,
  { width, height, scale = 1, answerRequest: answer }: PicturePageOptions,
): Promise<PicturePage> {
  const window = await openPrivatePage(connection, { width, height });
  const { page, frame } = window;
  const ask = <Result>(method: string, params?: object): Promise<Result> =>
    window.untilCrash(page.send<Result>(method, params), pageGone);

  page.on('Fetch.requestPaused', (paused: PausedRequest) => {
    const { requestId, frameId, resourceType, request } = paused;
    // Documents pass only in the top frame, so an embedded frame stays empty even for an address
    // under the origin. Other resources pass from any frame.
    const isAllowed = request.url.startsWith(ADDRESS) && (resourceType !== 'Document' || frameId === frame);
    const answered = isAllowed
      ? answerRequest(page, paused, (init) => answer(new Request(request.url, init)))
      : refuseRequest(page, requestId);
    answered.catch(() => {}); // The page has gone, and its request with it.
  });

  async function load(): Promise<void> {
    // Interception must be confirmed before the navigation, or the first request could go out
    // unanswered by the listener.
    await Promise.all([
      ask('Page.enable'),
      ask('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      ask('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: scale, mobile: false }),
    ]);
    const problem = await window.untilCrash(loadDocument(page, ADDRESS), pageGone);
    if (problem === ADDRESS_BLOCKED) throw addressBlocked();
    if (problem)
      throw new QelError('QEL_PICTURE_LOAD_FAILED', `The picture's page could not be loaded (${problem}).`);
  }

  try {
    await withTimeout(load(), LOAD_LIMIT_MS, "The picture's page took too long to load.");
  } catch (error) {
    // After a timeout `load` may still be waiting for the browser; closing rejects its pending
    // commands.
    await window.close();
    throw await nameForbidden(connection, error);
  }

  return {
    async evaluate(expression) {
      const { result, exceptionDetails } = await ask<Evaluation>('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
    async takePicture(area, format = 'png', jpegQuality = 85) {
      // The size in pixels comes from the device scale factor set in `load`: at scale 2, an area
      // of 100 by 50 gives 200 by 100. A clip scale other than 1 would multiply that again.
      const { data } = await ask<{ data: string }>('Page.captureScreenshot', {
        format,
        ...(format === 'jpeg' && { quality: jpegQuality }),
        clip: { ...area, scale: 1 },
      });
      return Buffer.from(data, 'base64');
    },
    close: window.close,
  };
}

const pageGone = (reason?: string): QelError =>
  new QelError(
    'QEL_PICTURE_PROCESS_GONE',
    `The picture's page stopped unexpectedly (${reason || 'unknown reason'}).`,
  );
