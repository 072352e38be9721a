/** Draws what surrounds the feed: labels, window controls, pager and status. */
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import type {
  AuditTimelinePage,
  AuditTimelineWindow,
} from '../../../src/shared/workstream/audit-timeline.ts';
import { el, make } from '../../page/elements.ts';
import { keepFocus } from '../../page/keep-focus.ts';
import { countEvents, coverageOf, formatWindow, pageLabelOf, subtitleOf } from './timeline-labels.ts';

/** The gap between the activity band and the place where the user is taken to be reading. */
const READING_GAP = 8;

const dateFields = () => ['tl-date-from', 'tl-date-to'].map((id) => el<HTMLInputElement>(id));
const buttons = (selector: string) => el('view-timeline').querySelectorAll<HTMLButtonElement>(selector);

/** Null draws the labels as they are before the first answer. */
export function drawLabels(answer: AuditTimelinePage | null): void {
  const { unit = 'day', maxCount = 0 } = answer?.activity ?? {};
  const asOf = QelTimeFormat.formatLocalDateTime(answer?.snapshot.endIso, { includeSeconds: true });
  const labels = {
    'tl-case-subtitle': answer ? subtitleOf(answer) : 'Loading the selected range...',
    'tl-activity-unit': `per ${unit}`,
    'tl-activity-max':
      answer && (maxCount ? `Highest: ${maxCount.toLocaleString()} per ${unit}` : 'No events in this period'),
    'tl-snapshot-label': answer && `Records as of ${asOf}`,
    'tl-window-label': answer?.window && `${formatWindow(answer.window)} · ${countEvents(answer.total)}`,
    'tl-page-coverage': answer && coverageOf(answer),
    'tl-page-label': answer ? pageLabelOf(answer) : 'Page 1 of 1',
  };
  for (const [id, text] of Object.entries(labels)) el(id).textContent = text ?? '';
  el('tl-window-chip').hidden = !answer?.window;
  drawDateFields(answer?.window);
}

/** While the user is in either field, both may hold dates that are typed and not yet applied. */
function drawDateFields(window: AuditTimelineWindow | null | undefined): void {
  if (dateFields().some((field) => field === document.activeElement)) return;
  el<HTMLInputElement>('tl-date-from').value = window?.fromDate ?? '';
  el<HTMLInputElement>('tl-date-to').value = window?.toDate ?? '';
}

export function readTypedWindow(): AuditTimelineWindow | null {
  const [fromDate, toDate] = dateFields().map(({ value }) => QelTimeFormat.normalizeDateOnly(value));
  return fromDate && toDate && fromDate <= toDate ? { fromDate, toDate } : null;
}

/** A button loses the focus when it is disabled, and gets it back when the load ends. */
let focusedBeforeLoad: HTMLElement | undefined;

/** The page buttons follow `shown`; without a page on screen they stay disabled. */
export function setBusy(isBusy: boolean, shown: AuditTimelinePage | null): void {
  if (isBusy) focusedBeforeLoad = buttons('button:focus')[0] ?? focusedBeforeLoad;
  for (const id of ['tl-panel', 'tl-feed']) el(id).ariaBusy = String(isBusy);
  for (const button of buttons('#tl-annotation-submit, #tl-date-apply, #tl-refresh'))
    button.disabled = isBusy;
  for (const button of buttons('[data-tl-page]')) {
    button.disabled = isBusy || !(button.dataset.tlPage === 'next' ? shown?.hasNext : shown?.hasPrevious);
  }
  if (isBusy) return;
  if (focusedBeforeLoad) keepFocus(focusedBeforeLoad);
  focusedBeforeLoad = undefined;
}

const STATUS_CLASSES = { plain: 'tl-loading', empty: 'empty', error: 'banner tone-danger' };

export function showStatus(text: string, kind: keyof typeof STATUS_CLASSES = 'plain'): void {
  el('tl-status').className = text && STATUS_CLASSES[kind];
  el('tl-status').textContent = text;
}

export function showLoadFailure(message: string): void {
  showStatus(`Audit Timeline could not be loaded. ${message}`, 'error');
  el('tl-status').append(
    make('button', { type: 'button', class: 'btn btn-sm', 'data-qel-action': 'tl-retry' }, 'Retry'),
  );
}

/** The scroll offset at which the feed begins just below the activity band. */
export function feedStartOffset(): number {
  const view = el('view-timeline');
  const feedTop = el('tl-feed').getBoundingClientRect().top - view.getBoundingClientRect().top;
  return Math.max(0, view.scrollTop + feedTop - el('tl-activity').offsetHeight - READING_GAP);
}

/** The day of the last event that has scrolled up to the activity band, else of the first; '' for an empty feed. */
export function findReadingDate(): string {
  const items = el('tl-feed').querySelectorAll<HTMLElement>('[data-day]');
  const line = el('tl-activity').getBoundingClientRect().bottom + READING_GAP;
  let [low, high] = [0, items.length - 1];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if ((items[middle] as HTMLElement).getBoundingClientRect().top <= line) low = middle;
    else high = middle - 1;
  }
  return items[low]?.dataset.day ?? '';
}
