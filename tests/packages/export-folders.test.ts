/*
 * Edits the export folder rules in the settings and checks that the stored rules change only
 * through Save. The first test piles up several kinds of edits before saving, so its final list
 * depends on each earlier step. The second changes the host's answers while the page is open,
 * leading it from a failed read through rules it can't show to a failed and then a successful
 * save.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_EXPORT_FOLDER_RULES, type ExportFolderRule } from '../../app/src/shared/document-types.ts';
import { settled } from '../open-app.ts';
import { openPageWith } from '../page/fake-host.ts';
import { openWorkspace } from '../page/fake-workspace.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { newestToast, openSettings, press, storedSetting, textsOf } from '../settings/open-settings.ts';
import { ADMIN, openSignedIn, signIn } from '../signed-in.ts';

test('an administrator shapes the folders, and only Save stores them', async (t) => {
  const { page } = await openSignedIn(t);
  // Joined in row order, so one comparison checks the names and their sequence together.
  const names = () => page.$$eval('.ef-row input', (fields) => fields.map(({ value }) => value).join(' '));
  // The save bar is hidden as long as there is nothing to save.
  const isDirty = async () => !(await page.$('#ef-save-bar[hidden]'));
  await openSettings(page, 'export-folders');
  const defaults = 'Evidence Images Video Audio Documents Logs Other';

  await press(page, '#ef-add-child-r0');
  await page.keyboard.type('Draft');
  // Escape must drop the started folder without a trace: no row, no unsaved change, and the focus
  // back on the button that opened it.
  await page.keyboard.press('Escape');
  assert.deepEqual([await names(), await isDirty()], [defaults, false]);
  assert.ok(await page.$('#ef-add-child-r0:focus'));

  await press(page, '#ef-add-child-r_route_images');
  // The line break acts as the Enter key and confirms the name. The preview then fills {caseNo}
  // with a sample number.
  await page.keyboard.type('{caseNo} stills\n');
  assert.deepEqual(await textsOf(page, '[id^="ef-prev-ef_"]'), ['→ INV-00001 stills']);
  await page.select('[id^="ef-routes-ef_"]', 'route:images');
  // Indenting puts Audio under Video, the row above it. Deleting Video therefore takes Audio
  // along, and the question has to mention 1 subfolder.
  await press(page, '#ef-indent-r_route_audio');
  await press(page, '#ef-delete-r_route_video');
  assert.deepEqual(await textsOf(page, '#db-modal-title'), ['Delete "Video" and its 1 subfolder(s)?']);
  await press(page, '#db-modal-confirm');
  // The drag events are sent straight to the rows. With clientY at 0 the drop counts as above
  // Evidence, so Logs moves in front of it, as the final list shows.
  await page.evaluate(() => {
    const [logs, evidence] = ['logs', 'evidence'].map((id) =>
      document.getElementById(`ef-row-r_route_${id}`),
    );
    logs?.dispatchEvent(new DragEvent('dragstart'));
    evidence?.dispatchEvent(new DragEvent('drop', { clientY: 0 }));
  });
  await page.$eval('input#ef-name-r_route_other', (field) => field.select());
  // A blank replaces the whole selected name. The row ends up being called "folder", as a folder
  // can't go without a name.
  await page.type('#ef-name-r_route_other', ' ');
  assert.deepEqual(await findFlaws(page), []);
  // After all these edits the stored rules must still be the defaults.
  assert.deepEqual(await storedSetting(page, 'export_folder_rules'), DEFAULT_EXPORT_FOLDER_RULES);

  await press(page, '#ef-save');
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'view-settings');
  assert.deepEqual([await newestToast(page), await isDirty()], ['Export folder rules saved', false]);
  const stored = (await storedSetting(page, 'export_folder_rules')) as ExportFolderRule[];
  // The rule below Images is the added folder, and choosing the images route gave it these two
  // document types.
  assert.deepEqual([stored[4]?.parentId, stored[4]?.accepts], ['r_route_images', ['doc:IMG', 'doc:PHO']]);
  await press(page, '#ef-delete-r_route_logs');
  await press(page, '#stt-nav-locations');
  await press(page, '#stt-nav-export-folders');
  await press(page, '#db-modal-confirm'); // Discards the deletion.
  assert.equal(await names(), 'Logs Evidence Images {caseNo} stills Documents folder');
});

test('rules that could not be read, or not be expressed, are never overwritten unasked', async (t) => {
  // These answers supply no readable rules, so the page may offer only a retry. Editing or saving
  // at this point could replace rules that it never saw.
  const answers = openWorkspace();
  const { page } = await openPageWith(t, answers);
  const enabledButtons = () =>
    page.$$eval('#stt-pane-export-folders button:enabled', (all) =>
      all.filter((button) => button.checkVisibility()).map(({ id }) => id),
    );
  await signIn(page, ADMIN);
  await settled(page);
  await openSettings(page, 'export-folders');
  assert.deepEqual(await enabledButtons(), ['ef-retry']);

  // The object is changed in place, and the page gets the new answer at its next call. These rules
  // can be read but not shown in the editor, so only a reset is offered.
  answers['settings:get'] = () => ({
    export_folder_rules: [{ id: 'a', name: 'A', parentId: null, accepts: ['images'] }],
  });
  await press(page, '#ef-retry');
  assert.deepEqual(await enabledButtons(), ['ef-reset']);

  await press(page, '#ef-reset');
  await press(page, '#db-modal-confirm');
  // There is no working answer for storing yet, so this save has to fail visibly.
  await press(page, '#ef-save');
  assert.deepEqual(await textsOf(page, '#db-modal-title'), ['Failed to save folder rules.']);
  await press(page, '#db-modal-confirm');

  let saved: unknown;
  answers['settings:set'] = ({ value }) => {
    saved = value;
    return { ok: true, value };
  };
  // Saving again without another edit must send the defaults, which proves that the failed attempt
  // kept the draft.
  await press(page, '#ef-save');
  assert.deepEqual(saved, DEFAULT_EXPORT_FOLDER_RULES);
});
