/*
 * Works the custody tab of a case the way a user does and compares what the page, the toasts and
 * the PDF say. openEvidenceTab signs in, opens the Warehouse case and returns helpers that share
 * one page and one direct connection to its database. The tests use that connection to look up the
 * photo's path, to add events of other users and to make reading fail. Since the page isn't told
 * of such changes, a test has to press something that makes it read again. The steps of a test
 * depend on each other, as the custody state grows with every event.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { alterOriginal } from '../alter-original.ts';
import { bytesOf, RED } from '../cases/photos.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { readPdfText } from '../reports/printed-pdf.ts';
import { openSignedIn } from '../signed-in.ts';

async function openEvidenceTab(t: TestContext) {
  const app = await openSignedIn(t);
  const { page } = app;
  await page.setViewport({ width: 1360, height: 900 });
  await addSampleCases(page);
  await openCase(page, 'Warehouse');
  const db = new Database(join(app.workspace, 'qel-data', 'qel.sqlite'));
  // The connection is the test's own, beside the app's, so the test has to close it as well.
  t.after(() => db.close());

  const texts = (selector: string) => page.$$eval(selector, (all) => all.map((one) => one.textContent));
  /** Clicks, and returns the toasts that follow. */
  async function press(selector: string, ...dialogAnswers: unknown[]): Promise<string> {
    // Lets half a minute pass before the click, so that earlier toasts are gone and the returned
    // text belongs to this click. The dialog answers must be in place before the click that asks
    // for them.
    await passTime(page, 30_000);
    app.answerDialogs(...dialogAnswers);
    await page.click(selector);
    await settled(page);
    return (await texts('#toast-container')).join();
  }
  // Expects the event dialog to be open already. The type is chosen first, because it decides
  // which fields there are to fill. sendCharacter inserts a text in one go, without a key press
  // for each letter.
  async function saveEvent(eventType: string, fields: Record<string, string> = {}): Promise<string> {
    await page.select('#coc-evt-type', eventType);
    for (const [name, text] of Object.entries(fields)) {
      await page.focus(`#coc-event-modal [name="${name}"]`);
      await page.keyboard.sendCharacter(text);
    }
    return press('#coc-evt-save-btn');
  }
  await press('#ctab-coc');
  return {
    page,
    db,
    texts,
    press,
    /** State, custodian and location. */
    stateCard: async () => (await texts('.coc-state dd')).slice(0, 3),
    // The description goes to whatever has the focus once the dialog is open. The condition is the
    // same for every item, and the PDF is searched for it later.
    async addItem(description: string): Promise<string> {
      await press('#coc-add-item-btn');
      await page.keyboard.type(description);
      await page.type('#coc-item-condition', 'Screen cracked');
      return press('#coc-item-save-btn');
    },
    saveEvent,
    async record(...event: Parameters<typeof saveEvent>): Promise<string> {
      await press('#coc-add-event-btn');
      return saveEvent(...event);
    },
  };
}

test('a phone goes from seizure to its owner, and the page and the PDF tell the story', async (t) => {
  const { page, db, texts, press, stateCard, addItem, record, saveEvent } = await openEvidenceTab(t);
  const folder = newFolder('files');
  const [photo, receipt, pdf] = [
    join(folder, 'phone.png'),
    join(folder, 'Receipt\u202e.txt'),
    join(folder, 'custody.pdf'),
  ];
  writeFileSync(photo, bytesOf(RED));
  writeFileSync(receipt, 'One phone.');

  // Two blanks count as no description. The dialog stays open with the condition filled in, hence
  // the question after Escape.
  assert.equal(await addItem('  '), 'Description is required');
  assert.deepEqual(await findFlaws(page), []);
  await page.keyboard.press('Escape');
  await press('#db-modal-confirm'); // "Screen cracked" would be lost.
  assert.equal(await addItem('Mobile phone, black'), 'Evidence item added');
  assert.deepEqual(await stateCard(), ['No events yet', '—', '—']);
  assert.deepEqual(await texts('#coc-add-event-btn'), ['Record first event']);
  // A file dialog closed without a choice must change nothing and raise no toast.
  assert.equal(await press('#coc-photo-btn', null), '');
  assert.equal(await press('#coc-photo-btn', photo), 'Photo attached.');
  assert.equal(await press('#coc-file-btn', receipt), 'Supplemental file attached.');
  assert.ok(await page.$('#coc-photo-area img'));
  // U+202E turns the direction of the text after it, which can make a file name read as another
  // one. The page has to spell the character out.
  assert.deepEqual(await texts('#coc-attach-area bdi'), ['Receipt[U+202E].txt']);

  assert.equal(await record('received', { location: 'Harbour Road 18' }), 'Custody event recorded');
  await record('move', { location: 'Locker B-12', purpose: 'Secure storage' });
  // A transfer needs a receiving custodian. The refused dialog stays open with its purpose, so
  // filling in the missing field and saving again is enough.
  assert.match(await record('transfer', { purpose: 'Analysis' }), /require the receiving custodian/);
  await page.type('#cef-custodian', 'Regional laboratory');
  assert.deepEqual(await findFlaws(page), []);
  await press('#coc-evt-save-btn');
  await record('imaging', { tool: 'Imager', outputLocation: 'Evidence NAS' });
  // Neither the transfer nor the imaging named a location for the phone, so "Locker B-12" is no
  // longer shown. "Evidence NAS" is where the image went and must not pass for the phone's place.
  assert.deepEqual(await stateCard(), ['In Lab', 'Regional laboratory', '—']);
  await record('received', { officer: 'Sgt. Okafor' });
  assert.deepEqual(await stateCard(), ['In Custody', 'Sgt. Okafor', '—']);
  await record('cannot_locate', { notes: 'Not there at the weekly count.' });
  // A missing phone keeps its custodian, but marked as the last one recorded.
  assert.deepEqual(await stateCard(), ['Missing', 'Sgt. Okafor (last recorded)', '—']);

  // pluck() gives the bare column value instead of a row. There is one item at this point, so the
  // query needs no condition.
  const storedPhoto = String(db.prepare('SELECT image_path FROM evidence').pluck().get());
  alterOriginal(storedPhoto, 'another photo');
  await press('#coc-add-event-btn');
  await page.type('#cef-location', 'Locker B-21');
  await page.select('#coc-evt-type', 'located'); // Asks for the place, too, and keeps it.
  await press('#coc-evt-save-btn');
  // The phone itself has no file, the receipt matches, and the overwritten photo doesn't. The last
  // result is the one opened further down.
  assert.deepEqual(await texts('#custody-integrity-results .chip'), [
    'No associated file',
    'Matches recorded hash',
    'Does not match recorded hash',
  ]);
  // Blanks alone don't count as a reason. The real one is typed behind them, and the record later
  // shows it without the leading blanks.
  await page.type('#custody-integrity-reason', '  ');
  assert.ok(await page.$('#custody-integrity-confirm:disabled'));
  await page.type('#custody-integrity-reason', 'The photo was overwritten.');
  assert.equal(await press('#custody-integrity-cancel'), '');
  await press('#coc-evt-save-btn'); // Both dialogs have kept their values.
  // Opens the folded details, so that findFlaws looks at them as well.
  await page.click('#custody-integrity-results li:last-child summary');
  assert.deepEqual(await findFlaws(page), []);
  assert.match(await press('#custody-integrity-confirm'), /acknowledged verification exception/);
  assert.match((await texts('#coc-det-integrity')).join(), /Photo original: differed/);
  // The event named no custodian, so the phone is with the user who recorded it.
  assert.deepEqual(await stateCard(), ['In Custody', 'ada', 'Locker B-21']);
  assert.ok(await page.$('.coc-list [title="Recorded with a failed check: The photo was overwritten."]'));
  // The acknowledged exception lets the event through, but not the PDF.
  assert.match(await press('#coc-pdf-btn', pdf), /requires matching originals/);
  assert.equal(existsSync(pdf), false);

  alterOriginal(storedPhoto, bytesOf(RED));
  // The next event is begun before the page has read the record again.
  await page.$eval('#coc-event-modal', (dialog) => {
    // Opens the dialog again the moment saving has hidden it. Changes while it is still shown are
    // passed over. Without disconnect(), closing it after the second event would open it once
    // more.
    const observer = new MutationObserver(() => {
      if (!(dialog as HTMLElement).hidden) return;
      observer.disconnect();
      document.querySelector<HTMLElement>('#coc-add-event-btn')?.click();
    });
    document.querySelector<HTMLElement>('#coc-add-event-btn')?.click();
    observer.observe(dialog, { attributes: true });
  });
  await saveEvent('transfer', { custodian: 'District Court' });
  const owner = { custodian: 'Maria Jansen', purpose: 'Returned to owner', courtRef: 'Order 26/118' };
  assert.equal(await saveEvent('released', owner), 'Custody event recorded');
  // Nine headlines for nine events, and one alert. The last line starts from "District Court", so
  // the release was built on the transfer before it, although its dialog opened before the page
  // had read that transfer.
  assert.deepEqual(await texts('.coc-headline, .coc-alert'), [
    'ada',
    'Harbour Road 18 → Locker B-12',
    'ada → Regional laboratory',
    'Regional laboratory (unchanged)',
    'Regional laboratory → Sgt. Okafor',
    'Sgt. Okafor (last recorded)',
    'Sgt. Okafor → ada',
    ' Recorded with a failed check: The photo was overwritten.',
    'ada → District Court',
    'District Court → Maria Jansen',
  ]);
  assert.deepEqual(await texts('#coc-chain-summary'), [
    '9 events · no gap over 7 days between records ·  1 check needs review',
  ]);
  // Just the newest entry is unfolded.
  assert.deepEqual(await texts('.timeline-entry:has(details[open]) .timeline-title'), ['#9 Released']);
  assert.deepEqual(await findFlaws(page), []);

  await press('#coc-pdf-btn', pdf);
  // textContent puts the message and its button together without a space.
  assert.deepEqual(await texts('.toast'), ['Chain of Custody PDF savedShow in folder']);
  assert.match(
    readPdfText(readFileSync(pdf)),
    /Screen cracked.*Harbour Road 18 → Locker B-12.*Evidence NAS.*Regional laboratory → Sgt. Okafor.*Cannot Locate.*The photo was overwritten.*District Court → Maria Jansen/,
  );
});

test("the tab shows gaps and other users' events, filters by state, and never shows a failure as no custody", async (t) => {
  const { page, db, texts, press, stateCard, addItem, record } = await openEvidenceTab(t);
  const source = join(newFolder('files'), 'disk image.e01');
  writeFileSync(source, 'sectors');
  await addItem('Crowbar');
  await press('#coc-add-file-btn', [source]);
  // The content "sectors" has 7 letters, hence "7 B", followed by a hash of 64 hexadecimal digits.
  assert.match((await texts('#coc-det-integrity')).join(), /Primary Digital File.*7 B.*[0-9a-f]{64}/);
  // Who presses something during an import stays with the item that they are at.
  await press('.coc-list [data-evidence-id="1"]');
  await page.evaluate(() => {
    // Adds a key press to the next click, as if the user went on working. The listener sits on the
    // window, so it runs after the button's own, and once limits it to that single click.
    addEventListener('click', () => document.dispatchEvent(new Event('keydown')), { once: true });
  });
  const another = join(newFolder('files'), 'phone.bin');
  writeFileSync(another, 'calls');
  await press('#coc-add-file-btn', [another]);
  // Without the key press, the selection would move to the new file, as it did after the first
  // import.
  assert.deepEqual(await texts('.coc-list .active .list-row-title'), ['Crowbar']);

  // Writes events straight into the table, past the app's own checks. Evidence 1 is Crowbar, the
  // first item added, and the parameters are type, custodian, resulting state and time.
  const addEvent = db.prepare(`
    INSERT INTO evidence_custody_events (evidence_id, event_type, actor, to_custodian, resulting_state, created_at)
    VALUES (1, ?, 'Duarte', ?, ?, ?)`);
  // The two events lie 10 days apart, from 1 to 11 March, which is over the 7 days from which a
  // gap is shown.
  addEvent.run('received', 'Duarte', 'in_custody', '2020-03-01T12:00:00.000Z');
  addEvent.run('examination', 'Novak', 'in_lab', '2020-03-11T12:00:00.000Z');
  await press('.coc-list [data-evidence-id="1"]');
  assert.deepEqual(await stateCard(), ['In Lab', 'Novak', '—']);
  await press('[data-order="newest"]');
  assert.deepEqual(await texts('.timeline-title, .timeline-gap'), [
    '#2 Examination',
    'No recorded custody events for 10 days',
    '#1 Received / Seized',
  ]);

  // Renaming the table makes reading the events fail. The page must report that and keep the
  // states it knew, one item in the lab and two without events, instead of showing all three as
  // not tracked.
  db.exec('ALTER TABLE evidence_custody_events RENAME TO unavailable');
  await press('.coc-list [data-evidence-id="1"]');
  assert.deepEqual(await texts('#coc-summary-pills .filter'), ['1 In Lab', '2 Not tracked']);
  assert.ok(await page.$('#coc-states-failed:not([hidden])'));
  assert.ok(await page.$('#coc-history-error:not([hidden])'));
  db.exec('ALTER TABLE unavailable RENAME TO evidence_custody_events');
  await press('#coc-states-failed .btn');
  assert.ok(await page.$('#coc-states-failed[hidden]'));
  assert.equal((await texts('.timeline-entry')).length, 2);

  await press('#coc-add-event-btn');
  await page.type('#coc-evt-notes', 'Counted');
  // Somebody else's release arrives while the dialog is open. Saving must then be refused with the
  // new state, since the user decided on an outdated one. The dialog stays open, so a second press
  // saves knowingly.
  addEvent.run('released', 'Mr Roe', 'released', '2020-03-12T12:00:00.000Z');
  assert.match(
    await press('#coc-evt-save-btn'),
    /^The item's custody is now “Released, Mr Roe”\. Nothing of yours/,
  );
  assert.deepEqual(await stateCard(), ['Released', 'Mr Roe', '—']);
  assert.equal(await press('#coc-evt-save-btn'), 'Custody event recorded');
  assert.deepEqual(await stateCard(), ['In Custody', 'ada', '—']);

  await press('[data-coc-state="in_custody"]');
  assert.deepEqual(await texts('.coc-list .list-row-title'), ['Crowbar']);
  // Disposing of the item takes it out of the chosen state. The list is then empty, and its
  // details must go with it.
  await record('disposed');
  assert.ok(await page.$('#coc-detail-panel[hidden]'));
  assert.ok(await page.$('#coc-no-match:not([hidden])'));

  await press('#nav-evidence');
  // Evidence 2 has no events and so doesn't fit the state chosen last, in_custody. Coming from the
  // library, its details must show all the same.
  await press('[data-bridge-action="lib-open-custody"][data-evidence-id="2"]');
  assert.deepEqual(await texts('#view-case.active #coc-detail-panel:not([hidden]) h3'), ['disk image.e01']);
  await openCase(page, 'Forklift');
  await press('#ctab-coc');
  // The Forklift case has no items: the total is the one text found, so no state filters are left
  // over from the other case.
  assert.deepEqual(await texts('#coc-summary-total, #coc-summary-pills .filter'), ['0 items']);
});
