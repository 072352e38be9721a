/*
 * Joins the browser that shows the windows and the one that prints into a single `Shell`. Its own
 * state is small: the lock watches still to be stopped, and the abort signal shared by the files
 * on offer. A workstation lock ends those offers before the caller's listener hears of it.
 */
import { join } from 'node:path';
import { startBrowser } from './browser.ts';
import { openPath, revealPath } from './desktop.ts';
import { createPrintBrowser } from './print/print-browser.ts';
import { relaunchAtExit } from './relaunch.ts';
import { saveOfferedFile } from './save-offered-file.ts';
import type { Shell, SystemDialogs, Unsubscribe } from './shell.ts';
import { onWorkstationLocked } from './workstation-notices.ts';

export interface ShellOptions {
  /** No window on screen. */
  readonly headless: boolean;
  readonly devtools: boolean;
  readonly dialogs: SystemDialogs;
  /** The user's local folder, which holds the browser's profile. */
  readonly localFolder: string;
}

/** Starts the browser at once; `createWindow` rejects if that failed. */
export function openShell({ headless, devtools, dialogs, localFolder }: ShellOptions): Shell {
  const profileFolder = join(localFolder, 'session-data');
  const browser = startBrowser({ profileFolder, headless, devtools });
  const printBrowser = createPrintBrowser(join(localFolder, 'print-profile'));
  const watches: Unsubscribe[] = [];
  /** Aborted by a lock: whoever comes next could save the recovery codes that were offered to another user. */
  let offers = new AbortController();
  return {
    channels: browser.channels,
    dialogs,
    // A getter, so that callers see the browser's present windows and not those at the time of
    // opening.
    get windows() {
      return browser.windows;
    },
    get focusedWindow() {
      return browser.focusedWindow;
    },
    async createWindow(options) {
      const window = await browser.createWindow(options);
      // The signal is read at each offer: one kept from the window's creation would stay aborted
      // after the first lock.
      window.on('fileOffered', (file) => saveOfferedFile(file, dialogs, window, offers.signal));
      return window;
    },
    openPrintWindow: printBrowser.openPrintWindow,
    openPicturePage: printBrowser.openPicturePage,
    preparePrinting: printBrowser.preparePrinting,
    openPath: (path) => openPath(path),
    revealPath: (path) => revealPath(path),
    onWorkstationLocked(listener) {
      const stop = onWorkstationLocked(() => {
        offers.abort();
        // An aborted controller can't be reset, so later offers need a new one.
        offers = new AbortController();
        listener();
      });
      watches.push(stop);
      return stop;
    },
    relaunchAtExit,
    async close() {
      // A watch that its caller has stopped is still listed, so `stop` must bear a second call.
      for (const stop of watches) stop();
      await Promise.all([browser.close(), printBrowser.close()]);
    },
  };
}
