/*
 * Covers the storage pane, the retention period and the purge of a case, using a workspace and a
 * local folder on the real disk. The subtests share one page and build on each other: the defaults
 * restored in the first are the starting point of the second. Results are checked in the form, in
 * the settings that the host returns and in the folders. Several steps depend on timing, so some
 * clicks let the page's clock run first and others must not.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openSignedIn } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { newestToast, openSettings, storedSetting } from './open-settings.ts';

declare const qelApi: QelApi;

test('an administrator decides where evidence lies and how long cases are kept', async (t) => {
  const local = newFolder('local');
  const playable = join(local, 'cache/recon-playback/cases/case-1/recon-stableedit-v2');
  const addCopy = () => writeFileSync(join(playable, 'qel-proxy-a.mp4'), '');
  mkdirSync(playable, { recursive: true });
  // The copy has to exist before the app starts, so that the clean-up after the start has
  // something to delete.
  addCopy();
  const { page, workspace, answerDialogs } = await openSignedIn(t, { local });
  const fieldValue = (id: string) => page.$eval(id, (field) => (field as HTMLInputElement).value);
  // Unlike the shared helper, this one takes the name of an action, not a selector.
  async function press(action: string): Promise<void> {
    await passTime(page, 10_000); // Toasts cover the buttons.
    await page.click(`[data-qel-action="${action}"]`);
    await settled(page);
  }
  await openSettings(page, 'storage');
  assert.deepEqual(await findFlaws(page), []);

  await t.test('a refused folder stays in the form, an accepted one is stored', async () => {
    const vault = join(workspace, 'qel-data', 'vault');
    // Two answers are queued: the workspace itself, which the save refuses, and then the vault
    // folder for the second browse below.
    answerDialogs(workspace, vault);
    await press('storage-browse-evidence-root');
    await press('storage-settings-save');
    assert.match(
      (await newestToast(page)) ?? '',
      /^Saving storage settings failed: Custom evidence roots must/,
    );
    // The refused path is still in the field, so the user can correct it rather than start again.
    assert.equal(await fieldValue('#st-evidence-root'), workspace);

    await press('storage-browse-evidence-root');
    await press('toggle-on-class');
    await page.select('#st-max-filesize', 'Unlimited');
    await press('storage-settings-save');
    const { evidenceRoot, maxFileSize, includeManifest } = Object(await storedSetting(page, 'storage'));
    assert.deepEqual([evidenceRoot, maxFileSize, includeManifest], [vault, 'Unlimited', false]);

    await press('storage-settings-reset-defaults');
    assert.equal(await fieldValue('#st-evidence-root'), join(workspace, 'qel-data', 'evidence'));
    // The folder saved now is the default one, so the setting must no longer count as a custom
    // root.
    await press('storage-settings-save');
    assert.equal(Object(await storedSetting(page, 'storage')).useCustomEvidenceRoot, false);
  });

  await t.test('what is changed during a save stays, and the next save stores it', async () => {
    const save = '[data-qel-action="storage-settings-save"]';
    /** Each step follows at once, while the host stores what was saved before. */
    const change = (...steps: readonly string[]) =>
      page.evaluate((all) => {
        // All steps run in one task of the page, so no answer from the host can be handled between
        // them. Separate clicks from the test would leave time for the save to finish.
        for (const step of all) {
          const control = document.querySelector(step) as HTMLElement;
          // Setting a value from script fires no input or change event, so the page has to notice
          // these edits by reading the controls.
          if (control instanceof HTMLSelectElement) control.value = '50 GB';
          else if (control instanceof HTMLInputElement) control.value += '-2';
          else control.click();
        }
      }, steps);
    const stored = async () => {
      const { evidenceRoot, maxFileSize, includeManifest } = Object(await storedSetting(page, 'storage'));
      return [basename(evidenceRoot), maxFileSize, includeManifest];
    };
    // The first save is sent with the manifest off. Then the manifest goes on again, the size
    // becomes 50 GB and the folder gets "-2". The host must hold the state at the click, and the
    // form must keep the three later edits for the next save.
    await change('#st-toggle-manifest', save, '#st-toggle-manifest', '#st-max-filesize', '#st-evidence-root');
    assert.deepEqual(await stored(), ['evidence', '25 GB', false]);
    assert.match(String(await newestToast(page)), /not saved yet/);
    await press('storage-settings-save');
    assert.deepEqual(await stored(), ['evidence-2', '50 GB', true]);
    assert.equal(await newestToast(page), 'Storage settings saved.');

    // Nor is it a change to look at another pane meanwhile.
    await passTime(page, 10_000);
    // The last toast had this very text, so it had to expire first, or the assertion below could
    // pass on the old one.
    await change('#st-toggle-manifest', save, '#stt-nav-locations', '#stt-nav-storage');
    assert.equal(await newestToast(page), 'Storage settings saved.');
    assert.equal(await page.$('#st-toggle-manifest.on'), null);
  });

  await t.test("the user's playable videos are deleted on request, and once no case has them", async () => {
    // Only after this clean-up may a new copy be added. Otherwise the clean-up could take that one
    // too, and the button would find no file to count.
    await waitFor('the clean-up after the start', () => !readdirSync(playable).length);
    addCopy();
    await press('recon-cache-clear');
    await page.click('#db-modal-confirm');
    assert.equal(await newestToast(page), 'Playback cache cleared (1 file).');
    assert.deepEqual(readdirSync(playable), []);
  });

  await t.test('only an earlier purge needs a confirmation', async () => {
    // Each row starts from what the row before stored. Going from no purge to 90 days asks, from
    // 90 to 180 doesn't, and from 180 to 30 asks again. A null answer means that no dialog may
    // appear, a null stored value that nothing is purged.
    const steps: [chosen: string, answer: 'Confirm' | 'Cancel' | null, stored: number | null][] = [
      ['90', 'Cancel', null],
      ['90', 'Confirm', 90],
      ['180', null, 180],
      ['30', 'Cancel', 180],
      ['', null, null],
    ];
    for (const [chosen, answer, stored] of steps) {
      await page.select('#st-retention-purge-days', chosen);
      await settled(page);
      assert.equal(Boolean(await page.$('#db-modal')), answer !== null, chosen);
      if (answer)
        await page.click(answer === 'Confirm' ? '#db-modal-confirm' : '.db-modal-footer > .btn-ghost');
      assert.equal(Object(await storedSetting(page, 'retention')).archived_to_purge_days, stored);
      // After a cancel the select must return to the stored value, for example from 30 to 180.
      assert.equal(await fieldValue('#st-retention-purge-days'), String(stored ?? ''));
    }
  });

  await t.test('an archived case is purged by hand, unless it is on hold or was restored', async () => {
    const { burglary } = await addSampleCases(page);
    await page.evaluate(async (id) => {
      await qelApi.notesUpdate(id, { conclusion: '<p>The van was found and returned to its owner.</p>' });
      await qelApi.caseUpdate(id, { status: 'Closed' });
      // The hold is set before the case is archived, so the first attempt to purge fails for the
      // hold alone.
      await qelApi.caseSetRetentionHold(id, true);
    }, burglary);
    await openCase(page, 'Warehouse');
    assert.ok(await page.$('#btn-purge-case[hidden]'));
    await page.select('#case-status-select', 'archived');

    await press('purge-case-now');
    // Cancel has the focus when the dialog opens, so a stray Enter doesn't purge the case.
    assert.equal(await page.evaluate(() => document.activeElement?.textContent), 'Cancel');
    await page.waitForSelector('#db-modal-body ::-p-text(qel-data/db_snapshot/db_restore. A tombstone)');
    await page.click('#db-modal-confirm');
    assert.equal(await newestToast(page), 'Purge failed: Case purge is blocked by a retention hold.');

    // This function is sent to the page as text, so it can use only its argument and what the page
    // itself defines.
    const releaseAndRestore = async (id: number) => {
      await qelApi.caseSetRetentionHold(id, false);
      await qelApi.caseRestore(id);
    };
    await passTime(page, 10_000); // The next click must come before the page hears of the change.
    await page.evaluate(releaseAndRestore, burglary);
    // A plain click, because the helper would let time pass and the page could learn that the case
    // is restored and hide the button. The refusal has to come from the host.
    await page.click('[data-qel-action="purge-case-now"]');
    await settled(page);
    await page.click('#db-modal-confirm');
    assert.equal(await newestToast(page), 'Purge failed: Only archived cases can be purged.');
    // After the refusal the page catches up with the restored case and hides the button.
    await page.waitForSelector('#btn-purge-case[hidden]');

    // Archived again and with the hold released, the case meets both conditions, and the same
    // steps now succeed.
    await page.select('#case-status-select', 'archived');
    await press('purge-case-now');
    await page.click('#db-modal-confirm');
    assert.match((await newestToast(page)) ?? '', /^Case \S+ purged\.$/);
    assert.ok(await page.$('#view-dashboard.active'));
    assert.match(await page.$eval('#sidebar-case', ({ textContent }) => textContent), /No active case/);
  });
});
