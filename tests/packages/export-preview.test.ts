/*
 * Walks through Export Preview in a signed-in page with three sample cases. The setup gives the
 * burglary case files, notes, a person's photo and two package records, which the first subtests
 * compare with what is drawn and loaded. Later ones make and verify a package, change a case
 * behind the page's back, and export ticked files from File Intake. They share one page and
 * workspace and run in order, so expected counts and texts depend on what earlier steps left.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { COMPLETE_DRAFT } from '../../app/src/ipc/statements/test-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { BLUE, bytesOf, RED } from '../cases/photos.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import {
  folderOfCase,
  inDatabase,
  noteOthersChange,
  numberedItems,
  storeItems,
} from '../evidence/stored-items.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { newestToast, press, textsOf } from '../settings/open-settings.ts';
import { openSignedIn } from '../signed-in.ts';

/**
 * Exists only in the browser page, so it may be used only inside callbacks given to page.evaluate.
 */
declare const qelApi: QelApi;

/**
 * Must appear as plain text: the tag may not become an image, and the invisible direction mark has
 * to be spelled out as [U+202E].
 */
const MARKUP = '<img src=x> & co\u202e';

test('Export Preview', async (t) => {
  const { page, workspace, answerDialogs } = await openSignedIn(t);
  const { burglary, fraud, accident } = await addSampleCases(page);
  // Joins the matches with |, which the patterns below use to tell one element from the next.
  // Without a match the result is an empty string.
  const text = async (selector: string) => (await textsOf(page, selector)).join('|');
  async function openPreview(caseId: number): Promise<void> {
    await press(page, '#nav-cases');
    await press(page, `#allcases-tbody [data-case-id="${caseId}"]`);
    await press(page, '#nav-export-preview');
  }

  const outside = join(newFolder('elsewhere'), 'outside.png');
  // The blank and the # in the name need escaping in a URL, where a bare # would cut off the rest
  // of the path.
  const inside = join(folderOfCase(workspace, burglary), 'door #2.png');
  // These 18 files and the 4 items after them make the 22 that the preview must count, enough for
  // its list to be cut.
  storeItems(
    workspace,
    burglary,
    numberedItems(18).map(({ original_name }) => ({ original_name: `${original_name}.txt` })),
  );
  // The items differ in what the preview has to report: a physical thing without a file, a file
  // missing at the last check, one with a note, and one whose hash didn't match. The id of the
  // first is kept for the custody event later on.
  const [cutter = 0] = storeItems(workspace, burglary, [
    { original_name: 'Bolt cutter', item_type: 'physical', path: '', sha256_hash: null },
    { original_name: 'outside.png', path: outside, last_verify_result: 'missing' },
    { original_name: 'door.png', path: inside, note: 'Pry marks' },
    { original_name: 'gate.csv', item_type: 'evidence_file', last_verify_result: 'MISMATCH', note: MARKUP },
  ]);
  // The outside picture really exists, so when it fails to load, the reason is its place and not a
  // missing file.
  for (const path of [outside, inside]) writeFileSync(path, bytesOf(RED));
  await page.evaluate(
    (caseId, originalDataUrl) =>
      qelApi.caseEntityPhotoSet({
        caseId,
        entityType: 'person',
        entityKey: 1,
        originalDataUrl,
        originalName: 'a.png',
      }),
    burglary,
    BLUE,
  );
  inDatabase(workspace, (db) => {
    const insert = db.prepare(
      'INSERT INTO packages (case_id, name, file_path, created_at, version) VALUES (?, ?, ?, ?, ?)',
    );
    // Both records carry the same time, so the time can't decide which one comes first; the list
    // must still begin with version 2. The ending .ZIP in capitals has to count as a ZIP, and a
    // path without an ending as a folder.
    insert.run(burglary, 'First', '/out/first.ZIP', '2026-03-05T09:00:00.000Z', 1);
    insert.run(burglary, 'Second', '/out/second', '2026-03-05T09:00:00.000Z', 2);
  });

  await t.test('shows the case as the package will, with long lists cut', async () => {
    await openPreview(burglary);
    const expected: Record<string, RegExp> = {
      '#exp-packages li':
        /^SecondVersion 2 · Folder .*Hash not recordedFolder package.*\|FirstVersion 1 · ZIP/,
      '#exp-report':
        /CONFIDENTIAL.*Break-in at the Talvik.*Reported by Ingrid.*Pending — Concl.*Total: \$22,050\.50.*\$18,400\.00Stolen.*Net Loss\$26,129\.50$/,
      '#exp-workstream .tone-danger':
        /^Request ANPR.* · Assigned to M\. Kessler\|Collect second.*A\. Okafor$/,
      '#exp-files':
        /^Evidence Files — 22 items.*1 file has a SHA-256 mismatch.*1 file was not found at the last check.*\+ 1 more files…$/,
      '#exp-custody tbody tr': /^EV-0022HO_gate\.csv.*Not tracked.*\|EV-0019HO_Bolt cutter/,
      '#exp-notes': /^File Notes2HO_gate\.csv<img src=x> & co\[U\+202E\]1 image note is shown.*Pry marks/,
      '#exp-manifest': /run export to generate.*\+ 6 more files…$/,
    };
    // Matched one by one, so a failure points at the part of the preview that is wrong.
    for (const [selector, pattern] of Object.entries(expected)) assert.match(await text(selector), pattern);
    assert.deepEqual(await findFlaws(page), []);
  });

  await t.test('loads images as they come into view, and none from outside the workspace', async () => {
    // An image has a naturalWidth of 0 until it has loaded, so this tells loaded pictures from
    // mere placeholders.
    const loaded = () =>
      page.$$eval('.exp-frame img', (all) => all.map(({ naturalWidth }) => naturalWidth > 0));
    // Nothing has been scrolled yet, so neither thumbnail may have been loaded.
    assert.deepEqual(await loaded(), [false, false]);
    await page.$eval('.exp-parties', (list) => list.scrollIntoView());
    await page.waitForSelector('img.exp-photo');
    await page.$eval('.exp-thumbnails', (list) => list.scrollIntoView());
    // The picture that can't be loaded gets hidden, so this waits for the refusal of the outside
    // file. Decoding the other one then makes sure that it has finished before the comparison.
    await page.waitForSelector('.exp-frame img[hidden]');
    await page.$eval('.exp-frame img', (image) => image.decode());
    assert.deepEqual(await loaded(), [true, false]);
  });

  await t.test('a package made in the dialog joins the list, and can be verified from there', async () => {
    await openPreview(fraud);
    await page.evaluate(
      async (caseId, draft) => {
        // One statement is finalized and a second stays a draft, so the hint in the dialog must
        // count 1 and not 2.
        const statement = await qelApi.statementCreateDraft(caseId, draft);
        await qelApi.statementFinalize(statement.id, statement.editVersion);
        await qelApi.statementCreateDraft(caseId, draft);
        const steps = document.querySelector('#operation-steps');
        // Collects how many steps were done at each change of the list. A Set keeps the order of
        // insertion, so "0,1,2,3,4" at the end proves that the steps were ticked one after another
        // and not all at once.
        const ticked = new Set([0]);
        const count = () => {
          ticked.add(steps?.querySelectorAll('.done').length ?? 0);
          // Stored on the body, where the test can still read it once the export is over.
          document.body.dataset.ticked = [...ticked].join();
        };
        if (steps) new MutationObserver(count).observe(steps, { childList: true });
      },
      fraud,
      COMPLETE_DRAFT,
    );
    await openPreview(fraud);
    await press(page, '[data-qel-action="case-export-package"]');
    assert.equal(await text('#exp-statements-hint'), '1 finalized statement is always included');
    assert.deepEqual(await findFlaws(page), []);
    answerDialogs(newFolder('out'));
    await press(page, '#export-options-generate');
    assert.equal(await page.evaluate(() => document.body.dataset.ticked), '0,1,2,3,4');
    assert.match(String(await newestToast(page)), /^Export package created .* SHA-256: \w{12}…$/);
    await page.keyboard.press('Escape');
    assert.match(await text('#exp-packages'), /_Export_.*Version 1 · ZIP .* SHA-256 \w{12}…/);
    await press(page, '[data-qel-action="verify-saved-package"]');
    // \1 repeats the first number, so the intact files must equal the total, as in "7 of 7". The
    // leading [1-9] rules out a pass with "0 of 0".
    assert.match(await text('.modal:not([hidden])'), /([1-9]\d*) of \1 files intact/);
    await page.keyboard.press('Escape');
  });

  await t.test('nobody signs for what they have not seen', async () => {
    // The second finding comes while the options are open.
    for (const [title, button] of [
      ['Second van', '[data-qel-action="case-export-package"]'],
      ['Third van', '#export-options-generate'],
    ] as const) {
      await passTime(page, 15_000);
      await page.evaluate((...finding) => qelApi.findingsAdd(...finding), fraud, { title });
      // Records a change by another user, ben, whom the notice must name.
      noteOthersChange(workspace, fraud);
      await page.click(button);
      await settled(page);
      assert.equal(await text('#db-modal-title'), 'The case has changed since you saw it');
      assert.equal(await text('#db-modal-body'), 'ben: Files changed');
      // Dismissing the notice leaves the options closed and the preview redrawn with the new
      // finding.
      await press(page, '.db-modal-footer .btn-ghost');
      assert.ok(await page.$('#export-options-modal[hidden]'));
      assert.match(await text('#exp-workstream'), new RegExp(title));
      // Now that the change has been seen, the options open without a notice. They stay open for
      // the next round, which starts by pressing Generate.
      await press(page, '[data-qel-action="case-export-package"]');
      assert.ok(await page.$('#export-options-modal:not([hidden])'));
    }
    await page.keyboard.press('Escape');
  });

  await t.test('follows custody events and settings, and keeps the sign-off of each case', async () => {
    await openPreview(burglary);
    // Typed for the burglary case only. The accident case must show an empty field, and the name
    // must be back on return.
    await page.type('[data-exp-field="managerName"]', 'Rui Duarte');
    inDatabase(workspace, (db) => {
      // A trigger forbids updates of the log, so it has to go before the entries can be dated back
      // beyond the 30 days that the preview covers.
      db.exec('DROP TRIGGER qel_logs_append_only_update');
      db.prepare("UPDATE logs SET ts = '2020-03-05T09:00:00.000Z' WHERE case_id = ?").run(accident);
    });
    await openPreview(accident);
    assert.match(await text('#exp-report'), /Forklift near miss.*No intake notes recorded\./);
    assert.equal(
      await text('#exp-activity'),
      'Case Activity Log— newest of the last 30 days; full history in Audit TimelineNo activity in the last 30 days.',
    );
    const manager = () =>
      page.$eval('input[data-exp-field="managerName"]', (field) => (field as HTMLInputElement).value);
    assert.equal(await manager(), '');
    // Packages come first on the page. The | with nothing after it means that the custody part is
    // there but empty.
    assert.equal(await text('#exp-custody, #exp-packages'), 'No packages saved for this case yet.|');
    await openPreview(burglary);
    assert.equal(await manager(), 'Rui Duarte');

    await page.evaluate(
      async (caseId, evidenceId) => {
        const details = { officer: 'Sgt. Okafor', condition: 'Good' };
        const facts = { eventType: 'received', toLocation: 'Locker 12', details } as const;
        const request = { caseId, evidenceId, facts, requestId: crypto.randomUUID() };
        // A custody event takes two calls: the first checks in the facts and returns a token, and
        // the second commits what that token stands for.
        const { operationToken } = await qelApi.evidenceCustodyPrepare(request);
        await qelApi.evidenceCustodyCommit({ operationToken });
      },
      burglary,
      cutter,
    );
    await press(page, '#nav-settings');
    // The custody event came in while the preview was open, but once hidden it holds no content.
    // Coming back must draw it afresh, with the event and the changed setting.
    assert.equal(await text('#exp-report'), '', 'a hidden preview is not drawn');
    await press(page, '#stt-nav-storage');
    await press(page, '#st-toggle-manifest');
    await press(page, '[data-qel-action="storage-settings-save"]');
    await press(page, '#nav-export-preview');
    assert.match(await text('#exp-custody'), /Bolt cutter.*In Custody/);
    assert.match(await text('#exp-manifest'), /SHA-256 Manifest Disabled/);
    await press(page, '[data-qel-action="case-export-package"]');
    // The hidden attribute is part of the second selector, so the closing | shows that the
    // statements option was found and is hidden for a case without statements.
    assert.match(
      await text('#exp-files-hint, #exp-statements[hidden]'),
      /^All 20 files, also the 20 that aren't ticked for export, and 1 photo of a person, vehicle or thing\|/,
    );
    // With the manifest disabled in the settings, the option must be off and can't be switched on
    // for a single export.
    assert.deepEqual(await page.$eval('input#exp-opt-manifest', (box) => [box.checked, box.disabled]), [
      false,
      true,
    ]);
    await page.keyboard.press('Escape');
  });

  await t.test('File Intake exports the ticked files as one ZIP', async () => {
    await press(page, '#nav-intake');
    // Nothing is ticked yet, so the button may only answer with a hint.
    await press(page, '#intake-export-zip-btn');
    assert.equal(await newestToast(page), 'Select files to export.');
    const source = join(newFolder('source'), 'letter.txt');
    writeFileSync(source, 'Dear Sir');
    answerDialogs([source]);
    await page.evaluate(async (caseId) => {
      await qelApi.evidenceAdd(caseId);
      // The list begins with the newest item, which is the letter just added. Ticking it alone
      // makes the expected count 1.
      const [newest] = await qelApi.evidenceList(caseId);
      await qelApi.evidenceUpdate(caseId, newest?.id ?? 0, { export_selected: 1 });
    }, burglary);
    // Opens File Intake again so that it shows the tick, which was set through the API and not in
    // the page.
    await press(page, '#nav-intake');
    const zipPath = join(newFolder('out'), 'selected.zip');
    answerDialogs(zipPath);
    await page.click('#intake-export-zip-btn');
    await settled(page);
    assert.equal(await newestToast(page), 'Exported 1 selected file.');
    // The option -Z1 prints one entry name per line, and the m flag lets ^ and $ match a single
    // line. The letter must lie in a subfolder of Files.
    assert.match(
      execFileSync('unzip', ['-Z1', zipPath], { encoding: 'utf8' }),
      /^Files\/\w+\/.*letter.*\.txt$/m,
    );
  });
});
