import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { messageOf, QelError } from '../shared/errors.ts';
import { targetPathKey } from '../utils/files/paths.ts';
import type { BrowserSession } from './browser-connection.ts';
import { type Channels, replyWith, toJson } from './channel-host.ts';
import { watchConsole } from './console-notices.ts';
import type { LaunchedBrowser } from './launch-browser.ts';
import { watchForCrashes, watchForHangs } from './page-health.ts';
import { type IncomingMessage, openPageLink } from './page-link.ts';
import { buildPageWall } from './page-wall.ts';
import type { ShellWindow, WindowNotices, WindowOptions } from './shell.ts';
import { createSpellChecker } from './spelling/spell-checker.ts';
import { dressWindow, keepOnlyWindow } from './window-frame.ts';
import { WINDOW_LOOK } from './window-look.ts';
import { buildWorkerWall } from './worker-wall.ts';

const CTRL = 2;

export interface BrowserWindow extends ShellWindow {
  readonly isFocused: boolean;
}

/** Makes the browser's page the application's window, and begins to load its document. */
export async function openWindow(
  browser: LaunchedBrowser,
  options: WindowOptions,
  channels: Channels,
): Promise<BrowserWindow> {
  const { connection, page, targetId } = browser;
  const { documentPath, readMeta } = options;
  const address = pathToFileURL(documentPath).href;
  const notices = new EventEmitter();
  const granted = new Set<string>();
  const spellChecker = createSpellChecker(browser.profileFolder);
  let url = address;
  let isClosed = false;
  let isFocused = false;
  let loading = Promise.resolve();
  let isForbidden = false;

  const window: BrowserWindow = {
    get isClosed() {
      return isClosed;
    },
    get isFocused() {
      return isFocused;
    },
    get url() {
      return url;
    },
    on(notice, listener) {
      notices.on(notice, listener);
      return () => notices.off(notice, listener);
    },
    send: (event, data) => link.send(toJson({ kind: 'notice', event, data })),
    grantFile: (path) => void granted.add(targetPathKey(path)),
    async focus() {
      await page.send('Page.bringToFront');
    },
    async assertAllowed() {
      await loading;
      if (!isForbidden) return;
      throw new QelError(
        'QEL_BROWSER_FORBIDDEN',
        `A policy of this computer keeps the browser from showing the window of ${APP_PRODUCT_NAME}. Ask your administrator to allow the browser to open ${documentPath}.`,
      );
    },
    reload: load,
    async close() {
      if (!isClosed) await connection.browser.send('Target.closeTarget', { targetId });
      await connection.closed;
    },
  };

  const link = openPageLink(page, targetId, handleMessage);
  // The browser takes orders one after the other; asking for all at once spares waiting for each answer.
  const prepared = [
    link.opened,
    page.send('Page.enable'),
    watchConsole(page, (notice) => tell('console', notice)),
    buildPageWall(page, {
      documentPath,
      frame: targetId,
      isGranted: (path) => granted.has(targetPathKey(path)),
      admitDocument(next) {
        if (!link.consumeBridge()) {
          load();
          return false;
        }
        tell('navigating', { url: next });
        granted.clear(); // The next document may belong to another user.
        return true;
      },
      onDenied: (denied) => tell('denied', { kind: 'navigation', url: denied }),
      onFailed: (failed, reason) => tell('loadFailed', { url: failed, reason }),
    }),
    buildWorkerWall(connection, page),
    // Files that the page offers come as letters; the browser would put them into a folder of its own choice.
    connection.browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    keepOnlyWindow(browser, (denied) => tell('denied', { kind: 'new-window', url: denied })),
    dressWindow(browser, address),
    provideBridge(),
  ];

  page.on('Page.frameNavigated', ({ frame }: { frame: { id: string; url: string } }) => {
    if (frame.id === targetId) url = frame.url;
  });
  watchForCrashes(browser, (notice) => tell('crashed', notice), load);
  const stopHangWatch = watchForHangs(page, (notice) => tell(notice, undefined));
  connection.browser.on('Target.targetDestroyed', (gone: { targetId: string }) => {
    if (gone.targetId === targetId) connection.close(); // Windows lets a browser live on without a window.
  });
  connection.closed.then((exitCode) => {
    isClosed = true;
    stopHangWatch();
    tell('closed', { exitCode });
  });
  await Promise.all(prepared);

  // Whoever waits for this window can subscribe in time: what happens next comes with the browser's next word.
  loading = showDocument();
  return window;

  /** One after the other: two documents at a time would share one bridge. */
  function load(): Promise<void> {
    loading = loading.then(() => showDocument(provideBridge()));
    return loading;
  }

  function provideBridge(): Promise<void> {
    return link.provideBridge({
      hostMeta: readMeta(),
      hostWindow: { ...WINDOW_LOOK, allowsDevtools: browser.devtools },
    });
  }

  async function showDocument(bridge = Promise.resolve()): Promise<void> {
    try {
      await bridge;
      const { errorText } = await page.send<{ errorText?: string }>('Page.navigate', { url: address });
      isForbidden = errorText === 'net::ERR_BLOCKED_BY_ADMINISTRATOR';
      // What our own wall refuses is aborted, and has been told there.
      if (errorText && errorText !== 'net::ERR_ABORTED') throw new Error(errorText);
    } catch (error) {
      if (await hasWindow(browser)) tell('loadFailed', { url: address, reason: messageOf(error) });
    }
  }

  function tell<Notice extends keyof WindowNotices>(notice: Notice, detail: WindowNotices[Notice]): void {
    notices.emit(notice, detail);
  }

  function handleMessage({ message, reply, pathOfFile }: IncomingMessage): void {
    switch (message.kind) {
      case 'request': {
        const { id, channel, payload } = message;
        channels.answer(id, channel, payload, { window, frame: targetId, url }).then(reply);
        break;
      }
      case 'path':
        // A file that was made in the page has no path.
        replyWith(message.id, message.kind, () => pathOfFile(message.id).catch(() => '')).then(reply);
        break;
      case 'spelling':
        replyWith(message.id, message.kind, () => spellChecker.check(message.word)).then(reply);
        break;
      case 'add-word':
        replyWith(message.id, message.kind, () => spellChecker.add(message.word)).then(reply);
        break;
      case 'paste':
        paste(page, message.isPlainText).catch(() => {}); // The window has closed.
        break;
      case 'focus':
        isFocused = message.isFocused;
        break;
      case 'file':
        tell('fileOffered', { title: message.title, name: message.name, text: message.text });
        break;
      case 'denied':
        tell('denied', { kind: 'navigation', url: message.url });
        break;
      case 'broken':
        tell('bridgeFailed', { message: message.message, stack: message.stack || null });
    }
  }
}

/** Whether the browser's window is still there; the browser may outlive it by a moment. */
export const hasWindow = ({ connection, targetId }: LaunchedBrowser): Promise<boolean> =>
  connection.browser.send('Target.getTargetInfo', { targetId }).then(
    () => true,
    () => false,
  );

/** Presses Ctrl+V in the page: unlike the clipboard API, a key press needs no permission. */
async function paste(page: BrowserSession, isPlainText: boolean): Promise<void> {
  const key = { key: 'v', code: 'KeyV', windowsVirtualKeyCode: 86, modifiers: CTRL };
  const commands = [isPlainText ? 'pasteAndMatchStyle' : 'paste'];
  await page.send('Input.dispatchKeyEvent', { ...key, type: 'rawKeyDown', commands });
  await page.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
}
