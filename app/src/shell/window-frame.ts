import type { LaunchedBrowser } from './launch-browser.ts';
import { WINDOW_LOOK } from './window-look.ts';

interface Target {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
}

/** Gives the window its colour and size, and maximises it as soon as the document at this address has painted. */
export async function dressWindow(
  { connection, page, targetId }: LaunchedBrowser,
  address: string,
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
    reshape({ windowState: 'maximized' });
  };
  const onNavigated = ({ frame }: { frame: { url: string } }) => {
    if (frame.url !== address) return; // The plain page may arrive this late.
    page.off('Page.frameNavigated', onNavigated);
    page.on('Page.lifecycleEvent', onLifecycle);
  };
  page.on('Page.frameNavigated', onNavigated);
  // There's no way back: not to the plain page, nor to the empty one that follows a crash.
  page.on('Page.loadEventFired', () => page.send('Page.resetNavigationHistory').catch(() => {}));
}

/** Closes every other window that the browser opens, and tells of each that was wanted. */
export async function keepOnlyWindow(
  { connection, page, targetId, devtools }: LaunchedBrowser,
  onDenied: (url: string) => void,
): Promise<void> {
  // The document's own policy stops most of them before they exist.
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
