import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserSession } from './browser-connection.ts';
import type { LaunchedBrowser } from './launch-browser.ts';
import type { WindowNotices } from './shell.ts';

interface Crash {
  readonly targetId: string;
  readonly status: string;
  readonly errorCode: number;
}

/** The least time between reloads of a page that keeps crashing. */
const RELOAD_INTERVAL_MS = 5000;

/** Reports a crash of the page's process, then reloads the page. */
export function watchForCrashes(
  { connection, page, targetId }: LaunchedBrowser,
  report: (notice: WindowNotices['crashed']) => void,
  load: () => Promise<void>,
): void {
  let earliest = 0;

  async function reloadAfterCrash(): Promise<void> {
    const delay = Math.max(0, earliest - performance.now());
    earliest = performance.now() + delay + RELOAD_INTERVAL_MS;
    await sleep(delay);
    await page.send('Page.navigate', { url: 'about:blank' }); // The bridge can only be registered in a live process.
    await load();
  }

  connection.browser.on('Target.targetCrashed', (crash: Crash) => {
    if (crash.targetId !== targetId) return;
    report({ reason: crash.status, exitCode: crash.errorCode });
    reloadAfterCrash().catch(() => {}); // The window has closed meanwhile.
  });
}

const PING_INTERVAL_MS = 5000;
const HANG_TIMEOUT_MS = 3 * PING_INTERVAL_MS;

/** Pings the page regularly; reports when it stops replying and when it replies again. */
export function watchForHangs(
  page: Pick<BrowserSession, 'send'>,
  report: (notice: 'unresponsive' | 'responsive') => void,
): () => void {
  let waited: number | undefined;

  async function ping(): Promise<void> {
    waited = 0;
    // A page that crashes or reloads rejects the ping, which also shows that it doesn't hang.
    await page.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (waited >= HANG_TIMEOUT_MS) report('responsive');
    waited = undefined;
  }

  const clock = setInterval(() => {
    if (waited === undefined) return void ping();
    waited += PING_INTERVAL_MS;
    if (waited === HANG_TIMEOUT_MS) report('unresponsive');
  }, PING_INTERVAL_MS);
  clock.unref();
  return () => clearInterval(clock);
}
