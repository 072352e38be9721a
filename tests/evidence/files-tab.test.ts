/*
 * Works through a case's Files tab and the drawer beside it: listing, filtering, notes, integrity
 * checks, removal, export ticks and the way to File Intake. One page and one workspace serve all
 * subtests, which run in order and keep each other's notes, filters and removals. The database is
 * read to see what was really stored, and changed directly to play another user or a write that
 * fails. Time is passed on the page's clock, which lets tests stop just before or after a delay,
 * such as that of the automatic saving of notes.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { alterOriginal } from '../alter-original.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { newFolder } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { passTime } from '../page-clock.ts';
import { settled } from '../settled.ts';
import { ADMIN, addUser, openSignedIn, signIn, signOut } from '../signed-in.ts';
import { inDatabase, numberedItems, storeItems } from './stored-items.ts';

declare const qelApi: QelApi;

test('the Files tab and its drawer', async (t) => {
  const { page, workspace, answerDialogs } = await openSignedIn(t);
  const { burglary, fraud } = await addSampleCases(page);
  // The skipped first id is the physical item, which counts under Evidence and not under Files.
  // Each of the others carries an edge case: a file without a baseline hash, a locked one whose
  // name holds markup and a text-direction character, and one whose note is blank.
  const [, old, log, clip] = storeItems(workspace, burglary, [
    { original_name: 'Crowbar', item_type: 'physical', path: null },
    { original_name: 'old.pdf', content: 'old', created_at: '2020-01-01T10:00:00.000Z', sha256_hash: null },
    {
      original_name: '<b>\u202elog.csv',
      stored_name: 'log.csv',
      content: 'log',
      flags_json: '["Sensitive"]',
      locked_at: '2026-01-01',
      note: 'Gap',
    },
    { original_name: 'clip.mp4', content: 'clip', note: '  ' },
  ]) as [number, number, number, number];
  // More rows than the list draws at once, which "Select all" needs.
  const photos = storeItems(workspace, fraud, numberedItems(60));

  // `pluck` gives the first column of each row instead of an object.
  const query = (sql: string) => inDatabase(workspace, (db) => db.prepare(sql).pluck().all());
  const run = (sql: string) => inDatabase(workspace, (db) => db.exec(sql));
  // Makes matching writes fail with "Busy." until the trigger is dropped. Its name is fixed, so
  // one must be dropped before the next is made.
  const refuse = (change: string) =>
    run(`CREATE TRIGGER refuse BEFORE ${change} BEGIN SELECT RAISE(ABORT, 'Busy.'); END`);
  const pathOf = (id: number) => query(`SELECT path FROM evidence WHERE id = ${id}`)[0] as string;
  const noteOf = (id: number) => query(`SELECT note FROM evidence_notes WHERE evidence_id = ${id}`)[0];
  const row = (id: number) => `#ev-list > [data-evidence-id="${id}"]`;
  const text = (selector: string) => page.$eval(selector, (one) => one.textContent?.trim());
  const names = () => page.$$eval('#ev-list .list-row-title', (all) => all.map((one) => one.textContent));
  const note = () => page.$eval('textarea#drawer-note', (box) => box.value);
  const toast = () => text('#toast-container > :last-child');
  const press = async (selector: string) => {
    await page.click(selector);
    await settled(page);
  };
  await openCase(page, 'Warehouse');

  await t.test('the tabs count their items and explain themselves', async () => {
    assert.deepEqual([await text('#ctab-coc'), await text('#ctab-evidence')], ['Evidence 1', 'Files 3']);
    await page.hover('#ctab-coc'); // On the way to the tabs below.
    await passTime(page, 400);
    // The pointer has now been over tabs for 800 ms, but over this one for 400. No hint may show
    // yet, as the delay starts anew with each tab; 100 ms more bring it up.
    await page.hover('#ctab-evidence');
    await passTime(page, 400);
    assert.equal(await page.$('.tooltip:not([hidden])'), null);
    await passTime(page, 100);
    await page.waitForSelector('#files-tab-hint', { visible: true });
    await press('#ctab-evidence');
    assert.ok(await page.$('#files-tab-hint[hidden]'));
  });

  await t.test('lists the files, and logs only those that the user opens', async () => {
    // Newest first. The invisible direction character is spelled out and the markup shown as plain
    // text, so a name can't disguise itself.
    assert.deepEqual(await names(), ['clip.mp4', '<b>[U+202E]log.csv', 'old.pdf']);
    // Only log.csv counts as having a note; the two spaces stored for clip.mp4 don't.
    assert.equal((await page.$$('[title="View note"]')).length, 1);
    assert.deepEqual(await findFlaws(page), []);
    await press('[data-evidence-filter="new"]');
    assert.deepEqual(await names(), ['clip.mp4', '<b>[U+202E]log.csv']);
    await press('[data-evidence-filter="flagged"]');
    // The filter moves the drawer to log.csv by itself, while the count still covers all files.
    assert.deepEqual([await text('#drawer-filename'), await text('#ev-count')], ['log.csv', '3 items']);
    await press('[data-evidence-filter="all"]');
    await press(row(clip));
    // log.csv was shown in the drawer too, but by the filter and not by a click, so it must not be
    // logged as viewed.
    assert.deepEqual(query(`SELECT message FROM logs WHERE category = 'Access'`), [
      'Evidence viewed: clip.mp4',
    ]);
  });

  await t.test('a note survives a redraw, and goes to the file it was typed for', async () => {
    await page.type('#drawer-note', 'Van');
    // Ticking the file redraws it before the note is saved. The typed text must stay, behind the
    // two spaces that were stored.
    await press(`${row(clip)} .checkbox`);
    assert.ok(await page.$(`${row(clip)} [aria-checked="true"]`));
    assert.deepEqual([await note(), await text('#drawer-note-status')], ['  Van', '']);
    await press(row(log));
    // Choosing another file writes the waiting note to clip.mp4, though no page time has passed.
    assert.deepEqual([noteOf(clip), await note()], ['  Van', 'Gap']);
  });

  await t.test('a refused note stays, and is called saved only once it is', async () => {
    refuse('UPDATE ON evidence_notes');
    await page.focus('#drawer-note');
    await page.keyboard.press('End');
    await page.keyboard.type(' at 22:00');
    await passTime(page, 350);
    assert.equal(await toast(), 'Saving the file note failed: Busy.');
    // Leaves the file and comes back. The refused text must be kept for log.csv and not be
    // replaced by the stored "Gap".
    await press(row(clip));
    await press(row(log));
    assert.deepEqual([await note(), await text('#drawer-note-status')], ['Gap at 22:00', 'Not saved']);
    run('DROP TRIGGER refuse');
    // Typing once more starts a new try, which stores the whole text and not just the full stop.
    await page.focus('#drawer-note');
    await page.keyboard.type('.');
    await passTime(page, 350);
    assert.deepEqual([noteOf(log), await text('#drawer-note-status')], ['Gap at 22:00.', 'Auto-saved']);
  });

  await t.test('a note keeps what another user has written there meanwhile', async () => {
    // Adds a second line as another user would, while the page still knows just the first. The
    // user's " Seen" must then be merged into line one without losing "Door open", both in the
    // database and in the box.
    run(`UPDATE evidence_notes SET note = 'Gap at 22:00.\nDoor open' WHERE evidence_id = ${log}`);
    await page.type('#drawer-note', ' Seen');
    await passTime(page, 350);
    assert.deepEqual([noteOf(log), await note()], Array(2).fill('Gap at 22:00. Seen\nDoor open'));
    await page.keyboard.type('!'); // The caret has stayed where it was.
    await passTime(page, 350);
    assert.equal(noteOf(log), 'Gap at 22:00. Seen!\nDoor open');
  });

  await t.test('a check tells a match, a change, a lost file and a new baseline apart', async () => {
    const reverify = async () => {
      await passTime(page, 10_000); // Toasts would cover the button.
      await press('#drawer-reverify-btn');
      return text('#drawer-ver-integrity');
    };
    await press('[data-drawer-tab="verify"]');
    assert.equal(await reverify(), 'Last check matched the recorded baseline');
    // From here on log.csv is first altered, then deleted, then replaced by a folder, and each
    // state needs a verdict of its own.
    alterOriginal(pathOf(log), 'altered');
    assert.equal(await reverify(), 'Last check differed from the recorded baseline');
    assert.notEqual(await text('#drawer-ver-current-hash'), await text('#drawer-ver-intake-hash'));
    assert.ok(await page.$(`#hash-btn-${log}.tone-danger`));
    assert.deepEqual(await findFlaws(page), []);
    rmSync(pathOf(log));
    assert.equal(await reverify(), 'The last check did not find the original');
    assert.equal(await text(`${row(log)} .chip.tone-danger`), 'Missing');
    assert.deepEqual(await findFlaws(page), []);
    // Something exists at the path but can't be read as a file, so the check can report neither a
    // difference nor a loss.
    mkdirSync(pathOf(log));
    assert.match((await reverify()) ?? '', /^Latest check could not be completed at /);
    rmdirSync(pathOf(log));
    await press(row(old));
    assert.equal(await text('#drawer-ver-intake-hash'), 'Not yet computed');
    // old.pdf was stored without a hash. Its first check has nothing to compare with and records
    // the baseline instead.
    assert.equal(await reverify(), 'Baseline hash stored — re-verify later to compare');
  });

  await t.test('removes a file after asking, but not a locked one', async () => {
    // Read before the removal, after which the row with the path is gone.
    const path = pathOf(old);
    await press(`${row(log)} [title="Remove"]`);
    assert.equal(await text('#db-modal-title'), 'File is Locked');
    // Only closes the notice; log.csv must still be listed below.
    await press('#db-modal-confirm');
    await press(`${row(old)} [title="Remove"]`);
    await press('#db-modal-confirm');
    assert.deepEqual([await names(), existsSync(path)], [['clip.mp4', '<b>[U+202E]log.csv'], false]);
    assert.equal(await text('#drawer-filename'), 'log.csv');
  });

  await t.test('the filter outlasts the case, the selection does not', async () => {
    await press('[data-evidence-filter="flagged"]');
    await openCase(page, 'Invoice');
    await press('#ctab-evidence');
    // "Invoice" has no flagged files, so the filter that was kept leaves the list empty and the
    // drawer without a file.
    assert.deepEqual(
      [await text('#ev-empty'), await text('#drawer-filename')],
      ['No flagged files.', 'No file selected'],
    );
    // The filter would otherwise hide all 60 files from the next steps.
    await press('[data-evidence-filter="all"]');
  });

  await t.test('"Select all" also takes the rows that are not drawn, and says how far it came', async () => {
    const ticked = () => query(`SELECT id FROM evidence WHERE case_id = ${fraud} AND export_selected`).length;
    assert.ok((await names()).length < 40);
    // Refuses the third file from the end. The files are taken newest first, so two are ticked
    // before the run stops, which gives "2 of 60".
    refuse(`UPDATE ON evidence WHEN NEW.id = ${photos.at(-3)}`);
    await press('#ev-select-all');
    assert.equal(await toast(), 'Changing export selection failed: Busy. 2 of 60 files changed.');
    assert.equal((await page.$$('#ev-list [aria-checked="true"]')).length, 2);
    run('DROP TRIGGER refuse');
    // Two files are ticked already. With the selection incomplete, the button ticks the rest
    // instead of clearing it; the press after that clears all 60.
    await press('#ev-select-all');
    assert.equal(ticked(), 60);
    await press('#ev-select-all');
    assert.equal(ticked(), 0);
  });

  await t.test(
    'a file that arrives while a note is being written leaves the note with its own file',
    async () => {
      const source = join(newFolder('source'), 'late.txt');
      writeFileSync(source, 'late');
      answerDialogs([source]);
      await passTime(page, 30_000);
      await press(row(photos.at(-1) as number));
      await page.type('#drawer-note', 'Taken ');
      await page.$eval('#evidence-add-btn', (button) => (button as HTMLElement).click()); // The note keeps the focus.
      await settled(page);
      // The import has finished between the two halves of the sentence, and both must end up in
      // the note of the photo.
      await page.keyboard.type('at noon');
      await passTime(page, 350);
      assert.equal(noteOf(photos.at(-1) as number), 'Taken at noon');
      // The file changes its type while its note has the focus. Opening the case again then loads
      // it anew, and the text typed next must not land in the note of whichever file the drawer
      // shows.
      run(`UPDATE evidence SET item_type = 'evidence_file' WHERE id = ${photos.at(-1)}`); // By another user.
      await passTime(page, 1000);
      await page.$eval('#nav-case', (item) => (item as HTMLElement).click());
      await settled(page);
      await page.keyboard.type(' and');
      await passTime(page, 350);
      assert.equal(await note(), '');
      await passTime(page, 30_000);
    },
  );

  await t.test(
    'a note for a file that another user has removed stays to be copied, until the next file is chosen',
    async () => {
      const id = photos.at(-2) as number;
      await press(row(id));
      // Removes the file without telling the page, so the note is typed for a file that no longer
      // exists.
      await page.evaluate((...key) => qelApi.evidenceRemove(...key), fraud, id);
      await page.type('#drawer-note', 'Blurred');
      await passTime(page, 350);
      await settled(page);
      const shown = [await page.$(row(id)), await note(), await text('#drawer-lock-state')];
      assert.deepEqual(shown, [null, 'Blurred', 'Removed by another user']);
      assert.match((await text('#drawer-note-status')) ?? '', /^Another user has removed this file/);
      await passTime(page, 10_000); // The note is tried once more.
      // The repeated try must not claim success for a note that has nowhere to go.
      assert.equal(await page.$('.toast.success ::-p-text(saved now)'), null);
      // Choosing another file gives up the kept text, and neither it nor its warning may carry
      // over.
      await press('#ev-list > :first-child');
      assert.deepEqual([await note(), await text('#drawer-note-status')], ['', '']);
    },
  );

  await t.test('an added file is shown, unlocked, checked and handed to File Intake', async () => {
    const source = join(newFolder('source'), 'receipt.txt');
    writeFileSync(source, 'paid');
    answerDialogs([source]);
    await press('#evidence-add-btn');
    // Leaves the case that received the file, so the result link has to open that case again, go
    // to its Files tab and select the file.
    await openCase(page, 'Warehouse');
    await press('[data-qel-action="operation-result"]:not([hidden])');
    assert.equal(await text('#center-evidence.active #ev-list > .active .list-row-title'), 'receipt.txt');
    await passTime(page, 30_000); // Notices would cover the drawer.
    await press('#drawer-toggle-lock-btn');
    assert.equal(await text('#drawer-lock-state'), 'Naming editable');
    await press('#ev-list > .active [id^="hash-btn"]');
    assert.equal(await text('#db-modal-title'), 'File integrity match');
    await press('#db-modal-confirm');
    await passTime(page, 30_000);
    await press('#drawer-open-intake-btn');
    assert.equal(await text('#view-intake.active .intake-row.active .list-row-title'), 'receipt.txt');
  });

  await t.test(
    'a viewer reads the files and changes nothing, and an import that was cut off waits for its user',
    async () => {
      const viewer = { ...ADMIN, username: 'vera', displayName: 'Vera', role: 'viewer' } as const;
      await signOut(page);
      await addUser(workspace, viewer);
      const journals = join(workspace, 'qel-data', '.evidence-import-journal');
      mkdirSync(journals, { recursive: true });
      // Describes an import by ADMIN that was to bring in one file. vera must not be told of it;
      // ADMIN is, after signing in, as "0 of 1".
      const cutOff = {
        caseId: burglary,
        importId: 'x',
        actor: ADMIN.username,
        names: ['IMG_1.JPG'],
        pid: 99_999_999,
      };
      writeFileSync(join(journals, 'x.json'), JSON.stringify(cutOff));
      await signIn(page, viewer);
      await settled(page);
      assert.equal(await page.$('.operation-row'), null);
      await openCase(page, 'Warehouse');
      await press('#ctab-evidence');
      // Reads the titles of visible buttons only, because controls that a viewer may not use can
      // be present but hidden.
      const offered = await page.$$eval(`${row(log)} button`, (all) =>
        all.filter((one) => one.checkVisibility()).map(({ title }) => title),
      );
      assert.deepEqual(offered, ['View note']);
      assert.ok(await page.$('#drawer-note[readonly]'));
      assert.equal(await page.$eval('#ev-select-all', (button) => button.checkVisibility()), false);
      await press(`${row(log)} [title="View note"]`);
      assert.equal(await text('#ev-detail-note'), 'Gap at 22:00. Seen!\nDoor open');
      await page.keyboard.press('Escape');

      await signOut(page);
      await signIn(page, ADMIN);
      await settled(page);
      assert.match((await text('.operation-row')) ?? '', /Cut off: 0 of 1 file came in\./);
    },
  );
});
