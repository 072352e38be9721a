import type { Page } from 'puppeteer-core';
import { PORT_MARK } from '../app/src/shell/page-link.ts';
import { waitFor } from './wait-for.ts';

const probes = new WeakMap<Page, Promise<() => Promise<boolean>>>();

/**
 * Waits until the host has answered every request of the page, follow-up requests included, the shown view's area has
 * loaded and the page has drawn.
 */
export async function settled(page: Page): Promise<void> {
  const probe = probes.get(page) ?? attachProbe(page);
  probes.set(page, probe);
  await waitFor("the answers to the page's requests", await probe);
}

/**
 * Lets the page look for what others have changed, as when it is shown again. Passing time doesn't do: if the page's clock
 * jumps during a load, the load seems long, and the next look comes up to a minute later.
 */
export async function hear(page: Page): Promise<void> {
  await page.evaluate(() => void document.dispatchEvent(new Event('visibilitychange')));
  await settled(page);
}

/** The bridge logs its port to the console, and the browser replays the console to each debugger that attaches. */
async function attachProbe(page: Page): Promise<() => Promise<boolean>> {
  const session = await page.createCDPSession();
  let port: string | undefined;
  session.on('Runtime.executionContextsCleared', () => {
    port = undefined;
  });
  session.on('Runtime.consoleAPICalled', ({ args: [mark, given] }) => {
    if (mark?.value === PORT_MARK) port ??= given?.objectId;
  });
  await session.send('Runtime.enable');
  return async () => {
    if (!port) return false;
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId: port,
      functionDeclaration: String(staysIdleForOneFrame),
      awaitPromise: true,
    });
    return result.value === true;
  };
}

/** Runs in the page, on the bridge's port. */
async function staysIdleForOneFrame(this: { countOpenRequests(): number }): Promise<boolean> {
  const isLoadingArea = () => document.querySelector('#topbar-actions[aria-busy="true"]') !== null;
  if (this.countOpenRequests() > 0 || isLoadingArea()) return false;
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  return this.countOpenRequests() === 0 && !isLoadingArea();
}
