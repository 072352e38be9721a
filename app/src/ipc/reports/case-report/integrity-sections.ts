/** What the case report says about the integrity of its originals: warnings, checks and the manifest. */
import type { EvidenceItem } from '../../../shared/cases/evidence-item.ts';
import { evidenceCodeOf, type ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { type Content, type Html, html, joinHtml, longList } from '../../../shared/reports/html.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { buildPdfTable, type PdfColumn } from '../pdf-table.ts';
import { fmtDateTime, line, pill, pills, remark, section } from './report-blocks.ts';
import type { Report, ReportFileEntry } from './report-types.ts';

const REASON_LABELS = new Map([
  ['legacy_thumbnail_only', 'Legacy thumbnail only; original not recorded'],
  ['outside_managed_storage', 'Not verified: stored outside managed storage; illustration omitted'],
  ['unexpected_folder', "Not verified: not in this case's managed storage folder; illustration omitted"],
  ['unsafe_path', 'Not verified: its stored location could not be checked safely; illustration omitted'],
]);
const READ_LABELS = new Map([
  ['missing', 'Original missing'],
  ['unreadable', 'Original unreadable'],
  ['changed_during_read', 'Original changed during capture'],
]);
const ORIGIN_LABELS = new Map<unknown, string>([
  ['verified_intake', 'Verified during saved intake'],
  ['first_observed', 'First observed baseline; earlier integrity is unknown'],
]);
const MANIFEST_WARNINGS = {
  match: '',
  mismatch: 'MISMATCH - review only',
  unverified: 'Unverified - review only',
};

/** Whether an earlier check, not this report's, found the file changed. */
export const hasMismatchFlag = (item: EvidenceItem | undefined): boolean =>
  item?.lastVerifyResult?.toLowerCase() === 'mismatch';

export const hashOrInvalid = (hash: string | undefined): string =>
  normalizeSha256(hash) ?? 'Unavailable/invalid';

const warningBox = (text: string, details: Content): Html =>
  html`<div class="warning"><b>Integrity warning:</b> ${text}${details}</div>`;

export function buildEarlierMismatchWarning({ bundle }: Report): Content {
  const names = bundle.evidence
    .filter(hasMismatchFlag)
    .map(({ id, storedName, originalName }) => storedName || originalName || `Evidence #${id}`);
  if (!names.length) return null;
  return warningBox(
    `${names.length} ${names.length === 1 ? 'file has' : 'files have'} a SHA-256 mismatch flag. Export is still allowed, but the files below should be reviewed.`,
    pills(names.map((name) => pill(name, 'amber'))),
  );
}

export function buildCurrentCheckWarning({ files, options }: Report): Content {
  const count = (status: string) => files.filter(({ integrityStatus }) => integrityStatus === status).length;
  const [mismatches, unverified, missing] = [
    count('mismatch'),
    count('unverified'),
    options.missingEvidence ?? [],
  ];
  if (!mismatches && !unverified && !missing.length) return null;
  const kind = options.originalPolicy === 'warning_report' ? 'digital file hash' : 'fresh SHA-256';
  return warningBox(
    `${mismatches} ${kind} mismatch(es), ${unverified} unverified file(s), ${missing.length} missing file(s). Exported for review only; this report does not establish file integrity.`,
    missing.map(({ evidenceId, storedName }) =>
      line(
        html`Missing file: ${storedName || `Evidence #${evidenceId}`} - current hash unavailable.`,
        'body',
      ),
    ),
  );
}

const CHECK_COLUMNS: readonly PdfColumn<ReportOriginalCheck>[] = [
  {
    title: 'Original',
    width: 23,
    cell: ({ displayName, artifactId, role }) => [
      joinHtml([evidenceCodeOf(artifactId), displayName || artifactId].filter(Boolean), ' '),
      line(role, 'small'),
    ],
  },
  {
    title: 'Result',
    width: 16,
    cell: (check) =>
      line(checkLabel(check), check.comparison === 'match' ? 'toned green' : 'toned amber strong'),
  },
  { title: 'SHA-256 and check time', width: 61, cell: buildCheckFacts },
];

export const buildOriginalChecks = ({ checks }: Report): Content =>
  checks.length > 0 &&
  html`<h3>Original file checks</h3>
    <p class="remark lead">These results describe the captured originals used for this report. Unverified illustrations are omitted; factual metadata is retained.</p>
    ${buildPdfTable(CHECK_COLUMNS, checks)}`;

function checkLabel(check: ReportOriginalCheck): string {
  const failure = REASON_LABELS.get(check.reasonCode) ?? READ_LABELS.get(check.readOutcome);
  if (failure) return failure;
  if (check.comparison === 'mismatch') return 'Hash mismatch';
  if (check.comparison !== 'match') return `Baseline ${check.baselineStatus}; illustration omitted`;
  return check.derivativeOutcome === 'decoder_failed' ? 'Hash matches; preview unavailable' : 'Hash matches';
}

function buildCheckFacts(check: ReportOriginalCheck): Html {
  const baseline = normalizeSha256(check.baselineHash);
  const origin = ORIGIN_LABELS.get(check.baselineOrigin) ?? 'Recorded baseline origin unknown';
  const fact = (label: string, value: string) =>
    html`<div><span class="fact">${label}:</span> ${value}</div>`;
  return html`<div class="hashes">
    ${fact('Recorded', baseline ?? 'Unavailable')}
    ${baseline && fact('Origin', origin)}
    ${fact('Observed', normalizeSha256(check.observedHash) ?? 'Unavailable')}
    ${fact('Started', fmtDateTime(check.startedAt) || 'Not checked')}
    ${fact('Finished', fmtDateTime(check.completedAt) || 'Not checked')}
  </div>`;
}

export function buildManifest(report: Report): Html {
  const { files, options } = report;
  return section(
    options.standalone ? 'Current SHA-256 Manifest (report time)' : 'SHA-256 Integrity Manifest',
    options.includeManifest === false
      ? html`<p class="export-panel">${explainMissingManifest(report)}</p>`
      : files.length
        ? html`<table class="export-table manifest"><col style="width:59%"><col style="width:41%">${longList(files, buildManifestRow)}</table>`
        : remark('No evidence files in this export.'),
  );
}

function explainMissingManifest({ files, options }: Report): string {
  const reason = options.isManifestDisabled
    ? 'Manifest generation was disabled in Storage settings for this export.'
    : 'This package was made without a manifest.';
  return files.length
    ? `${reason} File hashes are still listed in the evidence inventory above, but no manifest.json or manifest.txt was created.`
    : `${reason} No manifest.json or manifest.txt was created.`;
}

function buildManifestRow({ sha256, integrityStatus, relativePath }: ReportFileEntry): Html {
  const warning = integrityStatus && MANIFEST_WARNINGS[integrityStatus];
  const hash = integrityStatus ? hashOrInvalid(sha256) : sha256;
  return html`<tr><td class="${warning && 'flagged'}">${hash}${line(warning, 'strong')}</td><td>${relativePath}</td></tr>`;
}
