import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserSession } from './browser-connection.ts';
import type { LaunchedBrowser } from './launch-browser.ts';
import type { WindowNotices } from './shell.ts';

interface Crash {
  readonly targetId: string;
  readonly status: string;
  readonly errorCode: number;
}

/** A page that crashes again and again is loaded again only this often. */
const CRASH_REST = 5000;

/** Tells when the page's process has ended, then has the page loaded again. */
export function watchForCrashes(
  { connection, page, targetId }: LaunchedBrowser,
  tell: (notice: WindowNotices['crashed']) => void,
  load: () => Promise<void>,
): void {
  let earliest = 0;

  async function revive(): Promise<void> {
    const rest = Math.max(0, earliest - performance.now());
    earliest = performance.now() + rest + CRASH_REST;
    await sleep(rest);
    await page.send('Page.navigate', { url: 'about:blank' }); // Only a page with a process can be given a bridge.
    await load();
  }

  connection.browser.on('Target.targetCrashed', (crash: Crash) => {
    if (crash.targetId !== targetId) return;
    tell({ reason: crash.status, exitCode: crash.errorCode });
    revive().catch(() => {}); // The window has closed meanwhile.
  });
}

const QUESTION_REST = 5000;
const PATIENCE = 3 * QUESTION_REST;

/** Asks the page now and then for nothing at all; tells when it stops answering, and when it does again. */
export function watchForHangs(
  page: Pick<BrowserSession, 'send'>,
  tell: (notice: 'unresponsive' | 'responsive') => void,
): () => void {
  let waited: number | undefined;

  async function ask(): Promise<void> {
    waited = 0;
    // A page that crashes or loads anew refuses the question: that too is an answer.
    await page.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (waited >= PATIENCE) tell('responsive');
    waited = undefined;
  }

  const clock = setInterval(() => {
    if (waited === undefined) return void ask();
    waited += QUESTION_REST;
    if (waited === PATIENCE) tell('unresponsive');
  }, QUESTION_REST);
  clock.unref();
  return () => clearInterval(clock);
}
