/*
 * Prints documents with a real browser and reads the finished PDFs back, as text through
 * readPdfPages and readPdfText, and with further tools through `inspect`. The first three tests
 * take their printer from openPrinter, which closes the browser when the test ends. The last test
 * builds browser and session itself, because it has to find that browser's processes by their
 * profile folder in order to stop and kill them. Its steps share one session and must keep their
 * order, since a print that succeeds after a failure is the proof of recovery.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { PDFArray, PDFDict, PDFDocument, PDFHexString, PDFName } from 'pdf-lib';
import {
  buildExportHeaderHtml,
  buildLongPdfDocument,
  buildPdfDocument,
  buildStandardPdfFooterTemplate,
} from '../../app/src/ipc/reports/export-style.ts';
import { createPdfPrinter } from '../../app/src/ipc/reports/pdf-printer.ts';
import { html, longList } from '../../app/src/shared/reports/html.ts';
import { createPrintBrowser } from '../../app/src/shell/print/print-browser.ts';
import { builtFile } from '../../app/src/utils/build-folder.ts';
import { newFolder } from '../open-app.ts';
import { HOSTILE_NAMES, openPrinter, readPdfPages, readPdfText } from './printed-pdf.ts';

/**
 * The PDF goes in through standard input, so the arguments need '-' where the tool expects a file
 * name. A tool that is missing or fails throws, which fails the test.
 */
const inspect = (tool: string, pdf: Buffer, ...args: string[]) =>
  execFileSync(tool, args, { input: pdf }).toString();

test('a document prints on A4 in our fonts, with its footer on every page', async (t) => {
  const printer = openPrinter(t);
  // The inline page break puts "Last" on a page of its own, so the second page holds nothing but
  // that word and the footer.
  const body = html`${buildExportHeaderHtml({ title: 'Report', classificationLabel: 'Secret' })}
    ${HOSTILE_NAMES.map((name) => html`<p>${name} on 2031-04-05</p>`)}
    <p class="export-mono" style="break-before:page">Last</p>`;
  const document = buildPdfDocument({ title: 'Report', body });
  const footerTemplate = buildStandardPdfFooterTemplate({ left: 'CASE-7 <b>', right: 'SECRET' });
  const pdf = await printer.printHtml(document, { footerTemplate });

  // A missing first page becomes an empty text, which fails the next check with a readable
  // message.
  const [first = '', second] = readPdfPages(pdf);
  assert.ok(first.includes(HOSTILE_NAMES[0]));
  assert.match(first, /invoice\[U\+202E\]gpj\.exe on 2031-04-05/);
  assert.match(first, /Пётр Иванов, Γιώργος, 山田太郎/);
  // The count is exact, so nothing else on this page may contain a capital W.
  assert.equal(first.match(/W/g)?.length, 240, 'a long word wraps instead of leaving the page');
  // The whole page is compared. The `<b>` in it shows that the footer's texts are printed as text
  // and not read as markup.
  assert.equal(second, 'Last CASE-7 <b> SECRET Vardane Systems Inc. · Kestrune · Page 2 of 2');
  // The tool lists one font a line, so the `s` flag is needed for the dot to cross lines.
  assert.match(inspect('pdffonts', pdf, '-'), /IBMPlexSans.*IBMPlexMono/s);
  assert.match(inspect('pdfinfo', pdf, '-'), /Tagged: +yes.*Page size: +59\d\S* x 84\d\S* pts \(A4\)/s);

  // The crop is in points. A4 is about 842 high and Letter 792, so a height of 780 leaves out the
  // lowest 62 points of the A4 page and stays 12 inside Letter. Text found here also survives on
  // the shorter paper.
  assert.match(
    inspect('pdftotext', pdf, '-f', '2', '-x', '0', '-y', '0', '-W', '612', '-H', '780', '-', '-'),
    /Page 2 of 2/,
    'The footer is cut off on Letter paper.',
  );

  // Turned sideways, the width is the side that Letter lacks: 780 of about 842 points are looked
  // at, which would miss a marking too far to the right.
  const wide = await printer.printHtml(document, { footerTemplate, landscape: true });
  assert.match(
    inspect('pdftotext', wide, '-f', '2', '-x', '0', '-y', '0', '-W', '780', '-H', '612', '-', '-'),
    /SECRET/,
    'The marking is cut off on Letter paper.',
  );

  // Without a footer template the page has to hold the body's text alone.
  const plain = await printer.printHtml('<p>Only this</p>', { landscape: true, isTagged: false });
  assert.equal(readPdfText(plain), 'Only this');
  assert.match(inspect('pdfinfo', plain, '-'), /Tagged: +no.*Page size: +84\d\S* x 59\d/s);
});

/**
 * Follows the chain of top-level bookmarks and gives the index, from 0, of the page each one leads
 * to. Nested bookmarks are not visited.
 */
async function readBookmarks(pdf: Buffer): Promise<{ title: string; page: number }[]> {
  const document = await PDFDocument.load(pdf);
  const pages = document.getPages();
  const found = [];
  // `lookup` throws if the document has no outline at all, while `lookupMaybe` gives undefined for
  // an outline without entries, which ends in an empty list.
  let entry = document.catalog
    .lookup(PDFName.of('Outlines'), PDFDict)
    .lookupMaybe(PDFName.of('First'), PDFDict);
  for (; entry; entry = entry.lookupMaybe(PDFName.of('Next'), PDFDict)) {
    // `get` leaves the page reference unresolved. pdf-lib keeps one object for each reference, so
    // it can be compared by identity with the pages' own. A target that is no page gives -1.
    const target = entry.lookup(PDFName.of('Dest'), PDFArray).get(0);
    const title = entry.lookup(PDFName.of('Title'), PDFHexString).decodeText();
    found.push({ title, page: pages.findIndex(({ ref }) => ref === target) });
  }
  return found;
}

test('a long document is printed in stretches, and its pages are numbered throughout', async (t) => {
  // 240 rows with 10,000 letters each make about 2.4 million characters of markup. Headings come
  // at rows 0, 80 and 160.
  const numbers = Array.from({ length: 240 }, (_, index) => index);
  // The letters make the document long, and need no room on the page.
  const rows = longList(
    numbers,
    (number) =>
      html`${number % 80 === 0 && html`<h2>Rows & <b>more</b> from ${number}</h2>`}<p title="${'x'.repeat(10_000)}">Row ${number}</p>`,
  );
  const pdf = await openPrinter(t).printHtml(buildLongPdfDocument({ title: 'Long', body: html`${rows}` }), {
    footerTemplate: buildStandardPdfFooterTemplate({ left: 'CASE-7', right: 'SECRET' }),
    isTagged: false,
  });
  const pages = readPdfPages(pdf);
  const footer = /CASE-7 SECRET .* · Page (\d+) of (\d+)$/;
  // The third page, for example, has to give [3, pages.length]. A page without the footer at its
  // very end gives undefined and fails, as does a count that starts again in a later stretch.
  assert.deepEqual(
    pages.map((page) => footer.exec(page)?.slice(1).map(Number)),
    pages.map((_, index) => [index + 1, pages.length]),
  );
  // No row may be lost, doubled or moved where two stretches meet. The headings don't disturb
  // this, because "Rows" has a letter where the pattern wants a blank.
  assert.deepEqual(
    pages.join(' ').match(/Row \d+/g),
    numbers.map((number) => `Row ${number}`),
  );
  const bookmarks = await readBookmarks(pdf);
  assert.deepEqual(
    bookmarks.map(({ title }) => title),
    ['Rows & more from 0', 'Rows & more from 80', 'Rows & more from 160'],
  );
  // Looks the title up in the text of the page the bookmark points to, so a page number that is
  // off by one stretch fails. For -1 there is no page, and the check fails too.
  for (const { title, page } of bookmarks) assert.ok(pages[page]?.includes(title), title);
  assert.match(inspect('pdfinfo', pdf, '-'), /Title: +Long.*Page size: +59\d\S* x 84\d\S* pts \(A4\)/s);
});

test('a document runs no script and loads no other file', async (t) => {
  const folder = newFolder('secrets');
  // Writes a file into the folder and returns its file URL, for use in the markup below.
  const fileAt = (name: string, content: string | Buffer) => {
    writeFileSync(join(folder, name), content);
    return pathToFileURL(join(folder, name)).href;
  };
  const secret = fileAt('secret.html', 'LEAKED');
  const sheet = fileAt('secret.css', 'body::after { content: "LEAKED" }');
  // A real image with a text added: if it were loaded, its text would show up in the PDF.
  const image = fileAt(
    'secret.svg',
    readFileSync(builtFile('assets', 'qel-logo-full.svg'), 'utf8').replace(
      '</svg>',
      '<text y="20">LEAKED</text></svg>',
    ),
  );
  // Single quotes inside, because the script is also placed in attributes with double quotes.
  const script = "<script>document.write('RAN')</script>";
  fileAt(
    'document.html',
    `<link rel="stylesheet" href="${sheet}"><meta http-equiv="refresh" content="0;url=${secret}"><p>Safe</p>
    ${script}<img src="${image}"><iframe src="${secret}"></iframe><object data="${secret}"></object>
    <iframe sandbox="allow-scripts" srcdoc="${script}"></iframe><iframe src="data:text/html,${script}"></iframe>`,
  );
  // Comparing the whole text covers all the ways at once: "LEAKED" or "RAN" from any of them would
  // make it differ from "Safe".
  assert.equal(readPdfText(await openPrinter(t).generatePdf(join(folder, 'document.html'))), 'Safe');
});

// The steps need `ps`, stop signals and `/proc`, hence Linux only.
test('printing goes on after a missing file, a hang, a crashed page and a crashed browser', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const local = newFolder('print');
  const profile = join(local, 'profile');
  const browser = createPrintBrowser(profile);
  t.after(() => browser.close());
  const session = createPdfPrinter(browser, local).createPdfRenderSession();
  const assertPrints = async (text: string) => assert.equal(readPdfText(await session.printHtml(text)), text);

  await assert.rejects(session.generatePdf(join(local, 'missing.html')), { code: 'QEL_PDF_LOAD_FAILED' });
  await assertPrints('One');
  await assertPrints('Two');

  /** Stops the processes, so that the next print can't end, and waits until that print is under way. */
  async function printWhileStopped(type: RegExp) {
    // The ids are kept because the caller has to continue or kill exactly the processes that were
    // stopped.
    const ids = processesOf(profile, type);
    for (const id of ids) process.kill(id, 'SIGSTOP');
    const printing = session.generatePdf(builtFile('assets', 'plain-page.html'));
    // Gives the print a turn of the event loop to get started. Only setTimeout is mocked below, so
    // setImmediate still works there.
    await new Promise(setImmediate);
    // The promise is wrapped in an object on purpose. An async function that returns it directly
    // would wait for a print that can't end.
    return { ids, printing };
  }

  // The mock has to be in place before the print starts, or the print's time limit would run on
  // the real clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const hung = await printWhileStopped(/--type=renderer/);
  // Ten minutes pass at once, which sets off the time limit. The real timers come back before the
  // next print needs them.
  t.mock.timers.tick(10 * 60_000);
  t.mock.timers.reset();
  for (const id of hung.ids) process.kill(id, 'SIGCONT');
  await assert.rejects(hung.printing, /took too long/);
  await assertPrints('Three');

  // First the page's process, then the browser itself, which is the one without a `--type=`
  // argument. SIGKILL also ends a stopped process.
  for (const type of [/--type=renderer/, /^(?!.*--type=)/s]) {
    const { ids, printing } = await printWhileStopped(type);
    for (const id of ids) process.kill(id, 'SIGKILL');
    await assert.rejects(printing, { code: 'QEL_PDF_RENDER_PROCESS_GONE' });
    await assertPrints('Again');
  }

  // Failed prints count here as well as successful ones: none may leave a document behind.
  assert.deepEqual(readdirSync(join(local, 'print-documents')), []);
  // The id is read before closing, since afterwards the process can't be found. `main &&` keeps an
  // empty list from passing as a process that has ended.
  const [main] = processesOf(profile, /^(?!.*--type=)/s);
  await browser.close();
  assert.ok(main && !existsSync(`/proc/${main}`));
  await assert.rejects(session.printHtml('Late'), { code: 'QEL_PDF_PRINTER_CLOSED' });
});

/** The ids of this test's own browser processes. */
function processesOf(profile: string, type: RegExp): number[] {
  // `-ww` keeps long command lines from being cut, which could hide the profile folder. The empty
  // titles leave out the header line.
  const lines = execFileSync('ps', ['-eww', '-o', 'pid=,args=']).toString().split('\n');
  // parseInt skips the leading blanks and stops after the id, so "  4312 /opt/browser
  // --type=renderer" gives 4312.
  return lines
    .filter((line) => line.includes(`--user-data-dir=${profile}`) && type.test(line))
    .map((line) => Number.parseInt(line, 10));
}
