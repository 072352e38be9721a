/*
 * Renders a case's audit log as the HTML of a printable timeline, newest event first. Both
 * exported builders drive the `readTimelineEvents` generator to its end, one with pauses for the
 * event loop and one without, and hand its result to `buildDocument`. The facts at the top count
 * single rows, whereas the list below them is built from runs, in which several rows may print as
 * one event. Many templates rely on `false` printing nothing.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Content, type Html, html, longList } from '../../shared/reports/html.ts';
import { QelTimeFormat } from '../../shared/time-format.ts';
import { readText } from '../../shared/values/read.ts';
import { QelAuditEventPresentation } from '../../shared/workstream/audit-event-presentation.ts';
import type { AuditTimelineType } from '../../shared/workstream/audit-timeline.ts';
import { buildEventIcon } from './audit-event-icons.ts';
import { limitSummary, wordAuditMessage, wordAuditSummary } from './audit-summary.ts';
import {
  type AuditBundle,
  type AuditLogEntry,
  classifyAuditEvent,
  readTimelineEvents,
  type TimelineEvents,
  TYPE_STYLE,
} from './audit-timeline-data.ts';
import { type EventRun, eventOfRun } from './audit-timeline-runs.ts';
import {
  buildExportHeaderHtml,
  buildLongPdfDocument,
  buildPdfMetadataText,
  formatPdfLocalDateTime,
  getQelHeaderLogoDataUri,
} from './export-style.ts';
import { DEFAULT_CLASSIFICATION } from './report-export-primitives.ts';

interface TimelineOptions {
  readonly getClassificationDisplay?: (code: string) => { readonly label: string };
  readonly generatedAt?: Date | string;
  /**
   * Honoured by `buildAuditTimelineHtml`; `buildTimelineHtml` replaces it with the workspace's
   * logo.
   */
  readonly headerLogoDataUri?: string;
}

/**
 * `.long` must stay below `.event`: both selectors weigh the same, so the later `break-inside`
 * wins. If its border counts within the 27px, the badge reaches from -14px to 13px and is centred
 * on the 1px line.
 */
const CSS = `
.export-header { margin-bottom: 0; }
.facts { display: flex; justify-content: space-between; gap: 12pt; padding: 7pt 0; border-bottom: 0.75pt solid var(--exp-border-strong); font-size: 8pt; }
.facts dt { color: var(--exp-ink-muted); }
.facts dd { font-weight: 500; }
.totals { display: flex; flex-wrap: wrap; gap: 3pt 13pt; margin: 8pt 0 12pt; color: var(--exp-ink-soft); font-size: 8pt; }
.totals i { display: inline-block; width: 6pt; height: 6pt; margin-right: 4pt; border-radius: 50%; background: currentColor; }
/* Flex boxes: printing thousands of nested grids takes twice the memory. */
.day, .event { display: flex; column-gap: 6pt; break-inside: avoid; }
.day > :first-child, .when { flex: 0 0 98px; }
.day { break-after: avoid; }
.long { break-inside: auto; }
.day .export-section-title { margin: 7pt 0 6pt; color: var(--exp-navy); }
.spine { flex: 0 0 17px; margin-left: 17px; border-left: 1px solid var(--exp-border-strong); }
.badge { display: flex; align-items: center; justify-content: center; width: 27px; height: 27px; margin-left: -14px; border: 1.5px solid; border-radius: 50%; background: var(--exp-white); }
.what { flex: 1; min-width: 0; }
.when, .what { padding: 3.5pt 0 8pt; }
.when { color: var(--exp-ink-muted); font-size: 7.5pt; line-height: 1.35; text-align: right; }
.clock { color: var(--exp-ink); font: 500 9pt/13pt var(--exp-mono); }
.actor { color: var(--exp-ink-soft); }
.heading { display: flex; gap: 10pt; align-items: baseline; }
.heading > :first-child { flex: 1; min-width: 0; }
.heading :is(b, .times) { margin-right: 3pt; }
.type { font-size: 6.5pt; font-weight: 600; letter-spacing: 0.06em; text-transform: uppercase; white-space: nowrap; }
.ref { color: var(--exp-ink-muted); font: 7pt var(--exp-mono); }
.source { color: var(--exp-ink-muted); font-size: 7.5pt; }
.summary { margin-top: 1.5pt; color: var(--exp-ink-soft); font-size: 8.5pt; }
`;

/** The audit timeline with the workspace's logo. The host answers while the rows of a long one are read. */
export async function buildTimelineHtml(bundle: AuditBundle, options: TimelineOptions = {}) {
  const reading = readTimelineEvents(bundle);
  let step = reading.next();
  // `setImmediate` gives waiting input and output a turn between two steps; awaiting a settled
  // promise would resume before them. The step with `done` carries the result.
  for (; !step.done; step = reading.next()) await nextTurn();
  const document = buildDocument(bundle, step.value, {
    ...options,
    headerLogoDataUri: getQelHeaderLogoDataUri(),
  });
  // Counts rows, not printed events: a note saved seven times adds 7, even if it prints as one.
  return { document, eventCount: step.value.shown.length };
}

/**
 * Gives the same kind of document without a pause, so the caller is blocked until the last row is
 * read.
 */
export function buildAuditTimelineHtml(bundle: AuditBundle, options: TimelineOptions = {}): Html {
  const reading = readTimelineEvents(bundle);
  let step = reading.next();
  while (!step.done) step = reading.next();
  return buildDocument(bundle, step.value, options);
}

function buildDocument(bundle: AuditBundle, events: TimelineEvents, options: TimelineOptions): Html {
  const { caseNo, title, classificationCode: code = '' } = bundle.case;
  const { getClassificationDisplay, generatedAt = new Date(), headerLogoDataUri = '' } = options;
  const { recordCount, shown } = events;
  // The label falls back twice: `??` takes the code if there is no display function, and `||`
  // takes the default if the outcome is empty. With neither function nor code, undefined becomes
  // '' and then `DEFAULT_CLASSIFICATION`.
  const header = buildExportHeaderHtml({
    eyebrow: 'Audit Timeline',
    title: caseNo || 'Case Audit',
    subtitleLines: [title || 'Case audit history'],
    classificationLabel: (getClassificationDisplay?.(code).label ?? code) || DEFAULT_CLASSIFICATION,
    logoDataUri: headerLogoDataUri,
  });
  const fact = (label: string, value: Content) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`;
  const body = html`${header}
    <dl class="facts">
      ${fact('Generated:', buildPdfMetadataText(formatPdfLocalDateTime(generatedAt)))}
      ${fact('Date range:', dateRangeOf(shown))}
      ${fact('Displayed events:', shown.length)}
      ${fact('Immutable records:', recordCount)}
      ${fact('Technical omitted:', recordCount - shown.length)}
    </dl>
    <div class="totals" role="group" aria-label="Audit event totals">${buildTotals(events)}</div>
    ${shown.length ? buildEvents(events) : html`<p class="export-empty">No audit events are recorded for this case.</p>`}`;
  return buildLongPdfDocument({ title: html`Audit Timeline - ${caseNo || 'Case Audit'}`, css: CSS, body });
}

/** "Mar 05, 2024", or '' for an unreadable time. */
const shortDateOf = ({ ts }: AuditLogEntry): string =>
  QelTimeFormat.formatLocalDateTime(ts, { includeTime: false, fallback: '' });

/**
 * Expects the newest row first. An unreadable time gives '', which `find` and `findLast` pass
 * over: rows of '', Mar 07, Mar 05 and '' give Mar 05 - Mar 07. Rows of a single day print that
 * date twice.
 */
function dateRangeOf(rows: readonly AuditLogEntry[]): string {
  const [newest, oldest] = [rows.find(shortDateOf), rows.findLast(shortDateOf)];
  return newest && oldest ? `${shortDateOf(oldest)} - ${shortDateOf(newest)}` : 'No recorded events';
}

function buildTotals({ counts }: TimelineEvents): Content {
  return Object.entries(TYPE_STYLE).map(([type, { label, colour }]) => {
    const count = counts.get(type as AuditTimelineType) ?? 0;
    // A type without events is still listed with 0, except `general`, which then stays out.
    const isListed = count > 0 || type !== 'general';
    return isListed && html`<span><i style="color:${colour}"></i>${label} <b>${count}</b></span>`;
  });
}

function buildEvents({ runs }: TimelineEvents): Content {
  return longList(runs, (run, index) => {
    // Nothing stands above the first run, so `dateAbove` is undefined there. That differs even
    // from the '' of an unreadable time, and the list therefore opens with a heading in either
    // case.
    const [date, dateAbove] = [run, runs[index - 1]].map((one) => one && shortDateOf(one.event));
    // The newest row stands for the run, but tells the change of the whole run. Joined rows share
    // a day, so its date is right for the others too.
    const event = buildEvent({ ...run, event: eventOfRun(run) });
    if (date === dateAbove) return event;
    const day = date
      ? new Date(run.event.ts ?? '').toLocaleDateString('en-US', { dateStyle: 'long' })
      : 'Unknown date';
    return html`<div class="day"><div></div><div class="${index > 0 && 'spine'}"></div><h2 class="export-section-title">${day}</h2></div>
      ${event}`;
  });
}

/** Some ten lines. */
const LONG_SUMMARY = 1000;

const clockOf = ({ ts }: AuditLogEntry): string =>
  QelTimeFormat.formatLocalTime(ts || null, { includeSeconds: true });
/**
 * Id 42 becomes EVT-000042; an id of more than six digits is printed in full.
 */
const referenceOf = ({ id }: AuditLogEntry): string => `EVT-${String(id).padStart(6, '0')}`;

/**
 * A run of several rows prints two times and two references, the oldest first, although the list
 * itself goes from the newest to the oldest.
 */
function buildEvent({ event: row, first, count }: EventRun<AuditLogEntry>): Html {
  const type = classifyAuditEvent(row);
  const { label, colour } = TYPE_STYLE[type];
  // The type found above is passed along, so that the icon is chosen for the same type as the
  // colour and the label.
  const icon = buildEventIcon(QelAuditEventPresentation.getAuditEventVisual({ ...row, timeline_type: type }));
  const isManual = type === 'manual';
  // The heading of a manual entry is a fixed phrase, so its message is printed here if the
  // metadata gives no summary. For other types the heading already words the row.
  const summary = wordAuditSummary(row) || (isManual && limitSummary(readText(row.message)));
  const id = row.id ?? 0;
  // A long event would leave the rest of its page empty.
  return html`<div class="event ${summary && summary.length > LONG_SUMMARY && 'long'}">
    <div class="when">
      <div class="clock">${count > 1 && `${clockOf(first)} –`} ${clockOf(row)}</div>
      <div>${QelTimeFormat.formatUtcOffset(row.ts ?? '')}</div>
      <div class="actor">${row.actor || 'System'}</div>
    </div>
    <div class="spine"><div class="badge" style="color:${colour}">${icon}</div></div>
    <div class="what">
      <div class="heading">
        <div><b>${isManual ? 'Timeline annotation added' : wordAuditMessage(row)}</b> ${count > 1 && html`<span class="times">${count} times</span>`} <span class="type" style="color:${colour}">${label}</span></div>
        ${id > 0 && html`<div class="ref">Ref: ${count > 1 && `${referenceOf(first)} –`} ${referenceOf(row)}</div>`}
      </div>
      <div class="source">${row.category || 'System'} · ${(row.level || 'INFO').toUpperCase()}</div>
      ${summary && html`<p class="summary">${summary}</p>`}
    </div>
  </div>`;
}
