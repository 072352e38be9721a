/** The case report ("Incident Report") as one HTML document, for a standalone PDF and for the export package. */
import { type Content, type Html, html, joinHtml } from '../../../shared/reports/html.ts';
import type { LossImpactSummary } from '../../../shared/reports/loss-impact-summary.ts';
import {
  buildReportViewModel,
  type ReferenceRow,
  type ReportRow,
} from '../../../shared/reports/report-shared.ts';
import { QelTimeFormat } from '../../../shared/time-format.ts';
import { readList, readRecord, readText } from '../../../shared/values/read.ts';
import {
  buildExportHeaderHtml,
  buildLongPdfDocument,
  buildNoteHtml,
  keepTokensTogetherInPieces,
} from '../export-style.ts';
import {
  getClassificationDisplay,
  getExportPillStyle,
  sortByEvidenceId,
} from '../report-export-primitives.ts';
import { buildActivity, buildSignoff } from './closing-sections.ts';
import { buildEvidenceSections } from './evidence-sections.ts';
import { applyOriginalPolicy } from './original-policy.ts';
import { buildPartySections } from './party-sections.ts';
import { fmtDateTime, pills, plainText, section, styledPill } from './report-blocks.ts';
import { REPORT_CSS } from './report-css.ts';
import type { IncidentReportOptions, Report, ReportBundle, ReportFileEntry } from './report-types.ts';
import { buildComments, buildFindings, buildTasks } from './workstream-sections.ts';

const LOSS_CLASSES = {
  default: '',
  strong: 'strong sum',
  positive: 'toned green',
  negative: 'toned red strong sum',
};

/** Throws if the options don't meet their original policy. */
export function buildReportHtml(
  bundle: ReportBundle,
  fileEntries: readonly ReportFileEntry[],
  options: IncidentReportOptions = {},
): Html {
  // `notes` is pulled out because the three note sections below read from it; the remaining bundle
  // lists are passed to their builders directly.
  const { case: caseData, notes } = bundle;
  // The spread adds `checks` and `admitPreview`, which complete the `Report` that the section
  // builders take. The policy is applied before any section is built, so options it rejects never
  // lead to a half-built document.
  const report = {
    bundle,
    options,
    files: sortByEvidenceId(fileEntries),
    ...applyOriginalPolicy(caseData.id, options),
  };
  // Worked out once and given to both the view model and the header, so the two show the same
  // text.
  const locationDisplay = locationOf(report);
  const model = buildReportViewModel({
    caseData,
    comments: bundle.comments,
    dateDisplays: {
      locationDisplay,
      openedDisplay: QelTimeFormat.formatCaseLifecycleDateTime(caseData.openedAt),
      closedDisplay: QelTimeFormat.formatCaseLifecycleDateTime(caseData.closedAt),
      incidentStartDisplay: fmtDateTime(caseData.incidentStartAt),
      incidentEndDisplay: fmtDateTime(caseData.incidentEndAt),
      reportedDisplay: fmtDateTime(caseData.reportedAt),
    },
  });
  // The array order is the order of the sections on paper. An entry may be `false` or '' when
  // there is nothing to show, which lets a builder drop its section, heading included, without a
  // branch here.
  const body = html`${[
    buildHeader(report, locationDisplay),
    section('Case Details', buildDetails(model.caseDetailRows)),
    caseData.description && section('Case Description', plainText(caseData.description)),
    buildFacts('References & Tags', model.referenceRows.map(withPills)),
    buildFacts('Investigator and Review', model.investigatorReviewRows),
    buildNote('Intake Notes', notes.intake),
    buildNote('Investigation Notes', notes.investigation),
    buildNote('Conclusion', notes.conclusion),
    buildPartySections(report),
    buildLoss(model.lossImpact),
    buildFindings(bundle.findings),
    buildTasks(bundle.tasks),
    buildComments(model.commentRoots),
    buildEvidenceSections(report),
    buildSignoff(report),
    buildActivity(report),
  ]}`;
  const title = html`QEL Report - ${caseData.caseNo}`;
  return keepTokensTogetherInPieces(buildLongPdfDocument({ title, css: REPORT_CSS, body }));
}

/**
 * Prefers the name from the settings, then the code as the settings spell it, then the case's own
 * code. For a case code " hq " and an entry with code "HQ" and no name, the result is "HQ"; with
 * no matching entry it is "hq".
 */
function locationOf({ bundle, options }: Report): string {
  const code = bundle.case.locationCode.trim();
  // Without this return, a blank code would match a settings entry whose code is blank too, and
  // show that entry's name.
  if (!code) return '-';
  // The locations are typed `unknown`, so each level goes through a reader before use. If codes
  // differ only in case, the first entry wins.
  const location = readList(options.settingsSnapshot?.locations)
    .map(readRecord)
    .find((one) => readText(one.code).toLowerCase() === code.toLowerCase());
  return readText(location?.name) || readText(location?.code) || code;
}

function buildHeader({ bundle, options }: Report, location: string): Html {
  const { caseNo, title, investigator, classificationCode } = bundle.case;
  // A lookup in the options takes precedence over the imported one. Without `generatedAt` the time
  // of the build is printed, so two builds of the same case can differ in that line.
  return buildExportHeaderHtml({
    title: 'Case Export Report',
    eyebrow: '',
    classificationLabel: (options.getClassificationDisplay ?? getClassificationDisplay)(classificationCode)
      .label,
    subtitleLines: [
      joinHtml([caseNo, title], ' - '),
      html`Location: ${location}`,
      `Generated ${fmtDateTime((options.generatedAt ?? new Date()).toISOString())}`,
      investigator && html`Investigator: ${investigator}`,
    ],
  });
}

const buildDetails = (rows: readonly ReportRow[]): Html =>
  html`<dl class="details">${rows.map(({ label, value }) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>`;

/**
 * All values of a row share one style, chosen by the row's kind. The result has the label and
 * value shape that `buildFacts` takes, so reference rows and plain rows use the same table.
 */
const withPills = ({ label, kind, values }: ReferenceRow) => ({
  label,
  value: pills(values.map((value) => styledPill(value, getExportPillStyle(kind)))),
});

/**
 * Returns `false` for no rows, so that no heading stands over an empty table.
 */
const buildFacts = (title: string, rows: readonly { label: string; value: Content }[]): Content =>
  rows.length > 0 &&
  section(
    title,
    html`<table class="facts">${rows.map(({ label, value }) => html`<tr><th scope="row">${label}</th><td>${value}</td></tr>`)}</table>`,
  );

/**
 * Decides by the built markup, not the raw note, whether there is anything to show.
 * "<p>&nbsp;</p>" is stripped to '' and gives no section, while "<p>Hi</p>" leaves "Hi".
 */
function buildNote(title: string, note: string): Content {
  const text = buildNoteHtml(note);
  // An editor that was emptied leaves markup such as "<p><br></p>".
  const hasText = String(text)
    .replace(/<[^>]*>|&nbsp;/g, '')
    .trim();
  // The stripped text serves only as the test; what is printed is `text` with its markup.
  return hasText && section(title, html`<div class="export-panel note">${text}</div>`);
}

/**
 * `hasLoss` alone decides whether the section appears, whatever the number of lines. The
 * `export-whole` class keeps the table from being split across pages.
 */
function buildLoss({ hasLoss, lines }: LossImpactSummary): Content {
  const rows = lines.map(
    ({ label, display, style }) =>
      html`<tr class="${LOSS_CLASSES[style]}"><td>${label}</td><td class="export-right export-mono">${display}</td></tr>`,
  );
  return (
    hasLoss && section('Loss & Impact', html`<table class="export-table export-whole loss">${rows}</table>`)
  );
}
