import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { type Gesture, listenToGestures, type Point } from '../../page/pointer-gestures.ts';
import { counterpartOf, placeChildren } from '../../page/windowed-list.ts';
import { firstTimedEventIndex, nearestEventIndex } from '../event-search.ts';
import { moveTime, onEventsShown, onTabShown, onTimeMoved, recon, seekTo, type TimeMove } from '../state.ts';
import { drawFeedRow } from './feed-row.ts';
import {
  type FeedSize,
  findRowsInView,
  heightOf,
  offsetAt,
  ROW_HEIGHT,
  scrollTopFor,
} from './feed-scroll.ts';

/** A press that moves farther, in pixels, is no click. */
const CLICK = 4;

/** As tall as all rows together, as far as the browser allows. */
let content: HTMLElement;
/** Holds the rows in view. */
let list: HTMLElement;
let empty: HTMLElement;
/** By the id of the event. */
let drawn = new Map<number, HTMLElement>();
let shownHeight = 0;
let shownCount = 0;
let isDragged = false;

const feed = () => el('recon-feed');

/** The list of events, which follows the playhead, and moves it when it is dragged. */
export const qelReconFeed = Object.freeze({
  init(): void {
    list = make('div', { class: 'recon-feed-rows', role: 'list', 'aria-label': 'Events' });
    content = make('div', {}, list);
    empty = make('p', { class: 'empty' });
    feed().append(empty, content);
    feed().addEventListener('scroll', () => drawRows(), { passive: true });
    new ResizeObserver(fitFeed).observe(feed());
    listenToGestures(content, { press: (at, { button }) => (button === 0 ? dragList(at) : undefined) });
    // The list would take the click of a row's button.
    list.addEventListener('pointerdown', (event) => {
      if ((event.target as Element).closest('button')) event.stopPropagation();
    });
    drawEvents();
    onEventsShown(drawEvents);
    onTimeMoved(followPlayhead);
    onTabShown(fitFeed);
    onMarkup('data-qel-action', {
      'recon-jump-first': jumpToFirst,
      'recon-step-back': stepBack,
      'recon-step-forward': stepForward,
      'recon-jump-last': jumpToLast,
    });
  },
});

export const jumpToFirst = (): void => goTo(firstTimedEventIndex(recon.shown.times));
export const jumpToLast = (): void => goTo(recon.shown.times.length - 1);
export const stepForward = (): void =>
  goTo(Math.max(recon.activeIndex + 1, firstTimedEventIndex(recon.shown.times)));
export const stepBack = (): void => goTo(recon.activeIndex - 1);

/** Moves the playhead to an event, if it has a time. */
function goTo(index: number): void {
  const time = recon.shown.times[index];
  if (time === undefined || !Number.isFinite(time)) return;
  seekTo(time);
  activate(index); // Of several events at the same time, the first one is active now.
  scrollToActive('auto');
}

function sizeOfFeed(): FeedSize {
  const height = feed().clientHeight;
  const padding = recon.tab === 'playback' ? Math.max(0, Math.floor((height - ROW_HEIGHT) / 2)) : 0;
  return { count: recon.shown.rows.length, height, padding };
}

/** The list has another size, or another tab shows it. */
function fitFeed(): void {
  const wasHidden = !shownHeight;
  shownHeight = feed().clientHeight;
  if (!shownHeight) return;
  drawRows();
  if (wasHidden || recon.tab === 'playback') scrollToActive();
}

function drawEvents(): void {
  const { activeIndex, playheadMs, events, shown } = recon;
  recon.activeIndex = nearestEventIndex(shown.times, playheadMs);
  empty.hidden = shown.rows.length > 0;
  empty.textContent = events.count
    ? 'No events match the current filters.'
    : 'No events loaded yet. Import and parse a log source first.';
  drawRows(true);
  // After a correction, the user goes on where they were.
  if (shownCount !== shown.rows.length || activeIndex !== recon.activeIndex) scrollToActive();
  shownCount = shown.rows.length;
}

function drawRows(haveChanged = false): void {
  const { events, shown, activeIndex } = recon;
  const size = sizeOfFeed();
  content.style.height = `${heightOf(size)}px`;
  const { first, last, top } = findRowsInView(feed().scrollTop, size);
  list.style.top = `${top}px`;
  const focused = document.activeElement;
  const rows = new Map<number, HTMLElement>();
  let toFocus: HTMLElement | undefined;
  for (let index = first; index <= last; index += 1) {
    const place = shown.rows[index] as number;
    const id = events.id[place] as number;
    const before = drawn.get(id);
    const row = before && !haveChanged ? before : drawFeedRow(place);
    row.classList.toggle('is-active', index === activeIndex);
    rows.set(id, row);
    if (before?.contains(focused)) toFocus = counterpartOf(focused as HTMLElement, before, row);
  }
  drawn = rows;
  placeChildren(list, [...rows.values()]);
  if (toFocus !== document.activeElement) toFocus?.focus({ preventScroll: true });
}

function activate(index: number): void {
  recon.activeIndex = index;
  const id = recon.events.id[recon.shown.rows[index] ?? -1];
  for (const [one, row] of drawn) {
    row.classList.toggle('is-active', one === id);
    row.classList.remove('is-new');
  }
}

/** `auto` leaves it to the style sheet whether the list glides. */
function scrollToActive(behavior: ScrollBehavior = 'instant'): void {
  if (recon.activeIndex < 0) return;
  feed().scrollTo({ top: scrollTopFor(recon.activeIndex * ROW_HEIGHT, sizeOfFeed()), behavior });
  if (behavior === 'instant') drawRows();
}

function followPlayhead(move: TimeMove): void {
  if (isDragged || move === 'zoom') return;
  const { shown, playheadMs, activeIndex } = recon;
  const index = nearestEventIndex(shown.times, playheadMs);
  if (shown.times[index] === shown.times[activeIndex]) {
    if (move === 'play') scrollToActive();
    return;
  }
  activate(index);
  scrollToActive(move === 'jump' ? 'auto' : 'instant');
  if (move !== 'drag') drawn.get(recon.events.id[shown.rows[index] ?? -1] ?? 0)?.classList.add('is-new');
}

/** The playhead follows: to the event in the middle during playback, elsewhere to the one at the top. */
function dragList(start: Point): Gesture {
  const size = sizeOfFeed();
  const heightAt = ({ y }: Point) => y - feed().scrollTop; // The rows move under the pointer.
  const from = heightAt(start);
  const offset = offsetAt(feed().scrollTop, size);
  let hasMoved = false;
  isDragged = true;
  return {
    move(at) {
      const distance = heightAt(at) - from;
      hasMoved ||= Math.abs(distance) > CLICK;
      feed().scrollTo({ top: scrollTopFor(offset - distance, size), behavior: 'instant' });
      drawRows();
      const index = Math.round(offsetAt(feed().scrollTop, size) / ROW_HEIGHT);
      if (index === recon.activeIndex || index >= size.count) return;
      activate(index);
      const time = recon.shown.times[index] as number;
      if (Number.isFinite(time)) moveTime('drag', { playheadMs: time });
    },
    end(at) {
      isDragged = false;
      if (!at || hasMoved) return seekTo(recon.playheadMs);
      const place = offsetAt(feed().scrollTop, size) + heightAt(at) - size.padding;
      pressRow(Math.floor(place / ROW_HEIGHT));
    },
  };
}

function pressRow(index: number): void {
  const time = recon.shown.times[index];
  if (time === undefined) return;
  if (Number.isFinite(time)) seekTo(time);
  activate(index);
}
