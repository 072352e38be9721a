/*
 * Shows the page cases from a real database, but answers its purge request with a promise that the
 * test settles itself. While that promise is open, the test goes from case 1 to case 2 and back,
 * and expects the busy mark only on the case that is being purged. It then reports a file that was
 * left behind and reads the line that the page makes of it.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { newFolder } from '../open-app.ts';
import { CASE_OPENING } from '../page/fake-workspace.ts';
import { openPageModules } from '../page/open-page-modules.ts';

test('a purge that takes long shows on its own case, and names what it has left', async (t) => {
  const db = openQelDb({ dbPath: join(newFolder('purge'), 'qel.sqlite') });
  for (const caseNo of ['C-1', 'C-2']) db.createCase({ caseNo });
  db.db.exec("UPDATE cases SET status = 'Archived', archived = 1");
  // Keeps the purge going until `resolve` is called below. The database is not touched by it, so
  // case 1 can still be opened meanwhile.
  const purge = Promise.withResolvers<object>();
  const { page, signInAs } = await openPageModules(t, {
    ...CASE_OPENING,
    'case:getBundle': ({ caseId }) => db.getCaseBundle(Number(caseId)),
    'case:purge': () => purge.promise,
  });
  await signInAs('admin');
  const open = (caseId: number) => page.evaluate((id) => pageModules.perform('setActiveCase', id), caseId);
  const isBusy = () => page.$eval('#btn-purge-case', ({ ariaBusy }) => ariaBusy === 'true');
  const press = (selector: string) => page.$eval(selector, (button) => (button as HTMLElement).click());

  await open(1);
  await press('#btn-purge-case');
  await press('#db-modal-confirm');
  assert.equal(await isBusy(), true);
  await open(2);
  assert.equal(await isBusy(), false);
  await open(1);
  assert.equal(await isBusy(), true);

  // The expected line is put together from the path, the exporter and the note; the code in
  // `reason` does not appear in it.
  const left = { targetPath: 'E:\\C-1.zip', reason: 'missing_folder', note: 'not removed, as it was away' };
  purge.resolve({ ok: true, cleanupWarnings: [], preservedArtifacts: [{ ...left, exportedBy: 'ben' }] });
  await page.waitForSelector('#operation-details > li');
  assert.deepEqual(
    await page.$$eval('#operation-details > li', (lines) => lines.map(({ textContent }) => textContent)),
    ['E:\\C-1.zip (exported by ben) was not removed, as it was away.'],
  );
});
