/*
 * Turns audit rows into the list items of the feed. One pass over the rows inserts the day markers
 * and builds an item for each row, with its time, actor and icon beside a card of texts. The card
 * draws on the log message, the summary and the raw metadata, and leaves out the parts that are
 * empty. The whole list is built first and then swapped in at once.
 */
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { toLocalParts } from '../../../src/shared/values/local-date.ts';
import {
  type AuditVisualKey,
  QelAuditEventPresentation,
} from '../../../src/shared/workstream/audit-event-presentation.ts';
import type { AuditTimelineRow } from '../../../src/shared/workstream/audit-timeline.ts';
import { el, icon, make } from '../../page/elements.ts';
import { getLogDisplayMessage } from '../log-message.ts';
import { getEventSummary, getMetadataText } from './event-summary.ts';
import { formatDay } from './timeline-labels.ts';

/**
 * The Record type demands a glyph for each visual key, so a key added to the shared type fails the
 * type check until it has one here.
 */
const GLYPHS: Readonly<Record<AuditVisualKey, string>> = {
  evidence: 'file-circle-plus',
  task: 'list-check',
  finding: 'flag',
  comment: 'comment-dots',
  package: 'box-archive',
  manual: 'pen',
  map: 'map-location-dot',
  recon: 'film',
  note: 'note-sticky',
  statement: 'file-signature',
  settings: 'gear',
  database: 'database',
  case: 'briefcase',
  user: 'user',
  security: 'shield-halved',
  audit: 'shield-halved',
  general: 'circle-info',
};

/** Replaces the feed with these rows, and a marker before each local day. */
export function renderTimelineFeed(rows: readonly AuditTimelineRow[]): void {
  const items: HTMLElement[] = [];
  let previousDate = '';
  for (const row of rows) {
    const { date, time } = toLocalParts(row.ts);
    // Only neighbouring rows are compared, so rows must arrive in time order to get one marker per
    // day. A row without a date gets no marker and resets the comparison, so the next dated row
    // gets one again.
    if (date && date !== previousDate) items.push(make('li', { class: 'tl-day' }, formatDay(date)));
    previousDate = date;
    items.push(feedItem(row, date, time));
  }
  el('tl-feed').replaceChildren(...items);
}

/**
 * The day is also written to `data-day`, which `findReadingDate` uses to tell where the user is
 * reading. Day markers lack it and are passed over there.
 */
function feedItem(row: AuditTimelineRow, date: string, time: string): HTMLElement {
  const type = row.timeline_type;
  return make(
    'li',
    {
      class: `tl-event tl-type-${type}`,
      'data-type': type,
      'data-level': row.level.toLowerCase(),
      'data-day': date,
    },
    make(
      'div',
      { class: 'timeline-when' },
      make('time', { datetime: row.ts }, time),
      make('span', {}, row.actor || 'System'),
    ),
    make('span', { class: 'tl-icon' }, icon(GLYPHS[QelAuditEventPresentation.getAuditEventVisual(row)])),
    eventCard(row),
  );
}

function eventCard(row: AuditTimelineRow): HTMLElement {
  const type = row.timeline_type;
  const message = getLogDisplayMessage(row);
  // A manual row gets a fixed title, and its message moves down to the summary when the metadata
  // offers none.
  const title = type === 'manual' ? 'Timeline annotation added' : message || 'Audit event';
  const summary = getEventSummary(row) || (type === 'manual' ? message : '');
  const metadata = getMetadataText(row);
  const card = make(
    'div',
    { class: 'tl-card' },
    make('p', { class: 'tl-title' }, title),
    make('span', { class: 'chip' }, type.charAt(0).toUpperCase() + type.slice(1)),
    make('span', { class: 'tl-number' }, `Event #${row.id}`),
  );
  if (summary) card.append(make('p', { class: 'tl-summary' }, showHiddenControls(summary)));
  const level = make('span', { class: 'tl-level' }, row.level.toUpperCase() || 'INFO');
  card.append(make('p', { class: 'tl-meta' }, `${row.category || 'System'} · `, level));
  if (metadata) {
    // The tab index lets keyboard users focus and scroll long metadata.
    const text = make('pre', { class: 'mono', tabindex: 0 }, showHiddenControls(metadata));
    card.append(make('details', {}, make('summary', {}, 'Recorded details'), text));
  }
  return card;
}
