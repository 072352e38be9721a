import { pathToFileURL } from 'node:url';
import { QelError } from '../../shared/errors.ts';
import { withTimeout } from '../../utils/flow.ts';
import type { BrowserConnection, BrowserSession } from '../browser-connection.ts';
import { ADDRESS_BLOCKED, addressBlocked } from '../browser-policies.ts';
import { isAllowedMainNavigation } from '../page-wall.ts';
import type { PrintSettings, PrintWindow } from '../shell.ts';
import { loadDocument, openPrivatePage } from './private-page.ts';
import { buildRenderSettlingScript } from './render-stability.ts';

const A4_INCHES = { paperWidth: 210 / 25.4, paperHeight: 297 / 25.4 };
/** In place of a missing template the browser would print the date and the file's address. */
const NO_TEMPLATE = '<span style="font-size:0"></span>';
/** Decoding larger messages would keep the host from answering. */
const CHUNK_BYTES = 256 * 1024;

/** Opens a hidden page that runs no script and loads nothing but the document it is asked to print, and its picture. */
export async function openPrintWindow(connection: BrowserConnection, limitMs: number): Promise<PrintWindow> {
  const window = await openPrivatePage(connection, { width: 900, height: 1200 });
  const { page, frame } = window;

  let wantedPath: string | undefined;
  let picturePath: string | undefined;
  page.on('Fetch.requestPaused', ({ requestId, frameId, resourceType, request }) => {
    const isDocument = resourceType === 'Document' && frameId === frame;
    const isWanted = isDocument && wantedPath && isAllowedMainNavigation(request.url, wantedPath);
    if (isWanted) wantedPath = undefined;
    const isPicture =
      resourceType === 'Image' && picturePath && isAllowedMainNavigation(request.url, picturePath);
    const passes = isWanted || isPicture;
    const answer = passes
      ? page.send('Fetch.continueRequest', { requestId })
      : page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    answer.catch(() => {}); // The page has gone, and its request with it.
  });

  async function render(htmlPath: string, settings: PrintSettings): Promise<Buffer> {
    await Promise.all([
      page.send('Page.enable'),
      page.send('Emulation.setScriptExecutionDisabled', { value: true }),
      page.send('Emulation.setEmulatedMedia', { media: 'print' }),
      page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
    ]);
    wantedPath = htmlPath;
    picturePath = settings.picture;
    const problem = await loadDocument(page, pathToFileURL(htmlPath).href);
    if (problem === ADDRESS_BLOCKED) throw addressBlocked();
    if (problem) {
      throw new QelError(
        'QEL_PDF_LOAD_FAILED',
        `The document could not be loaded for printing (${problem}).`,
      );
    }
    await page.send('Runtime.evaluate', { expression: buildRenderSettlingScript(), awaitPromise: true });
    return printDocument(page, settings);
  }

  return {
    get isClosed() {
      return window.isClosed;
    },
    print: (htmlPath, settings) =>
      withTimeout(
        window.untilCrash(render(htmlPath, settings), rendererGone),
        limitMs,
        'The PDF took too long to print and was stopped.',
      ),
    close: window.close,
  };
}

const rendererGone = (reason?: string, cause?: unknown): QelError =>
  new QelError(
    'QEL_PDF_RENDER_PROCESS_GONE',
    `PDF renderer stopped unexpectedly (${reason || 'unknown reason'}).`,
    { cause },
  );

/** Reads the PDF as a stream: a large one in a single message would break the pipe. */
async function printDocument(page: BrowserSession, settings: PrintSettings): Promise<Buffer> {
  const { landscape, headerTemplate, footerTemplate, isTagged, margins } = settings;
  const printing = page.send<{ stream: string }>('Page.printToPDF', {
    ...A4_INCHES,
    landscape,
    printBackground: true,
    displayHeaderFooter: Boolean(headerTemplate || footerTemplate),
    headerTemplate: headerTemplate || NO_TEMPLATE,
    footerTemplate: footerTemplate || NO_TEMPLATE,
    marginTop: margins.top,
    marginBottom: margins.bottom,
    marginLeft: margins.sides,
    marginRight: margins.sides,
    generateTaggedPDF: isTagged,
    generateDocumentOutline: isTagged,
    transferMode: 'ReturnAsStream',
  });
  // A renderer that runs out of memory makes the print fail before the browser reports its crash.
  const { stream: handle } = await printing.catch((error) => {
    throw rendererGone('printing failed', error);
  });
  const chunks: Buffer[] = [];
  for (let isAtEnd = false; !isAtEnd; ) {
    const chunk = await page.send<{ data: string; base64Encoded?: boolean; eof: boolean }>('IO.read', {
      handle,
      size: CHUNK_BYTES,
    });
    chunks.push(Buffer.from(chunk.data, chunk.base64Encoded ? 'base64' : 'utf8'));
    isAtEnd = chunk.eof;
  }
  await page.send('IO.close', { handle });
  return Buffer.concat(chunks);
}
