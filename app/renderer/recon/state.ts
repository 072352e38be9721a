import { findEventConflicts, type ReconEventColumns } from '../../src/shared/recon/event-columns.ts';
import type {
  ReconClip,
  ReconMapClip,
  ReconSession,
  ReconSource,
} from '../../src/shared/recon/recon-records.ts';
import {
  RECON_SOURCE_CATEGORIES,
  type ReconSourceCategory,
} from '../../src/shared/recon/source-categories.ts';
import { createEvent } from '../page/event.ts';

export type ReconTab = 'sources' | 'align' | 'trim' | 'clips' | 'playback';

/** The events that filters and Trim Time let through, in the order of the timeline. Events without a time come first. */
export interface ShownEvents {
  /** Their places in the session's columns. */
  readonly rows: Uint32Array;
  /** In milliseconds, for searching; -Infinity for an event without a time. */
  readonly times: Float64Array;
}

/** What Timeline Reconstruction shows. */
export interface ReconPageState {
  /** Of the open case, the one changed last first. */
  sessions: readonly ReconSession[];
  /** Null until one is loaded. */
  session: ReconSession | null;
  sources: readonly ReconSource[];
  clips: readonly ReconClip[];
  mapClips: readonly ReconMapClip[];
  /** Every event of the session. */
  events: ReconEventColumns;
  /** 1 for each event that stands at the same time as another one. */
  conflicts: Uint8Array;
  shown: ShownEvents;
  /** The place in `shown` of the event at the playhead; -1 without one. */
  activeIndex: number;
  tab: ReconTab;
  /** The playhead stands in the middle of the timeline, which moves under it. */
  playheadMs: number;
  /** How much time the timeline shows. */
  spanMs: number;
  isPlaying: boolean;
  speed: number;
  readonly shownCategories: Set<ReconSourceCategory>;
}

const HOUR_MS = 3_600_000;

const NO_EVENTS: ReconEventColumns = {
  count: 0,
  texts: [],
  isExcluded: new Uint8Array(),
  id: new Float64Array(),
  sourceId: new Float64Array(),
  time: new Float64Array(),
  manualOrder: new Float64Array(),
  category: new Uint32Array(),
  eventType: new Uint32Array(),
  title: new Uint32Array(),
  description: new Uint32Array(),
  device: new Uint32Array(),
  person: new Uint32Array(),
  location: new Uint32Array(),
};

const noSession = () =>
  ({
    session: null,
    sources: [],
    clips: [],
    mapClips: [],
    events: NO_EVENTS,
    conflicts: new Uint8Array(),
    shown: { rows: new Uint32Array(), times: new Float64Array() },
    activeIndex: -1,
    playheadMs: 0,
    spanMs: HOUR_MS,
    isPlaying: false,
  }) satisfies Partial<ReconPageState>;

export const recon: ReconPageState = {
  ...noSession(),
  sessions: [],
  tab: 'sources',
  speed: 1,
  shownCategories: new Set(RECON_SOURCE_CATEGORIES),
};

const sessionLeft = createEvent();
const recordsChanged = createEvent<[by: 'user' | 'colleague']>();
const eventsShown = createEvent();
const timeMoved = createEvent<[move: TimeMove]>();
const tabShown = createEvent<[tab: ReconTab, previous: ReconTab]>();
const scrubbed = createEvent<[phase: ScrubPhase]>();

/** Runs before another session is shown, and when none is any more: stop, and forget what belongs to it. */
export const onReconSessionLeft = sessionLeft.on;
/** Runs after every load and every stored change of the session, its logs, clips or map clips. */
export const onReconChanged = recordsChanged.on;
/** Runs when `shown` is new. */
export const onEventsShown = eventsShown.on;
/** Runs when the playhead or the span has changed: in each frame during playback. */
export const onTimeMoved = timeMoved.on;
export const onTabShown = tabShown.on;
/** Runs when the user takes hold of the timeline, and lets go of it. */
export const onScrub = scrubbed.on;

/** To be called after such a change. One by a colleague leaves the time that is shown, and playback goes on. */
export const drawRecon = (by: 'user' | 'colleague' = 'user'): void => recordsChanged.emit(by);

export function leaveReconSession(): void {
  sessionLeft.emit();
  Object.assign(recon, noSession());
}

export function holdEvents(events: ReconEventColumns): void {
  recon.events = events;
  recon.conflicts = findEventConflicts(events);
}

export function showEvents(shown: ShownEvents): void {
  recon.shown = shown;
  eventsShown.emit();
}

/**
 * `jump`: to a time that the user has chosen. `show`: to what the page brings into view. `open`: to an opened clip that has
 * its time. `look`: to one without a time. `drag`: under the pointer. `pan`: by itself, while a clip is dragged past the edge. `play`: with the clock. `zoom`:
 * only the span has changed.
 */
export type TimeMove = 'jump' | 'show' | 'open' | 'look' | 'drag' | 'pan' | 'play' | 'zoom';

export function moveTime(move: TimeMove, { playheadMs = recon.playheadMs, spanMs = recon.spanMs }): void {
  Object.assign(recon, { playheadMs, spanMs });
  timeMoved.emit(move);
}

/**
 * Only for a time that the user has chosen: "Place at Playhead" offers it from then on. What is merely brought into view
 * gets `moveTime('show', …)`.
 */
export const seekTo = (playheadMs: number): void => moveTime('jump', { playheadMs });

export function showTab(tab: ReconTab): void {
  const previous = recon.tab;
  recon.tab = tab;
  tabShown.emit(tab, previous);
}

/** `hold`: playback pauses for the gesture. `resume`: it goes on, if it was running. `stop`: it stays paused. */
export type ScrubPhase = 'hold' | 'resume' | 'stop';

export const scrub = (phase: ScrubPhase): void => scrubbed.emit(phase);

/** In milliseconds, or null for a text that is empty or no time. */
export function timeOf(iso: string | null | undefined): number | null {
  const time = Date.parse(iso ?? '');
  return Number.isNaN(time) ? null : time;
}
