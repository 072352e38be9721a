/** The blocks that every PDF is made of. Builders import all of the shared look from here. */
import { readFileSync } from 'node:fs';
import { APP_PRODUCT_NAME } from '../../shared/app-meta.ts';
import { type Content, type Html, html, trustedHtml } from '../../shared/reports/html.ts';
import { builtFile } from '../../utils/build-folder.ts';
import { getSharedExportCss, TOKENS } from './export-css.ts';
import { getQelHeaderLogoDataUri } from './export-logo.ts';
import { buildPdfMetadataText, esc, keepSeparators } from './print-text.ts';

export * from './export-css.ts';
export * from './export-logo.ts';
export * from './print-text.ts';

interface DocumentParts {
  readonly title: Content;
  /** The document's own rules. A constant: it is not escaped. */
  readonly css?: string;
  readonly body: Html;
  /** Whether it shows the image file that `PdfRenderOptions.picture` names. */
  readonly showsPictureFile?: boolean;
}

interface HeaderOptions {
  readonly title?: Content;
  readonly eyebrow?: Content;
  readonly subtitleLines?: readonly Content[];
  readonly classificationLabel?: string | undefined;
  /** The branding logo if left out; null or '' for no logo. */
  readonly logoDataUri?: string | null | undefined;
  readonly logoAlt?: string;
  readonly metaLines?: readonly Content[];
  readonly layout?: 'default' | 'recon';
}

interface LabelledValue {
  readonly label?: string;
  readonly value?: string | Html | null;
}

interface FooterLabels {
  readonly left?: Content;
  readonly center?: Content;
  readonly right?: Content;
}

const MAKER_LINE = 'Vardane Systems Inc. · Kestrune';
const CONTENT_POLICY = "default-src 'none'; style-src 'unsafe-inline'; font-src data:; img-src data:";

let fontFaces: string | undefined;

/** A complete document with the embedded fonts and the shared style sheet, ready for `printHtml`. */
export const buildPdfDocument = (parts: DocumentParts): string => buildLongPdfDocument(parts).toString();

/** The same for a document with a `longList`, whose items the printer builds as it writes them. */
export function buildLongPdfDocument({ title, css = '', body, showsPictureFile }: DocumentParts): Html {
  fontFaces ??= readFileSync(builtFile('print-fonts.css'), 'utf8');
  return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${CONTENT_POLICY}${showsPictureFile && ' file:'}">
<title>${title}</title>
<style>${trustedHtml(fontFaces + getSharedExportCss() + css)}</style>
</head>
<body class="export-shell">${keepSeparators(body)}</body>
</html>`;
}

export function buildExportHeaderHtml({
  title,
  eyebrow = APP_PRODUCT_NAME,
  subtitleLines = [],
  classificationLabel,
  logoDataUri = getQelHeaderLogoDataUri(),
  logoAlt = APP_PRODUCT_NAME,
  metaLines = [],
  layout = 'default',
}: HeaderOptions = {}): Html {
  const classOf = (name: string) => (layout === 'recon' ? `${name} ${name}--recon` : name);
  const subtitle = subtitleLines.filter(Boolean).map((line) => html`<div>${line}</div>`);
  const meta = metaLines
    .filter(Boolean)
    .map((line) => html`<div class="export-subtitle">${buildPdfMetadataText(line)}</div>`);
  return html`<header class="${classOf('export-header')}">
    <div class="${classOf('export-brand')}">
      ${eyebrow && html`<div class="export-kicker">${eyebrow}</div>`}
      <h1 class="export-title">${esc(title)}</h1>
      ${subtitle.length > 0 && html`<div class="export-subtitle">${subtitle}</div>`}
    </div>
    ${classificationLabel && html`<div class="export-classification">${classificationLabel}</div>`}
    <div class="${classOf('export-meta')}">
      ${logoDataUri && html`<div class="export-logo-wrap"><img class="export-logo" src="${logoDataUri}" alt="${logoAlt}"></div>`}
      ${meta}
    </div>
  </header>`;
}

export function buildExportChipRowHtml(items: readonly LabelledValue[]): Html {
  const chips = items
    .filter(({ label, value }) => label || value)
    .map(
      ({ label, value }) =>
        html`<span class="export-chip">${label && html`<span class="export-chip-label">${label}</span>`}${value}</span>`,
    );
  return html`${chips.length > 0 && html`<div class="export-chip-row">${chips}</div>`}`;
}

export function buildExportStatsGridHtml(
  items: readonly (LabelledValue & { readonly sub?: string })[],
): Html {
  const cards = items
    .filter(({ label, value }) => label || value != null)
    .map(
      ({ label, value, sub }) => html`<div class="export-stat">
        <div class="export-stat-label">${label}</div>
        <div class="export-stat-value">${value}</div>
        ${sub && html`<div class="export-stat-sub">${sub}</div>`}
      </div>`,
    );
  return html`${cards.length > 0 && html`<div class="export-stats">${cards}</div>`}`;
}

/** A footer at the end of the text. The footer of every page is `buildStandardPdfFooterTemplate`. */
export const buildExportFooterHtml = ({ left, center, right }: FooterLabels): Html =>
  html`<footer class="export-footer">
    <div>${esc(left)}</div>
    <div class="export-footer-center">${esc(center)}</div>
    <div class="export-footer-right">${esc(right)}</div>
  </footer>`;

/** The printer draws this outside the document, so it has neither our fonts nor our style sheet. */
export function buildPdfFooterTemplate({ left, center, right }: FooterLabels): string {
  const block = `box-sizing:border-box;width:100%;margin-bottom:-4pt;padding:0 0.6in;display:grid;grid-template-columns:1fr 1fr;gap:1pt 12pt;align-items:end;font:8pt/1.2 system-ui,sans-serif;print-color-adjust:exact;color:${TOKENS.inkMuted}`;
  // The page's bottom margin has room for two lines. A third would overprint the text.
  const label =
    'overflow-wrap:anywhere;overflow:hidden;display:-webkit-box;-webkit-box-orient:vertical;-webkit-line-clamp:2';
  return html`<div style="${block}">
    <div style="${label}">${keepSeparators(esc(left))}</div>
    <div style="${label};text-align:right">${keepSeparators(esc(right))}</div>
    <div style="grid-column:1/-1;text-align:center">${center && html`${center} · `}<span style="white-space:nowrap">Page <span class="pageNumber"></span> of <span class="totalPages"></span></span></div>
  </div>`.toString();
}

/** `left` names the document, `right` is its classification marking. */
export const buildStandardPdfFooterTemplate = (labels: Omit<FooterLabels, 'center'>): string =>
  buildPdfFooterTemplate({ ...labels, center: MAKER_LINE });
