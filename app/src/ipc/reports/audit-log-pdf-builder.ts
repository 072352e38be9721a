/*
 * Builds the HTML of a printable audit log: a header, a line of facts, an optional timeline
 * drawing, a table of the rows and a footer. The presence of a case number decides the table's
 * layout. Cells are made row by row, and the event cell adds a short account of the row's metadata
 * below its message. Rows are printed in the order given.
 */
import { APP_PRODUCT_NAME } from '../../shared/app-meta.ts';
import { type Content, html, joinHtml } from '../../shared/reports/html.ts';
import { readList, readRecord, readText } from '../../shared/values/read.ts';
import {
  isStructuredAuditValue,
  readAuditMetadata,
  wordAuditValue,
} from '../../shared/workstream/audit-timeline.ts';
import type { AuditLogEntry } from './audit-timeline-data.ts';
import {
  buildExportFooterHtml,
  buildExportHeaderHtml,
  buildPdfDocument,
  buildPdfMetadataText,
  formatPdfLocalDateTime,
} from './export-style.ts';
import { buildPdfTable, type PdfColumn } from './pdf-table.ts';
import { getTintedChipStyle } from './report-export-primitives.ts';
import { buildTimelineSvg, type DatedRecords } from './timeline-svg.ts';

/**
 * A row may name its case in either spelling. `case_no` wins if both are filled.
 */
interface Row extends AuditLogEntry {
  readonly case_no?: string | null;
  readonly caseNo?: string | null;
}

interface AuditLogOptions {
  /** Without it the list spans cases, and names each row's case. */
  readonly caseNo?: string;
  readonly exportedBy?: string;
  readonly exportedAt?: string;
  /**
   * Tasks and findings go only into the drawing. They add no rows to the table and don't count as
   * records.
   */
  readonly tasks?: DatedRecords;
  readonly findings?: DatedRecords;
}

const DEBUG_GREY = '#94a3b8';
const LEVEL_COLOURS = new Map([
  ['Audit', '#4caf50'],
  ['Info', '#5b8af0'],
  ['Warning', '#f59e0b'],
  ['Error', '#ef4444'],
  ['Debug', DEBUG_GREY],
  ['Trace', '#64748b'],
]);

/**
 * The `--exp-ink` variables aren't set here, so the surrounding document must define them. The
 * colours of a level come from its inline style.
 */
const CSS = `
.items { display: flex; flex-wrap: wrap; gap: 2pt 16pt; margin-bottom: 12pt; color: var(--exp-ink-soft); font-size: 8pt; }
.level { padding: 1pt 4pt; border-radius: 2pt; font-size: 6.5pt; font-weight: 600; white-space: nowrap; }
.detail { color: var(--exp-ink-muted); font-size: 7pt; }
`;

/** Only tests use this and `timeline-svg.ts`; the PDF that users export is built in `audit-timeline-pdf-builder.ts`. */
export function buildAuditLogPdfHtml(
  logs: readonly Row[],
  title: string,
  options: AuditLogOptions = {},
): string {
  const { caseNo, exportedBy, exportedAt, tasks, findings } = options;
  const drawing = buildTimelineSvg(logs, tasks, findings);
  // Widths add up to 100 in both layouts: 19 + 10 + 11 + 14 + 46 with a case number, or 31 for the
  // event and 15 for the case column without one. Change them together.
  const columns: PdfColumn<Row>[] = [
    { title: 'Timestamp', width: 19, cell: ({ ts }) => buildPdfMetadataText(formatPdfLocalDateTime(ts)) },
    { title: 'Level', width: 10, cell: buildLevel },
    { title: 'Category', width: 11, cell: ({ category }) => category || '-' },
    { title: 'Actor', width: 14, cell: ({ actor }) => actor || 'System' },
    { title: 'Event', width: caseNo ? 46 : 31, cell: buildEvent },
  ];
  if (!caseNo) columns.push({ title: 'Case', width: 15, cell: (row) => row.case_no || row.caseNo || '-' });
  // `String(drawing)` tests the markup itself, so an empty drawing takes its heading with it.
  const body = html`${buildExportHeaderHtml({ title })}
    <div class="items">
      <span>Generated: ${formatPdfLocalDateTime(exportedAt || new Date())}</span>
      ${exportedBy && html`<span>By: ${exportedBy}</span>`}
      ${caseNo && html`<span>Case: ${caseNo}</span>`}
      <span>Records: ${logs.length}</span>
    </div>
    ${String(drawing) && html`<h2 class="export-section-title">Case Timeline Overview</h2>${drawing}`}
    ${buildPdfTable(columns, logs, 'No log entries')}
    ${buildExportFooterHtml({
      left: `${APP_PRODUCT_NAME} - Confidential`,
      right: 'Audit log records are append-only and tamper-evident',
    })}`;
  return buildPdfDocument({ title, css: CSS, body });
}

function buildLevel({ level }: Row): Content {
  // Level names must match the map's spelling exactly. Others get the grey of Debug.
  const style = getTintedChipStyle(LEVEL_COLOURS.get(level ?? '') ?? DEBUG_GREY);
  return html`<span class="level" style="${style}">${(level || 'INFO').toUpperCase()}</span>`;
}

function buildEvent(row: Row): Content {
  const detail = describeMetadata(row);
  return html`${row.message || '-'}${detail && html`<div class="detail">${detail}</div>`}`;
}

/**
 * Returns null when there is nothing brief to tell, and `buildEvent` then leaves out the detail
 * line.
 */
function describeMetadata(row: Row): Content {
  const { changes, key } = readAuditMetadata(row);
  // Cut to three before structured values are filtered out, so a dropped change isn't replaced by
  // a later one. Of five changes whose second holds a structured value, the first and third are
  // printed.
  const first = readList(changes).slice(0, 3);
  if (!first.length) return key ? html`key: ${readText(key)}` : null;
  // One null among these three drops the whole detail. A null further back has no effect.
  if (first.includes(null)) return null;
  // The value is cut to 25 characters before it is worded, so the wording sees only the shortened
  // text.
  const brief = (value: unknown) => (value ? wordAuditValue(String(value).slice(0, 25)) : '-');
  const lines = first
    .map(readRecord)
    .filter(({ before, after }) => ![before, after].some(isStructuredAuditValue))
    .map(
      ({ label, field, before, after }) =>
        html`${readText(label || field || 'Value')}: ${brief(before)} -&gt; ${brief(after)}`,
    );
  return lines.length ? joinHtml(lines, '; ') : null;
}
