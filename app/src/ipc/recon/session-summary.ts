/** One reconstruction session on paper: what it holds and how sure it is, never the whole list of its events. */
import { basename } from 'node:path';
import type { ReconEventSummary } from '../../db/recon/event-reports.ts';
import { APP_PRODUCT_NAME } from '../../shared/app-meta.ts';
import type { ReconClip, ReconMapClip, ReconSession, ReconSource } from '../../shared/recon/recon-records.ts';
import { type Content, type Html, html } from '../../shared/reports/html.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import {
  buildExportChipRowHtml,
  buildExportHeaderHtml,
  buildExportStatsGridHtml,
  buildPdfDocument,
  countLabel,
  formatPdfLocalDateTime,
} from '../reports/export-style.ts';
import { buildPdfTable, formatHash, formatSize, type PdfColumn } from '../reports/pdf-table.ts';
import type { VerifiedReconMapClip } from './map-clips.ts';

/**
 * All that the document shows, gathered beforehand: the builder reads neither the database nor the
 * clock. Whether eventsCsv is null decides where the notice, the categories and the tables send
 * the reader for the rest.
 */
export interface ReconSummary {
  readonly caseInfo: {
    readonly caseNo: string;
    readonly title: string;
    readonly investigator: string;
    readonly classificationLabel: string;
  };
  readonly session: ReconSession;
  readonly sources: readonly ReconSource[];
  readonly clips: readonly ReconClip[];
  readonly mapClips: readonly VerifiedReconMapClip[];
  readonly events: ReconEventSummary;
  readonly actor: string;
  readonly generatedAt: Date;
  /** The file with every event, if the document travels with it. */
  readonly eventsCsv: {
    readonly filename: string;
    readonly sha256: string;
    readonly eventCount: number;
  } | null;
}

/**
 * Applies to each table by itself. With 250 clips, the first 100 get a row and a note counts the
 * other 150.
 */
const MAX_INVENTORY_ROWS = 100;
/**
 * With 23 categories, 20 become chips and the note below them speaks of 3 additional ones.
 */
const MAX_CATEGORY_ROWS = 20;

/**
 * The seven columns of the grid match the seven counts in buildCounts, so change both together.
 * The notes keep the line breaks that the user typed.
 */
const CSS = `
.recon-notes { white-space: pre-wrap; }
.recon-notice { margin: 10pt 0; padding: 7pt 9pt; border: 0.75pt solid var(--exp-border-strong); border-radius: 4pt; background: var(--exp-surface); }
.export-stats { grid-template-columns: repeat(7, 1fr); }
.recon-sub { color: var(--exp-ink-muted); }
.recon-warning { color: #8a5200; font-size: 7.5pt; }`;

/**
 * Checks the counts first, then builds the header and joins the sections in reading order. The
 * section builders take the whole summary where their wording depends on the companion CSV.
 */
export function buildReconSessionSummaryHtml(summary: ReconSummary): string {
  const { caseInfo, session, sources, clips, mapClips, events, actor, generatedAt, eventsCsv } = summary;
  // The notice calls the CSV complete and quotes the total beside it. With 1,200 events in the
  // database and 1,199 in the file, that would be untrue, so no document is made.
  if (eventsCsv && eventsCsv.eventCount !== events.total) {
    throw new Error('Recon summary event count does not match its companion CSV.');
  }
  const title = session.title || 'Timeline Reconstruction';
  // The header counts the included events, while the notice and the check above use the total,
  // which also covers excluded ones.
  const totals = [
    countLabel(sources.length, 'source'),
    countLabel(clips.length, 'video clip'),
    countLabel(mapClips.length, 'map clip'),
    `${countLabel(events.included, 'event')} included`,
  ];
  // Fields that are missing leave an empty or null line instead of a label without a value. The
  // incident window depends on its start alone: without one, a recorded end isn't shown here.
  const header = buildExportHeaderHtml({
    title,
    eyebrow: `${APP_PRODUCT_NAME} - Timeline Reconstruction`,
    layout: 'recon',
    classificationLabel: caseInfo.classificationLabel || 'INTERNAL',
    subtitleLines: [
      [caseInfo.caseNo, caseInfo.title].filter(Boolean).join(' - '),
      session.incidentStart &&
        `Incident window: ${formatPdfLocalDateTime(session.incidentStart)} - ${formatPdfLocalDateTime(session.incidentEnd)}`,
      `Generated ${formatPdfLocalDateTime(generatedAt)}${actor && ` by ${actor}`}`,
      totals.join(' - '),
    ],
    metaLines: [caseInfo.investigator && `Investigator: ${caseInfo.investigator}`],
  });
  return buildPdfDocument({
    title: `${title} - ${caseInfo.caseNo || 'Case'}`,
    css: CSS,
    body: html`${header}
      ${session.notes && html`${heading('Session Notes')}<div class="recon-notes">${session.notes}</div>`}
      ${buildNotice(summary)}
      ${heading('Event Integrity')}${buildCounts(events)}${noteTrimmed(summary)}
      ${heading('Event Distribution')}${buildCategories(summary)}
      ${buildSources(summary)}
      ${buildClips(summary)}
      ${buildMapClips(summary)}`,
  });
}

const heading = (text: string): Html => html`<h2 class="export-section-title">${text}</h2>`;

/**
 * Both texts say that the PDF isn't the full list. With a CSV, its name and hash are printed, so
 * that a reader can match the file to this document.
 */
function buildNotice({ events, eventsCsv }: ReconSummary): Html {
  const total = events.total.toLocaleString('en-US');
  const text = eventsCsv
    ? html`This PDF is not the complete event listing. The complete normalized chronology contains ${total} events in <strong>${eventsCsv.filename}</strong> with SHA-256 <span class="export-mono">${eventsCsv.sha256}</span>. Original source files remain separately preserved in the export package.`
    : html`This PDF summarizes ${total} normalized events and is not the complete event listing. The complete normalized chronology and original source files are available through Full Case Export.`;
  return html`<div class="recon-notice"><strong>Summary report.</strong> ${text}</div>`;
}

/**
 * The locale is fixed, so 12345 reads "12,345" whatever the settings of the computer. The same
 * goes for the other counts in this document.
 */
const buildCounts = (events: ReconEventSummary): Html =>
  buildExportStatsGridHtml(
    (
      [
        ['Total', events.total],
        ['Included', events.included],
        ['Excluded', events.excluded],
        ['Conflicts', events.conflicts],
        ['Corrected', events.corrected],
        ['Review notes', events.reviewNotes],
        ['Missing time', events.missingTime],
      ] as const
    ).map(([label, count]) => ({ label, value: count.toLocaleString('en-US') })),
  );

/** The page counts only the events within the windows. */
function noteTrimmed({ session, sources, events }: ReconSummary): Html | null {
  // The incident window and the active range of each source can both hide events. A single bound
  // is enough for the note, as it already narrows the view.
  const windows = [
    session.incidentStart,
    session.incidentEnd,
    ...sources.flatMap(({ activeStart, activeEnd }) => [activeStart, activeEnd]),
  ];
  if (!events.total || !windows.some(Boolean)) return null;
  return html`<p class="export-muted">All events are counted, also those that Trim Time hides.</p>`;
}

function buildCategories({ events: { categories }, eventsCsv }: ReconSummary): Html {
  if (!categories.length) return html`<p class="export-muted">No reconstructed events.</p>`;
  // Keeps the order in which the summary lists the categories, so that order decides which ones
  // are left out.
  const chips = categories
    .slice(0, MAX_CATEGORY_ROWS)
    .map(({ label, count }) => ({ label, value: count.toLocaleString('en-US') }));
  const place = eventsCsv ? 'the companion CSV' : 'Full Case Export';
  const more = noteOmitted(
    categories.length - chips.length,
    ['category', 'categories'],
    `represented in ${place}`,
  );
  return html`${buildExportChipRowHtml(chips)}${more}`;
}

function noteOmitted(count: number, [one, several]: readonly [string, string], where: string): Html | null {
  // buildInventory passes the plain difference, which is negative for a short list: 40 rows give
  // -60 and no note, 101 rows give "1 additional record is".
  if (count <= 0) return null;
  const subject = count === 1 ? `additional ${one} is` : `additional ${several} are`;
  return html`<p class="export-muted">${count.toLocaleString('en-US')} ${subject} ${where}.</p>`;
}

/** A table of the first records, and where the others are. */
function buildInventory<Row>(
  { eventsCsv }: ReconSummary,
  rows: readonly Row[],
  columns: readonly PdfColumn<Row>[],
  emptyText = '',
): Html {
  // The package metadata lists every source and clip, so it is named only if the document travels
  // with a package.
  const where = eventsCsv ? 'listed in the package metadata' : 'available through Full Case Export';
  return html`${buildPdfTable(columns, rows.slice(0, MAX_INVENTORY_ROWS), emptyText)}
    ${noteOmitted(rows.length - MAX_INVENTORY_ROWS, ['record', 'records'], where)}`;
}

/**
 * A hash that is absent or can't be normalized is spelled out, so a reader doesn't take an empty
 * cell for an oversight in the layout.
 */
const hashCell = (hash: string | null): Content => formatHash(normalizeSha256(hash)) ?? 'MISSING';

/**
 * The widths add up to 100, as they do in the other two tables, so widening one column means
 * narrowing another. Without sources the table is still built, with its text for the empty case.
 */
const buildSources = (summary: ReconSummary): Html =>
  html`${heading(`Sources (${summary.sources.length})`)}${buildInventory(
    summary,
    summary.sources,
    [
      {
        title: 'Source',
        width: 26,
        cell: ({ id, sourceName, originalName, filePath }) =>
          sourceName || originalName || basename(filePath) || `Source ${id}`,
      },
      { title: 'Category', width: 10, cell: ({ category }) => category || '-' },
      { title: 'Events', width: 9, cell: ({ eventCount }) => eventCount.toLocaleString('en-US') },
      { title: 'Offset / Warnings', width: 16, cell: offsetAndWarnings },
      { title: 'Size', width: 9, cell: ({ fileSize }) => formatSize(fileSize || null) },
      { title: 'SHA-256', width: 30, className: 'export-mono', cell: ({ fileHash }) => hashCell(fileHash) },
    ],
    'No source files.',
  )}`;

function offsetAndWarnings({ timeOffsetSeconds, parseWarnings, timeZone }: ReconSource): Html {
  // A negative number brings its own sign, so only a positive one needs a plus: 90 gives "+90s",
  // -30 gives "-30s". Zero reads "-", like no offset.
  const offset = timeOffsetSeconds ? `${timeOffsetSeconds > 0 ? '+' : ''}${timeOffsetSeconds}s` : '-';
  return html`${offset}${below(timeZone && `Read as ${timeZone} time`)}${warning(parseWarnings.length > 0 && countLabel(parseWarnings.length, 'parse warning'))}`;
}

/**
 * Accepts false so that callers can write a condition and its text in one expression. Nothing is
 * wrapped then, and no empty line is left in the cell.
 */
const warning = (text: string | false): Html =>
  html`${text && html`<div class="recon-warning">${text}</div>`}`;

/**
 * Without clips, the heading itself says so and no table follows. The name falls back from the
 * label to the original name, the file name and at last the id, so a row can be told apart in any
 * case.
 */
function buildClips(summary: ReconSummary): Html {
  const { clips } = summary;
  if (!clips.length) return heading('Video Clips (0): none recorded.');
  return html`${heading(`Video Clips (${clips.length})`)}${buildInventory(summary, clips, [
    {
      title: 'Clip',
      width: 30,
      cell: ({ id, label, originalName, filePath, notes }) =>
        html`<strong>${label || originalName || basename(filePath) || `Clip ${id}`}</strong>${below(notes)}`,
    },
    ...placementColumns(25),
    { title: 'SHA-256', width: 30, className: 'export-mono', cell: ({ fileHash }) => hashCell(fileHash) },
  ])}`;
}

/**
 * The hash and the warning about the geometry come from the snapshot of the verified clip. The
 * shared columns take 20 and 15, which with 19, 20 and 26 makes 100.
 */
function buildMapClips(summary: ReconSummary): Html {
  const { mapClips } = summary;
  if (!mapClips.length) return heading('Incident Map Clips (0): none recorded.');
  return html`${heading(`Incident Map Clips (${mapClips.length})`)}${buildInventory(summary, mapClips, [
    {
      title: 'Map Clip',
      width: 19,
      cell: ({ id, label, workspaceName }) =>
        html`<strong>${label || workspaceName || `Map clip ${id}`}</strong>${below(workspaceName)}`,
    },
    ...placementColumns(20),
    {
      title: 'Artifact',
      width: 20,
      cell: ({ mapArtifactId, snapshot: { displayGeometry } }) =>
        html`${mapArtifactId}${warning(displayGeometry.reason)}`,
    },
    {
      title: 'SHA-256',
      width: 26,
      className: 'export-mono',
      cell: ({ snapshot }) => hashCell(snapshot.sha256),
    },
  ])}`;
}

/** Where a clip stands on the timeline, and for how long. */
const placementColumns = (width: number): readonly PdfColumn<ReconClip | ReconMapClip>[] => [
  {
    title: 'Timeline Placement',
    width,
    // A clip without a recorded end shows its start alone.
    cell: ({ clipStartAt, clipEndAt }) =>
      html`${formatPdfLocalDateTime(clipStartAt)}${below(clipEndAt && `to ${formatPdfLocalDateTime(clipEndAt)}`)}`,
  },
  {
    title: 'Duration / State',
    width: 15,
    cell: ({ durationMs, isPinned }) => html`${formatDuration(durationMs)}${below(isPinned && 'Pinned')}`,
  },
];

const below = (text: string | null | false): Html =>
  html`${text && html`<div class="recon-sub">${text}</div>`}`;

/** "1:05", "1:02:03". */
export function formatDuration(ms: number): string {
  // Parts of a second are cut, not rounded: 65,999 ms gives 65 seconds and reads "1:05". A missing
  // or negative duration counts as 0 and reads "0:00".
  const seconds = Math.max(Math.floor((ms || 0) / 1000), 0);
  // Takes the remainder itself, so callers pass whole totals. For 3,723 seconds, two(3723) gives
  // "03" and two(62), from the minutes, gives "02".
  const two = (number: number) => String(number % 60).padStart(2, '0');
  const minutes = Math.floor(seconds / 60);
  // Hours appear from 60 minutes on and aren't grouped into days, so 25 hours read "25:00:00". The
  // first part is never padded.
  return minutes < 60
    ? `${minutes}:${two(seconds)}`
    : `${Math.floor(minutes / 60)}:${two(minutes)}:${two(seconds)}`;
}
