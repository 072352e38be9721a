import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import { messageOf } from '../shared/errors.ts';
import { targetPathKey } from '../utils/files/paths.ts';
import type { BrowserSession } from './browser-connection.ts';
import { ADDRESS_BLOCKED, addressBlocked } from './browser-policies.ts';
import { type Channels, replyWith, toJson } from './channel-host.ts';
import { watchConsole } from './console-notices.ts';
import { bringToFront } from './foreground.ts';
import type { LaunchedBrowser } from './launch-browser.ts';
import { watchForCrashes, watchForHangs } from './page-health.ts';
import { type IncomingMessage, openPageLink } from './page-link.ts';
import { buildPageWall } from './page-wall.ts';
import type { ShellWindow, WindowNotices, WindowOptions } from './shell.ts';
import { createSpellChecker } from './spelling/spell-checker.ts';
import { closeOtherWindows, setUpWindowFrame } from './window-frame.ts';
import { WINDOW_LOOK } from './window-look.ts';
import { buildWorkerWall } from './worker-wall.ts';

const CTRL = 2;
const EMPTY_PLAYERS = `for (const player of document.querySelectorAll('audio, video')) {
  player.removeAttribute('src');
  player.load();
}`;

export interface BrowserWindow extends ShellWindow {
  readonly isFocused: boolean;
}

/** Turns the browser's page into the application's window and starts to load its document. */
export async function openWindow(
  browser: LaunchedBrowser,
  options: WindowOptions,
  channels: Channels,
): Promise<BrowserWindow> {
  const { connection, page, targetId } = browser;
  const { documentPath, readMeta, answerMapRequest } = options;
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
    async releaseMedia() {
      await page.send('Runtime.evaluate', { expression: EMPTY_PLAYERS });
    },
    async focus() {
      await page.send('Page.bringToFront');
      if (process.platform === 'win32') await bringToFront(connection.pid);
    },
    async assertAllowed() {
      await loading;
      if (isForbidden) throw addressBlocked();
    },
    reload: load,
    async close() {
      if (!isClosed) await connection.browser.send('Target.closeTarget', { targetId });
      await connection.closed;
    },
  };

  const link = openPageLink(page, targetId, handleMessage);
  // The browser runs commands in order, so they can all be sent without waiting for each reply.
  const prepared = [
    link.opened,
    page.send('Page.enable'),
    watchConsole(page, (notice) => emit('console', notice)),
    buildPageWall(page, {
      documentPath,
      frame: targetId,
      isGranted: (path) => granted.has(targetPathKey(path)),
      answerMapRequest,
      admitDocument(next) {
        if (!link.consumeBridge()) {
          void load();
          return false;
        }
        emit('navigating', { url: next });
        granted.clear(); // The next document may belong to another user.
        return true;
      },
      onDenied: (denied) => emit('denied', { kind: 'navigation', url: denied }),
      onFailed: (failed, reason) => emit('loadFailed', { url: failed, reason }),
    }),
    buildWorkerWall(connection, page),
    // Offered files arrive as messages; a download would land in a folder of the browser's choice.
    connection.browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    closeOtherWindows(browser, (denied) => emit('denied', { kind: 'new-window', url: denied })),
    setUpWindowFrame(browser, documentPath),
    provideBridge(),
  ];

  page.on('Page.frameNavigated', ({ frame }: { frame: { id: string; url: string } }) => {
    if (frame.id === targetId) url = frame.url;
  });
  page.on('Page.javascriptDialogOpening', ({ type }: { type: string }) => {
    if (type !== 'beforeunload') return;
    // The page asks in its own words, instead of the browser.
    page.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
    window.send('window:held', undefined);
  });
  watchForCrashes(browser, (notice) => emit('crashed', notice), load);
  const stopHangWatch = watchForHangs(page, (notice) => emit(notice, undefined));
  connection.browser.on('Target.targetDestroyed', (gone: { targetId: string }) => {
    if (gone.targetId === targetId) void connection.close(); // On Windows the browser outlives its window.
  });
  void connection.closed.then((exitCode) => {
    isClosed = true;
    stopHangWatch();
    emit('closed', { exitCode });
  });
  await Promise.all(prepared);

  // Not awaited: the caller must be able to subscribe before the browser's next event arrives.
  loading = showDocument();
  return window;

  /** Loads are queued: two documents loading at once would share one bridge. */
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
      isForbidden = errorText === ADDRESS_BLOCKED;
      // ERR_ABORTED means that the page's wall refused the document, and the wall has reported that.
      if (errorText && errorText !== 'net::ERR_ABORTED') throw new Error(errorText);
    } catch (error) {
      if (await hasWindow(browser)) emit('loadFailed', { url: address, reason: messageOf(error) });
    }
  }

  function emit<Notice extends keyof WindowNotices>(notice: Notice, detail: WindowNotices[Notice]): void {
    notices.emit(notice, detail);
  }

  function handleMessage({ message, reply, pathOfFile }: IncomingMessage): void {
    switch (message.kind) {
      case 'request': {
        const { id, channel, payload } = message;
        reply(channels.answer(id, channel, payload, { window, frame: targetId, url }));
        break;
      }
      case 'path':
        // A file that was made in the page has no path.
        reply(replyWith(message.id, message.kind, () => pathOfFile(message.id).catch(() => '')));
        break;
      case 'spelling':
        reply(replyWith(message.id, message.kind, () => spellChecker.check(message.word)));
        break;
      case 'add-word':
        reply(replyWith(message.id, message.kind, () => spellChecker.add(message.word)));
        break;
      case 'paste':
        paste(page, message.isPlainText).catch(() => {}); // The window has closed.
        break;
      case 'focus':
        isFocused = message.isFocused;
        break;
      case 'file':
        emit('fileOffered', { title: message.title, name: message.name, text: message.text });
        break;
      case 'close':
        void window.close();
        break;
      case 'denied':
        emit('denied', { kind: 'navigation', url: message.url });
        break;
      case 'broken':
        emit('bridgeFailed', { message: message.message, stack: message.stack || null });
    }
  }
}

/** Whether the window still exists; the browser's process may outlive it by a moment. */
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
