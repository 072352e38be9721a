/*
 * Drives the page's evidence actions against a fake host that refuses item 2, logs the other
 * requests and never finishes an import. The case shown comes from a real database, but the fake
 * handlers do not write to it. The subtests share one page and one request log, and a dialog left
 * open by one is closed by the next, so they have to run in order.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { newFolder, settled } from '../open-app.ts';
import type { FakeAnswers } from '../page/fake-host.ts';
import { CASE_OPENING } from '../page/fake-workspace.ts';
import { openPageModules } from '../page/open-page-modules.ts';

test('actions on items, with a host that refuses some', async (t) => {
  const db = openQelDb({ dbPath: join(newFolder('items'), 'qel.sqlite') });
  db.createCase({ caseNo: 'C-1' });
  for (const originalName of ['a.txt', 'refused.txt', 'locked.txt']) {
    db.addEvidence(1, { originalName, path: originalName, docType: 'IMG', eventAt: '2026-02-03T09:30' });
  }
  // Item 3 starts out locked, which gives the actions on all files one item that needs no lock.
  db.unaudited('test', () => db.lockEvidence(1, 3));
  const requests: string[] = [];
  // Logs the new name for a rename and falls back to the id for requests without one, as in "lock
  // 1".
  const change =
    (verb: string): FakeAnswers[string] =>
    ({ evidenceId, newName = evidenceId }) => {
      // Thrown before the request is logged, so a refused item leaves no entry. The path in the
      // message is there to show that the page does not pass it on.
      if (evidenceId === 2) throw new Error('In use at C:\\store.');
      requests.push(`${verb} ${newName}`);
      return { ok: true };
    };
  const operationIds: string[] = [];
  const { page, notify, signInAs } = await openPageModules(t, {
    'evidence:add': ({ operationId }) => {
      operationIds.push(String(operationId));
      // Never settles, so an import that has begun stays under way for the rest of the test.
      return new Promise(() => {}); // Copies a disk image.
    },
    ...CASE_OPENING,
    'case:getBundle': () => db.getCaseBundle(1),
    'evidence:rename': change('rename'),
    'evidence:lock': change('lock'),
    'evidence:unlock': change('unlock'),
    'evidence:hash': change('hash'),
  });
  await signInAs('officer');
  await page.evaluate(() => pageModules.perform('setActiveCase', 1));
  const confirm = () => page.$eval('#db-modal-confirm', (button) => (button as HTMLElement).click());
  const dialog = () => settled(page).then(() => page.$eval('#db-modal', ({ textContent }) => textContent));

  await t.test('locking and unlocking all files go on after a refusal, and claim no success', async () => {
    await page.evaluate(() => pageModules.perform('intakeLockAll'));
    // Not awaited inside the page, because the action waits for the confirmation that the next
    // line gives; awaiting it here would hang.
    await page.evaluate(() => void pageModules.perform('intakeUnlockAll'));
    await confirm();
    await settled(page);
    // Locking renames item 1 first, to case number, event time, name and type: 2026-02-03T09:30
    // becomes 20260203_0930. Item 3 gets no lock request, and the refusal of item 2 does not stop
    // the unlocking of item 1.
    assert.deepEqual(requests, ['rename C-1_20260203_0930_a_IMG.txt', 'lock 1', 'unlock 3', 'unlock 1']);
    assert.deepEqual(await page.$$eval('.toast', (all) => all.map(({ className }) => className)), [
      'toast error',
      'toast error',
    ]);
  });

  await t.test("a check's verdict waits for an open dialog, and never shows the host's words", async () => {
    // Two checks are started behind an open prompt, the refused item first.
    await page.evaluate(() => {
      void pageModules.showPrompt('Unsaved');
      for (const id of [2, 1]) void pageModules.perform('verifyEvidenceHash', id);
    });
    assert.match(await dialog(), /^Unsaved/);
    await confirm();
    assert.match(await dialog(), /^Unable to verify filerefused\.txtQEL could not complete/);
    // The second check has not even been sent while the verdict on the first is still on screen.
    assert.ok(!requests.includes('hash 1'));
  });

  await t.test('the verdict leaves the keyboard to a user who is typing', async () => {
    // Closes the verdict that the previous subtest left open.
    await confirm();
    await page.evaluate(() => {
      document.body.appendChild(document.createElement('input')).focus();
      void pageModules.perform('verifyEvidenceHash', 2);
    });
    await settled(page);
    // With the focus in a text field the verdict comes as a toast, since a dialog would take the
    // keystrokes.
    assert.equal(await page.$('#db-modal'), null);
    assert.match(
      (await page.$eval('.toast:last-child', (toast) => toast.textContent)) ?? '',
      /^Unable to verify/,
    );
  });

  await t.test(
    'files can be added while others are being copied, but not chosen in two dialogs',
    async () => {
      const add = () => page.evaluate(() => void pageModules.perform('addEvidenceFromCaseWorkspace'));
      await add();
      await add();
      // Nothing has been reported for the first import yet, so the page takes its file dialog to
      // be open still and sends no second request.
      assert.equal(operationIds.length, 1);
      assert.match(
        (await page.$eval('.toast:last-child', (toast) => toast.textContent)) ?? '',
        /already open/,
      );
      const [operationId = ''] = operationIds;
      const event = {
        jobId: '',
        type: 'evidenceIntake',
        operationId,
        kind: 'progress',
        fileIndex: 1,
      } as const;
      // Progress on the first file shows that the choosing is over, which frees the page to start
      // another import although the first one never ends.
      await notify('file-job:progress', event);
      await add();
      assert.equal(operationIds.length, 2);
    },
  );
});
