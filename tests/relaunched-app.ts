import type { TestContext } from 'node:test';
import puppeteer, { type Page } from 'puppeteer-core';
import type { RunningApp } from './open-app.ts';
import { stopClock } from './page-clock.ts';
import { waitFor } from './wait-for.ts';

/** The page of the application that has taken this one's place. Close it, or the test never ends. */
export async function pageAfterRelaunch(t: Pick<TestContext, 'after'>, app: RunningApp): Promise<Page> {
  // The relaunched application inherits this one's output.
  const addresses = () => [...app.output().matchAll(/^devtools: (.*)$/gm)].map(([, address]) => address);
  const browserWSEndpoint = await waitFor('the next application', () => addresses()[1]);
  const browser = await puppeteer.connect({ browserWSEndpoint, defaultViewport: null });
  t.after(() => browser.close().catch(() => {}));
  const target = await browser.waitForTarget((one) => one.url().endsWith('/renderer/index.html'));
  const page = await target.page();
  if (!page) throw new Error('The next window has no page.');
  await page.waitForFunction('globalThis.qelApi && document.readyState === "complete"');
  await stopClock(page);
  return page;
}
