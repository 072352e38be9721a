/*
 * Builds the report page of the preview from the case record, its notes and the settings. Times
 * and the location are turned into text first and passed to the report's view model, which returns
 * the rows for details, references, review and losses. The small functions below turn those rows
 * into elements, and the sections for people and things come from their own module. Optional
 * sections evaluate to false or an empty string when they have no content, and the caller drops
 * these; the notes and the conclusion remain and say that they are empty.
 */
import type { CaseBundle, CaseBundleCase } from '../../../src/shared/cases/case-bundle.ts';
import { getClassificationDisplay } from '../../../src/shared/reports/classification.ts';
import type { LossImpactSummary } from '../../../src/shared/reports/loss-impact-summary.ts';
import {
  buildReportViewModel,
  type ReferenceRow,
  type ReportRow,
} from '../../../src/shared/reports/report-shared.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { normalizeNoteHtml, parseHtml } from '../../cases/note-html.ts';
import { fact } from '../../custody/custody-display.ts';
import { icon, make } from '../../page/elements.ts';
import type { PageState } from '../../page/state.ts';
import { lookupLocationName } from '../../settings/settings-options.ts';
import { eyebrow, joinTexts, mutedLine, type Part, section } from './page-parts.ts';
import { buildPartySections } from './party-sections.ts';

type Settings = PageState['settings'];

/** The first page. Its rows come from the same view model as the printed report's, so that the two agree. */
export function buildReportPage({ case: record, notes }: CaseBundle, settings: Settings): Part[] {
  // May be empty: the detail rows then show a dash, while the header leaves the location out.
  const location = lookupLocationName(record.locationCode, settings);
  // Gives empty text for a time that can't be formatted, so the view model gets an empty string
  // and no error text.
  const timeOf = (time: string) => QelTimeFormat.formatLocalDateTime(time, { fallback: '' });
  const { caseDetailRows, referenceRows, investigatorReviewRows, lossImpact } = buildReportViewModel({
    caseData: record,
    dateDisplays: {
      locationDisplay: location || '—',
      openedDisplay: QelTimeFormat.formatCaseLifecycleDateTime(record.openedAt) || '—',
      closedDisplay: QelTimeFormat.formatCaseLifecycleDateTime(record.closedAt),
      incidentStartDisplay: timeOf(record.incidentStartAt),
      incidentEndDisplay: timeOf(record.incidentEndAt),
      reportedDisplay: timeOf(record.reportedAt),
    },
  });
  // The order of this list is the order on the page. Entries may be false or empty strings, so
  // they have to go through present before they are put into an element.
  return [
    eyebrow('file-pdf', `Case Report · ${record.caseNo}_Incident_Report.pdf`),
    header(record, location, settings),
    section({ symbol: 'circle-info', title: 'Case Details' }, facts(caseDetailRows)),
    record.description &&
      section(
        { symbol: 'file-lines', title: 'Case Description' },
        make('p', { class: 'exp-text' }, record.description),
      ),
    referenceRows.length > 0 &&
      section({ symbol: 'tags', title: 'References & Tags' }, references(referenceRows)),
    investigatorReviewRows.length > 0 &&
      section({ symbol: 'user-shield', title: 'Investigator and Review' }, facts(investigatorReviewRows)),
    section(
      { symbol: 'inbox', title: 'Intake Notes' },
      note(notes.intake) ?? mutedLine('No intake notes recorded.'),
    ),
    section(
      { symbol: 'magnifying-glass', title: 'Investigation Notes' },
      note(notes.investigation) ?? mutedLine('No investigation notes recorded.'),
    ),
    section({ symbol: 'flag-checkered', title: 'Conclusion' }, note(notes.conclusion) ?? pendingConclusion()),
    ...buildPartySections(record),
    lossImpact.hasLoss && section({ symbol: 'coins', title: 'Loss & Impact' }, loss(lossImpact)),
  ];
}

/**
 * The lead shows a dash when nobody is named, whereas an empty location or status vanishes
 * together with its separator. The stamp shows the label that the settings give for the
 * classification.
 */
function header(record: CaseBundleCase, location: string, settings: Settings): HTMLElement {
  const { caseNo, title, investigator, status, classificationCode } = record;
  return make(
    'div',
    { class: 'exp-report-header' },
    make('img', { src: 'images/mark.svg', alt: 'Kestrune' }),
    make(
      'div',
      {},
      make('p', { class: 'mono muted' }, caseNo),
      make('p', { class: 'exp-case-title' }, title || 'Untitled Case'),
      mutedLine(joinTexts([location, `Lead: ${investigator || '—'}`, status])),
    ),
    make('p', { class: 'exp-stamp' }, getClassificationDisplay(classificationCode, { settings }).label),
  );
}

/**
 * The view model marks an empty value with a hyphen; the preview shows the longer dash that it
 * uses elsewhere. Only a value that is exactly "-" is replaced. Each row yields several nodes,
 * hence the flattening.
 */
const facts = (rows: readonly ReportRow[]): HTMLElement =>
  make(
    'dl',
    { class: 'facts' },
    ...rows.flatMap(({ label, value }) => fact(label, value === '-' ? '—' : value)),
  );

/**
 * The values of a row become chips inside a single fact, so a label with three values still takes
 * one line of the list.
 */
function references(rows: readonly ReferenceRow[]): HTMLElement {
  const chips = ({ kind, values }: ReferenceRow) =>
    values.map((value) =>
      make('span', { class: `chip ${kind === 'amber' ? 'tone-warning' : 'tone-info'}` }, value),
    );
  const row = (one: ReferenceRow) => fact(one.label, make('div', { class: 'exp-chips' }, ...chips(one)));
  return make('dl', { class: 'facts' }, ...rows.flatMap(row));
}

/** Returns null for a note without text. */
function note(html: string): HTMLElement | null {
  // The stored HTML is normalised before it is parsed. The test looks at the text and not at the
  // markup, so a note that holds just an empty paragraph counts as missing and the callers'
  // fallback appears.
  const content = parseHtml(normalizeNoteHtml(html));
  return content.textContent.trim() ? make('div', { class: 'note-text' }, content) : null;
}

/**
 * Takes the place of the conclusion as a banner and not as a muted line, so an unfinished report
 * stands out from one that merely lacks notes.
 */
const pendingConclusion = (): HTMLElement =>
  make(
    'p',
    { class: 'banner tone-warning' },
    icon('triangle-exclamation'),
    'Pending — Conclusion not yet written',
  );

/**
 * The amounts arrive as finished text. The style of a line goes into a data attribute, which
 * leaves its look to the stylesheet.
 */
const loss = ({ lines }: LossImpactSummary): HTMLElement =>
  make(
    'dl',
    { class: 'exp-loss' },
    ...lines.map(({ label, display, style }) =>
      make('div', { 'data-style': style }, ...fact(label, display)),
    ),
  );
