/*
 * Builds the Reports PDF as one HTML string with its styles and charts inside. The cards are
 * copied from the live view, so the view must already have drawn the given report and its map.
 * Each copy gets its time chart redrawn for the page width, loses its controls, has its drawings
 * and map turned into images, and is then stripped down to a few attributes. The header is made
 * from the report's own filters instead. Text is escaped once more at the end, when all parts have
 * been joined.
 */
import { type Html, html, showHiddenControls, trustedHtml } from '../../src/shared/reports/html.ts';
import { REPORT_CLASSIFICATION_SLOT, REPORT_LOGO_ADDRESS } from '../../src/shared/reports/page-report.ts';
import { getReportLogoCss } from '../../src/shared/reports/report-logo.ts';
import { MONTHS, QelTimeFormat } from '../../src/shared/time-format.ts';
import { el, make } from '../page/elements.ts';
import { drawTimeChart, type Report } from './cards.ts';

/** Of a chart across the whole page, in pixels. */
const PAGE_CHART_WIDTH = 1050;

/** The page's tokens on white paper. A chart needs them too: as an image, it sees no other style sheet. */
const PRINT_COLOURS = `
:root { --text-1: #0f172a; --text-2: #334155; --text-3: #64748b; --line: #dbe3ef; --tone: #0f172a; --tone-mark: #64748b; }
.status-active, .tone-success { --tone: #047857; --tone-mark: #059669; }
.status-hold, .priority-high, .tone-warning { --tone: #b45309; --tone-mark: #d97706; }
.priority-crit, .tone-danger { --tone: #b91c1c; --tone-mark: #dc2626; }
.status-review { --tone-mark: #2563eb; }
.status-intake { --tone-mark: #7c3aed; }
text, body { font-family: "Segoe UI", "Noto Sans", "Noto Sans Arabic", "Noto Sans Hebrew", sans-serif; }`;

/**
 * The class names are those of the copied cards, and no other style sheet reaches the document, so
 * a class renamed in the view has to be renamed here as well. The donut legend fills eight rows
 * before it starts another column: a ninth entry stands at the top of the second. The general map
 * attribution is hidden when an offline coverage note comes before it among its siblings, which
 * relies on where printable puts that note.
 */
const CSS = `${PRINT_COLOURS}
* { box-sizing: border-box; margin: 0; print-color-adjust: exact; }
body { color: var(--text-1); font-size: 12px; line-height: 1.35; }
ul { padding: 0; list-style: none; }
b, h1, h2 { font-weight: 600; }
.muted { color: var(--text-3); }
.sheet { display: flex; flex-direction: column; gap: 8px; min-height: 174mm; }
.sheet + .sheet { break-before: page; }
header { display: grid; grid-template-columns: 1fr auto 1fr; align-items: center; gap: 12px; padding-bottom: 6px; border-bottom: 2px solid var(--text-1); }
h1 { font-size: 21px; line-height: 1.2; }
${getReportLogoCss()}
.export-logo { height: 12mm; justify-self: end; }
.hdr-classification { padding: 3px 12px; border: 1px solid #cbd5e1; border-radius: 99px; background: #f8fafc; font-size: 10px; font-weight: 700; letter-spacing: 0.06em; text-transform: uppercase; }
.chips { display: grid; grid-template-columns: repeat(4, 1fr); gap: 8px; }
.chips dt { color: var(--text-3); font-size: 10px; }
.chips dd { overflow-wrap: anywhere; font-weight: 600; }
.figure-grid { display: grid; grid-template-columns: repeat(5, 1fr); padding: 6px 0; border: solid var(--line); border-width: 1px 0; }
.figure-card { padding: 0 10px; border-left: 1px solid var(--line); }
.figure-card:first-child { padding-left: 0; border-left: 0; }
.figure-value { color: var(--tone); font-size: 21px; font-weight: 700; line-height: 1.25; font-variant-numeric: tabular-nums; }
.figure-detail { color: var(--text-3); font-size: 10.5px; }
.columns { display: grid; grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 8px; align-items: start; }
.long-names { grid-template-columns: minmax(0, 4fr) minmax(0, 3fr) minmax(0, 3fr); }
.columns > div { display: grid; grid-template-columns: minmax(0, 1fr); gap: 8px; }
.card { min-width: 0; padding: 8px 10px; border: 1px solid var(--line); border-radius: 6px; break-inside: avoid; }
.card-header { display: flex; justify-content: space-between; margin-bottom: 6px; }
.card-title { color: #1d4ed8; font-size: 11.5px; text-transform: uppercase; }
.card img { display: block; max-width: 100%; }
.rpt-name { min-width: 0; overflow-x: clip; text-align: left; text-overflow: ellipsis; white-space: nowrap; }
.rpt-donut { display: grid; grid-template-columns: auto minmax(0, 1fr); gap: 14px; align-items: center; }
.rpt-donut > img { height: 122px; }
.rpt-donut > ul { display: grid; grid-template-rows: repeat(8, auto); grid-auto-flow: column; gap: 0 16px; grid-auto-columns: minmax(0, 1fr); }
.rpt-legend > li { display: flex; align-items: baseline; gap: 6px; }
.rpt-legend b { margin-left: auto; font-variant-numeric: tabular-nums; }
.dot { flex: none; width: 8px; height: 8px; border-radius: 50%; background: var(--tone-mark); }
.rpt-bar-row { display: grid; grid-template-columns: minmax(0, 1fr) auto; gap: 2px 8px; margin-bottom: 6px; }
.rpt-bar-row > b { font-variant-numeric: tabular-nums; }
.rpt-bar-track { grid-column: 1 / -1; height: 6px; border-radius: 3px; background: #e2e8f0; }
.rpt-bar-fill { display: block; height: 100%; border-radius: 3px; background: var(--tone-mark); }
.map-area > img { width: 100%; height: 54mm; border-radius: 6px; object-fit: cover; }
.maps-attribution, .maps-offline-coverage { color: var(--text-3); font-size: 9px; text-align: right; }
.maps-offline-coverage ~ .maps-attribution { display: none; }
.rpt-tags { display: flex; flex-wrap: wrap; gap: 3px 4px; line-height: 1.2; }
.tag-chip { display: flex; gap: 4px; max-width: 100%; padding: 0 6px; border-radius: 3px; background: #f1f5f9; }
.tag-chip > b { color: var(--text-3); }
.card-body .muted { font-style: italic; }
ul + .muted { margin-top: 4px; }`;

/** The two pages of the Reports PDF: its own header, and the cards as the view shows them. `map` is a PNG. */
export function buildReportDocument(report: Report, map: string): string {
  // Takes the whole card around the element with this id. The element has to exist in the page and
  // lie within a card, since the cast hides a null that the copying would fail on.
  const print = (id: string) => printable(el(id).closest('.card') as Element, report, map);
  const column = (...ids: readonly string[]) => html`<div>${ids.map(print)}</div>`;
  // The key figures are copied directly, as they are not looked up through a card like the others.
  // The first page has three columns with the wider one for investigators, the second page has two
  // equal ones above the map.
  const body = html`
    <section class="sheet">
      ${headerOf(report)}
      ${printable(el('rpt-kpis'), report, map)}
      ${print('rpt-time')}
      <div class="columns long-names">
        ${column('rpt-investigators')}${column('rpt-tag-cloud', 'rpt-gauge')}${column('rpt-loss')}
      </div>
    </section>
    <section class="sheet">
      <div class="columns">
        ${column('rpt-status', 'rpt-location-bars')}${column('rpt-type-bars', 'rpt-priority-bars')}
      </div>
      ${print('rpt-heatmap')}
    </section>`;
  // The host refuses a document with "javascript:" in it, wherever that stands: a case type may read like this.
  const safe = String(body).replace(/>[^<]+</g, (text) =>
    text.replace(/[=:(@]/g, (character) => `&#${character.charCodeAt(0)};`),
  );
  // The styles are added after the escaping, which would otherwise rewrite their colons and
  // brackets. Only text between tags is rewritten, so image addresses and inline styles keep their
  // characters. A colon in a case type becomes &#58;, which the reader still sees as a colon.
  return `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Kestrune - Reports &amp; Analytics</title><style>${CSS}</style></head><body>${safe}</body></html>`;
}

/**
 * Uses the snapshot's own filters and time, not the fields on screen, which may have changed
 * since. An empty preset means that no preset button was pressed, and is printed as "Custom".
 */
function headerOf({ cases, takenAt, from, to, preset, investigator }: Report): Html {
  const chip = (label: string, value: string) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`;
  // Empty bounds have to go before formatDay, which would look up a month at index -1 for them. It
  // cuts the day out of the text without making a Date, so no time zone can shift it: 2024-01-05
  // takes month index 0 and gives "Jan 05, 2024".
  const period = [from, to].filter(Boolean).map(formatDay).join(' to ');
  return html`<header>
      <div>
        <h1>Reports &amp; Analytics</h1>
        <p>Cases opened in selected period: ${cases.length}&nbsp;·&nbsp;Generated ${QelTimeFormat.formatLocalDateTimeWithOffset(takenAt)}</p>
      </div>
      ${trustedHtml(REPORT_CLASSIFICATION_SLOT)}
      <img class="export-logo" src="${REPORT_LOGO_ADDRESS}" alt="QEL">
    </header>
    <dl class="chips">
      ${chip('Date Range', period || 'All dates')}
      ${chip('Preset', preset || 'Custom')}
      ${chip('Investigator', investigator || 'All')}
      ${chip('Scope', 'Current cases only, none archived')}
    </dl>
    <p><b>Current recovered value for selected cases.</b> The recovery total reflects current case records; the KPI identifies how many selected cases contain recorded loss data.</p>`;
}

/** "Sep 02, 2026". */
const formatDay = (day: string): string =>
  `${MONTHS[Number(day.slice(5, 7)) - 1]} ${day.slice(8)}, ${day.slice(0, 4)}`;

/**
 * Whatever is not listed here is dropped, ids and data attributes included. Inline styles stay
 * because the style sheet above sets no width for the fill of a bar, so its length has to come
 * with the element.
 */
const PRINTED_ATTRIBUTES: ReadonlySet<string> = new Set(['class', 'style', 'src', 'alt']);

/** A copy of what the view shows, with charts and map as images and without anything to press. */
function printable(shown: Element, report: Report, map: string): Html {
  // All changes below are made to this detached copy, so the view on screen stays as it is.
  const copy = shown.cloneNode(true) as HTMLElement;
  // The chart on screen has the width of its place in the window. This has to come before the
  // drawings are turned into images, or the new one would stay a bare drawing and lose its
  // attributes below. Cards without this chart skip the step.
  copy.querySelector('#rpt-area-chart')?.replaceChildren(drawTimeChart(report, PAGE_CHART_WIDTH));
  // Hidden elements must go while they can still be recognised: the loop at the end removes the
  // hidden attribute, and they would then be printed.
  for (const control of copy.querySelectorAll('button, i, [hidden]')) control.remove();
  // The list is fixed when it is queried, so replacing drawings along the way skips none.
  for (const chart of copy.querySelectorAll('svg')) {
    chart.replaceWith(make('img', { src: addressOf(chart), alt: 'Report chart' }));
  }
  // The layers give way to the single PNG, but their notes on offline coverage are taken out first
  // and placed after it. In a card without a map, neither the image nor the notes are evaluated.
  const layers = copy.querySelector('.map-layers');
  layers?.replaceWith(
    make('img', { src: map, alt: 'Incident Heat Map' }),
    ...layers.querySelectorAll('.maps-offline-coverage'),
  );
  // The copy itself is named too, because the query returns only its descendants.
  for (const element of [copy, ...copy.querySelectorAll('*')]) {
    for (const name of element.getAttributeNames()) {
      if (!PRINTED_ATTRIBUTES.has(name)) element.removeAttribute(name);
    }
  }
  return trustedHtml(showHiddenControls(copy.outerHTML));
}

/**
 * Makes a chart an image that carries its own styles, since an image can't use those of the
 * document around it. Serialising as XML also writes the namespace that a standalone SVG needs.
 */
function addressOf(chart: SVGElement): string {
  const drawing = new XMLSerializer().serializeToString(chart);
  // Only the first closing bracket is replaced, the end of the root tag, so the styles become the
  // first child of the drawing. Encoding the result also covers the # of each colour, which would
  // otherwise cut the address off as a fragment.
  const styled = drawing.replace('>', `><style>${PRINT_COLOURS}</style>`);
  // The host takes "url(" for an address that is to be loaded, also within a name.
  return `data:image/svg+xml,${encodeURIComponent(styled).replaceAll('(', '%28')}`;
}
