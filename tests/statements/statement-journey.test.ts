/*
 * Follows one statement through the screens as an administrator would: taken, finalized, exported,
 * signed on paper and amended, then a scanned original that is attached and voided. Each step
 * needs the state that the one before has left, and the first exported PDF serves again as the
 * signed copy. The end compares the case log with the steps taken, and checks how two people of
 * the same name are told apart.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { formatPdfLocalDateTime } from '../../app/src/ipc/reports/print-text.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { readPdfText } from '../reports/printed-pdf.ts';
import { openSignedIn } from '../signed-in.ts';
import { statementPage } from './statement-page.ts';

declare const qelApi: QelApi;

test('a statement is taken, finalized, signed on paper, amended and exported', async (t) => {
  const { page, answerDialogs } = await openSignedIn(t);
  const { burglary } = await addSampleCases(page);
  const { open, act, confirm, click, type, text, texts, takeToasts, stored } = statementPage(page);
  const folder = newFolder('exports');
  // Hidden buttons are left out, so this is what the user can choose in the present state.
  const buttons = () => texts('.statement-sheet footer button');
  async function exportPdf(name: string): Promise<Buffer> {
    // The answer has to be ready before the click that opens the dialog.
    answerDialogs(join(folder, name));
    await act('export');
    assert.deepEqual(await takeToasts(), ['Statement PDF exported and verified.Show in folder']);
    return readFileSync(join(folder, name));
  }
  async function finalize(): Promise<void> {
    await act('finalize');
    await confirm();
    assert.deepEqual(await takeToasts(), ['Statement finalized and retained with its SHA-256 hash.']);
  }

  await open('Warehouse');
  assert.equal(await text('empty-title'), 'No Statements yet');
  await act('create');
  // `act` has already clicked once. This press counts as the second of a pair and must not create
  // another draft.
  await page.mouse.down({ clickCount: 2 }); // The second half of a double click, after the draft exists.
  await page.mouse.up({ clickCount: 2 });
  await settled(page);
  assert.equal((await stored(burglary)).length, 1);
  await act('finalize');
  assert.deepEqual(await takeToasts(), [
    'Complete the provider, Statement type, date and time, signature disposition, Statement text before finalizing.',
  ]);

  // The value of an option is not known beforehand, so it is looked up by the text that the user
  // sees.
  const witness = await page.$$eval('#statement-provider-person option', (all) =>
    all.filter(({ text }) => text === 'Tomas Brandt (Witness)').map(({ value }) => value),
  );
  await page.select('#statement-provider-person', ...witness);
  await page.select('#statement-signature-method', 'wet_signature');
  await type('form', 'Witness Statement');
  // The month comes first. The time stays empty for now, which makes the date incomplete.
  await type('taken-date', '05052024');
  await type('editor', 'I saw nothing.');
  await page.keyboard.down('Control');
  await page.keyboard.press('z'); // One step, not one for each letter.
  await page.keyboard.up('Control');
  await type('editor', 'I saw a white van at door B.');
  // Had the undo removed one letter only, the rest of 'I saw nothing.' would stand here too. The
  // text is stored although the date is not.
  assert.equal((await stored(burglary))[0]?.bodyHtml, '<div>I saw a white van at door B.</div>');
  assert.equal(
    await text('save-status'),
    'Date and time are not saved. Enter date and 24-hour time (HH:mm).',
  );
  await act('finalize');
  assert.deepEqual(await takeToasts(), ['Enter a valid Statement date and 24-hour time before finalizing.']);
  await type('taken-time', '9:05');
  await page.focus('#statement-editor');
  await page.keyboard.press('End');
  await page.keyboard.type(' <script>x</script>'); // Finalize must save this.
  await finalize();
  assert.deepEqual(
    [await text('status'), await text('provider-line'), await buttons()],
    ['Pending Wet', 'BRANDT Tomas', ['Attach Signed Copy', 'Amend', 'Export PDF']],
  );
  // The finalized text is shown in an element that cannot be edited.
  assert.equal(await page.$eval('div#statement-editor', (editor) => editor.isContentEditable), false);
  const first = await exportPdf('first.pdf');
  assert.match(readPdfText(first), /I saw a white van at door B\. <script>x<\/script>/);

  const scan = join(folder, 'scan.pdf');
  copyFileSync(join(folder, 'first.pdf'), scan);
  // The first attempt uses up `null`, a cancelled file dialog, and must change nothing. The second
  // takes the scan and then the answer 'Attach'.
  answerDialogs(null, [scan], 'Attach');
  await act('attach-wet');
  assert.deepEqual([await text('status'), await takeToasts()], ['Pending Wet', []]);
  await act('attach-wet');
  assert.deepEqual(
    [await text('status'), await buttons()],
    ['Signed Wet', ['Open Signed Copy', 'Amend', 'Export PDF']],
  );
  const disposition = await page.$eval('#statement-signature-method :checked', (one) => one.textContent);
  assert.equal(disposition, 'Wet signature');

  await act('amend');
  assert.deepEqual(await takeToasts(), ['Amendment draft created from the retained revision.']);
  await type('editor', ' It was grey, not white.');
  await act('finalize');
  // The provider, type and text come from the retained revision, so only the date, time and
  // signature disposition are asked for again.
  assert.deepEqual(await takeToasts(), [
    'Complete the date and time, signature disposition before finalizing.',
  ]);
  await page.select('#statement-signature-method', 'declined');
  await type('taken-date', '05072024');
  await type('taken-time', '16:30');
  await finalize();
  // The printed line may break between these words.
  assert.match(readPdfText(await exportPdf('second.pdf')), /It was grey,\s+not white\./);
  // The newest statement stands first, so the last entry is the first revision.
  await click('#statement-list > :last-child');
  // The copy of the paper is the PDF that was exported before.
  const sha256 = createHash('sha256').update(first).digest('hex');
  const signed = readPdfText(await exportPdf('signed.pdf'));
  // Attaching the signed copy was the last change to the first revision, so its `updatedAt` is the
  // time to look for.
  const attachedAt = (await stored(burglary)).at(-1)?.updatedAt ?? '';
  assert.ok(signed.includes(`Attached at ${formatPdfLocalDateTime(attachedAt)} `), signed);
  // One hash appears twice, as the signed copy has the same bytes as the finalized PDF.
  assert.match(
    signed,
    new RegExp(
      `white van.*Signed copy attached.*Signed copy STM-001_R01_Signed\\.pdf SHA-256 ${sha256} PDF as finalized ${sha256}`,
    ),
  );
  const [amendment] = await stored(burglary);
  assert.equal(amendment?.previousPdfSha256, sha256);
  // The digits 05072024 and the time 16:30 give this value. The offset is left open.
  assert.match(amendment.takenAt, /^2024-05-07T16:30:00[+-]/);

  answerDialogs([scan]);
  await act('attach');
  assert.equal(await text('original-name'), 'scan.pdf');
  await act('void');
  await confirm();
  // The tab counts two of the three statements, as the voided one is left out.
  assert.deepEqual(
    [await text('save-status'), await buttons(), await text('tab-count')],
    ['Voided', [], '2'],
  );
  assert.deepEqual(await texts('#statement-list :is(.list-row-title, .chip)'), [
    ...['STM-002 R01', 'Voided'],
    ...['STM-001 R02', 'Finalized'],
    ...['STM-001 R01', 'Finalized'],
  ]);
  assert.deepEqual(await findFlaws(page), []);

  const bundle = await page.evaluate((id) => qelApi.caseGetBundle(id), burglary);
  // A message about STM-001 yields the first of these words in it, and `flatMap` drops the others
  // through the empty array.
  const steps = bundle?.logs.flatMap(
    ({ message }) =>
      (message?.includes('STM-001') && /amend|created|finalized|signed|exported/i.exec(message)) || [],
  );
  // The log starts with the newest entry, hence the reversal. The two exports at the end are the
  // amendment and the signed first revision.
  assert.equal(
    steps?.reverse().join(' ').toLowerCase(),
    'created finalized exported signed amend finalized exported exported',
  );

  // A second Tomas Brandt in the case, so the name alone no longer tells who is meant and the line
  // has to add the number.
  const namesake = await page.evaluate(async (caseId) => {
    const person = { firstName: 'Tomas', lastName: 'Brandt', role: 'Suspect' };
    return String((await qelApi.casePersonAdd(caseId, person)).id);
  }, burglary);
  await open('Warehouse');
  await act('create');
  await page.select('#statement-provider-person', namesake);
  assert.equal(await text('provider-line'), `BRANDT Tomas (no. ${namesake})`);
});
