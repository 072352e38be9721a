import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { type Gesture, listenToGestures, type Point } from '../../page/pointer-gestures.ts';
import { placeChildren } from '../../page/windowed-list.ts';
import { firstTimedEventIndex, nearestEventIndex } from '../event-search.ts';
import { onClockSwitched } from '../playback/clock.ts';
import { moveTime, onEventsShown, onTabShown, onTimeMoved, recon, seekTo, type TimeMove } from '../state.ts';
import { createFeedRow, type FeedRow } from './feed-row.ts';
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
const GLOW_MS = 550;
/** Two presses within this time and distance, in pixels, are a double click. The browser demands a steadier hand. */
const DOUBLE_CLICK = { ms: 500, distance: 10 };

/** As tall as all rows together, as far as the browser allows. */
let content: HTMLElement;
/** Holds the rows in view. */
let list: HTMLElement;
let empty: HTMLElement;
/** Of the list's visible part; 0 while another tab hides it. */
let height = 0;
let shownCount = 0;
let shownEvents = recon.events;
/** The event at the top of the view and how far it is scrolled out, while the one at the playhead isn't in view. */
let readElsewhere: { readonly id: number; readonly rest: number } | null = null;
let isDragged = false;
let lastPress = { y: 0, time: Number.NEGATIVE_INFINITY };

/** What the next frame does. All of it happens there, since the browser would otherwise lay out the page at each step. */
let frame = 0;
let scrollTarget: ScrollToOptions | null = null;
let haveEventsChanged = false;
/** The event that lights up once its row is there. */
let arrived = -1;
/** By the id of the event. */
let drawn = new Map<number, FeedRow>();

const feed = () => el('recon-feed');

/** The list of events, which follows the playhead, and moves it when it is dragged. */
export const qelReconFeed = Object.freeze({
  init(): void {
    list = make('div', { class: 'recon-feed-rows', role: 'list', 'aria-label': 'Events' });
    content = make('div', {}, list);
    empty = make('p', { class: 'empty' });
    feed().append(empty, content);
    feed().addEventListener('scroll', () => (recon.isPlaying && !isDragged ? scrollToActive() : redraw()), {
      passive: true,
    });
    onClockSwitched(() => recon.isPlaying && scrollToActive());
    new ResizeObserver(([entry]) => {
      const wasHidden = !height;
      height = entry?.contentRect.height ?? 0;
      if (wasHidden || recon.tab === 'playback') scrollToActive();
      drawFrame(); // Before the browser paints.
    }).observe(feed());
    listenToGestures(content, {
      press: (at, { button, timeStamp }) => (button === 0 ? dragList(at, timeStamp) : undefined),
    });
    // The list would take the click of a row's button.
    list.addEventListener('pointerdown', (event) => {
      if ((event.target as Element).closest('button')) event.stopPropagation();
    });
    showEvents();
    onEventsShown(showEvents);
    onTimeMoved(followPlayhead);
    onTabShown((tab) => (tab === 'playback' ? scrollToActive() : redraw()));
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
  recon.activeIndex = index; // Of several events at the same time, the first one was made active.
  scrollToActive('auto');
}

function showEvents(): void {
  const { activeIndex, playheadMs, events, shown } = recon;
  recon.activeIndex = nearestEventIndex(shown.times, playheadMs);
  empty.hidden = shown.rows.length > 0;
  empty.textContent = events.count
    ? 'No events match the current filters.'
    : 'No events loaded yet. Import and parse a log source first.';
  haveEventsChanged = true;
  // After a correction, the user goes on where they were.
  if (shownCount !== shown.rows.length || activeIndex !== recon.activeIndex) {
    if (events === shownEvents || !stayAtEvent()) scrollToActive();
  }
  shownCount = shown.rows.length;
  shownEvents = events;
  redraw();
}

/** For events that a colleague has added or removed. Returns false if the user's own place is the playhead, or gone. */
function stayAtEvent(): boolean {
  const { events, shown } = recon;
  const { id, rest } = readElsewhere ?? { id: -1, rest: 0 };
  const index = shown.rows.findIndex((row) => events.id[row] === id);
  if (index < 0) return false;
  scrollTarget = { top: scrollTopFor(index * ROW_HEIGHT + rest, sizeOfFeed()), behavior: 'instant' };
  return true;
}

function notePlace(size: FeedSize): void {
  const { activeIndex, events, shown } = recon;
  const offset = offsetAt(feed().scrollTop, size);
  const top = Math.floor(offset / ROW_HEIGHT);
  const isAtPlayhead = activeIndex >= top && activeIndex * ROW_HEIGHT < offset + height;
  const id = events.id[shown.rows[top] ?? -1];
  readElsewhere = isAtPlayhead || id === undefined ? null : { id, rest: offset - top * ROW_HEIGHT };
}

function followPlayhead(move: TimeMove): void {
  if (isDragged || move === 'zoom') return;
  const { shown, playheadMs, activeIndex } = recon;
  const index = nearestEventIndex(shown.times, playheadMs);
  if (shown.times[index] !== shown.times[activeIndex]) {
    recon.activeIndex = index;
    const isDrag = move === 'drag' || move === 'pan';
    arrived = isDrag ? -1 : index;
    scrollToActive(isDrag || move === 'play' ? 'instant' : 'auto');
  }
}

function sizeOfFeed(): FeedSize {
  const padding = recon.tab === 'playback' ? Math.max(0, Math.floor((height - ROW_HEIGHT) / 2)) : 0;
  return { count: recon.shown.rows.length, height, padding };
}

/** `auto` leaves it to the style sheet whether the list glides. */
function scrollToActive(behavior: ScrollBehavior = 'instant'): void {
  const index = Math.max(0, recon.activeIndex);
  scrollTarget = { top: scrollTopFor(index * ROW_HEIGHT, sizeOfFeed()), behavior };
  redraw();
}

function redraw(): void {
  frame ||= requestAnimationFrame(drawFrame);
}

function drawFrame(): void {
  cancelAnimationFrame(frame);
  frame = 0;
  if (!height) return;
  const size = sizeOfFeed();
  content.style.height = `${heightOf(size)}px`;
  if (scrollTarget) feed().scrollTo(scrollTarget);
  scrollTarget = null;
  drawRows(findRowsInView(feed().scrollTop, size));
  notePlace(size);
  haveEventsChanged = false;
}

function drawRows({ first, last, top }: ReturnType<typeof findRowsInView>): void {
  const { events, shown, activeIndex } = recon;
  const idAt = (index: number) => events.id[shown.rows[index] as number] as number;
  const indexes = Array.from({ length: Math.max(0, last - first + 1) }, (_none, offset) => first + offset);
  // After a jump no event is left in view, and its row can show another one.
  const isJump = !indexes.some((index) => drawn.has(idAt(index)));
  const free = isJump ? [...drawn.values()] : [];
  if (isJump && list.contains(document.activeElement)) (document.activeElement as HTMLElement).blur();

  const rows = new Map<number, FeedRow>();
  for (const index of indexes) {
    const known = drawn.get(idAt(index));
    const row = known ?? free.shift() ?? createFeedRow();
    if (!known || haveEventsChanged) row.show(shown.rows[index] as number);
    row.element.classList.toggle('is-active', index === activeIndex);
    if (index === arrived) {
      row.element.animate({ backgroundColor: ['var(--accent-bg-strong)', 'var(--accent-bg)'] }, GLOW_MS);
      arrived = -1;
    }
    rows.set(idAt(index), row);
  }
  drawn = rows;
  list.style.top = `${top}px`;
  placeChildren(
    list,
    [...rows.values()].map(({ element }) => element),
  );
}

/** The playhead follows: to the event in the middle during playback, elsewhere to the one at the top. */
function dragList(start: Point, time: number): Gesture {
  const size = sizeOfFeed();
  const heightAt = ({ y }: Point) => y - feed().scrollTop; // The rows move under the pointer.
  const from = heightAt(start);
  const offset = offsetAt(feed().scrollTop, size);
  const end = offsetAt(heightOf(size) - size.height, size);
  let hasMoved = false;
  // The first press has brought another row under the pointer.
  const isSecondPress =
    time - lastPress.time < DOUBLE_CLICK.ms && Math.abs(from - lastPress.y) < DOUBLE_CLICK.distance;
  lastPress = { y: from, time };
  isDragged = true;
  return {
    move(at) {
      const distance = heightAt(at) - from;
      hasMoved ||= Math.abs(distance) > (isSecondPress ? DOUBLE_CLICK.distance : CLICK);
      if (isSecondPress && !hasMoved) return;
      const moved = Math.max(0, Math.min(end, offset - distance));
      scrollTarget = { top: scrollTopFor(moved, size), behavior: 'instant' };
      redraw();
      const index = Math.min(Math.round(moved / ROW_HEIGHT), size.count - 1);
      if (index === recon.activeIndex) return;
      recon.activeIndex = index;
      const time = recon.shown.times[index] as number;
      if (Number.isFinite(time)) moveTime('drag', { playheadMs: time });
    },
    end(at) {
      isDragged = false;
      if (!at || hasMoved) return moveTime('show', {}); // The videos catch up.
      if (isSecondPress) return;
      pressRow(Math.floor((offset + from - size.padding) / ROW_HEIGHT)); // The list may have glided on since.
    },
  };
}

function pressRow(index: number): void {
  const time = recon.shown.times[index];
  if (time === undefined) return;
  if (Number.isFinite(time)) seekTo(time);
  recon.activeIndex = index;
  redraw();
}
