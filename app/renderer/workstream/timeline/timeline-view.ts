/*
 * Runs the audit timeline view: it holds what is listed, loads pages from the host and spreads
 * each answer over feed, labels and chart. Controls and chart selections go through
 * `changeListing`, which updates the listing and calls `loadPage`; `showAnswer` then stores the
 * answer's page and snapshot for the next request. Changes made by others take a quieter path that
 * redraws only while the user isn't reading. `init` must run before the rest, as it sets the
 * context and the chart.
 */
import type { CaseBundle } from '../../../src/shared/cases/case-bundle.ts';
import type {
  AuditTimelineFilter,
  AuditTimelinePage,
  AuditTimelineRange,
  AuditTimelineSnapshot,
  AuditTimelineWindow,
  DateSpan,
} from '../../../src/shared/workstream/audit-timeline.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { el } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { keepSelection } from '../../page/keep-selection.ts';
import { onMarkup } from '../../page/markup.ts';
import { createNewestAnswer } from '../../page/newest-answer.ts';
import { followCase, loadActiveCaseBundle, onCaseLeft, onCaseSections } from '../../page/open-case.ts';
import { onListUnsaved } from '../../page/pending-edits.ts';
import { getCurrentUser, onOtherUser } from '../../page/session.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { provideView } from '../../page/view-work.ts';
import { type ActivityChart, createActivityChart, EMPTY_CHART } from './activity-chart.ts';
import { renderTimelineFeed } from './audit-feed.ts';
import {
  drawLabels,
  feedStartOffset,
  findReadingDate,
  readTypedWindow,
  setBusy,
  showLoadFailure,
  showStatus,
} from './timeline-controls.ts';
import { emptyMessageOf, pageSpanOf } from './timeline-labels.ts';
import { printTimelinePDF } from './timeline-pdf.ts';

/**
 * What the next request asks for. It is replaced as a whole and never changed in place, so
 * `NEWEST` can serve both as the start value and as the reset for another user.
 */
interface Listing {
  readonly page: number;
  readonly range: AuditTimelineRange;
  readonly filter: AuditTimelineFilter;
  readonly window: AuditTimelineWindow | null;
  /** Keeps the set of rows fixed while the user pages, filters and picks windows. Null asks for a new one. */
  readonly snapshot: AuditTimelineSnapshot | null;
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles' | 'reveal'>;
let chart: ActivityChart;
const NEWEST: Listing = { page: 1, range: '30d', filter: 'all', window: null, snapshot: null };
let listing = NEWEST;
/** The period that the chart shows. */
let domain: DateSpan | undefined;
/**
 * Loads and reading updates do nothing while this is false, so late events can't start work for a
 * view that was left.
 */
let isActive = false;
const newestPage = createNewestAnswer(followCase);
let isReadingFramePending = false;
let isAddingAnnotation = false;
/** The case for which the text in the annotation field was typed. */
let annotationCaseId: number | null = null;

/** The Audit Timeline: the audit rows of the open case, under a chart of their dates. */
export const qelTimelineUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    chart = createActivityChart(el('tl-activity-chart'), (window) => changeListing({ window }));
    provideView('timeline', { needsCase: true, enter: renderTimelineView, leave: deactivate });
    // While an annotation is being added, its own reload of the case would also trigger this.
    // `addAnnotation` renders the view itself afterwards, so the flag prevents a second load.
    onCaseSections(
      ({ newestLogId }) => [newestLogId],
      () => isActive && !isAddingAnnotation && followColleagues(),
    );
    onCaseLeft(forgetCase);
    // Another user starts from the default listing and an empty field, whereas leaving a case
    // keeps the period and the filter.
    onOtherUser(() => {
      listing = NEWEST;
      annotationField().value = '';
    });
    onListUnsaved(() => annotationField().value.trim() && 'a timeline annotation that was not added');
    answerControls();
  },
});

const annotationField = () => el<HTMLInputElement>('tl-annotation-input');

function answerControls(): void {
  onMarkup('data-qel-action', {
    'tl-filter': ({ dataset }) => changeListing({ filter: dataset.feedFilter as AuditTimelineFilter }),
    'tl-page': ({ dataset }) => stepPage(dataset.tlPage === 'next' ? 1 : -1),
    'tl-window-clear': () => changeListing({ window: null }),
    'tl-refresh': () => changeListing({ snapshot: null }),
    'tl-retry': loadPage,
    'print-timeline-pdf': (button) => runOnce(button, () => printTimelinePDF(context)),
  });
  // A new period drops the window, which may lie outside it, and the snapshot.
  onMarkup('data-qel-input', {
    'tl-range': ({ value }: HTMLSelectElement) =>
      changeListing({ range: value as AuditTimelineRange, window: null, snapshot: null }),
  });
  for (const [id, submit] of Object.entries({
    'tl-window-form': applyTypedWindow,
    'tl-annotation-form': addAnnotation,
  })) {
    el(id).addEventListener('submit', (event) => {
      event.preventDefault();
      void submit();
    });
  }
  el('view-timeline').addEventListener('scroll', scheduleReadingUpdate, { passive: true });
}

/**
 * Entering asks for a new snapshot and starts at page 1, but keeps the period, the filter and a
 * window that is still set.
 */
async function renderTimelineView(): Promise<void> {
  const shownCase = context.state.bundle?.case;
  if (!shownCase) return;
  isActive = true;
  // Text typed for a case survives leaving and entering the view again, but must not be added to
  // another case.
  if (annotationCaseId !== shownCase.id) annotationField().value = '';
  annotationCaseId = shownCase.id;
  nameCase(shownCase);
  await changeListing({ snapshot: null });
}

function nameCase({ caseNo, title }: Pick<CaseBundle['case'], 'caseNo' | 'title'>): void {
  el('tl-case-number').textContent = caseNo || 'Active case';
  el('tl-case-title').textContent = title || 'Case audit history';
}

/** Whether newer rows would move what the user reads, or end what they do. */
const isReading = (): boolean =>
  listing.page > 1 ||
  el('view-timeline').scrollTop > 0 ||
  el('tl-panel').ariaBusy === 'true' ||
  el('tl-feed').querySelector('details[open], :focus') !== null ||
  chart.isDragged();

/** Shows what others have done since, or only tells that there is more. */
async function followColleagues(): Promise<void> {
  const { api, state } = context;
  if (!state.bundle) return;
  // Without a page on screen, as after a failed load, there is nothing to preserve, so the view
  // loads in full.
  if (!state.auditTimelinePage) return renderTimelineView();
  nameCase(state.bundle.case);
  if (isReading()) return tellNewerRows();
  // Leaving out the snapshot asks for the newest rows. The rest of the listing stays, and its page
  // is 1, or `isReading` would have returned above.
  const { snapshot: _, ...options } = listing;
  // Whether the user is reading is checked again when the answer arrives, as they may have
  // scrolled or opened an event meanwhile. A failure is only logged, and the rows on screen stay.
  await newestPage.draw(
    api.logsListCase(state.bundle.case.id, options),
    (answer) => (isReading() ? tellNewerRows() : keepSelection(() => showAnswer(answer))),
    (error) => console.error('The newest audit events could not be loaded.', error),
  );
}

function tellNewerRows(): void {
  const { bundle, auditTimelinePage } = context.state;
  // The case bundle knows the newest row of the case, the snapshot the newest one it covers. With
  // 120 against 117 the notice shows; without a page any row counts as newer.
  const isBehind = (bundle?.newestLogId ?? 0) > (auditTimelinePage?.snapshot.maxId ?? 0);
  el('tl-snapshot-newer').hidden = !isBehind;
}

function deactivate(): void {
  isActive = false;
  newestPage.drop();
  chart.cancelGesture();
}

/** Leaves nothing of the case on screen, in case the next one fails to load. The period and the filter stay. */
function forgetCase(): void {
  // A window belongs to the dates of the case that was left. The page and the snapshot may stay
  // here, because entering the view resets both.
  listing = { ...listing, window: null };
  domain = undefined;
  showRows(null);
  drawLabels(null);
  chart.render(EMPTY_CHART);
  el('tl-snapshot-newer').hidden = true;
  nameCase({ caseNo: '', title: '' });
}

/** Loads the first page of the changed listing, unless the change names another page. */
function changeListing(change: Partial<Listing>): Promise<boolean> {
  // The order of the spreads matters: `page: 1` comes before the change, so a new filter returns
  // to page 1 while `{ page: 3 }` keeps its 3. Fields that the change doesn't name stay as they
  // were, the snapshot included.
  listing = { ...listing, page: 1, ...change };
  el<HTMLSelectElement>('tl-range-select').value = listing.range;
  for (const button of el('view-timeline').querySelectorAll<HTMLElement>('[data-feed-filter]')) {
    button.ariaPressed = String(button.dataset.feedFilter === listing.filter);
  }
  return loadPage();
}

async function stepPage(step: number): Promise<void> {
  // The scroll and the focus move only once the new page is drawn. After a failure the user stays
  // where they are.
  if (!(await changeListing({ page: listing.page + step }))) return;
  el('view-timeline').scrollTop = feedStartOffset();
  el('tl-feed').focus({ preventScroll: true });
}

async function applyTypedWindow(): Promise<void> {
  const window = readTypedWindow();
  if (!window) return showStatus('Choose a valid From and To date.', 'error');
  // With a chart from 2026-09-01 to 2026-09-30, a window from 2026-08-15 reaches beyond it, so the
  // range widens to all and a new snapshot is taken. A window inside the chart keeps both.
  const isBeyond = domain && (window.fromDate < domain.startDate || window.toDate > domain.endDate);
  await changeListing(isBeyond ? { window, range: 'all', snapshot: null } : { window });
}

/** Returns whether the answer was drawn; false after a failure, or if the load was superseded. */
async function loadPage(): Promise<boolean> {
  const { api, state } = context;
  if (!isActive || !state.bundle) return false;
  // Must precede the drawing, as it remembers the focused button before disabling it. The call
  // after the answer enables the buttons and restores that focus.
  setBusy(true, null);
  showStatus('Loading audit events...');
  const { snapshot, ...options } = listing;
  return newestPage.draw(
    api.logsListCase(state.bundle.case.id, { ...options, ...(snapshot && { snapshot }) }),
    (answer) => {
      showAnswer(answer);
      setBusy(false, answer);
    },
    (error) => {
      // The old rows go, so that they don't stand under a listing they no longer match.
      showRows(null);
      showLoadFailure(hostMessageOf(error));
      setBusy(false, null);
    },
  );
}

function showAnswer(answer: AuditTimelinePage): void {
  const { rows, window, activity } = answer;
  // Page and snapshot are taken from the answer, so the next step counts from the page really
  // shown and stays within the same set of rows.
  listing = { ...listing, page: answer.page, snapshot: answer.snapshot };
  domain = answer.domain;
  // Comes before `tellNewerRows`, which reads the page that this stores in the shared state.
  showRows(answer);
  drawLabels(answer);
  tellNewerRows();
  chart.render({ ...activity, window, pageSpan: pageSpanOf(rows) });
  showStatus(rows.length ? '' : emptyMessageOf(listing.filter, window), 'empty');
  // The chart can be used from far down the feed. The new rows are then shown from their start.
  const view = el('view-timeline');
  // Only ever scrolls up: from 1200 with the feed starting at 340 it goes to 340, while 200 stays.
  if (view.scrollTop > 0) view.scrollTop = Math.min(view.scrollTop, feedStartOffset());
}

function showRows(answer: AuditTimelinePage | null): void {
  const { state } = context;
  state.auditTimelinePage = answer;
  state.caseLogs = answer?.rows ?? [];
  renderTimelineFeed(state.caseLogs);
  scheduleReadingUpdate();
}

function scheduleReadingUpdate(): void {
  // Scroll events can come faster than frames, so one pending frame serves them all. The view may
  // be left before it runs, hence the second check inside.
  if (!isActive || isReadingFramePending) return;
  isReadingFramePending = true;
  requestAnimationFrame(() => {
    isReadingFramePending = false;
    if (isActive) chart.setReadingDate(findReadingDate());
  });
}

async function addAnnotation(): Promise<void> {
  const { api, roles, showToast } = context;
  // Fixed before the first await, so the annotation goes to the case it was typed for even if
  // another is opened during the save.
  const caseId = annotationCaseId;
  if (isAddingAnnotation || !caseId || !roles.require('officer', 'add timeline annotations')) return;
  const field = annotationField();
  // Kept untrimmed, so that it can be matched with the start of the field later. If "Call" is
  // saved while the field grows to "Call back", " back" remains.
  const typed = field.value;
  if (!typed.trim()) {
    showToast('Please enter an annotation message', 'warning');
    return field.focus();
  }
  isAddingAnnotation = true;
  try {
    const answer = await api.caseAddAnnotation(caseId, typed.trim(), getCurrentUser());
    // A refusal is thrown so that it shares the error toast with a failed call.
    if (!answer.ok) throw new Error(answer.reason ?? 'The annotation could not be added.');
    // Text typed during the save stays.
    if (field.value.startsWith(typed)) field.value = field.value.slice(typed.length);
    showToast('Annotation added', 'success');
    // Has its own catch because the annotation is already stored here: a failed reload must not be
    // reported as a failed save.
    await loadActiveCaseBundle().catch((error) => {
      console.error('The case could not be loaded again.', error);
      showToast('Annotation saved, but the view could not refresh. Reload the view to see it.', 'warning');
    });
  } catch (error) {
    return showToast(formatActionError('Adding the annotation', error), 'error', 7000);
  } finally {
    isAddingAnnotation = false;
  }
  // Reached after the flag is cleared, and skipped when the save failed, since the catch returns.
  // The new snapshot lets the added row appear.
  if (isActive) await renderTimelineView();
}
