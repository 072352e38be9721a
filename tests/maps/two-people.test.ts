/*
 * Plays two users on one workspace: `page` mostly works through the visible controls, while
 * `colleague` changes the same case through the bridge. The typical step opens a dialog or starts
 * an edit on the page, lets the colleague change the data underneath, and then checks that the
 * page merges or refuses. The subtests run in order and share case 1, its first pin and the maps
 * made on the way, so row counts and labels depend on the earlier ones.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { PLACEMENT, pngOf } from '../../app/src/ipc/maps/test-map-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { noteOthersChange } from '../evidence/stored-items.ts';
import { hear, newFolder, passTime, settled } from '../open-app.ts';
import { fill, newestToast, textsOf } from '../settings/open-settings.ts';
import { openForTwo } from '../signed-in.ts';

declare const qelApi: QelApi;

const rows = (page: Page) => textsOf(page, '#maps-item-list .list-row-title');
/**
 * Fields of `item` replace the default position. The case is the first of a new workspace, hence
 * the 1.
 */
const add = (page: Page, item: object) =>
  page.evaluate((given) => qelApi.caseMapItemAdd(1, { lat: 49.2827, lng: -123.1207, ...given }), item);
/**
 * Time passes before the click, so that earlier debounces and toasts are over and a toast read
 * afterwards comes from this click. Steps that must not move the clock first use `page.click`
 * directly.
 */
const click = async (page: Page, selector: string) => {
  await passTime(page, 15_000);
  await page.click(selector);
  await settled(page);
};

/**
 * Waits for the lock instead of asking once, and fails after two minutes.
 */
const isLocked = (page: Page) =>
  page.waitForFunction(
    () => document.querySelector('#maps-workspace-select')?.textContent?.includes('Locked'),
    { timeout: 120_000 },
  );

test('two people draw one map, and nobody locks or deletes what they did not see', async (t) => {
  const plan = join(newFolder('plan'), 'roof.png');
  writeFileSync(plan, pngOf(400, 300));
  const { page, colleague, workspace } = await openForTwo(t, { dialogs: [[plan]] });
  await page.evaluate(() => qelApi.caseCreate({ autoCaseNumber: true, title: 'Warehouse burglary' }));
  const { id: door } = await add(page, { label: 'Door', note: 'Forced' });
  for (const selector of ['#nav-cases', '#allcases-tbody [data-case-id]', '#nav-maps']) {
    await click(page, selector);
  }

  await t.test(
    'a new pin appears while a path is half drawn, and a note gets the words of both',
    async () => {
      await click(page, '#maps-item-list .list-row');
      await page.keyboard.press('Escape');
      await page.focus('#maps-note-input');
      await page.keyboard.press('End');
      await page.keyboard.type('\nat 9');
      // Both now have a change to the same note: the page added a line at the end, the colleague
      // one at the start.
      await colleague.evaluate(
        (id) => qelApi.caseMapItemUpdate(1, id, { note: 'From inside\nForced' }),
        door,
      );
      await passTime(page, 400);
      await settled(page);
      // Typing goes on after the merge. The words end up in the right place only if the caret
      // stayed at the end of the merged text.
      await page.keyboard.type(' pm');
      await passTime(page, 400);
      await settled(page);
      const notes = await colleague.evaluate(async () =>
        (await qelApi.caseMapItemsList(1)).map(({ note }) => note),
      );
      assert.deepEqual(notes, ['From inside\nForced\nat 9 pm']);

      await click(page, '#maps-mode-grid [data-mode="path"]');
      const canvas = await page.$eval('#maps-items', (element) => element.getBoundingClientRect().toJSON());
      // Two points make a path that is still open when the colleague's pin arrives. The list must
      // grow without discarding them.
      for (const x of [100, 200]) await page.mouse.click(canvas.left + x, canvas.top + 200);
      await add(colleague, { label: 'Van', lat: 49.283 });
      await hear(page);
      await page.waitForFunction(() => document.querySelectorAll('#maps-item-list .list-row').length === 2);
      await page.click('#maps-finish-path');
      await settled(page);
      assert.deepEqual(await rows(page), ['Door', 'Van', 'Path 1']);
    },
  );

  await t.test("a colleague's new label is replaced only by a user who has read it", async () => {
    // Reads the first item's label as stored, which is the door's.
    const label = () =>
      colleague.evaluate(async () => (await qelApi.caseMapItemsList(1)).map((item) => item.label)[0]);
    await click(page, '#maps-item-list .list-row');
    await page.keyboard.press('Escape');
    await colleague.evaluate((id) => qelApi.caseMapItemUpdate(1, id, { label: 'Window' }), door);
    await page.focus('#maps-label-input');
    await page.keyboard.press('End');
    await page.keyboard.type(' B');
    // The debounce fires and the save is refused, since the draft started from “Door” and “Window”
    // is stored by now.
    await passTime(page, 400);
    const [reason] = await textsOf(page, '#maps-draft-recovery-message');
    assert.match(reason ?? '', /Save failed: “Door” is now “Window” \(ben, /);
    await page.focus('#maps-note-input'); // Sends what isn't stored.
    await settled(page);
    assert.equal(await label(), 'Window');
    // The message with the new label has been shown by now, so the retry may replace it.
    await click(page, '#maps-draft-retry');
    assert.equal(await label(), 'Door B');
  });

  await t.test('a map keeps the name that a colleague has just given it', async () => {
    await click(page, '#maps-workspace-rename');
    await page.keyboard.type('Yard');
    // The rename dialog is already open, so the page confirms against a name that is out of date.
    await colleague.evaluate(async () => {
      const bundle = await qelApi.caseGetBundle(1);
      await qelApi.caseMapWorkspacesRename(1, bundle?.mapWorkspace.id ?? '', 'Hall C');
    });
    await click(page, '#db-modal-confirm');
    assert.match((await newestToast(page)) ?? '', /^The map's name is now “Hall C” \(ben, /);
  });

  await t.test('a pin is not deleted with a note that its user has not seen', async () => {
    await click(page, '#maps-delete-selected');
    // Changes the note between the question and its confirmation.
    await colleague.evaluate((id) => qelApi.caseMapItemUpdate(1, id, { note: 'Fingerprints' }), door);
    await click(page, '#db-modal-confirm');
    assert.match((await newestToast(page)) ?? '', /^Another user has changed “Door B”/);
    // Door B, Van and Path 1 are still there.
    assert.equal((await rows(page)).length, 3);
  });

  await t.test('a building plan keeps what a colleague has changed of it meanwhile', async () => {
    const activePlan = () =>
      colleague.evaluate(async () => (await qelApi.caseGetBundle(1))?.mapState.activePlan ?? null);
    await page.evaluate((plan) => qelApi.caseMapPlansImport(1, plan), PLACEMENT);
    // The import went through the bridge and not through the page's controls, so the page has to
    // hear of the change before its plan menu is used.
    noteOthersChange(workspace, 1);
    await hear(page);
    await click(page, '#maps-plan-menu');
    await fill(page, { '#maps-plan-min-zoom-input': '5' });
    const { id = '', centerLat = 0 } = (await activePlan()) ?? {};
    // The colleague changes name and position, the page only the minimum zoom. The result must
    // hold all three.
    const moved = { ...PLACEMENT, name: 'Roof', centerLat: centerLat + 0.001 };
    await colleague.evaluate((revision, plan) => qelApi.caseMapPlansRevise(1, revision, plan), id, moved);
    await page.click('#maps-plan-save'); // Before the page hears of it.
    await settled(page);
    const saved = await activePlan();
    assert.deepEqual([saved?.name, saved?.centerLat, saved?.minZoom], ['Roof', moved.centerLat, 5]);
    await click(page, '#maps-plan-menu');
  });

  const focusedId = () => page.evaluate(() => document.activeElement?.id);

  await t.test('a lock is refused until its user has seen the map as it is', async () => {
    await add(colleague, { label: 'Pin 9', lat: 49.284 });
    // The first click is refused but shows the new pin. Once the list has its four rows, the same
    // click succeeds.
    await page.click('#maps-lock-view');
    await settled(page);
    assert.match((await newestToast(page)) ?? '', /^“Pin 9” is new on this map \(ben, .*Pin 9\)\. Nothing/);
    await page.waitForFunction(() => document.querySelectorAll('#maps-item-list .list-row').length === 4);
    await page.click('#maps-lock-view');
    await isLocked(page);
    await settled(page);
    assert.equal(await focusedId(), 'maps-lock-view');
  });

  await t.test('what is typed about a pin that the other deletes is given back', async () => {
    await click(page, '#maps-workspace-add');
    await click(page, '#db-modal-confirm');
    assert.equal(await focusedId(), 'maps-workspace-add');
    // The new map's id. The first map is locked by now, so the remaining steps draw on new ones.
    const workspaceId = await page.$eval('#maps-workspace-select', (map) => (map as HTMLSelectElement).value);
    const { id } = await add(page, { workspaceId, label: 'Lamp' });
    noteOthersChange(workspace, 1);
    await hear(page);
    await click(page, '#maps-item-list .list-row');
    await page.keyboard.press('Escape');
    // No time passes after typing, so the note is still an unsaved draft when the colleague
    // deletes the pin. The 400 milliseconds below then trigger the save that fails.
    await page.type('#maps-note-input', 'Was off');
    await colleague.evaluate(
      (item, map) => qelApi.caseMapItemRemove(1, item, undefined, map),
      id,
      workspaceId,
    );
    await passTime(page, 400);
    const dialog = await textsOf(page, '#db-modal-title, #db-modal-body textarea');
    assert.deepEqual(dialog, ['Another user has deleted “Lamp” from the map.', 'Was off']);
    await click(page, '#db-modal-confirm');
    // Once the text has been handed back, nothing may still be marked as unsaved.
    assert.equal(await page.$('#not-saved:not([hidden])'), null);
  });

  await t.test('a map is deleted only with the items that its question names', async () => {
    await click(page, '#maps-workspace-add');
    await click(page, '#db-modal-confirm');
    const workspaceId = await page.$eval(
      '#maps-workspace-select',
      (select) => (select as HTMLSelectElement).value,
    );
    await add(colleague, { workspaceId });
    await click(page, '#maps-workspace-remove');
    assert.match((await textsOf(page, '#db-modal-title')).join(), /and its 1 map item\?$/);
    // Arrives after the question has counted one item, so the confirmation no longer covers what
    // is on the map. Both items must survive.
    await add(colleague, { workspaceId, label: 'Tool' });
    await click(page, '#db-modal-confirm');
    assert.match((await newestToast(page)) ?? '', /^“Tool” is new on this map/);
    assert.equal((await rows(page)).length, 2);
  });
});
