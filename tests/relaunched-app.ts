import type { TestContext } from 'node:test';
import type { Page } from 'puppeteer-core';
import { connectToPage, type RunningApp } from './open-app.ts';
import { waitFor } from './wait-for.ts';

/** The page of the application that has taken this one's place. Close it, or the test never ends. */
export async function pageAfterRelaunch(t: Pick<TestContext, 'after'>, app: RunningApp): Promise<Page> {
  // The relaunched application inherits this one's output.
  const addresses = () => [...app.output().matchAll(/^devtools: (.*)$/gm)].map(([, address]) => address);
  const page = await connectToPage(await waitFor('the next application', () => addresses()[1]));
  t.after(() =>
    page
      .browser()
      .close()
      .catch(() => {}),
  );
  return page;
}
