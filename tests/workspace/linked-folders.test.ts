/*
 * Opens the application with both of its folders given through a directory link and checks that
 * the page is told the real paths.
 */
import assert from 'node:assert/strict';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { newFolder } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';

test('the workspace opens although a folder above it is a link', async (t) => {
  const real = newFolder('real');
  const link = join(newFolder('links'), 'link');
  // Windows creates a junction without special rights, and other platforms ignore the type.
  symlinkSync(real, link, 'junction');
  const { page } = await openSignedIn(t, { workspace: join(link, 'shared'), local: join(link, 'local') });
  const { dataDir, userData } = await page.evaluate(() => qelApi.getPaths());
  assert.deepEqual([dataDir, userData], [join(real, 'shared', 'qel-data'), join(real, 'local')]);
});
