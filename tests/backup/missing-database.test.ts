/*
 * Signs in a colleague to a workspace without a case database and checks that the notice about it
 * comes before the dashboard.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { ensureManagedDirectory } from '../../app/src/utils/storage/managed-storage.ts';
import { newFolder, openApp } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { addUser, COLLEAGUE } from '../signed-in.ts';

test('an investigator reads that the database was missing before they can enter anything', async (t) => {
  const workspace = newFolder('workspace');
  await addUser(workspace, COLLEAGUE);
  // An evidence folder with no database beside it is a sign of earlier use, so the database counts
  // as missing and not as new.
  ensureManagedDirectory(join(workspace, 'qel-data', 'evidence'));
  const { page } = await openApp(t, { workspace });
  await page.type('#auth-login-user', COLLEAGUE.username);
  // The newline at the end acts as Enter and submits the form.
  await page.type('#auth-login-pass', `${COLLEAGUE.password}\n`);
  await page.waitForSelector('#db-modal-title ::-p-text(The case database was missing)');
  const text = await page.$eval('#db-modal-body', ({ textContent }) => textContent);
  assert.match(text ?? '', /^Database note: .* Ask a QEL administrator before you enter anything/);
  assert.deepEqual(await findFlaws(page), []);
  // The notice can be confirmed by keyboard alone.
  await page.keyboard.press('Enter');
  await page.waitForSelector('#view-dashboard.active');
});
