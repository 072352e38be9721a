/*
 * Tests the report checks directly, then the PDF and CSV exports through their registered
 * handlers. The handlers run on a test workspace with a database, recorded dialogs and saved
 * outputs, and on a printer that returns the HTML it was given as bytes. What is saved as a PDF
 * can therefore be compared as text.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { openExportWorkspace } from '../../outputs/test-export.ts';
import {
  normalizeReportPdfType,
  rewriteTrustedReportPdfAssets,
  validateReportPdfHtml,
} from './admit-report-html.ts';
import { registerPageReportHandlers } from './page-report-handlers.ts';

/**
 * Registers the handlers with an `attach` that merely keeps them, so `ask` can call a channel by
 * its name without `reports:`. An unknown channel fails the test.
 */
function openChannels(t: TestContext) {
  const workspace = openExportWorkspace();
  t.after(() => workspace.db.db.close());
  let handlers: Record<string, (payload: object, call: unknown) => Promise<Record<string, unknown>>> = {};
  const attach = (_: unknown, given: typeof handlers) => {
    handlers = given;
  };
  const prints: { readonly footerTemplate?: string; readonly margins: object }[] = [];
  const printHtml = async (document: string, options: (typeof prints)[0]) => {
    // Keeps the options of each print, in order, so that tests can look at footers and margins
    // that the returned bytes don't show.
    prints.push(options);
    return Buffer.from(document);
  };
  registerPageReportHandlers({ ...workspace.context, attach, printer: { printHtml } } as never);
  const ask = (channel: string, payload: object) =>
    handlers[`reports:${channel}`]?.(payload, workspace.call) ?? assert.fail(channel);
  return { ...workspace, ask, prints };
}

const ACTIVE = /unsupported active content/;
const RESOURCES = /cannot load external or local resources/;
const STYLES = /stylesheet resources/;

test('only a document that neither runs nor loads anything is admitted', () => {
  // 'ä' takes two bytes in UTF-8, so this is 3 × 2 = 6 MiB, exactly the limit. One more letter is
  // refused, which shows that bytes are counted and not characters.
  const padding = 'ä'.repeat(3 * 1024 * 1024);
  // A null refusal means the document must come back unchanged. The logo's own address is among
  // the refused ones: it has to be replaced before the check.
  for (const [html, refusal] of [
    ['<meta charset="utf-8"><p>Robbery</p>', null],
    ['<META CHARSET = utf-8 /><img src="data:image/png;base64,AA"><a href="#top">', null],
    ["<style>p { background: url( 'data:image/png;base64,AA'), url(#dots) }</style>", null],
    [padding, null],
    [`${padding}a`, /too large/],
    [' \n', /No report HTML/],
    ['<meta charset="utf8">', ACTIVE],
    ['<meta charset="utf-8" http-equiv="refresh">', ACTIVE],
    ['<p>javascript: injection</p>', ACTIVE],
    ['<img\nonerror = "alert(1)">', ACTIVE],
    ['<SVG><path/></SVG>', ACTIVE],
    ['<td background="data:image/png">', ACTIVE],
    ['<base href="#">', /base URL/],
    ['<img src="data:text/html,hi">', RESOURCES],
    ['<img src=" http://evil.example/a b.png">', RESOURCES],
    ['<img src=assets/qel-logo-full.svg>', RESOURCES],
    ['<style>p { background: url( "file:///etc/passwd") }</style>', STYLES],
    ['<style>@IMPORT "data:text/css,";</style>', STYLES],
  ] as const) {
    const check = () => validateReportPdfHtml(html);
    // The failure message is cut to 80 characters, as two of the samples are millions of
    // characters long.
    if (refusal) assert.throws(check, refusal, html.slice(0, 80));
    else assert.equal(check(), html);
  }
  // In a replacement string, `$&` would insert the matched text. The logo must arrive literally,
  // which holds because the replacement is a function.
  const logo = 'data:image/png;base64,$&';
  assert.equal(
    rewriteTrustedReportPdfAssets(`<img src='../assets/qel-logo-full.svg'><img src="other.svg">`, logo),
    `<img src="${logo}"><img src="other.svg">`,
  );
});

test('the kind of a report follows its graph, its given type, its message and its beginning, in this order', () => {
  // The first three rows set a stronger source against a weaker or differently written one. In the
  // last, `graph-page` is only text and not a class, so it decides nothing.
  for (const [payload, html, type] of [
    [{ reportType: 'global-charts' }, '<div class="page graph-page">', 'link-analysis'],
    [{ logMeta: { message: 'Global heat', meta: { reportType: ' Own-Type ' } } }, '', 'own-type'],
    [{ logMeta: { message: 'Reports PDF exported' } }, 'Link Analysis', 'global-charts'],
    [{}, '<h1>Global Heat Map</h1>', 'global-heat-map'],
    [{}, '<p class="graph">graph-page</p>', 'generic-report'],
  ] as const) {
    assert.equal(normalizeReportPdfType(payload, html), type);
  }
});

test('a report of several cases carries their marking, which only the host writes', async (t) => {
  const { ask, auditRows, db, dialogs, outputs, prints, state } = openChannels(t);
  // Case 2 gets a code that differs from that of case 1, so a report on both can't carry a single
  // marking.
  db.db.exec("INSERT INTO cases (id, case_no, classification_code) VALUES (2, 'C-2', 'CONF')");
  // The comment is the place where the host puts the marking. The leading space is there to show
  // that the document is trimmed.
  const html = ' <header><!--qel-classification--></header>';
  const ofCharts = { html, logMeta: { meta: { reportType: 'global-charts' } } };

  const answer = await ask('exportPdf', {
    ...ofCharts,
    scopeCaseIds: [1, 2],
    defaultName: '/tmp/C:\\x\\Mine',
  });
  assert.equal(answer.ok, true, JSON.stringify(answer));
  assert.match(String(outputs().saved), /^<header><div class="hdr-classification">MULTIPLE CLASSIFICATIONS</);
  // Of the suggested name only the part after the last separator survives, whether that is a slash
  // or a backslash.
  assert.match(dialogs[0]?.defaultPath ?? '', /(^|[\\/])Mine\.pdf$/);
  assert.match(prints[0]?.footerTemplate ?? '', /Reports &amp; Analytics.*MULTIPLE CLASSIFICATIONS/s);
  assert.deepEqual(prints[0]?.margins, { top: 0.22, bottom: 0.4, sides: 0.24 });

  // With no cases in scope, the marking is INTERNAL.
  await ask('exportPdf', { ...ofCharts, scopeCaseIds: [] });
  assert.match(String(outputs().saved), />INTERNAL</);
  // Without a type or any hint of one this is a generic report, which is printed without a footer
  // template.
  await ask('exportPdf', { html: '<p>Other</p>' });
  assert.equal(prints[2]?.footerTemplate, undefined);
  const asked = dialogs.length;
  assert.match(String((await ask('exportPdf', { html: '<script>' })).error), ACTIVE);
  // The refusal comes before the save dialog, so the user is not asked for a path in vain.
  assert.equal(dialogs.length, asked);
  // An empty path stands for a dialog that was cancelled. It adds no audit row, so the three rows
  // below belong to the three saved reports.
  state.chosenPath = '';
  assert.deepEqual(await ask('exportPdf', ofCharts), { ok: false, reason: 'cancelled' });
  assert.deepEqual(
    auditRows().map(({ message, meta }) => [message, meta.reportType]),
    [
      ['Reports PDF exported', 'global-charts'],
      ['Reports PDF exported', 'global-charts'],
      ['Report PDF exported', 'generic-report'],
    ],
  );
});

test('a CSV is saved within its limits', async (t) => {
  const { ask, auditRows, dialogs, outputs } = openChannels(t);
  // Each sample goes just past one limit. In the last, every field has the longest permitted size,
  // but 160 × 65,536 is already 10 MiB, and the quotes and line ends exceed it.
  for (const [rows, error] of [
    [[], 'Report CSV is empty.'],
    [Array.from({ length: 100_001 }, () => []), 'Report CSV contains too many rows.'],
    [[Array.from({ length: 33 }, () => 1)], 'Report CSV contains an invalid row.'],
    [[['x'.repeat(65_537)]], 'Report CSV contains an oversized field.'],
    [Array.from({ length: 160 }, () => ['x'.repeat(65_536)]), 'Report CSV exceeds the 10 MB export limit.'],
  ] as const) {
    assert.deepEqual(await ask('exportCsv', { rows }), { ok: false, error });
  }
  assert.equal(dialogs.length, 0);
  const rows = [['Case No', 'Count'], [], ['=C-1', 2, null]];
  const answer = await ask('exportCsv', { rows, defaultName: ' ' });
  assert.equal(answer.ok, true, JSON.stringify(answer));
  // Text is quoted, numbers are not, null becomes an empty field and an empty row a blank line.
  // The apostrophe before `=` keeps a spreadsheet from reading the cell as a formula.
  assert.equal(outputs().saved, `"Case No","Count"\r\n\r\n"'=C-1",2,""\r\n`);
  assert.match(dialogs[0]?.defaultPath ?? '', /QEL_Reports\.csv$/);
  assert.equal(auditRows()[0]?.message, 'Reports CSV exported');
});
