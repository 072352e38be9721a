import type { LaunchedBrowser } from './launch-browser.ts';
import { isAllowedMainNavigation } from './page-wall.ts';
import { WINDOW_LOOK } from './window-look.ts';

interface Target {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
}

/** Sets the window's background and size, and maximises it once the document has painted. */
export async function setUpWindowFrame(
  { connection, page, targetId }: LaunchedBrowser,
  documentPath: string,
): Promise<void> {
  const { width, height, backgroundColor } = WINDOW_LOOK;
  const found = connection.browser.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId });
  const reshape = async (bounds: object) => {
    const { windowId } = await found;
    await connection.browser.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {}); // Closed meanwhile.
  };
  await Promise.all([
    reshape({ width, height }),
    page.send('Emulation.setDefaultBackgroundColorOverride', { color: colorOf(backgroundColor) }),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
  ]);

  const onLifecycle = ({ name }: { name: string }) => {
    if (name !== 'firstPaint' && name !== 'load') return;
    page.off('Page.lifecycleEvent', onLifecycle);
    void reshape({ windowState: 'maximized' });
  };
  const onNavigated = ({ frame }: { frame: { url: string } }) => {
    if (!isAllowedMainNavigation(frame.url, documentPath)) return; // The blank start page may still be loading.
    page.off('Page.frameNavigated', onNavigated);
    page.on('Page.lifecycleEvent', onLifecycle);
  };
  page.on('Page.frameNavigated', onNavigated);
  // Back must not lead to the blank start page, nor to the empty page loaded after a crash.
  page.on('Page.loadEventFired', () => page.send('Page.resetNavigationHistory').catch(() => {}));
}

/** Closes and reports every other window that the browser opens, its developer tools included. */
export async function closeOtherWindows(
  { connection, page, targetId, devtools }: LaunchedBrowser,
  onDenied: (url: string) => void,
): Promise<void> {
  // The document's sandbox blocks `window.open` before a window exists, so only this event reports it.
  page.on('Page.windowOpen', ({ url }: { url: string }) => onDenied(url));
  const closing = new Set<string>();
  function closeIfForeign({ targetInfo: target }: { targetInfo: Target }): void {
    // Developer tools have the type "other", and may get their address only after they were created.
    const isForeign = target.url.startsWith('devtools://') ? !devtools : target.type === 'page';
    if (!isForeign || target.targetId === targetId || closing.has(target.targetId)) return;
    closing.add(target.targetId);
    onDenied(target.url);
    connection.browser.send('Target.closeTarget', { targetId: target.targetId }).catch(() => {}); // Already closed.
  }
  connection.browser.on('Target.targetCreated', closeIfForeign);
  connection.browser.on('Target.targetInfoChanged', closeIfForeign);
  await connection.browser.send('Target.setDiscoverTargets', { discover: true });
}

function colorOf(hex: string): object {
  const [r, g, b] = [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16));
  return { r, g, b };
}
