/*
 * Relaunches the application from a page that has not signed in, and recognizes the new one by its
 * workspace.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askOne } from '../access/ask-host.ts';
import { openApp } from '../open-app.ts';
import { pageAfterRelaunch } from '../relaunched-app.ts';

test('a page that has lost its session can still start the application anew', async (t) => {
  const app = await openApp(t);
  assert.deepEqual(await askOne(app.page, 'app:relaunch', {}), { ok: true });

  const page = await pageAfterRelaunch(t, app);
  assert.ok(String((await askOne(page, 'qel:paths', {})).dataDir).startsWith(app.workspace));
  await page.close();
  // Awaited last, so that the test outlasts the application it started.
  await app.ended;
});
