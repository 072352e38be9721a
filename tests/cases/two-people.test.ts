/*
 * Puts two users at one case: `page` works through the controls, while `colleague` mostly calls
 * the host directly. The usual pattern is that `page` begins something, the colleague changes the
 * same thing, and `page` finishes. The result must then keep the work of both, or be refused with
 * a message that says who did what. `hear` and passTime let the news arrive; where they are left
 * out, `page` acts on what it saw before. The subtests run in order and reuse the case, files and
 * status that earlier ones leave.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { storeItems } from '../evidence/stored-items.ts';
import { hear, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openForTwo } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

test('two people at one case know what the other has done', async (t) => {
  const { page, colleague, workspace } = await openForTwo(t);
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');

  await t.test('a few seconds later, without losing a letter of what is being typed', async () => {
    await page.focus('#intake-editor');
    await page.keyboard.type('Seen at');
    await colleague.evaluate((id) => qelApi.caseUpdate(id, { title: 'Forklift fire' }), accident);
    await passTime(page, 5000);
    await page.waitForFunction(() => document.body.textContent?.includes('Forklift fire'));
    // There is no new click, so these letters reach the note only if the refresh has left the
    // focus and the caret where they were.
    await page.keyboard.type(' noon');
    assert.equal(await page.$eval('#intake-editor', (note) => note.textContent), 'Seen at noon');
    await settled(page);
  });

  await t.test(
    'a file keeps the flags of both, and is not removed once the other has worked on it',
    async () => {
      // The file is put into the workspace without the page's doing, so the page has to hear of it
      // before the list can show it.
      const [clip = 0] = storeItems(workspace, accident, [{ original_name: 'clip.mp4', content: 'clip' }]);
      const press = async (...selectors: string[]) => {
        for (const selector of selectors) {
          await page.click(selector);
          await settled(page);
        }
      };
      // The function runs in the other page and sees no variables from here, so the case, the file
      // and the change are handed over as arguments.
      const colleagueFlags = (flag: string) =>
        colleague.evaluate((...given) => qelApi.evidenceSetFlags(...given), accident, clip, { add: [flag] });
      await press('#ctab-evidence');
      await hear(page);
      await page.waitForSelector(`#ev-list [data-evidence-id="${clip}"]`);
      await press(`#ev-list [title="View flags"]`);
      // The popup is already open and shows the flags from before. Saving must therefore send only
      // the added "Sensitive"; writing back the whole set would drop "Privileged".
      await colleagueFlags('Privileged');
      await press('[data-flag="Sensitive"]', '#flag-popup-save');
      assert.match((await page.$eval('#ev-list', (list) => list.textContent)) ?? '', /Privileged.*Sensitive/);

      await press('#ev-list [title="Remove"]');
      // The file changes while the question about its removal is open. The first confirmation then
      // removes nothing, and the dialog says what has happened instead.
      await colleagueFlags('Restricted');
      await press('#db-modal-confirm');
      assert.match(
        (await page.$eval('#db-modal-body', (body) => body.textContent)) ?? '',
        /^The file “HO_clip\.mp4” has changed \(ben, .*: Evidence flags updated: HO_clip\.mp4\)\./,
      );
      // The file is still there after this: the next subtest lets the colleague remove it.
      await press('#db-modal-confirm');
    },
  );

  await t.test('and a note that is being typed stays when the other removes its file', async () => {
    await page.type('#drawer-note', 'Blurred');
    await colleague.evaluate(async (caseId) => {
      const [item] = await qelApi.evidenceList(caseId);
      await qelApi.evidenceRemove(caseId, item?.id ?? 0);
    }, accident);
    await hear(page);
    await page.waitForSelector('#drawer-note-status[data-outcome="removed"]');
    // Typing goes on after the file has gone, again without a click. The extra five seconds give
    // the page time to refresh once more, and `:focus` in the selector makes the check fail if the
    // box has lost the focus.
    await page.keyboard.type(' plate');
    await passTime(page, 5000);
    await settled(page);
    assert.equal(
      await page.$eval('#drawer-note:focus', (box) => (box as HTMLTextAreaElement).value),
      'Blurred plate',
    );
    assert.equal(await page.$('#ev-list .list-row'), null);
    assert.deepEqual(await findFlaws(page), []);
  });

  await t.test('and no status is changed that its user did not see', async () => {
    await colleague.evaluate((id) => qelApi.caseUpdate(id, { status: 'Legal Hold' }), accident);
    // Nothing is heard in between, so the user chooses "review" while an older status is on the
    // screen. The change is refused, and the field then moves to the colleague's "hold".
    await page.select('#case-status-select', 'review');
    const toast = await page.waitForSelector('.toast.error');
    assert.match(
      (await toast?.evaluate(({ textContent }) => textContent)) ?? '',
      /^The case's status is now “Legal Hold” \(ben, .* \d\d:\d\d: .*status.*Legal Hold.*\)\. Nothing of yours/,
    );
    await page.waitForFunction(
      () => document.querySelector<HTMLSelectElement>('#case-status-select')?.value === 'hold',
    );
  });

  await t.test('and no title is replaced that its user did not see', async () => {
    const rename = (title: string) =>
      colleague.evaluate((id, text) => qelApi.caseUpdate(id, { title: text }), accident, title);
    // Ends the hold that the colleague's change in the subtest before has left on the case.
    await page.select('#case-status-select', 'active');
    await settled(page);
    // The field is opened before the colleague's new title arrives. Enter without typing must not
    // write back the old title that the field was opened with, so "Blaze" stays.
    await page.click('#case-title-display');
    await rename('Blaze');
    await hear(page);
    await page.keyboard.press('Enter'); // Nothing was typed.
    await page.waitForSelector('#case-title-display ::-p-text(Blaze)', { visible: true });
    await settled(page);
    await page.click('#case-title-display');
    await page.keyboard.type('Fire');
    await rename('Arson');
    await hear(page);
    await page.keyboard.press('Enter');
    // The text in the selector picks the message about the title, as the earlier one about the
    // status may still be on the page.
    const toast = await page.waitForSelector('.toast.error ::-p-text(title)');
    assert.match(
      (await toast?.evaluate(({ textContent }) => textContent)) ?? '',
      /^The case's title is now “Arson” \(ben, /,
    );
    await settled(page);
    // The user has now been told of "Arson", so the same Enter that was refused before goes
    // through.
    await page.keyboard.press('Enter'); // Decided again.
    await page.waitForSelector('#case-title-display ::-p-text(Fire)');
  });

  await t.test('and a task was completed when the first of them said so', async () => {
    const task = await colleague.evaluate(async (id) => {
      const { id: taskId } = await qelApi.tasksAdd(id, { title: 'Call the driver', dueDate: '2026-01-02' });
      return taskId;
    }, accident);
    await page.click('#nav-tasks');
    await hear(page);
    await page.click(`#wkst-tasks [data-task-id="${task}"] .task-check`);
    // The question holds up the page's own completion, which leaves time for the colleague to
    // complete the task first.
    await page.waitForSelector('#db-modal-confirm'); // It is overdue.
    // A fixed time in the past, so a later completion by `page` would replace it with a different
    // one and be noticed.
    const completedAt = '2026-01-03T09:30:00.000Z';
    const patch = { completedAt, status: 'Done' };
    await colleague.evaluate((...given) => qelApi.tasksUpdate(...given), accident, task, patch);
    await page.click('#db-modal-confirm');
    await settled(page);
    const [stored] = await page.evaluate((id) => qelApi.tasksList(id), accident);
    assert.equal(stored?.completed_at, completedAt);
  });

  await t.test('and a file that the other took in keeps their initials', async () => {
    // The initials come from the name of the one who took the file in: "Ben Ray" gives BR. The
    // user of `page` sets their own to MK, and the preview must still end in "_BR.txt".
    const takenIn = { imported_by: 'ben', imported_by_name: 'Ben Ray' };
    storeItems(workspace, accident, [{ original_name: 'gate.txt', content: 'gate', ...takenIn }]);
    for (const selector of ['#nav-settings', '#stt-nav-file-naming', '#fn-def-initials']) {
      await page.click(selector);
    }
    await page.keyboard.type('MK');
    await page.click('[data-qel-action="file-naming-save"]');
    await settled(page);
    await page.click('#nav-intake');
    await hear(page);
    await page.waitForSelector('#intake-preview-val ::-p-text(_BR.txt)');
  });

  await t.test('and a file keeps the name that the other has just given it', async () => {
    const preview = () => page.$eval('#intake-preview-val', ({ textContent }) => textContent);
    const lock = async () => {
      await page.click('#intake-lock-btn');
      await settled(page);
    };
    const file = await page.evaluate(
      async (id) =>
        (await qelApi.evidenceList(id)).find(({ originalName }) => originalName === 'gate.txt')?.id ?? 0,
      accident,
    );
    const rename = (name: string) =>
      colleague.evaluate((...given) => qelApi.evidenceRename(...given), accident, file, name);
    // The file is locked and unlocked once before its name is read, and the colleague's new name
    // then differs from that one in a single word.
    await lock();
    await page.click('#intake-unlock-btn');
    await settled(page);
    const name = await preview();
    await rename(name.replace('gate', 'Camera'));
    // The priority is chosen without news of the new name, so locking is refused, and the message
    // gives the name that the file has now.
    await page.select('#in-priority', 'HIGH');
    await lock();
    await page.waitForSelector('.toast.error ::-p-text(is now “)');
    // The preview now joins both changes. A name ending in "_gate_BR.txt" becomes "_Camera_BR.txt"
    // and then "_Camera_HIGH_BR.txt"; the lookahead matches the empty place before "_BR", so
    // nothing is replaced there.
    assert.equal(await preview(), name.replace('gate', 'Camera').replace(/(?=_BR)/, '_HIGH'));

    await colleague.evaluate((...given) => qelApi.evidenceUpdate(...given), accident, file, {
      doc_type: 'VID',
    });
    // This time the news is heard before locking, so the lock succeeds and the stored name holds
    // the colleague's word and type as well as the user's priority.
    await hear(page);
    await lock();
    const stored = (await page.evaluate((id) => qelApi.evidenceList(id), accident)).find(
      ({ id }) => id === file,
    );
    assert.deepEqual([stored?.docType, stored?.priorityTag], ['VID', 'HIGH']);
    assert.match(stored?.storedName ?? '', /_Camera_VID_HIGH_BR/);
  });

  await t.test('and each returns to their own case', async () => {
    const openedBy = async (one: typeof page) => {
      const opened = await one.evaluate(() => qelApi.bootstrap());
      // The answer of bootstrap does not have this field in all its forms, so its presence is
      // checked before it is read.
      return 'activeCaseId' in opened ? opened.activeCaseId : undefined;
    };
    // The colleague has changed the case many times, but only by its id and without opening it, so
    // no case is theirs yet. This has to be checked before the next subtest, where they open one.
    assert.deepEqual([await openedBy(page), await openedBy(colleague)], [accident, null]);
  });

  await t.test('and a location has the name that an administrator has just given it', async () => {
    await colleague.click('#nav-cases'); // Lists the case, which was created after the sign-in.
    await settled(colleague);
    await openCase(colleague, 'Warehouse');
    await page.evaluate(async () => {
      const { locations } = await qelApi.settingsGet();
      // The quotes belong to the search text, so only a value that is exactly "Warehouse" is
      // renamed, and a longer name that contains the word stays as it is.
      const renamed = JSON.stringify(locations).replace('"Warehouse"', '"Cold store"');
      await qelApi.settingsSet('locations', JSON.parse(renamed));
    });
    await passTime(colleague, 5000);
    // Leaves the case view and returns to it, so the location is read when the view is shown
    // again, without the case being reopened.
    for (const view of ['#nav-dashboard', '#nav-case']) {
      await colleague.click(view);
      await settled(colleague);
    }
    assert.equal(await colleague.$eval('#case-meta-location', (name) => name.textContent), 'Cold store');
  });

  await t.test('and the keyboard finds a case that the other has just created', async () => {
    // No `hear` follows, so the quick search itself has to find a case that the page has not been
    // told of.
    await colleague.evaluate(() => qelApi.caseCreate({ title: 'Night fire', autoCaseNumber: true }));
    await page.keyboard.down('Control');
    await page.keyboard.press('k');
    await page.keyboard.up('Control');
    await page.keyboard.type('Night fire');
    await page.waitForSelector('.cmd-palette-item ::-p-text(Night fire)');
    await page.keyboard.press('Escape');
  });
});
