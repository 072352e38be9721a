import assert from 'node:assert/strict';
import { test } from 'node:test';
import puppeteer from 'puppeteer-core';
import { askOne } from '../access/ask-host.ts';
import { openApp } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';

test('a page that has lost its session can still start the application anew', async (t) => {
  const app = await openApp(t);
  assert.deepEqual(await askOne(app.page, 'app:relaunch', {}), { ok: true });

  // The relaunched application inherits this one's output.
  const addresses = () => [...app.output().matchAll(/^devtools: (.*)$/gm)].map(([, address]) => address);
  const address = await waitFor('the next application', () => addresses()[1]);
  const browser = await puppeteer.connect({ browserWSEndpoint: address });
  t.after(() => browser.close().catch(() => {}));
  const target = await browser.waitForTarget((one) => one.url().endsWith('/renderer/index.html'));
  const page = await target.page();
  assert.ok(page);
  await page.waitForFunction('globalThis.qelApi && document.readyState === "complete"');
  assert.ok(String((await askOne(page, 'qel:paths', {})).dataDir).startsWith(app.workspace));
  await page.close();
  await app.ended;
});
