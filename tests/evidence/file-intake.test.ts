/*
 * Takes files through File Intake with real files on the disk: picking, naming, locking, flagging,
 * checking and removing them, and then importing through the new-case wizard. The subtests of the
 * first test share one case and build on each other: item 1 is North Gate.MP4, item 2 is README,
 * and values typed in one step are expected in the names of later ones. Results are read both from
 * the page and from the stored items. The case is put on hold and archived last, since it takes no
 * files after that.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { alterOriginal } from '../alter-original.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openSignedIn } from '../signed-in.ts';
import { inDatabase } from './stored-items.ts';

declare const qelApi: QelApi;

/** Files to select, each with its name as its content. */
function newFiles(...names: readonly string[]): string[] {
  const folder = newFolder('sources');
  for (const name of names) writeFileSync(join(folder, name), name);
  return names.map((name) => join(folder, name));
}

/**
 * Gives an empty array when nothing matches, so the same call can prove that something is absent.
 */
const textsOf = (page: Page, selector: string) =>
  page.$$eval(selector, (all) => all.map((one) => one.textContent));
/**
 * Takes the last match, which for toasts and operation rows matters as soon as several are shown.
 * Old ones are therefore cleared between steps.
 */
const textOf = async (page: Page, selector: string) => (await textsOf(page, selector)).at(-1) ?? '';
const itemsOf = (page: Page, caseId: number) => page.evaluate((id) => qelApi.evidenceList(id), caseId);

/**
 * Waits after each click, so a selector may name something that the click before it has drawn.
 */
async function press(page: Page, ...selectors: readonly string[]): Promise<void> {
  for (const selector of selectors) {
    await page.click(selector);
    await settled(page);
  }
}

/**
 * Selects the old text first, so that typing replaces it. `page.type` alone would add to it.
 */
async function retype(page: Page, selector: string, text: string): Promise<void> {
  await page.$eval(selector, (field) => (field as HTMLInputElement).select());
  await page.type(selector, text);
}

/** Returns whether the page has kept the browser from opening the dropped file. */
const dropOn = (page: Page, selector: string) =>
  page.$eval(
    selector,
    (zone) => !zone.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true })),
  );

test('files are added, renamed, flagged, checked and removed in File Intake', async (t) => {
  const app = await openSignedIn(t, { role: 'investigator' });
  const { page } = app;
  const { accident } = await addSampleCases(page);
  const stored = async (id: number) => (await itemsOf(page, accident)).find((item) => item.id === id);
  const preview = () => textOf(page, '#intake-preview-val');
  const clearNotices = () => passTime(page, 30_000);
  await openCase(page, 'Forklift');
  // Clicks and reads within one task of the page, before any answer of the host can arrive. The
  // empty text must therefore be there at once.
  const shownAtOnce = await page.evaluate(() => {
    document.querySelector<HTMLElement>('#nav-intake')?.click();
    return document.querySelector('#intake-list-empty')?.textContent;
  });
  assert.equal(shownAtOnce, 'No files in intake. Add them with the button above.');
  await settled(page);

  await t.test('only the picker brings files in', async () => {
    assert.equal(await dropOn(page, '#intake-drop-zone'), true);
    assert.match(await textOf(page, '.toast.info'), /Click to choose/);
    // Hands over a path that exists but didn't come from the picker, and the host has to refuse
    // it.
    const untrusted = page.evaluate(
      (id, paths) => qelApi.evidenceAddByPaths(id, paths),
      accident,
      newFiles('x'),
    );
    await assert.rejects(untrusted, /must be selected through the QEL file picker/);
    // The null cancels the first picker, which must leave no operation row behind. The second
    // picker returns both files.
    app.answerDialogs(null, newFiles('North Gate.MP4', 'README'));
    await press(page, '#intake-drop-zone');
    assert.deepEqual(await textsOf(page, '.operation-row'), []);
    await press(page, '#intake-drop-zone');
    assert.match(
      await textOf(page, '.operation-row'),
      /Imported 2 files\. Added to Files\..*View latest item/,
    );
    // The matches come in document order. README is the active row at the top, and having no
    // extension it gets the type FILE; the row below it contributes just its type, MP4.
    assert.deepEqual(await textsOf(page, '.intake-row.active .list-row-title, .intake-type'), [
      'FILE',
      'README',
      'MP4',
    ]);
    // README is still locked, so its preview is the name that is already stored.
    assert.equal(await preview(), (await stored(2))?.storedName);
    await clearNotices();
    assert.deepEqual(await findFlaws(page), []);
  });

  await t.test('a file keeps its naming values and its note while another is selected', async () => {
    // Files arrive locked. The naming fields of item 1 can be edited only after this.
    await press(page, '#intakef-1', '#intake-unlock-btn');
    // The extension is written in lower case: North Gate.MP4 ends in .mp4.
    assert.match(await preview(), /_North Gate_EVD\.mp4$/);
    await retype(page, '#in-desc', 'Loading Bay');
    await page.select('#in-location', 'WH');
    await page.select('#in-priority', 'HIGH');
    await page.type('#intake-detail-note', 'From the guard.');
    // No page time passes after typing, so moving to the other file must itself store the note.
    await press(page, '#intakef-2');
    assert.equal((await stored(1))?.note, 'From the guard.');
    assert.ok(await page.$('#in-desc:disabled'));
    await press(page, '#intakef-1');
    // The naming values weren't stored, since item 1 isn't locked yet. They come back from what
    // the page remembers for this file: WH in front, then the description, the type and HIGH at
    // the end.
    assert.match(await preview(), /^WH_.*_Loading Bay_EVD_HIGH\.mp4$/);
  });

  await t.test('a note goes to no file that the search hides', async () => {
    const selected = () => textsOf(page, '.intake-row.active .list-row-title');
    await page.type('#intake-search', 'readme');
    // The search hides the selected North Gate.MP4, so the selection moves to the row that is
    // left.
    assert.deepEqual(await selected(), ['README']);
    // Adds to the search, making it "readme none". Nothing matches, so the pane is hidden and the
    // form emptied, and there is no file that a note could go to.
    await page.type('#intake-search', ' none');
    assert.equal(await page.$eval('#intake-detail-body', (pane) => pane.checkVisibility()), false);
    assert.equal(await page.$eval('#in-desc:disabled', (field) => (field as HTMLInputElement).value), '');
    await retype(page, '#intake-search', 'north');
    assert.deepEqual(await selected(), ['North Gate.MP4']);
    // A blank search shows all rows again. Typing an empty string would send no key and leave the
    // old text in place.
    await retype(page, '#intake-search', ' ');
  });

  await t.test('the form offers a location that was added meanwhile, and keeps its values', async () => {
    const name = await preview();
    // `$[#]` appends to the JSON array. The change bypasses the page, which learns of it by
    // leaving File Intake and coming back.
    inDatabase(app.workspace, (db) =>
      db.exec(`UPDATE settings SET value = json_insert(value, '$[#]', json_object('code', 'DOCK 1', 'name', 'Dock'))
        WHERE key = 'locations'`),
    );
    await press(page, '#nav-settings', '#nav-intake');
    assert.ok(await page.$('#in-location [value="DOCK 1"]'));
    assert.equal(await preview(), name);
  });

  await t.test("a late answer about one file's type leaves the other file's values out of it", async () => {
    // Changes the type of item 1 and selects item 2 in the same task, so the answer about the type
    // arrives while the other file is shown. Back on item 1, VID must stand beside its own
    // description and priority.
    await page.$eval('#intake-detail-evtype', (select) => {
      Object.assign(select, { value: 'VID' }).dispatchEvent(new Event('change', { bubbles: true }));
      document.getElementById('intakef-2')?.click();
    });
    await settled(page);
    await press(page, '#intakef-1');
    assert.match(await preview(), /_Loading Bay_VID_HIGH\.mp4$/);
  });

  await t.test('locking needs a valid time, and stores the previewed name once', async () => {
    // 2400 is refused because the hours end at 23. The name stays unlocked, and the next try with
    // 0930 goes through.
    await retype(page, '#in-time', '2400');
    await press(page, '#intake-lock-btn');
    assert.match(await textOf(page, '.toast.warning'), /valid 24-hour File Intake time/);
    await retype(page, '#in-time', '0930');
    // The month comes first: 03052026 with the time 0930 is stored as 2026-03-05T09:30.
    await page.type('#in-date', '03052026');
    const name = await preview();
    // The second click comes before the first is answered. It must not send another lock, which
    // would be refused because the file is locked by then.
    await page.$eval('#intake-lock-btn', (button) => {
      for (const _press of [1, 2]) (button as HTMLElement).click();
    });
    await settled(page);
    const item = await stored(1);
    assert.deepEqual([item?.storedName, item?.namingLocationCode, item?.priorityTag], [name, 'WH', 'HIGH']);
    assert.equal(item?.eventAt, '2026-03-05T09:30');
    // The original keeps its content under the stored path.
    assert.equal(readFileSync(item?.path ?? '', 'utf8'), 'North Gate.MP4');
    // One selector covers error toasts and the state of the row, so "Locked" as the single text
    // also proves that there was no error.
    assert.deepEqual(await textsOf(page, '.toast.error, #intakef-1 .intake-state'), ['Locked']);
    await clearNotices();
  });

  await t.test('a name that is unlocked and locked again stays, but for what was changed', async () => {
    const name = (await stored(1))?.storedName ?? '';
    await openCase(page, 'Invoice'); // The form has to forget what was typed for the name.
    await openCase(page, 'Forklift');
    await press(page, '#nav-intake', '#intakef-1', '#intake-unlock-btn');
    assert.equal(await preview(), name);
    await press(page, '#intake-lock-btn');
    assert.equal((await stored(1))?.storedName, name);

    await press(page, '#intake-unlock-btn');
    // Clears the priority in the form only. The colleague's lock then comes first, so this user's
    // lock fails and the stored name keeps HIGH.
    await page.select('#in-priority', '');
    await page.evaluate((id) => qelApi.evidenceLock(id, 1), accident); // A colleague.
    await press(page, '#intake-lock-btn');
    assert.match(await textOf(page, '.toast.error'), /File is locked/);
    assert.deepEqual([(await stored(1))?.storedName, (await stored(1))?.priorityTag], [name, 'HIGH']);
    // The form still holds the cleared priority, so unlocking and locking again applies it.
    await press(page, '#intake-unlock-btn', '#intake-lock-btn');
    const renamed = await stored(1);
    // The lookahead forbids HIGH anywhere after the date and time, which themselves must be
    // unchanged.
    assert.match(renamed?.storedName ?? '', /_20260305_0930_(?!.*HIGH)/);
    assert.deepEqual([renamed?.priorityTag, renamed?.lockedAt !== null], ['', true]);
    await clearNotices();
  });

  await t.test('flags are stored in their fixed order', async () => {
    // Ticked in the opposite order to the one expected in the store, so keeping the order of the
    // clicks would fail.
    await press(page, '#intake-file-flag-2', '[data-flag="Sensitive"]', '[data-flag="Legal Hold"]');
    assert.deepEqual(await findFlaws(page), []);
    await press(page, '#flag-popup-save');
    assert.deepEqual((await stored(2))?.flags, ['Legal Hold', 'Sensitive']);
    assert.deepEqual(await textsOf(page, '#intake-detail-flags .chip'), ['Legal Hold', 'Sensitive']);
    // The chips and the form are checked again in a small window; null ends the fixed size.
    await page.setViewport({ width: 853, height: 533 });
    assert.deepEqual(await findFlaws(page), []);
    await page.setViewport(null);
  });

  await t.test('the shield finds a file that was changed on the disk', async () => {
    const verdicts: string[] = [];
    const path = (await stored(1))?.path ?? '';
    // The first round writes the same bytes back, so touching the file alone must still count as a
    // match. The second round changes the content.
    for (const bytes of [readFileSync(path), 'changed']) {
      alterOriginal(path, bytes);
      await press(page, '#intake-hash-btn-1');
      verdicts.push(await textOf(page, '#db-modal-title'));
      await press(page, '#db-modal-confirm');
    }
    assert.deepEqual(verdicts, ['File integrity match', 'File integrity mismatch']);
    // Closing the dialog has to return the focus to the shield, which now shows the mismatch.
    assert.ok(await page.$('#intake-hash-btn-1.tone-danger:focus'));
    await clearNotices();
  });

  await t.test('only an unlocked file without a hold can be removed', async () => {
    // Read now, because the item can't be looked up once it is removed.
    const path = (await stored(2))?.path ?? '';
    const remove = '#intakef-2 [title="Remove file"]';
    await press(page, remove);
    assert.match(await textOf(page, '.toast.error'), /File is locked/);
    await clearNotices();
    // With the lock gone, the hold is the next thing that refuses the removal. README still has it
    // from the step about flags.
    await press(page, '#intake-detail-lock', remove);
    assert.match(await textOf(page, '.toast.error'), /has the flag "Legal Hold"/);
    await clearNotices();
    // Clicking the flag again takes it off. "Sensitive" stays on and doesn't prevent the removal.
    await press(page, '#intake-file-flag-2', '[data-flag="Legal Hold"]', '#flag-popup-save');
    await press(page, remove, '#db-modal-confirm');
    assert.deepEqual([existsSync(path), await textOf(page, '#intake-file-count')], [false, '1 File']);
    assert.ok(await page.$('#intakef-1.active'));
  });

  await t.test('a file added in the case is unlocked from its drawer and opened in File Intake', async () => {
    app.answerDialogs(newFiles('plan.pdf'));
    await press(page, '#nav-case', '#topbar-actions [data-qel-action="case-add-files"]');
    await press(page, '[data-qel-action="operation-result"]');
    await clearNotices();
    await press(page, '#drawer-toggle-lock-btn');
    // The button names what it would do next, so this label means that the name is unlocked now.
    assert.equal(await textOf(page, '#drawer-toggle-lock-btn'), 'Lock Filename');
    await press(page, '#nav-intake');
    await page.type('#intake-search', 'north'); // It must not hide the file that is opened next.
    await press(page, '#nav-case', '#drawer-open-intake-btn');
    assert.match(await preview(), /_plan_EVD\.pdf$/);
    assert.ok(await page.$('#view-intake.active #in-desc:enabled'));
  });

  // The code "DOCK 1" contains a space, which a file name writes as DOCK_1. Opening another case
  // makes the form forget its values, so the location has to be recognised again after unlocking.
  await t.test(
    'the location of a named file is found again, whose code file names write otherwise',
    async () => {
      await page.select('#in-location', 'DOCK 1');
      await press(page, '#intake-lock-btn');
      await openCase(page, 'Invoice');
      await openCase(page, 'Forklift');
      await press(page, '#nav-intake', '#intake-unlock-btn');
      assert.match(await preview(), /^DOCK_1_.*_plan_EVD\.pdf$/);
    },
  );

  await t.test(
    'a case on hold neither takes nor loses a file here, and an archived one takes none at all',
    async () => {
      // Compared at the end: neither the hold nor the archive may let a file dialog open.
      const shown = app.shownDialogs().length;
      await page.evaluate((id) => qelApi.caseUpdate(id, { status: 'Legal Hold' }), accident);
      await press(page, '#intakef-1', '#intake-drop-zone');
      assert.match(await textOf(page, '.toast.warning'), /Case is locked \(Legal Hold\)/);
      await press(page, '#intakef-1 [title="Remove file"]');
      assert.equal(await page.$('#db-modal'), null);
      // Archives the case behind the page's back and then asks the host directly, so the refusal
      // must come from the host and not from a disabled button.
      inDatabase(app.workspace, (db) => db.exec("UPDATE cases SET archived = 1, status = 'Archived'"));
      const archived = page.evaluate((id) => qelApi.evidenceAdd(id), accident);
      await assert.rejects(archived, /Restore the case before adding evidence/);
      assert.equal(app.shownDialogs().length, shown);
    },
  );
});

test('the wizard imports its queued files into the new case', async (t) => {
  const app = await openSignedIn(t, { role: 'officer' });
  const { page } = app;
  await press(page, '#view-dashboard [data-qel-action="open-new-case-wizard"]');
  await page.type('#ncw-desc', 'Fire in hall C');
  await press(page, '#ncw-next-btn', '#ncw-next-btn', '#ncw-next-btn');
  assert.equal(await dropOn(page, '#ncw-drop-zone'), true);

  const [unwanted = '', ...wanted] = newFiles('unwanted.zip', 'plan.pdf', 'door.jpg');
  // Three pickers follow. The second choice replaces replaced.txt, the cancelled third one changes
  // nothing, and the list's first button then takes unwanted.zip out. The path ending in .gone was
  // never written, so it is the 1 unavailable file of the import.
  app.answerDialogs(newFiles('replaced.txt'), [unwanted, ...wanted, `${unwanted}.gone`], null);
  await press(page, '#ncw-drop-zone', '#ncw-drop-zone', '#ncw-drop-zone', '#ncw-file-list button');
  assert.deepEqual(await textsOf(page, '#ncw-file-list li'), ['plan.pdf', 'door.jpg', 'unwanted.zip.gone']);
  assert.deepEqual(await findFlaws(page), []);

  await press(page, '#ncw-create-btn');
  assert.match(await textOf(page, '.operation-row'), /Imported 2 files; 1 unavailable\./);
  assert.deepEqual(
    (await itemsOf(page, 1)).map(({ originalName }) => originalName),
    ['door.jpg', 'plan.pdf'],
  );
  assert.match(await textOf(page, '.sidebar-case'), /Fire in hall C.*ACTIVE/);
  assert.ok(await page.$('#view-case.active'));
  assert.deepEqual(await textsOf(page, '#ncw-file-list li'), []);

  await t.test('File activity tells of a question in another window, until it is answered', async () => {
    // The array lives in the page and fills up during the import. The handle lets it be read
    // afterwards.
    const steps = await page.evaluateHandle(() => {
      const told: unknown[] = [];
      qelApi.onFileJobProgress(({ kind, currentStep = '' }) => kind === 'progress' && told.push(currentStep));
      return told;
    });
    // The case already has a plan.pdf, and `newFiles` gives it the same content again. That raises
    // two questions, of which the first is answered with importing and the second with skipping.
    app.answerDialogs(newFiles('plan.pdf'), 'Import Anyway', 'Skip');
    await press(page, '#topbar-actions [data-qel-action="case-add-files"]');
    const question = 'Waiting for your answer in another window';
    const told = await steps.jsonValue();
    // Keeps each step that directly follows the question. An empty one means that the waiting text
    // was taken away after the answer.
    const next = told.filter((_step, place) => told[place - 1] === question);
    assert.deepEqual(next, ['', '']); // About its name, and about its content.
  });
});
