/** The chain-of-custody report of one item, for the standalone PDF and for export packages. */
import type { EvidenceRow } from '../../../db/evidence/evidence-statements.ts';
import type { CustodyEvent } from '../../../shared/custody/custody-event.ts';
import { newerOriginals } from '../../../shared/custody/custody-observation.ts';
import {
  type CustodyRecord,
  describeCustodyEvent,
  detectCustodyGaps,
  TRANSITION_ARROW,
} from '../../../shared/custody/custody-record-format.ts';
import { describeDocumentTypeCode } from '../../../shared/document-types.ts';
import { getEvidenceCode } from '../../../shared/evidence/item-types.ts';
import { evidenceArtifactId, type ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { type Content, type Html, html, joinHtml } from '../../../shared/reports/html.ts';
import { safeName } from '../../../shared/safe-name.ts';
import { readText } from '../../../shared/values/read.ts';
import {
  buildExportHeaderHtml,
  buildPdfDocument,
  countLabel,
  formatPdfLocalDateTime as formatTime,
  keepPrintTokensTogether,
} from '../../reports/export-style.ts';
import { CUSTODY_PDF_CSS } from './custody-pdf-css.ts';
import { type CheckedItem, type OriginalColumns, strictOriginalChecks } from './report-originals.ts';

/**
 * Holds the columns that the strict check compares, plus those that are only printed. The printed
 * ones may be null, and each has a fallback or is left out.
 */
export interface CustodyReportRow
  extends OriginalColumns,
    Pick<EvidenceRow, 'original_name' | 'stored_name' | 'doc_type'> {
  readonly conditionAtIntake: string | null;
  readonly evidence_note: string | null;
  readonly case_no: string | null;
  readonly investigator: string | null;
}

/**
 * Extends the input of the strict check, so the data that is verified and the data that is printed
 * arrive as one object.
 */
export interface CustodyReport extends CheckedItem {
  readonly evRow: CustodyReportRow;
  /** Shown in this order. */
  readonly events: readonly CustodyEvent[];
  /**
   * Printed as the report date; the current time if left out.
   */
  readonly now?: Date;
  readonly classificationLabel?: string;
  /** The `doc_types` setting. */
  readonly documentTypes?: unknown;
  /** The branding logo if left out. A package resolves it once for all its documents. */
  readonly logoDataUri?: string | null;
}

/**
 * Counted in code points, see buildCustodyPdfDefaultName.
 */
const MAX_NAME_PART = 40;
const ROLE_LABELS: Readonly<Record<string, string>> = {
  primary: 'Primary file',
  attachment: 'Attachment',
  photo: 'Photo',
};
/**
 * A check with another origin, or with none, is printed as unknown.
 */
const ORIGIN_LABELS: Readonly<Record<string, string>> = {
  verified_intake: 'Verified during saved intake',
  first_observed: 'First observed baseline; earlier integrity is unknown',
};

/**
 * Falls back from the original name to the stored name and then to the id, so a label is never
 * empty. The document, the default file name and the audit message share it.
 */
export const itemLabelOf = (
  row: Pick<EvidenceRow, 'original_name' | 'stored_name'>,
  evidenceId: number,
): string => readText(row.original_name) || readText(row.stored_name) || `Evidence #${evidenceId}`;

/**
 * Joins case, evidence code and item, as in C-1_EV-0002_Bag 1.mp4_COC.pdf. In the case number,
 * everything but ASCII letters, digits, underscores and hyphens becomes an underscore, so 12/7 A
 * turns into 12_7_A; an empty number becomes CoC.
 */
export function buildCustodyPdfDefaultName(item: {
  readonly caseNo: string | null;
  readonly evidenceId: number;
  readonly itemLabel: string;
}): string {
  const casePart = (item.caseNo || 'CoC').replace(/[^\w-]/g, '_');
  // Spreading the name splits it by code point, so the cut can't leave half of a surrogate pair. A
  // longer name loses its end, including its extension.
  const itemPart = [...safeName(item.itemLabel)].slice(0, MAX_NAME_PART).join('');
  return `${casePart}_${getEvidenceCode({ id: item.evidenceId })}_${itemPart}_COC.pdf`;
}

/**
 * One item's chain-of-custody document. Throws `QEL_REPORT_INTEGRITY_REFUSED` unless every original has matched: there is
 * no partial report.
 */
export function buildCustodyPdfHtml(report: CustodyReport): string {
  const { evRow, evidenceId, events, classificationLabel, logoDataUri } = report;
  // Comes before any markup is built, since the sections below state a match as a fact and rely on
  // this call to refuse anything else.
  const checks = strictOriginalChecks(report);
  // False without a photo check and undefined without a stored preview; either way the photo
  // section is left out.
  const photo =
    checks.some(({ role }) => role === 'photo') &&
    report.originalPreviews.previews.get(evidenceArtifactId(evidenceId, 'photo'));
  const header = {
    title: 'Chain of Custody Report',
    eyebrow: '',
    classificationLabel,
    logoDataUri,
    logoAlt: 'QEL',
  };
  // Optional sections are written as a condition followed by the section, and a falsy result
  // prints nothing. Chain analysis, event history and acknowledgment are always present, so an
  // item without events still says so.
  const body = html`${buildExportHeaderHtml(header)}
    ${itemFacts(report)}
    ${photo && section('Item Photo', html`<img class="item-photo" src="${photo}" alt="Item photo">`)}
    ${evRow.attachment_name && section('Attached File', html`<dl class="export-facts">${fact('Filename:', evRow.attachment_name)}</dl>`)}
    ${checks.length > 0 && section('Integrity Status', checks.map(integrityStatus))}
    ${section('Chain Analysis', chainAnalysis(events))}
    ${section('Custody Event History', events.length ? events.map((event) => eventCard(event, checks)) : html`<p class="no-events">No custody events recorded.</p>`)}
    <div class="export-whole">${section('Acknowledgment', ACKNOWLEDGMENT)}</div>`;
  const title = html`${caseNumberOf(report)} - Chain of Custody - ${getEvidenceCode({ id: evidenceId })}`;
  return keepPrintTokensTogether(buildPdfDocument({ title, css: CUSTODY_PDF_CSS, body }));
}

const caseNumberOf = ({ evRow, caseId }: CustodyReport): string => evRow.case_no || `Case #${caseId}`;

const section = (title: string, content: Content): Html =>
  html`<section><h2 class="export-section-title">${title}</h2>${content}</section>`;

const fact = (label: string, value: Content): Html => html`<dt>${label}</dt><dd>${value}</dd>`;

/**
 * An empty value is returned as it is, which leaves out the label too.
 */
const wideFact = (label: string, value: string): Content =>
  value && html`<dt class="wide-label">${label}</dt><dd class="wide export-lines">${value}</dd>`;

function itemFacts(report: CustodyReport): Html {
  const { evRow, evidenceId, now = new Date(), documentTypes } = report;
  // Decides the wording of the whole block. A physical item prints its category as entered and a
  // missing condition as not recorded; a digital one has its type code described, and the
  // condition doesn't apply.
  const isPhysical = evRow.item_type === 'physical';
  const label = itemLabelOf(evRow, evidenceId);
  const storedName = readText(evRow.stored_name);
  const category = isPhysical
    ? readText(evRow.doc_type)
    : describeDocumentTypeCode(evRow.doc_type, documentTypes);
  const condition =
    evRow.conditionAtIntake || (isPhysical ? 'Not recorded' : 'Not applicable (digital file)');
  // The stored name is printed only for a digital item and only if it differs from the label.
  // Without an original name the label already is the stored name, and the line would repeat it.
  return html`<dl class="export-facts item-facts">
    ${fact('Case No:', caseNumberOf(report))}
    ${fact('Investigator:', evRow.investigator || '-')}
    ${fact('Evidence ID:', html`<code>${getEvidenceCode({ id: evidenceId })}</code>`)}
    ${fact('Report date:', formatTime(now))}
    ${fact('Item:', label)}
    ${fact(isPhysical ? 'Category:' : 'File type:', category || '-')}
    ${fact('Condition at intake:', condition)}
    ${!isPhysical && storedName !== label && wideFact('Stored as:', storedName)}
    ${wideFact('Item notes:', readText(evRow.evidence_note))}
  </dl>`;
}

/**
 * States the match without testing it. Pass only checks that came through strictOriginalChecks, or
 * the report would claim a match that nobody established.
 */
function integrityStatus(check: ReportOriginalCheck): Html {
  const label = ROLE_LABELS[check.role];
  return html`<div class="export-whole">
    <dl class="export-facts check">
      ${fact(`${label} baseline SHA-256:`, html`<code>${check.baselineHash}</code>`)}
      ${fact('Baseline origin:', ORIGIN_LABELS[check.baselineOrigin ?? ''] ?? 'Recorded baseline origin unknown')}
      ${fact(`${label} checked interval:`, `${formatTime(check.startedAt)} to ${formatTime(check.completedAt)}`)}
    </dl>
    <p class="check-match">${label} matched its recorded baseline during the captured check interval.</p>
  </div>`;
}

/**
 * Has three outcomes: not assessed without events, no gap, or a warning with one line for each
 * gap. The empty case comes first, so that a missing history isn't reported as one without gaps.
 */
function chainAnalysis(events: readonly CustodyEvent[]): Html {
  if (!events.length)
    return html`<p class="chain chain--unassessed">Not assessed - No custody events recorded</p>`;
  const gaps = detectCustodyGaps(events);
  if (!gaps.length) return html`<p class="chain chain--whole">No gap over 7 days between the records.</p>`;
  const lines = gaps.map(
    ({ from, to, days }) =>
      html`<p class="gap">No custody events recorded between ${formatTime(from)} and ${formatTime(to)} (${days} days).</p>`,
  );
  return html`<p class="chain chain--gaps">WARNING: ${countLabel(gaps.length, 'gap')} over 7 days between the records. Review before court.</p>${lines}`;
}

/**
 * Works out the newer originals from the baselines of this report's own checks and overrides
 * whatever the event carried. The remarks on an event therefore agree with the hashes printed
 * under Integrity Status.
 */
function eventCard(event: CustodyEvent, checks: readonly ReportOriginalCheck[]): Html {
  const baselines = Object.fromEntries(checks.map(({ role, baselineHash }) => [role, baselineHash]));
  const newer = newerOriginals(event.integrity, baselines);
  const record = describeCustodyEvent({ ...event, newerOriginals: newer }, { formatTime });
  return html`<article class="export-panel event">
    <h3 class="event-head"><b>${record.eventLabel}</b> <span>Recorded <time>${record.recordedAt}</time> by ${record.actor}</span></h3>
    ${buildEventDetailsHtml(record)}
  </article>`;
}

const fragment = (label: string, value: Content): Html => html`<b>${label}:</b> ${value}`;

/**
 * Inserts the two sides of a transition as separate pieces with the arrow between them, so that
 * right-to-left names can't swap places around it. A value without an arrow stays in one piece.
 */
const isolated = (value: string): Html => joinHtml(value.split(TRANSITION_ARROW), TRANSITION_ARROW);

/** In running text, the one original that differed is easy to miss. */
const oneOriginalPerLine = (detail: string): Html =>
  joinHtml(detail.split(/(?<=\.) (?=\w+ original:)/), html`<br>`);

/** The short facts share a paragraph. Check, exception and notes each have their own, so that none is overlooked. */
function buildEventDetailsHtml({ occurredAt, rows, integrity, exception, notes }: CustodyRecord): Html {
  // The time of occurrence leads when there is one, ahead of the record's other rows.
  const facts = [...(occurredAt ? [{ label: 'Occurred', value: occurredAt }] : []), ...rows].map(
    ({ label, value }) => html`<span class="event-fact">${fragment(label, isolated(value))}</span>`,
  );
  // A recorded check prints its detail. Without one, only a legacy observation is shown, minus the
  // prefix that the label already gives; any other tone prints no check paragraph.
  const check = integrity.detail
    ? fragment('Recorded check', oneOriginalPerLine(integrity.detail))
    : integrity.tone === 'legacy' &&
      fragment('Legacy observation', integrity.summary.replace('Legacy observation: ', ''));
  // The reason's final full stop is removed because the template adds one: both "Seal broken" and
  // "Seal broken." give "Seal broken. Acknowledged by".
  const acknowledged =
    exception &&
    html`${exception.reason.replace(/\.$/, '')}. Acknowledged by ${exception.actor} on ${exception.recordedAt ?? '-'}.`;
  // Only a check with the tone ok gets the small, muted style; any other tone keeps the normal
  // size and so stands out.
  return html`
    ${facts.length > 0 && html`<p>${joinHtml(facts, '\u00a0-\u00a0')}</p>`}
    ${check && html`<p class="${integrity.tone === 'ok' && 'event-check'}">${check}</p>`}
    ${acknowledged && html`<p class="event-exception">${fragment('Integrity exception', acknowledged)}</p>`}
    ${notes && html`<p>${fragment('Notes', notes)}</p>`}`;
}

/**
 * Fixed text with empty signature fields to fill in by hand. The four fields match the four
 * columns of the signatures grid in the styles, so adding one means changing both.
 */
const ACKNOWLEDGMENT = html`<div class="export-panel">
  <p>I certify that this chain of custody is accurate and complete to the best of my knowledge.</p>
  <div class="signatures"><div>Signature</div><div>Print name</div><div>Badge / ID</div><div>Date</div></div>
</div>`;
