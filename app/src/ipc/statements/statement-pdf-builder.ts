/** The Statement PDF. It is printed and retained at finalization; only a signed copy is a reason to print it again. */
import { posix } from 'node:path';
import type { StatementCase } from '../../db/statements/statement-repository.ts';
import { isSignedAtFinalization } from '../../db/statements/statement-rules.ts';
import { type Content, type Html, html, mapMarkup } from '../../shared/reports/html.ts';
import { formatStatementTimestamp } from '../../shared/statements/entered-time.ts';
import type { StatementRecord } from '../../shared/statements/statement-record.ts';
import {
  buildExportHeaderHtml,
  buildNoteHtml,
  buildPdfDocument,
  buildStandardPdfFooterTemplate,
  formatPdfLocalDateTime,
  keepPrintTokensTogether,
} from '../reports/export-style.ts';
import type { PdfPrinter } from '../reports/pdf-printer.ts';
import { formatSize } from '../reports/pdf-table.ts';
import { getClassificationDisplay } from '../reports/report-export-primitives.ts';

/**
 * What one printing needs. The time and the settings are passed in, so nothing here reads a clock
 * or the current settings.
 */
export interface StatementDocument {
  readonly caseRecord: StatementCase;
  /** With the signature state that finalization gives it. */
  readonly statement: StatementRecord;
  readonly generatedAt: string;
  /** The branding logo if left out; '' for no logo. */
  readonly logoDataUri?: string;
  readonly settingsSnapshot: { readonly classifications?: unknown };
}

const STATUS_LABELS = new Map([
  ['none', 'No signature recorded'],
  ['acknowledged', 'Typed acknowledgment recorded'],
  ['signed_external', 'Externally signed original attached'],
  // True on the sheet that is signed, too.
  ['pending_wet', 'To be signed on paper'],
  ['signed_wet', 'Signed copy attached'],
  ['declined', 'Signature declined'],
  ['unavailable', 'Signature unavailable'],
]);

const METHOD_LABELS = new Map([
  ['typed_acknowledgment', 'Typed acknowledgment'],
  ['wet_signature', 'Wet signature'],
  ['external_signed', 'Signed attached original'],
  ['declined', 'Signature declined'],
  ['unavailable', 'Signature unavailable'],
]);

/**
 * Facts are pairs of label and value: one pair to a row, two in the details, and a label column of
 * free width in the chain, whose label is long. `unicode-bidi: plaintext` lets each block of the
 * text take its direction from its own content, so that right-to-left and left-to-right paragraphs
 * can stand in one statement.
 */
const STATEMENT_CSS = `
.export-facts { grid-template-columns: 25mm minmax(0, 1fr); align-items: baseline; }
.statement-details .export-facts { grid-template-columns: repeat(2, 25mm minmax(0, 1fr)); }
.statement-chain .export-facts { grid-template-columns: auto minmax(0, 1fr); }
.statement-note { margin-top: 6pt; color: var(--exp-ink-muted); font-size: 8pt; }
.statement-text { width: 100%; border-collapse: collapse; table-layout: fixed; font-size: 10pt; line-height: 1.6; orphans: 3; widows: 3; }
.statement-text td { padding: 0; }
.statement-text :is(td, div, p, li, h1, h2, h3) { unicode-bidi: plaintext; }
.statement-text :is(p, ul, ol) { margin: 0 0 6pt; }
.statement-text :is(h1, h2, h3) { margin: 9pt 0 3pt; line-height: 1.3; break-after: avoid; }
.statement-text h1 { font-size: 13.5pt; }
.statement-text h2 { font-size: 11.25pt; }
.statement-text h3 { font-size: 10pt; }
.statement-text [data-note-size="small"] { font-size: 7.5pt; }
.statement-text [data-note-size="normal"] { font-size: 10pt; }
.statement-text [data-note-size="large"] { font-size: 11.25pt; }
.statement-signer { font-size: 10.5pt; }
.statement-signing { display: grid; grid-template-columns: 2fr 1fr; gap: 24pt; margin-top: 54pt; }
.statement-signing div { padding-top: 3pt; border-top: 0.75pt solid var(--exp-ink); color: var(--exp-ink-soft); font-size: 8pt; }
`;

/**
 * A status without a label prints as it is stored, and an empty one as `Not specified`, so an
 * unknown value stays visible on the record.
 */
export const signatureStatusLabel = (status: string): string =>
  STATUS_LABELS.get(status) ?? (status || 'Not specified');

export const signatureMethodLabel = (method: string): string =>
  METHOD_LABELS.get(method) ?? (method || 'Not specified');

/**
 * Page and footer are built from the same document, so their label, revision and classification
 * agree.
 */
export const printStatement = (
  printer: Pick<PdfPrinter, 'printHtml'>,
  document: StatementDocument,
): Promise<Uint8Array> =>
  printer.printHtml(buildStatementPdfHtml(document), { footerTemplate: buildStatementPdfFooter(document) });

function buildStatementPdfHtml(document: StatementDocument): string {
  const { caseRecord, statement, generatedAt, logoDataUri } = document;
  const { statementLabel: label, revisionNumber: revision } = statement;
  // A case number of nothing but spaces counts as missing. Case 7 then appears as `Case #7`.
  const caseNo = caseRecord.caseNo.trim() || `Case #${statement.caseId}`;
  const header = buildExportHeaderHtml({
    title: 'Statement Record',
    subtitleLines: [caseNo, caseRecord.title],
    classificationLabel: classificationOf(document),
    logoDataUri,
    metaLines: [`${label} · Revision ${revision}`, `Generated ${formatPdfLocalDateTime(generatedAt)}`],
  });
  // The order of the builders is the order on the page. A builder returns null to leave its
  // section out, and each sees only the statement, not the case or the settings.
  const sections = [buildDetails, buildText, buildOriginal, buildChain, buildSignature].map((build) =>
    build(statement),
  );
  const title = html`${caseNo} - ${label} Revision ${revision}`;
  return keepPrintTokensTogether(
    buildPdfDocument({ title, css: STATEMENT_CSS, body: html`${header}${sections}` }),
  );
}

function buildStatementPdfFooter(document: StatementDocument): string {
  const { caseRecord, statement } = document;
  return buildStandardPdfFooterTemplate({
    left: html`${caseRecord.caseNo} · ${statement.statementLabel} R${statement.revisionNumber}`,
    right: classificationOf(document),
  });
}

/**
 * Used for both the header and the footer, so that the two can't show different classifications.
 */
const classificationOf = ({ caseRecord, settingsSnapshot }: StatementDocument): string =>
  getClassificationDisplay(caseRecord.classificationCode, { settings: settingsSnapshot }).label;

/**
 * The statement's text passes '' to go without `export-whole`; the other sections have it.
 */
const section = (title: string, content: Html, className = 'export-whole'): Html =>
  html`<section class="${className}"><h2 class="export-section-title">${title}</h2>${content}</section>`;

/**
 * Rows print in the order of the object's keys. An empty value prints as a dash, so that a blank
 * field is seen to be blank rather than forgotten.
 */
function facts(rows: Readonly<Record<string, Content>>): Html {
  const pairs = Object.entries(rows).map(([key, value]) => html`<dt>${key}</dt><dd>${value || '-'}</dd>`);
  return html`<dl class="export-facts">${pairs}</dl>`;
}

/**
 * An empty hash is passed on as it is. Wrapped in markup it would no longer count as empty, and
 * `facts` would print nothing instead of a dash.
 */
const mono = (hash: string): Content => hash && html`<span class="export-mono">${hash}</span>`;

function buildDetails(statement: StatementRecord): Content {
  // `Taken at` is a time somebody entered and prints with its own offset, such as UTC-05:00.
  // `Recorded at` goes through the formatter for local time.
  const rows = facts({
    Statement: statement.statementLabel,
    Revision: statement.revisionNumber,
    'Provided by': statement.providerName,
    'Role / Type': statement.providerRole,
    'Statement type': statement.statementForm,
    Method: statement.method,
    'Taken at': formatStatementTimestamp(statement.takenAt),
    'Recorded at': formatPdfLocalDateTime(statement.recordedAt),
    Location: statement.location,
    Language: statement.language,
    Interpreter: statement.interpreterName,
    'Recorded by': statement.createdBy,
  });
  return section('Statement Details', rows, 'export-whole statement-details');
}

function buildText({ bodyHtml }: StatementRecord): Content {
  // Drops one blank line directly after a heading, as the heading has a margin of its own:
  // `</h2><div><br></div>` becomes `</h2>`. A second blank line stays.
  const text = mapMarkup(buildNoteHtml(bodyHtml), (markup) =>
    markup.replace(/(<\/h[1-3]>)\s*<div><br><\/div>/gi, '$1'),
  );
  // Text that comes out blank gets no section, not even a title.
  if (!String(text).trim()) return null;
  // A table cell ends every tag that the text leaves open. Otherwise an open <s> would strike out the signature.
  const cell = html`<td>${text}</td>`;
  return section(
    'Statement',
    html`<table class="statement-text" role="presentation"><tr>${cell}</tr></table>`,
    '',
  );
}

function buildOriginal({
  sourceKind,
  originalName,
  originalSizeBytes,
  originalSha256,
}: StatementRecord): Content {
  // An authored statement has no original to describe.
  if (sourceKind !== 'attached') return null;
  const rows = facts({
    Filename: originalName,
    Size: formatSize(originalSizeBytes),
    'SHA-256': mono(originalSha256),
  });
  const note =
    'The attached original is retained separately. This Statement Record documents its metadata and intake hash.';
  return section('Attached Original', html`${rows}<p class="statement-note">${note}</p>`);
}

/**
 * Prints the hash of the prior revision's PDF, which ties this revision to that exact file.
 * Without such a hash there is no section.
 */
function buildChain({ previousPdfSha256 }: StatementRecord): Content {
  if (!previousPdfSha256) return null;
  const rows = facts({ 'Prior Revision PDF SHA-256': mono(previousPdfSha256) });
  return section('Revision Chain', rows, 'export-whole statement-chain');
}

function buildSignature(statement: StatementRecord): Content {
  const { signatureStatus: status, signedAt } = statement;
  const isCopyAttached = status === 'signed_wet';
  // Without a signer's name the provider is taken to be the signer. If the signature was declined
  // or unavailable this is false, and the signer prints as a dash rather than as someone who
  // didn't sign.
  const signs = status !== 'declined' && status !== 'unavailable' && statement.providerName;
  // Spreading `false` adds no rows, so the sheet has either `Signed at` or the four rows about the
  // signed copy. A time set by the finalization prints as local time, and an entered one with its
  // own offset. The signer's dash is written here because `facts` gets markup and can't see that
  // the name is empty.
  const rows = facts({
    Status: html`<b>${signatureStatusLabel(status)}</b>`,
    Method: signatureMethodLabel(statement.signatureMethod),
    Signer: html`<b class="statement-signer">${statement.signerName || signs || '-'}</b>`,
    ...(!isCopyAttached && {
      'Signed at': isSignedAtFinalization(status)
        ? formatPdfLocalDateTime(signedAt)
        : formatStatementTimestamp(signedAt),
    }),
    ...(isCopyAttached && {
      // Nobody states when a paper was signed, only when its copy came in: no later change is possible.
      'Attached at': formatPdfLocalDateTime(statement.updatedAt),
      'Signed copy': posix.basename(statement.signedCopyRelativePath),
      'SHA-256': mono(statement.signedCopySha256),
      'PDF as finalized': mono(statement.pdfSha256),
    }),
  });
  // Room to sign by hand, printed only while a signature on paper is pending.
  const lines = html`<div class="statement-signing"><div>Signature</div><div>Date and time</div></div>`;
  // Goes only with an externally signed original, where the time in the rows above could be
  // mistaken for the time of signing.
  const note =
    'The time is that of the finalization. The attached original shows when it was signed, if it is dated.';
  // A condition that is false puts nothing on the page, so at most one of the two additions
  // appears.
  return section(
    'Signature',
    html`${rows}${status === 'pending_wet' && lines}${status === 'signed_external' && html`<p class="statement-note">${note}</p>`}`,
  );
}
