/** The last two sections of the case report: the sign-off and the case's activity. */
import { type Html, html } from '../../../shared/reports/html.ts';
import { safeName } from '../../../shared/safe-name.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import type { LogRow } from '../../../shared/workstream/audit-timeline.ts';
import { isAuditTimelineEvent } from '../audit-timeline-data.ts';
import { type EventRun, joinEqualEvents } from '../audit-timeline-runs.ts';
import { countLabel } from '../export-style.ts';
import { buildPdfTable, type PdfColumn } from '../pdf-table.ts';
import { fmtDateTime, pill, section, type Tone } from './report-blocks.ts';
import type { Report } from './report-types.ts';

/**
 * Keys match the level exactly as logged. The table looks a level up before it is put in capitals,
 * and one that isn't listed gets a grey pill.
 */
const LEVEL_TONES = new Map<string, Tone>([
  ['Audit', 'blue'],
  ['Warning', 'amber'],
  ['Error', 'red'],
]);

/**
 * Each row is a run of equal events, and the widths add up to 100. Three equal events between
 * 10:00 and 10:05 make one row with both times and "(3 times)" after the message; a single event
 * shows just its own time.
 */
const LOG_COLUMNS: readonly PdfColumn<EventRun<LogRow>>[] = [
  {
    title: 'Timestamp',
    width: 28,
    cell: ({ event, first, count }) =>
      `${count > 1 ? `${fmtDateTime(first.ts)} – ` : ''}${fmtDateTime(event.ts)}`,
  },
  {
    title: 'Level',
    width: 11,
    cell: ({ event: { level } }) => pill(level.toUpperCase(), LEVEL_TONES.get(level) ?? 'grey'),
  },
  { title: 'Actor', width: 16, cell: ({ event }) => event.actor },
  {
    title: 'Event',
    width: 45,
    cell: ({ event: { message }, count }) => (count > 1 ? `${message} (${count} times)` : message),
  },
];

/**
 * A tag becomes a space rather than nothing, so that words on either side stay apart: "Ann<br>Lee"
 * gives "Ann Lee". Runs of white space, line breaks included, then shrink to one space.
 */
const cleanSignoffValue = (value: unknown): string =>
  readText(value)
    .replace(/<[^<>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();

/**
 * Each value may come under one of two keys, and an empty one falls through to the next. Only the
 * investigator's name falls back to the case itself; a manager who isn't given leaves a blank line
 * to fill in by hand.
 */
export function buildSignoff({ bundle, options }: Report): Html {
  const given = readRecord(options.signoff);
  const field = (label: string, value: unknown, className = '') =>
    html`<dt>${label}</dt><dd class="${className}">${cleanSignoffValue(value)}</dd>`;
  const card = (title: string, guidance: string, [name, jobTitle, date]: unknown[]) => html`<div class="card">
    <h3>${title}</h3>
    <p class="small">${guidance}</p>
    <dl>${field('Name', name)}${field('Job Title', jobTitle)}${field('Signature', '', 'signature')}${field('Date', date)}</dl>
  </div>`;
  const investigator = card('Investigator Sign-off', 'Review the report, then sign and date this section.', [
    given.investigatorName || given.name || bundle.case.investigator,
    given.jobTitle || given.investigatorJobTitle,
    given.reportDate || given.date,
  ]);
  const manager = card('Manager Sign-off', 'Print or digitally mark this line after review.', [
    given.managerName || given.reviewerName,
    given.managerJobTitle || given.reviewerJobTitle,
    given.managerDate || given.reviewerDate,
  ]);
  return section('Sign-off', html`<div class="signoff">${investigator}${manager}</div>`);
}

/**
 * The full log is the default: any mode other than the two named here, or none, prints every
 * event. Those two print a summary that says where the history can be found.
 */
export function buildActivity({ bundle, options: { activityLogMode } }: Report): Html {
  const { logs } = bundle;
  if (activityLogMode !== 'reference' && activityLogMode !== 'not_included') {
    return section(
      `Case Activity Log (${countLabel(logs.length, 'event')})`,
      buildPdfTable(LOG_COLUMNS, joinEqualEvents(logs), '-'),
    );
  }
  // With 120 records of which 90 are timeline events, the text says that 120 are retained, 90
  // displayed and 30 omitted.
  const eventCount = logs.filter(isAuditTimelineEvent).length;
  const technicalCount = logs.length - eventCount;
  const file = (ending: string) => html`Audit Timeline/<b>${safeName(`${bundle.case.caseNo}${ending}`)}</b>`;
  const whereToLook =
    activityLogMode === 'reference'
      ? html`See ${file('_Timeline_Report.pdf')} for the curated timeline and ${file('_Audit_Data.json')} for all immutable records.`
      : 'The Audit Timeline was not included in this export. It can be exported separately from Audit Timeline or included in a case package.';
  return section(
    'Case Activity History',
    html`<p class="export-panel export-whole">QEL retains <b>${countLabel(logs.length, 'immutable audit record')}</b>.
      The human-readable timeline displays <b>${countLabel(eventCount, 'event')}</b> and omits
      <b>${technicalCount} ${technicalCount === 1 ? 'technical event' : 'technical events'}</b>
      (Trace and mutation-processing records). ${whereToLook}</p>`,
  );
}
