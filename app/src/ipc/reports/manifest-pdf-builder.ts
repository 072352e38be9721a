/*
 * Turns a package's manifest into a printable document: facts about the export, then tables of
 * files with their hashes, then instructions for checking them. The column sets are constants
 * shared by the sections, and the entries are sorted and divided before the page is put together.
 * Nearly every manifest field may be missing, so the cells and facts bring their own fallbacks,
 * and a section without entries is mostly left out with its heading.
 */
import { APP_PRODUCT_NAME } from '../../shared/app-meta.ts';
import { getEvidenceCode } from '../../shared/evidence/item-types.ts';
import { type ExportManifest, MANIFEST_LISTS } from '../../shared/packages/manifest.ts';
import { findOriginalName, isReferencePhoto, SECTION_TITLES } from '../../shared/packages/manifest-rules.ts';
import { type Content, type Html, html } from '../../shared/reports/html.ts';
import {
  buildExportHeaderHtml,
  buildLongPdfDocument,
  countLabel,
  formatPdfLocalDateTime,
} from './export-style.ts';
import { buildPdfTable, formatHash, formatSize, type PdfColumn, withOriginalName } from './pdf-table.ts';
import { sortByEvidenceId } from './report-export-primitives.ts';

/**
 * Lets a field be absent, null or undefined, so code that reads one has to provide for all three.
 */
type Optional<Fields> = { readonly [Key in keyof Fields]?: Fields[Key] | null | undefined };

/**
 * One shape serves the evidence, report and artifact lists alike. A list need not fill every
 * field, which is why the columns choose between several.
 */
type Entry = Optional<{
  evidenceId: number;
  id: number;
  filename: string;
  originalName: string;
  relativePath: string;
  docType: string;
  type: string;
  sizeBytes: number;
  sha256: string;
}>;

/** The part of a package's `manifest.json` that is printed. */
export type PrintedManifest = Optional<
  Record<(typeof MANIFEST_LISTS)[number], readonly Entry[]> &
    Record<'reportPdf' | 'timelinePdf' | 'linkAnalysisPdf' | 'manifestPdf', Entry> & {
      case: Optional<{ title: string; investigator: string }>;
      exportedAt: string;
      exportedBy: string;
      software: string;
      sections: ExportManifest['sections'];
      totalFiles: number;
      totalSizeBytes: number;
      packageHash: string;
      packageVersion: string | number;
    }
>;

type Column = PdfColumn<Entry>;

/**
 * These rules come after the shared style sheet in the document, so they win over shared rules of
 * equal specificity. The cell classes `number`, `code`, `hash` and `path` are given out by the
 * columns below and must be renamed in both places.
 */
const CSS = `
.export-header { align-items: center; }
.export-table { font-size: 7.5pt; }
.export-table th, .export-table td { padding-inline: 3pt; }
.export-table td.number { padding-inline: 0; color: var(--exp-ink-muted); white-space: nowrap; }
.export-table td.code { padding-inline: 2pt 0; font-size: 7pt; }
.export-table .hash { padding-left: 14pt; }
.export-table td.hash, .export-table td.path { font-family: var(--exp-mono); }
.export-table td.hash { font-size: 8pt; line-height: 1.3; }
.export-table td.path { font-size: 7pt; }
dd code { display: block; width: 33ch; }
.note { margin-top: 4pt; color: var(--exp-ink-soft); font-size: 8pt; }
.closing { margin-top: 16pt; padding-top: 4pt; border-top: 0.75pt solid var(--exp-border-strong); }
.closing code { color: var(--exp-ink); font-size: 1em; font-weight: 500; }
`;

/**
 * The widths in each column set add up to 100, for example 5 + 41 + 7 + 9 + 38 for the digital
 * files. Widening one column means narrowing another in every set that uses it.
 */
const column = (title: string, width: number, cell: Column['cell'], className = ''): Column => ({
  title,
  width,
  cell,
  className,
});
/**
 * Counts from the entry's place in its own table, so the numbering starts again at 1 in each
 * section.
 */
const NUMBER = column('#', 5, (_, index) => index + 1, 'number export-center');
/**
 * `evidenceId` goes before `id`, and only null or undefined passes over it: an entry with
 * evidenceId null and id 7 gets the code for 7.
 */
const EVIDENCE_ID = column('Evidence ID', 11, ({ evidenceId, id }) =>
  getEvidenceCode({ id: evidenceId ?? id ?? null }),
);
const SIZE = column('Size', 9, ({ sizeBytes }) => formatSize(sizeBytes), 'export-right');
const HASH = column('SHA-256', 38, ({ sha256 }) => formatHash(sha256), 'hash');
const nameColumn = (title: string, width: number) => column(title, width, ({ filename }) => filename);

/**
 * An entry with a filename shows it together with the original name that was found for it. Without
 * one, the original name stands alone, and '-' is the last resort.
 */
const DIGITAL_COLUMNS = [
  NUMBER,
  column('Filename', 41, (entry) =>
    entry.filename ? withOriginalName(entry.filename, findOriginalName(entry)) : entry.originalName || '-',
  ),
  column('Type', 7, ({ docType }) => docType || '-', 'code'),
  SIZE,
  HASH,
];
const PHYSICAL_COLUMNS = [
  NUMBER,
  EVIDENCE_ID,
  column('Type', 12, ({ type }) => type || '-'),
  nameColumn('Filename', 34),
  HASH,
];
const CUSTODY_COLUMNS = [NUMBER, EVIDENCE_ID, nameColumn('Filename', 37), SIZE, HASH];
const REPORT_COLUMNS = [
  NUMBER,
  nameColumn('Report', 25),
  column('Path', 32, ({ relativePath }) => relativePath, 'path'),
  HASH,
];
/**
 * An artifact without a filename is listed by its type.
 */
const ARTIFACT_COLUMNS = [
  NUMBER,
  column('Artifact', 20, ({ filename, type }) => filename || type || '-'),
  column('Path', 28, ({ relativePath }) => relativePath || '-', 'path'),
  SIZE,
  HASH,
];

/** The printed list of a package's files with their hashes. */
export function buildManifestPdfHtml(
  manifest: PrintedManifest,
  caseNo: string,
  { classificationLabel }: { readonly classificationLabel?: string } = {},
): Html {
  const physical = sortByEvidenceId(manifest.physicalFiles);
  // Reference photos share the `files` list with the digital evidence. They are taken out here and
  // printed in a section of their own, so that no file appears in both tables.
  const digital = sortByEvidenceId(manifest.files).filter((entry) => !isReferencePhoto(entry));
  // Keeps this fixed order and drops a report that is missing or has no hash.
  const reports = [
    manifest.reportPdf,
    manifest.timelinePdf,
    manifest.linkAnalysisPdf,
    manifest.manifestPdf,
  ].flatMap((entry) => (entry?.sha256 ? entry : []));
  const header = buildExportHeaderHtml({
    title: 'Export File Manifest',
    eyebrow: '',
    classificationLabel,
    logoAlt: 'QEL',
    layout: 'recon',
  });
  // The digital table is printed even when it is empty, with a sentence in place of rows. The
  // other sections disappear if they have no entries, and the integrity block needs a package
  // hash.
  const body = html`${header}
    ${buildFacts(manifest, caseNo)}
    ${manifest.packageHash && buildIntegrity(manifest)}
    ${sectionTitle(counted('Digital Evidence', digital))}
    ${buildPdfTable(DIGITAL_COLUMNS, digital, 'No digital evidence files in this package.')}
    ${buildSection(SECTION_TITLES.reference_photo, (manifest.files ?? []).filter(isReferencePhoto), DIGITAL_COLUMNS)}
    ${buildSection(SECTION_TITLES.physical, physical, PHYSICAL_COLUMNS)}
    ${buildSection('Chain of Custody PDFs', sortByEvidenceId(manifest.cocFiles), CUSTODY_COLUMNS)}
    ${buildSection('Generated Reports', reports, REPORT_COLUMNS)}
    ${buildArtifactSection('Incident Map Files', manifest.mapFiles)}
    ${buildArtifactSection('Timeline Reconstruction Files', manifest.reconFiles)}
    ${buildArtifactSection('Statement Files', manifest.statementFiles)}
    <div class="export-whole">
      ${buildArtifactSection('Package Verification Files', manifest.auxiliaryFiles)}
      <div class="closing">
        <p class="note">From the package root, verify ${countLabel(countChecksumRecords(manifest), 'payload checksum record')} with: <code>sha256sum -c Manifest/manifest.txt</code></p>
        <p class="note">manifest.json is the final authoritative index and additionally records the text manifest and this PDF. Those self-referential artifacts are intentionally absent from manifest.txt.</p>
      </div>
    </div>`;
  return buildLongPdfDocument({ title: html`${caseNo} - Export Manifest`, css: CSS, body });
}

const fact = (label: string, value: Content) => html`<dt>${label}</dt><dd>${value}</dd>`;
const sectionTitle = (title: string) => html`<h2 class="export-section-title">${title}</h2>`;
const counted = (title: string, entries: readonly Entry[]) =>
  `${title} (${countLabel(entries.length, 'file')})`;

/**
 * Text fields use `||`, so an empty string also becomes '-'. The file count uses `??` and shows 0
 * if it is missing. It names manifest.json separately because the total does not include it.
 */
const buildFacts = (manifest: PrintedManifest, caseNo: string): Html => html`<dl class="export-facts">
  ${fact('Case No:', caseNo)}
  ${fact('Case Title:', manifest.case?.title || '-')}
  ${fact('Investigator:', manifest.case?.investigator || '-')}
  ${fact('Exported:', formatPdfLocalDateTime(manifest.exportedAt))}
  ${fact('Exported by:', manifest.exportedBy || '-')}
  ${fact('Software:', manifest.software || APP_PRODUCT_NAME)}
  ${manifest.sections && buildSectionFacts(manifest.sections)}
  ${fact('Total files:', `${manifest.totalFiles ?? 0} and manifest.json`)}
  ${fact('Total size:', `${formatSize(manifest.totalSizeBytes)} (excludes this PDF; manifest.json records the final total)`)}
</dl>`;

/**
 * The list of what was left out is itself omitted when nothing was excluded.
 */
const buildSectionFacts = ({ included, excluded }: ExportManifest['sections']): Html => html`
  ${fact('Contents:', included.join(', '))}
  ${excluded.length > 0 && fact('Not included:', excluded.join(', '))}`;

/**
 * A version of 0 or an empty string leaves out the version line, but the hash stays.
 */
const buildIntegrity = ({ packageHash, packageVersion }: PrintedManifest): Html => html`
  ${sectionTitle('Export Package Integrity')}
  <dl class="export-facts" style="grid-template-columns:auto 1fr">
    ${fact('Package Hash (SHA-256):', html`<code>${formatHash(packageHash)}</code>`)}
    ${packageVersion ? fact('Version:', packageVersion) : null}
  </dl>
  <p class="note">Verify ZIP integrity: compute SHA-256 of the archive and compare to the hash above.</p>`;

/**
 * Gives false for an empty list, which prints nothing, so a heading never stands without its
 * table.
 */
const buildSection = (title: string, entries: readonly Entry[], columns: readonly Column[]): Content =>
  entries.length > 0 && [sectionTitle(counted(title, entries)), buildPdfTable(columns, entries)];

/**
 * Accepts a list that the manifest doesn't have and treats it as empty.
 */
const buildArtifactSection = (title: string, entries: PrintedManifest['mapFiles']): Content =>
  buildSection(title, entries ?? [], ARTIFACT_COLUMNS);

/** Equals the number of lines in `manifest.txt`, which lists neither itself nor this PDF. */
function countChecksumRecords(manifest: PrintedManifest): number {
  // Goes through every manifest list, reference photos included, and leaves out the text manifest
  // by its type, since a file can't hold its own checksum.
  const listed = MANIFEST_LISTS.flatMap((list) => manifest[list] ?? []).filter(
    ({ type }) => type !== 'sha256_manifest',
  );
  // `manifestPdf` is left out on purpose, although the Generated Reports table can show it. Adding
  // a new report to that table means adding it here too, or the printed count falls short.
  const reports = [manifest.reportPdf, manifest.timelinePdf, manifest.linkAnalysisPdf];
  // Only entries with a hash count. Five listed files, one of them the text manifest, plus a
  // hashed report and no timeline give 4 + 1 = 5, if the four others have hashes.
  return [...listed, ...reports].filter((entry) => entry?.sha256).length;
}
