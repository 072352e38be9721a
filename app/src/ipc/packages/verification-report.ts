/** The printed report of a recorded package's verification. */
import {
  isIntactFile,
  matchLabel,
  type RecordedFileResult,
  type RecordedPackageVerification,
  verificationVerdict,
  wrongFirst,
} from '../../shared/packages/verification.ts';
import { type Content, html } from '../../shared/reports/html.ts';
import { listNames } from '../../shared/text.ts';
import {
  buildExportHeaderHtml,
  buildPdfDocument,
  countLabel,
  formatPdfLocalDateTime,
} from '../reports/export-style.ts';
import {
  buildPdfTable,
  formatHash,
  formatSize,
  type PdfColumn,
  withOriginalName,
} from '../reports/pdf-table.ts';

/**
 * The `.zip` box has 8pt of padding and a 0.5pt border on its left. Its first column is narrower
 * by that 8.5pt, so its values line up with those of the fact list above, whose first column is
 * 130px. Change these numbers together.
 */
const CSS = `
.passed { color: #15803d; }
.failed { color: #dc2626; }
.undecided { color: var(--exp-ink-muted); }
.verdict { margin-bottom: 10pt; font-size: 11pt; font-weight: 600; }
.export-facts { grid-template-columns: 130px minmax(0, 1fr); }
.zip { padding: 7pt 8pt; border: 0.5pt solid var(--exp-border); border-radius: 3pt; background: var(--exp-surface); grid-template-columns: calc(130px - 8.5pt) minmax(0, 1fr); break-inside: avoid; }
.zip code { font-size: 10px; }
.export-table thead th { background: var(--exp-navy); color: var(--exp-white); }
.export-table tbody tr:nth-child(even) { background: var(--exp-surface); }
.export-table td.size { padding-left: 0; font-size: 7pt; white-space: nowrap; }
.export-table td.hash { padding-right: 0; font: 8px/1.4 var(--exp-mono); }
.export-table td.status { padding-right: 0; font-size: 7pt; }
.counts { margin-top: 8pt; font-weight: 600; }
`;

/**
 * Null means that nothing could be compared, and is tested first so that it isn't colored as a
 * failure.
 */
const inColor = (match: boolean | null, text: string): Content =>
  html`<b class="${match === null ? 'undecided' : match ? 'passed' : 'failed'}">${text}</b>`;

/**
 * The widths add up to 100: 28 + 8 + 26 + 26 + 12. A column that grows must take its share from
 * another.
 */
const COLUMNS: readonly PdfColumn<RecordedFileResult>[] = [
  // The path in the package: several files may share a name.
  {
    title: 'Filename',
    width: 28,
    // Shows the original name along with the stored one, which may differ.
    cell: ({ storedName, originalName }) => withOriginalName(storedName, originalName),
  },
  {
    title: 'Size',
    width: 8,
    className: 'size export-right',
    cell: ({ sizeBytes }) => formatVerificationBytes(sizeBytes),
  },
  {
    title: 'Manifest SHA-256',
    width: 26,
    className: 'hash',
    cell: ({ expectedHash }) => formatHash(expectedHash),
  },
  {
    title: 'Archived File SHA-256',
    width: 26,
    className: 'hash',
    cell: ({ currentHash }) => formatHash(currentHash),
  },
  { title: 'Status', width: 12, className: 'status', cell: (file) => inColor(file.match, matchLabel(file)) },
];

/**
 * Builds the whole document from a finished verification and reads nothing itself. The time of the
 * check is passed in, because the report may be printed long after it.
 */
export function buildExportVerificationHtml(
  result: RecordedPackageVerification,
  { classificationLabel, verifiedAt }: { readonly classificationLabel: string; readonly verifiedAt: Date },
): string {
  const { caseNo, perFile, zipMatch, fileManagerFiles } = result;
  // The verdict weighs the files and the ZIP hash together, and the counts at the end of the
  // report come from the same call, so the two can't disagree.
  const { tone, label, intact, modified, missing, unverifiable } = verificationVerdict(perFile, zipMatch);
  const title = 'Export Verification Report';
  const fileCount = countLabel(perFile.length, 'required file');
  // Falls back to the recorded text if the date can't be formatted, and to a dash if there is
  // none.
  const exportedAt = formatPdfLocalDateTime(result.exportedAt) || result.exportedAt || '-';
  // The success line speaks for the files and the ZIP hash, so it depends on the overall tone.
  // Other outcomes print the label of the verdict. Where `&&` is used, a condition that doesn't
  // hold passes `false` to `html`, which has to render it as nothing. The sentence on file manager
  // leftovers tells the reader that those files were not checked, as the counts don't include
  // them.
  const body = html`${buildExportHeaderHtml({ title, eyebrow: caseNo, classificationLabel, layout: 'recon' })}
    <p class="verdict ${tone === 'danger' && 'failed'}">${tone === 'success' ? 'VERIFIED - All required files and ZIP hash verified' : label}</p>
    <dl class="export-facts">
      <dt>Case No:</dt><dd>${caseNo}</dd>
      <dt>Package:</dt><dd>${result.packageName} (Version ${result.packageVersion ?? '-'})</dd>
      <dt>Exported:</dt><dd>${exportedAt} by ${result.exportedBy ?? '-'}</dd>
      <dt>Verified:</dt><dd>${formatPdfLocalDateTime(verifiedAt)}</dd>
    </dl>
    <h2 class="export-section-title">ZIP Package Integrity</h2>
    <dl class="export-facts zip">
      <dt>Stored hash:</dt><dd><code>${result.storedZipHash ?? '-'}</code></dd>
      <dt>Current hash:</dt><dd><code>${result.currentZipHash ?? '-'}</code></dd>
      <dt>Result:</dt><dd>${inColor(zipMatch, describeZipMatch(zipMatch))}</dd>
    </dl>
    <h2 class="export-section-title">Package File Integrity (${fileCount})</h2>
    ${buildPdfTable(COLUMNS, wrongFirst(perFile, isIntactFile))}
    <p class="counts">${intact} of ${fileCount} intact | ${modified} modified | ${missing} missing | ${unverifiable} unverifiable</p>
    ${fileManagerFiles.length > 0 && html`<p>Left in the ZIP by a file manager, not listed in the manifest and not checked: ${listNames(fileManagerFiles)}</p>`}`;
  return buildPdfDocument({ title, css: CSS, body });
}

function describeZipMatch(zipMatch: boolean | null): string {
  // Has to come before the test below, which would report null as a mismatch and so claim a change
  // that nobody has found.
  if (zipMatch === null) return 'Not verified (file missing or no stored hash)';
  return zipMatch ? 'VERIFIED - ZIP unchanged' : 'MISMATCH - ZIP has been modified';
}

/**
 * From 1024 ** 3 bytes on, the size is given in GB with two decimals: 1,610,612,736 bytes become
 * "1.50 GB". Smaller sizes, zero and null are left to `formatSize`.
 */
function formatVerificationBytes(bytes: number | null): string {
  return bytes && bytes >= 1024 ** 3 ? `${(bytes / 1024 ** 3).toFixed(2)} GB` : formatSize(bytes);
}
