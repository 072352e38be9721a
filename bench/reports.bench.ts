/*
 * Times two things on the reports page with a workspace of many cases: redrawing the charts after
 * a click on a filter, and exporting the PDF. The cases go straight into the database before that
 * page is opened. The charts are compared with a bare request made in the same page. For the PDF,
 * the document that the host prints is caught during a first export and saved, so that a browser
 * started separately can print the same content.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import type Database from 'better-sqlite3-multiple-ciphers';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { findBrowser } from '../app/src/shell/find-browser.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { newFolder, settled } from '../tests/open-app.ts';
import { readPdfPages } from '../tests/reports/printed-pdf.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, timed } from './measure.ts';

declare const qelApi: QelApi;

const CASES = 10_000;
const TYPES = ['Theft', 'Fraud', 'Assault', 'Vandalism', 'Arson', 'Robbery', 'Trespass', 'Other', 'Injury'];

/** Opened over the last two years. Every second case has losses and assets. */
function fillWorkspace(db: Database.Database): void {
  const addCase = db.prepare(`
    INSERT INTO cases (id, case_no, title, type, status, priority, investigator, opened_at, updated_at, loss_impact_json)
    VALUES (:id, 'CASE-' || :id, 'The matter of ' || :id, :type, :status, :priority, 'Investigator ' || :id % 40,
      :opened, :opened, :loss)`);
  const addAsset = db.prepare('INSERT INTO case_assets (case_id, name, value) VALUES (?, ?, ?)');
  // Remainders of id spread the values: case 3 is a closed Vandalism case of priority CRIT, opened
  // three days ago, with a loss and an asset.
  for (let id = 1; id <= CASES; id++) {
    addCase.run({
      id,
      type: TYPES[id % TYPES.length],
      status: id % 3 ? 'Active' : 'Closed',
      priority: ['LOW', 'MED', 'HIGH', 'CRIT'][id % 4],
      opened: new Date(Date.now() - (id % 730) * 86_400_000).toISOString(),
      loss: id % 2 ? JSON.stringify({ damage: id, laborHours: 3, laborRate: 55.5, recovered: 100 }) : null,
    });
    if (id % 2) addAsset.run(id, 'Forklift', 12_000.5);
  }
}

const ends: (() => unknown)[] = [];
const folder = newFolder('pdfs');
const pdf = join(folder, 'reports.pdf');
/**
 * The dialogs all get the same path, so each export writes over the PDF before it.
 */
const { page, workspace, local } = await openSignedIn(
  { after: (end) => ends.push(end as () => unknown) },
  { dialogs: Array.from({ length: 7 }, () => pdf) },
);
inDatabase(workspace, fillWorkspace);
await page.click('#nav-reports');
await settled(page);
const showAll = '[data-report-preset="all"]';

await measure(
  '10,000 cases: the charts after a click on a filter',
  { reference: 'the request for the losses alone', limit: 3 },
  async () => {
    await settled(page);
    return page.evaluate(async (preset) => {
      const caseIds = (await qelApi.casesList()).map(({ id }) => id);
      // The list of cases was fetched before, so the reference covers the loss request alone.
      const start = performance.now();
      await qelApi.reportsLossImpactSummary(caseIds);
      const reference = performance.now() - start;
      const figures = document.getElementById('rpt-kpis') as HTMLElement;
      // Observed before the click, or a quick redraw could be missed and the wait would not end.
      const drawn = new Promise((resolve) =>
        new MutationObserver(resolve).observe(figures, { childList: true }),
      );
      const clicked = performance.now();
      document.querySelector<HTMLElement>(preset)?.click();
      await drawn;
      // The frame callback runs before painting; the timer set in it fires once the frame had its
      // turn.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return { ours: performance.now() - clicked, reference };
    }, showAll);
  },
);

/** The document that the host is printing, which lies in a file for that time. */
async function copyPrintedDocument(): Promise<string> {
  for (;;) {
    const files = readdirSync(local, { recursive: true, encoding: 'utf8' });
    const name = files.find((file) => /print-documents.*\.html$/.test(file));
    const text = name ? readFileSync(join(local, name), 'utf8') : '';
    // A file still being written lacks the closing tag and is looked for again after 5 ms.
    if (text.endsWith('</html>')) return text;
    await wait(5);
  }
}

const copy = join(folder, 'copy.html');
async function exportPdf(): Promise<void> {
  await page.click('#rpt-export-pdf');
  await page.waitForFunction(() => !document.querySelector('#rpt-export-pdf[aria-busy]'));
}
/**
 * The watcher starts first because the document lies in its file only while the export runs.
 */
const [printed] = await Promise.all([copyPrintedDocument(), exportPdf()]);
writeFileSync(copy, printed);
const flags = [
  '--headless',
  '--no-sandbox',
  `--user-data-dir=${folder}/profile`,
  `--print-to-pdf=${copy}.pdf`,
];

await measure(
  '10,000 cases: the PDF',
  { reference: 'the browser printing the same document', limit: 1.5 },
  async () => ({
    ours: await timed(exportPdf),
    reference: await timed(() => promisify(execFile)(findBrowser(), [...flags, copy])),
  }),
);
// Checks the PDF of the last export, which replaced the earlier ones.
assert.equal(readPdfPages(readFileSync(pdf)).length, 2);
for (const end of ends) await end();
