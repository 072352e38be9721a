/*
 * Exports evidence files to a ZIP from the library and from a case's Files tab, then lists the
 * written archive with `unzip` to see what really went out. The subtests of the first test share
 * one page, one workspace and one ZIP path, and run in order: the case starts with three files,
 * loses door.jpg, and later gains two that are written straight into the database. Answers for the
 * save dialog are queued before the click that opens it. The second test swaps the workspace for a
 * fake library channel, so that it can end the session and sign in again.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { openPageWith } from '../page/fake-host.ts';
import { openWorkspace } from '../page/fake-workspace.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { ADMIN, openSignedIn, signIn } from '../signed-in.ts';
import { storeItems } from './stored-items.ts';

/**
 * Exists only inside the page. Functions handed to `page.evaluate` run there and can't see this
 * file's variables, so ids are passed as arguments.
 */
declare const qelApi: QelApi;

test('Compress Files', async (t) => {
  const { page, workspace, answerDialogs } = await openSignedIn(t);
  const { burglary } = await addSampleCases(page);
  const items = ['door.jpg', 'log.txt', 'van.mp4'].map((name) => ({ original_name: name, content: name }));
  // The first id belongs to door.jpg, which a later step removes.
  const [removedId = 0] = storeItems(workspace, burglary, items);
  const zipPath = join(newFolder('out'), 'files.zip');
  // Reads the archive anew at each call, so it shows the latest export to the shared path. Sorting
  // makes the order inside the ZIP irrelevant.
  const entries = () =>
    execFileSync('unzip', ['-Z1', zipPath], { encoding: 'utf8' }).trim().split('\n').sort();
  const text = (selector: string) => page.$eval(selector, (one) => one.textContent?.trim());
  const names = (selector: string) =>
    page.$$eval(selector, (all) => all.map((one) => one.textContent?.trim()));
  async function press(selector: string): Promise<void> {
    await page.click(selector);
    await settled(page);
  }
  /** Returns the toast, and lets it and the operation centre disappear. */
  async function compress(button: string): Promise<string | undefined> {
    await press(button);
    const toast = await text('#toast-container');
    await passTime(page, 20_000);
    return toast;
  }

  await t.test('the library keeps its selection until a ZIP is saved, or an item of it is gone', async () => {
    await press('#nav-evidence');
    assert.equal(await compress('#lib-compress'), 'Select files to compress.');
    await press('#lib-select-all');
    // The null cancels the first save dialog, and the path answers the second. The click before
    // needed no answer, because an empty selection is refused first.
    answerDialogs(null, zipPath);
    assert.equal(await compress('#lib-compress'), 'ZIP export cancelled.');
    assert.equal(await compress('#lib-compress'), 'Exported 3 files to ZIP.Show in folder');
    // Three entries prove that the cancelled try kept the selection; saving then empties it.
    assert.deepEqual(
      [entries(), await text('#lib-selected')],
      [['door.jpg', 'log.txt', 'van.mp4'], '0 selected'],
    );

    await press('#lib-tbody tr:first-child .checkbox');
    answerDialogs(zipPath);
    // Both clicks run in one task of the page, so the last row is ticked while the export of the
    // first is still under way. The ZIP gets 1 entry and 1 file stays selected: saving must
    // deselect what was exported and not what was ticked since.
    await page.evaluate(() => {
      for (const one of ['#lib-compress', '#lib-tbody tr:last-child .checkbox'])
        document.querySelector<HTMLElement>(one)?.click();
    });
    await settled(page);
    assert.deepEqual([entries().length, await text('#lib-selected')], [1, '1 selected']);
    await passTime(page, 20_000);

    await press('#lib-select-all');
    // Removes the file past the library view, whose selection still holds its id. The export then
    // fails as a whole, and the selection is dropped.
    await page.evaluate((caseId, id) => qelApi.evidenceRemove(caseId, id), burglary, removedId);
    assert.match((await compress('#lib-compress')) ?? '', /^Compressing files failed .* not be found/);
    assert.equal(await text('#lib-selected'), '0 selected');
  });

  await t.test('files that the search hides are counted, and named before they are exported', async () => {
    await press('#lib-select-all');
    // Typed after selecting, so log.txt is hidden but stays selected: one row is drawn, two files
    // are counted.
    await page.type('#lib-search', 'van');
    await passTime(page, 200);
    assert.deepEqual(
      [await names('#lib-tbody .list-row-title'), await text('#lib-selected')],
      [['van.mp4'], '2 selected'],
    );
    await press('#lib-compress');
    // The `s` flag lets the dots run across the line breaks of the dialog.
    assert.match((await text('#db-modal')) ?? '', /^Export all 2 files\?.*not in the list.*log\.txt/s);
    await press('#db-modal .btn-ghost');
    // Unticks van.mp4, the one visible row. The 1 that remains is the hidden log.txt.
    await press('#lib-tbody .checkbox');
    assert.equal(await text('#lib-selected'), '1 selected');
  });

  await t.test('the Files tab counts and compresses the ticked files', async () => {
    await press('#nav-dashboard');
    await press(`[data-case-id="${burglary}"]`);
    await press('#ctab-evidence');
    await press('#ev-list .checkbox');
    assert.equal(await text('#pkg-count'), '1');
    assert.deepEqual(await findFlaws(page), []);
    answerDialogs(zipPath);
    await press('#pkg-btn');
    const rows = await page.$$eval('.operation-row', (all) => all.map((row) => row.textContent?.trim()));
    assert.match(rows.at(-1) ?? '', /^Compressing files\s*ZIP exported\./);
    assert.ok(!rows.some((row) => row?.includes('Processing files'))); // The export's file jobs have no rows of their own.
    assert.equal(await text('#toast-container'), 'ZIP exported.Show in folder');
    assert.deepEqual(entries(), ['van.mp4']);
    await passTime(page, 20_000);
  });

  await t.test("a colleague's files are named before they go out with the others", async () => {
    // These rows reach the database without the page being told, already ticked for export. With
    // van.mp4 from the step before, the count becomes 3.
    storeItems(workspace, burglary, [
      { original_name: 'secret-informant.txt', content: 'Q', export_selected: 1, imported_by: 'bea' },
      { original_name: 'own.txt', content: 'O', export_selected: 1, imported_by: ADMIN.username },
    ]);
    await press('#nav-dashboard');
    await passTime(page, 1000); // A case that was just loaded isn't loaded again.
    await press('#nav-case');
    assert.equal(await text('#pkg-count'), '3');
    await press('#pkg-btn');
    // "Cancel" is the button right after the list. Matching it directly behind
    // secret-informant.txt proves that the user's own file isn't listed as a colleague's.
    assert.match(
      (await text('#db-modal')) ?? '',
      /by a colleague since you opened the case:\n• secret-informant\.txtCancel/,
    );
    assert.deepEqual(await findFlaws(page), []);
    await press('#db-modal .btn-ghost');
    // Cancelling the question opened no save dialog, so the path is queued only for the second
    // try.
    answerDialogs(zipPath);
    await press('#pkg-btn');
    await press('#db-modal-confirm');
    assert.deepEqual(entries(), ['own.txt', 'secret-informant.txt', 'van.mp4']);
    await passTime(page, 20_000);
  });

  await t.test('the plan preview tells whether a package gets a manifest', async () => {
    const preview = (caseId: number) => page.evaluate((id) => qelApi.caseGetExportPlanPreview(id), caseId);
    assert.deepEqual(await preview(burglary), { ok: true, includeManifest: true });
    // An unknown case comes back as a result with a reason, not as a rejected call.
    assert.deepEqual(await preview(999), { ok: false, reason: 'not_found' });
  });
});

test("the library's selection ends with the session, also for the same user", async (t) => {
  const item = {
    id: 1,
    caseId: 1,
    caseNo: 'C-1',
    originalName: 'a.jpg',
    storedName: 'a.jpg',
    flags: [],
    note: '',
    mimeType: '',
    docType: '',
  };
  const summary = {
    total: 1,
    totalSizeBytes: 0,
    flagged: 0,
    hasComments: 0,
    coc: 0,
    fileTypes: {},
    cases: [],
  };
  // Gives the same item at every call, so a selection that is gone can't be explained by a missing
  // file.
  const library = () => ({ items: [item], total: 1, nextCursor: null, summary });
  const { page, notify } = await openPageWith(t, openWorkspace({ 'evidence:library': library }));
  // Signs in as the same user each time, then clicks through the selectors, waiting before each
  // click until the page has drawn its target.
  async function selectedAfter(...selectors: string[]) {
    await signIn(page, ADMIN);
    for (const selector of selectors) {
      await settled(page);
      await page.click(selector);
    }
    await settled(page);
    return page.$eval('#lib-selected', (label) => label.textContent);
  }
  assert.equal(await selectedAfter('#nav-evidence', '#lib-select-all'), '1 selected');
  await notify('auth:workstationLocked', undefined);
  // Opens the library without selecting anything, so a selection that outlived the lock would show
  // as "1 selected".
  assert.equal(await selectedAfter('#nav-evidence'), '0 selected');
});
