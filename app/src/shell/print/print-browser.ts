import { setImmediate as nextTurn } from 'node:timers/promises';
import { QelError } from '../../shared/errors.ts';
import { BrowserConnection } from '../browser-connection.ts';
import { quietBrowserFlags } from '../browser-flags.ts';
import { findBrowser } from '../find-browser.ts';
import { reachPage } from '../launch-browser.ts';
import type { PicturePage, PicturePageOptions, PrintWindow } from '../shell.ts';
import { openPicturePage } from './picture-page.ts';
import { openPrintWindow } from './print-window.ts';

export interface PrintBrowser {
  openPrintWindow(): Promise<PrintWindow>;
  openPicturePage(options: PicturePageOptions): Promise<PicturePage>;
  /** Starts the browser early. */
  preparePrinting(): void;
  /** Ends the browser for good. Prints under way fail. */
  close(): Promise<void>;
}

/** Long enough for a report of a thousand pages on a slow computer. */
const PRINT_LIMIT_MS = 10 * 60_000;

/**
 * A second, headless browser, started on first need and again after a crash. It can't be the window's browser,
 * whose flags let a document read local files.
 */
export function createPrintBrowser(profileFolder: string, limitMs = PRINT_LIMIT_MS): PrintBrowser {
  let running: Promise<BrowserConnection> | undefined;
  let isClosed = false;

  function start(): Promise<BrowserConnection> {
    const starting = launch(profileFolder);
    const forget = () => {
      running = undefined;
    };
    starting.then(({ closed }) => closed).then(forget, forget);
    return starting;
  }

  function connect(): Promise<BrowserConnection> {
    if (isClosed) throw new QelError('QEL_PDF_PRINTER_CLOSED', 'The application is closing.');
    running ??= start();
    return running;
  }

  return {
    openPrintWindow: async () => openPrintWindow(await connect(), limitMs),
    openPicturePage: async (options) => openPicturePage(await connect(), options),
    preparePrinting() {
      if (!isClosed) running ??= start(); // The first print reports a failure.
    },
    async close() {
      isClosed = true;
      const connection = await running?.catch(() => undefined); // The print that started it reports the failure.
      await connection?.close();
    },
  };
}

async function launch(profileFolder: string): Promise<BrowserConnection> {
  const executable = findBrowser();
  const quietFlags = await quietBrowserFlags(profileFolder);
  await nextTurn(); // Starting a process takes the host 20 ms, in which it should do nothing else.
  const connection = new BrowserConnection(executable, [
    ...quietFlags,
    '--headless=new',
    '--disable-gpu',
    // Hinting fits letters to a screen's pixels, which spaces them unevenly on paper.
    '--font-render-hinting=none',
    // A frame in a process of its own would escape the page's ban on scripts and requests.
    '--disable-site-isolation-trials',
    'about:blank',
  ]);
  await nextTurn();
  if (!(await reachPage(connection))) {
    throw new QelError(
      'QEL_BROWSER_ENDED',
      `The browser that prints PDFs ended as soon as it had started: ${executable} (exit code ${await connection.closed}).`,
    );
  }
  // Only then does the browser report why a page has crashed.
  await connection.browser.send('Target.setDiscoverTargets', { discover: true });
  connection.browser.setMaxListeners(0); // Each open window listens for its own crash.
  return connection;
}
