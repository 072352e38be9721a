/*
 * Draws one button per bucket of audit activity and turns clicks, drags and keys on those buttons
 * into a window of dates. A render replaces the bars and everything placed by their index. The
 * input handlers only repaint or move the focus and hand a window to the callback; the model
 * itself changes when the owner renders again. What must outlast a render, such as the anchor and
 * the reading day, is held as a date and looked up among the new buckets. A drag is held by bar
 * index, so a render ends it first.
 */
import type { AuditActivity, AuditTimelineWindow } from '../../../src/shared/workstream/audit-timeline.ts';
import { make } from '../../page/elements.ts';
import { type AuditPageSpan, axisTicksOf, bucketLabelOf } from './timeline-labels.ts';

export interface ActivityChartModel extends AuditActivity {
  readonly window: AuditTimelineWindow | null;
  readonly pageSpan: AuditPageSpan | null;
}

export interface ActivityChart {
  render(model: ActivityChartModel): void;
  /** Marks the bar that holds this day. The day is kept over later renders. */
  setReadingDate(date: string): void;
  isDragged(): boolean;
  /** Abandons a drag in progress. */
  cancelGesture(): void;
}

export const EMPTY_CHART: ActivityChartModel = {
  unit: 'day',
  buckets: [],
  maxCount: 0,
  window: null,
  pageSpan: null,
};

/** A bucket with a single event stays visible beside a busy one. */
const MIN_BAR_HEIGHT = 0.04;

/** A bar chart of audit events. It only reports the window that the user selects; its owner loads and renders. */
export function createActivityChart(
  container: HTMLElement,
  onWindowChange: (window: AuditTimelineWindow | null) => void,
): ActivityChart {
  let model = EMPTY_CHART;
  let bars: HTMLElement[] = [];
  // Stays at -1 while there are no bars, which is also what `clamp` gives for an empty row.
  let focusIndex = -1;
  /** Where the last selection began; Shift with an arrow key extends from here. A date outlasts a change of bars. */
  let anchorDate = '';
  let readingDate = '';
  let drag: { readonly pointerId: number; readonly anchor: number } | null = null;
  /** The release of a drag is followed by a click, which must not select again. */
  let isClickSuppressed = false;

  const row = make('div', { class: 'tl-bars', role: 'group', 'aria-describedby': 'tl-activity-hint' });
  const readingLine = make('div', { class: 'tl-reading-line', 'aria-hidden': 'true', hidden: true });
  const pageBand = make('div', { class: 'tl-page-band', hidden: true });
  const axis = make('div', { class: 'tl-axis', 'aria-hidden': 'true' });
  container.replaceChildren(make('div', { class: 'tl-plot' }, row, readingLine, pageBand, axis));

  // Dates are compared as text, which works because they are written year first. A missing date
  // counts as '' and gives -1, as does a day outside the buckets.
  const indexOfDate = (date = '') =>
    model.buckets.findIndex(({ startDate, endDate }) => startDate <= date && date <= endDate);
  const indexOfTarget = ({ target }: Event) => bars.findIndex((bar) => bar.contains(target as Node));
  const startOf = (index: number) => model.buckets[index]?.startDate ?? '';
  const clamp = (index: number) => Math.min(Math.max(index, 0), bars.length - 1);
  const percent = (barCount: number) => `${(barCount / bars.length) * 100}%`;

  function render(next: ActivityChartModel): void {
    endDrag();
    // The focus and its day are read before `replaceChildren` removes the focused button. The tab
    // stop then goes to the bar that holds that day, else to the first selected bar, else to the
    // last one.
    const hadFocus = row.contains(document.activeElement);
    const focusDate = hadFocus ? startOf(focusIndex) : '';
    model = next;
    bars = model.buckets.map(drawBar);
    row.ariaLabel = `Audit activity per ${model.unit}`;
    row.replaceChildren(...bars);
    // Must run before the stops are worked out, because they read `ariaPressed` from the new bars.
    paintWindow();
    const stops = [indexOfDate(focusDate), bars.findIndex((bar) => bar.ariaPressed === 'true')];
    setFocusStop(stops.find((index) => index >= 0) ?? bars.length - 1, hadFocus);
    placePageBand();
    axis.replaceChildren(...axisTicksOf(model.unit, model.buckets).map(drawTick));
    setReadingDate(readingDate);
  }

  function drawBar(bucket: ActivityChartModel['buckets'][number]): HTMLElement {
    const title = bucketLabelOf(model.unit, bucket);
    const dates = { 'data-from': bucket.startDate, 'data-to': bucket.endDate };
    const bar = make(
      'button',
      { type: 'button', class: 'tl-bar', title, 'aria-label': title, ...dates },
      make('span'),
    );
    // A count of 0 yields 0 without a division, so a chart whose maximum is 0 doesn't produce NaN.
    // With a maximum of 100, one event gives 0.01 and is raised to 0.04, while 50 events give 0.5.
    const height = bucket.count && Math.max(MIN_BAR_HEIGHT, bucket.count / model.maxCount);
    bar.classList.toggle('is-empty', !bucket.count);
    bar.style.setProperty('--bar', String(height));
    return bar;
  }

  function drawTick({ index, label }: { readonly index: number; readonly label: string }): HTMLElement {
    const tick = make('span', {}, label);
    tick.style.setProperty('--at', percent(index + 0.5));
    return tick;
  }

  function placePageBand(): void {
    const from = indexOfDate(model.pageSpan?.oldestDate);
    const to = indexOfDate(model.pageSpan?.newestDate);
    // The band needs both ends inside the chart. With 10 bars and a page that runs from bar 2 to
    // bar 4, it starts at 20% and is 30% wide, since the last bar is included.
    pageBand.hidden = from < 0 || to < 0;
    Object.assign(pageBand.style, { left: percent(from), width: percent(to - from + 1) });
  }

  function setReadingDate(date: string): void {
    readingDate = date;
    // The half step points at the middle of a bar: index 1 of 4 gives 37.5%. A day outside the
    // chart hides the line but stays stored, so a later render can show it.
    const index = indexOfDate(date);
    readingLine.hidden = index < 0;
    readingLine.style.left = percent(index + 0.5);
  }

  // The bars may come in either order, so dragging to the left works too. The window runs from the
  // first day of the earlier bar to the last day of the later one.
  function windowOfBars(one: number, other: number): AuditTimelineWindow {
    return {
      fromDate: startOf(Math.min(one, other)),
      toDate: model.buckets[Math.max(one, other)]?.endDate ?? '',
    };
  }

  /** A week or month that overlaps the window only partly counts as selected. */
  function paintWindow(window = model.window): void {
    model.buckets.forEach(({ startDate, endDate }, index) => {
      const bar = bars[index] as HTMLElement;
      const isSelected = !!window && endDate >= window.fromDate && startDate <= window.toDate;
      bar.ariaPressed = String(isSelected);
      bar.classList.toggle('is-selected', isSelected);
      bar.classList.toggle('is-outside', !!window && !isSelected);
    });
  }

  /** The chart has one tab stop; the arrow keys move it. */
  function setFocusStop(index: number, takesFocus = false): void {
    focusIndex = clamp(index);
    for (const [at, bar] of bars.entries()) bar.tabIndex = at === focusIndex ? 0 : -1;
    if (takesFocus) bars[focusIndex]?.focus({ preventScroll: true });
  }

  function selectBar(index: number): void {
    anchorDate = startOf(index);
    setFocusStop(index);
    onWindowChange(windowOfBars(index, index));
  }

  function barUnder({ clientX }: PointerEvent): number {
    // With the row at 100, 200 wide and holding 10 bars, a pointer at 165 gives 3.25 and so bar 3.
    // A pointer beyond either side gets the bar at that end, and a row without width gives 0
    // instead of dividing by it.
    const { left, width } = row.getBoundingClientRect();
    return width ? clamp(Math.floor(((clientX - left) / width) * bars.length)) : 0;
  }

  function endDrag(): void {
    const ended = drag;
    // Cleared before the capture is released, so that the resulting `lostpointercapture` finds no
    // drag and cancels nothing.
    drag = null;
    if (ended && row.hasPointerCapture(ended.pointerId)) row.releasePointerCapture(ended.pointerId);
  }

  // Paints the model's window again over the preview of the drag. The callback isn't told, as
  // nothing was selected.
  function cancelGesture(): void {
    endDrag();
    paintWindow();
  }

  row.addEventListener('pointerdown', (event) => {
    if (!event.isPrimary || event.button !== 0 || !bars.length) return;
    event.preventDefault();
    isClickSuppressed = false;
    const anchor = barUnder(event);
    drag = { pointerId: event.pointerId, anchor };
    anchorDate = startOf(anchor);
    // With the capture, moves and the release still reach the row after the pointer has left it.
    row.setPointerCapture(event.pointerId);
    setFocusStop(anchor, true);
    paintWindow(windowOfBars(anchor, anchor));
  });

  row.addEventListener('pointermove', (event) => {
    if (drag?.pointerId === event.pointerId) paintWindow(windowOfBars(drag.anchor, barUnder(event)));
  });

  row.addEventListener('pointerup', (event) => {
    if (drag?.pointerId !== event.pointerId) return;
    const { anchor } = drag;
    endDrag();
    // Sets `focusIndex` to the bar under the release, which serves as the other end of the window
    // below.
    setFocusStop(barUnder(event));
    // If no click follows, the timer lifts the block, so that a later one isn't swallowed.
    isClickSuppressed = true;
    setTimeout(() => {
      isClickSuppressed = false;
    });
    onWindowChange(windowOfBars(anchor, focusIndex));
  });

  for (const type of ['pointercancel', 'lostpointercapture'] as const) {
    row.addEventListener(type, ({ pointerId }) => drag?.pointerId === pointerId && cancelGesture());
  }

  // Enter, Space and assistive technology arrive here as a click on the bar.
  row.addEventListener('click', (event) => {
    const index = indexOfTarget(event);
    if (!isClickSuppressed && index >= 0) selectBar(index);
    isClickSuppressed = false;
  });

  // This call doesn't ask for the focus, so the `focus()` inside `setFocusStop` can't start a loop
  // through this listener.
  row.addEventListener('focusin', (event) => setFocusStop(indexOfTarget(event)));

  row.addEventListener('keydown', (event) => {
    isClickSuppressed = false;
    if (event.key === 'Escape' && model.window) {
      event.preventDefault();
      event.stopPropagation();
      return onWindowChange(null);
    }
    const current = indexOfTarget(event);
    // A step past either end, such as -1, is clamped by `setFocusStop`. Bar 0 is a valid target,
    // so the test below is for undefined and not for a falsy value.
    const next = { ArrowLeft: current - 1, ArrowRight: current + 1, Home: 0, End: bars.length - 1 }[
      event.key
    ];
    if (next === undefined) return;
    event.preventDefault();
    setFocusStop(next, true);
    if (!event.shiftKey || !event.key.startsWith('Arrow')) return;
    // From an anchor and focus on bar 5, Shift with two right arrows selects 5 to 6 and then 5 to
    // 7. If the anchor's day is no longer charted, the bar that had the focus becomes the anchor.
    if (indexOfDate(anchorDate) < 0) anchorDate = startOf(current);
    onWindowChange(windowOfBars(indexOfDate(anchorDate), focusIndex));
  });

  return Object.freeze({ render, setReadingDate, isDragged: () => drag !== null, cancelGesture });
}
