import { QelError } from '../shared/errors.ts';
import { type BrowserWindow, hasWindow, openWindow } from './browser-window.ts';
import { createChannels } from './channel-host.ts';
import { type BrowserOptions, type LaunchedBrowser, launchBrowser } from './launch-browser.ts';
import type { Shell } from './shell.ts';

export type Browser = Pick<Shell, 'channels' | 'windows' | 'focusedWindow' | 'createWindow' | 'close'>;

/**
 * Starts the browser, which shows a blank page until `createWindow`. That call rejects if the browser failed to start
 * or the user has already closed its window.
 */
export function startBrowser(options: BrowserOptions): Browser {
  const channels = createChannels();
  const browser = launchBrowser(options);
  browser.catch(() => {}); // `createWindow` reports the failure.
  let window: BrowserWindow | undefined;
  const openWindows = () => (window && !window.isClosed ? [window] : []);

  return {
    channels,
    get windows() {
      return openWindows();
    },
    get focusedWindow() {
      return openWindows().find(({ isFocused }) => isFocused);
    },
    async createWindow(windowOptions) {
      if (openWindows().length) throw new QelError('WINDOW_OPEN', 'The window is open already.');
      const running = await browser;
      try {
        window = await openWindow(running, windowOptions, channels);
        return window;
      } catch (cause) {
        if (!(await wasClosed(running))) throw cause;
        throw new QelError('WINDOW_CLOSED', 'The window was closed while it opened.', { cause });
      }
    },
    async close() {
      const running = await browser.catch(() => undefined); // A browser that never started needs no closing.
      await running?.connection.close();
    },
  };
}

/** Whether the user closed the window. A crashed browser has a non-zero exit code. */
const wasClosed = async (browser: LaunchedBrowser): Promise<boolean> =>
  !(await hasWindow(browser)) && (await browser.connection.close()) === 0;
