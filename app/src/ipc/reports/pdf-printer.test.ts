/*
 * Tests the PDF printer against a fake shell whose windows write each open, print and close into
 * `steps`, so that the order can be compared as a list. The document "slow" holds a print open
 * between the `started` and `finish` events, which lets a test dispose the session or sign out in
 * the middle of it. The last two tests print from memory and look at the files left on disk and at
 * a cancel.
 */
import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { html, longList } from '../../shared/reports/html.ts';
import type { PrintSettings } from '../../shell/shell.ts';
import {
  cancelFileJob,
  type FileJobAuthority,
  onFileJobEvent,
  runWithFileJobAuthority,
} from '../../utils/files/index.ts';
import { createPdfPrinter } from './pdf-printer.ts';

/** A printer whose windows record what happens. The document "slow" waits for `finish`, "bad" fails. */
function openFakePrinter(local = mkdtempSync(join(tmpdir(), 'printer-'))) {
  const steps: string[] = [];
  const margins: PrintSettings['margins'][] = [];
  const events = new EventEmitter();
  async function print(path: string, settings: PrintSettings) {
    steps.push(path);
    margins.push(settings.margins);
    if (path === 'bad') throw new Error('No paper.');
    // `once` must listen before `started` is emitted, or a test that calls `finish` right away
    // would be missed and the print would hang.
    if (path === 'slow') await Promise.all([once(events, 'finish'), events.emit('started')]);
    return Buffer.from(path);
  }
  async function openPrintWindow() {
    steps.push('open');
    return { isClosed: false, print, close: async () => void steps.push('close') };
  }
  const printer = createPdfPrinter({ openPrintWindow, preparePrinting() {} }, local);
  // `started` listens from the outset, before a test can queue a job.
  return { printer, steps, margins, started: once(events, 'started'), finish: () => events.emit('finish') };
}

/**
 * Turns failures into their messages, so that one rejected job doesn't hide the outcomes of the
 * others.
 */
const outcomesOf = (jobs: Promise<Buffer>[]) =>
  Promise.all(jobs.map((job) => job.then(String, (error) => error.message)));

test('a session prints in order in one window, and replaces the window after a failure', async () => {
  const { printer, steps, margins } = openFakePrinter();
  const session = printer.createPdfRenderSession();
  const jobs = [
    session.generatePdf('one'),
    session.generatePdf('bad', { footerTemplate: 'f' }),
    session.generatePdf('two', { headerTemplate: 'h' }),
  ];
  assert.deepEqual(await outcomesOf(jobs), ['one', 'No paper.', 'two']);
  assert.deepEqual(steps, ['open', 'one', 'bad', 'close', 'open', 'two']);
  // A footer or a header alone lifts the bottom to 0.65 + 0.72 = 1.37, but only a header moves the
  // top, from 0.5 to 0.82.
  assert.deepEqual(
    margins.map(({ top, bottom }) => `${top} ${bottom}`),
    ['0.5 0.5', '0.5 1.37', '0.82 1.37'],
  );
});

test('disposal lets the running print end and refuses the others', async () => {
  const { printer, steps, started, finish } = openFakePrinter();
  const session = printer.createPdfRenderSession();
  const outcomes = outcomesOf([session.generatePdf('slow'), session.generatePdf('waiting')]);
  await started;
  // Closes the session at once, before `finish`, so the queued "waiting" finds it closed when its
  // turn comes.
  const disposed = session.dispose();
  finish();
  await disposed;
  assert.deepEqual(await outcomes, ['slow', 'PDF render session is closed.']);
  await assert.rejects(session.generatePdf('late'), /session is closed/);
  assert.deepEqual(steps, ['open', 'slow', 'close']);
});

test('a request that loses its authority gets no PDF, and does not stop the prints of others', async () => {
  const { printer, steps, started, finish } = openFakePrinter();
  let isSignedIn = true;
  const assertCurrent = () => assert.ok(isSignedIn, 'Signed out.');
  const authority = {
    assertCurrent,
    // Revalidation passes, so the refusal comes from `assertCurrent` alone.
    revalidate: async () => {},
    resource: null,
  } as unknown as FileJobAuthority;
  const session = printer.createPdfRenderSession();
  // A job takes on the authority in force when `generatePdf` is called. "other" is requested
  // outside this callback and so has none to lose.
  const own = runWithFileJobAuthority(authority, () => [
    session.generatePdf('slow'),
    session.generatePdf('next'),
  ]);
  const outcomes = outcomesOf([...own, session.generatePdf('other')]);
  await started;
  isSignedIn = false;
  finish();
  assert.deepEqual(await outcomes, ['Signed out.', 'Signed out.', 'other']);
  // "slow" was printed, but its PDF is withheld and its window closed. "next" is refused before it
  // reaches a window.
  assert.deepEqual(steps, ['open', 'slow', 'close', 'open', 'other']);
});

test('no document stays on disk, not even one left by a crash', async () => {
  const local = mkdtempSync(join(tmpdir(), 'printer-'));
  const folder = join(local, 'print-documents');
  mkdirSync(folder);
  // Written before the printer is created, since it is the creation that starts clearing the
  // folder.
  writeFileSync(join(folder, 'left.html'), 'case data');
  const { printer, steps } = openFakePrinter(local);
  await printer.printHtml('<p>case data</p>');
  assert.deepEqual([readdirSync(folder), steps.at(-1)], [[], 'close']);
});

test('a long document tells how far it is printed, and a cancel ends it before its next stretch', async () => {
  const told: unknown[] = [];
  onFileJobEvent(({ kind, currentStep, jobId }) => {
    // Cancels from within the progress report. The printer checks its signal right after
    // reporting, so no window is opened.
    if (kind === 'progress') told.push(currentStep, cancelFileJob(jobId));
  });
  const { printer, steps } = openFakePrinter();
  // Two million characters, enough for more than one stretch. A document of a single stretch would
  // print without reporting progress.
  const list = longList(Array(200).fill('x'.repeat(10_000)), (text) => html`<p>${text}</p>`);
  const printing = printer.printHtml(html`<body>${list}</body>`, { isTagged: false });
  await assert.rejects(printing, { message: 'Printing was cancelled. Nothing was saved.' });
  assert.deepEqual([told, steps], [['Printing: 0 pages so far', true], []]);
});
