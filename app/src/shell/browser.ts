import { QelError } from '../shared/errors.ts';
import { type BrowserWindow, openWindow } from './browser-window.ts';
import { createChannels } from './channel-host.ts';
import { type BrowserOptions, launchBrowser } from './launch-browser.ts';
import type { Shell } from './shell.ts';

export type Browser = Pick<Shell, 'channels' | 'windows' | 'focusedWindow' | 'createWindow' | 'close'>;

/**
 * Starts the browser at once, since that takes longest. It shows a plain page until `createWindow`, which also
 * tells when it could not start. A browser has one window; once that has closed, the next gets a new browser.
 */
export function startBrowser(options: BrowserOptions): Browser {
  const channels = createChannels();
  let browser = launchBrowser(options);
  browser.catch(() => {}); // `createWindow` tells.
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
      if ((await browser).connection.isClosed) browser = launchBrowser(options);
      window = await openWindow(await browser, windowOptions, channels);
      return window;
    },
    async close() {
      const running = await browser.catch(() => undefined); // One that could not start needs no end.
      await running?.connection.close();
    },
  };
}
