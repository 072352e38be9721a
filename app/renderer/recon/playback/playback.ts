import type { PageContext } from '../../page/context.ts';
import { createEvent } from '../../page/event.ts';
import { onReconChanged, onReconSessionLeft, onScrub, onTabShown, onTimeMoved, recon } from '../state.ts';
import { type ClipOnTimeline, clipsAt, placeClips } from './active-clips.ts';
import { onClockSwitched, startClock, stopClock } from './clock.ts';
import { choosePanes, closePane, type GridPane, MOST_PANES, type PaneChoice, showPanes } from './grid.ts';
import { loadMedia, mediaOf, onMediaChanged } from './media.ts';
import { followClock, hasPicture, videoPane } from './video-pane.ts';

let context: Pick<PageContext, 'showToast'>;

interface Shown {
  /** The videos among the panes. */
  readonly clips: readonly ClipOnTimeline[];
  readonly panes: readonly GridPane[];
  /** Null if the grid must be drawn anew. */
  readonly keys: string | null;
}

const playbackChanged = createEvent();
/** Runs when playback starts, stops or waits, and when the pictures or what is known of them change. */
export const onPlaybackChanged = playbackChanged.on;

let placed: readonly ClipOnTimeline[] = [];
let shown: Shown = { clips: [], panes: [], keys: '' };
let paneChoice: PaneChoice = 'auto';
/** The clock starts as soon as there is a picture, and the user holds the timeline no longer. */
let isStartPending = false;
let isHeld = false;
let hasPlayed = false;

/** Plays the videos of the session on one clock. */
export const qelReconPlayback = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onReconChanged(() => {
      placed = placeClips(recon.clips);
      drawGrid();
    });
    onMediaChanged(() => drawGrid());
    onTimeMoved((move) => {
      if (move === 'zoom') return;
      const next = findShown();
      if (next.keys !== shown.keys) drawGrid(next);
      followAll(move !== 'play');
    });
    onClockSwitched(() => {
      hasPlayed ||= recon.isPlaying;
      followAll();
      playbackChanged.emit();
    });
    onTabShown((tab, previous) => {
      if (tab !== previous) stopPlayback();
      drawGrid();
    });
    onScrub((phase) => {
      if (phase !== 'hold' && !isHeld) return;
      isStartPending = phase !== 'stop' && (isStartPending || recon.isPlaying);
      isHeld = phase === 'hold';
      stopClock();
      startWhenReady();
    });
    onReconSessionLeft(stopPlayback);
    document.addEventListener('visibilitychange', () => document.hidden && stopPlayback());
  },
});

export function stopPlayback(): void {
  isStartPending = false;
  stopClock();
  playbackChanged.emit();
}

/** Starts as soon as there is a picture; pressed again, it no longer waits for one. */
export function togglePlayback(): void {
  if (recon.isPlaying || isStartPending) {
    stopPlayback();
    return;
  }
  if (isBlocked()) context.showToast('Playback is unavailable for the active video.', 'warning', 2600);
  isStartPending = true;
  startWhenReady();
}

function startWhenReady(): void {
  if (isBlocked()) isStartPending = false;
  const awaited = shown.clips.filter(({ clip }) => mediaOf(clip)?.state !== 'failed');
  if (isStartPending && !isHeld && (!awaited.length || awaited.some(({ clip }) => hasPicture(clip)))) {
    isStartPending = false;
    startClock();
  } else playbackChanged.emit();
}

/** Whether nothing that should be seen can be played: neither a video nor the map. */
export const isBlocked = (): boolean =>
  shown.panes.length > 0 &&
  shown.panes.length === shown.clips.length &&
  shown.clips.every(({ clip }) => mediaOf(clip)?.state === 'failed');

export function choosePaneCount(choice: PaneChoice): void {
  paneChoice = choice;
  drawGrid();
}

export const chosenPanes = (): PaneChoice => paneChoice;

/** What the user hears of playback. */
export function describePlayback(): string {
  const states = new Set(shown.clips.map(({ clip }) => (hasPicture(clip) ? 'ready' : mediaOf(clip)?.state)));
  const isMapShown = shown.panes.length > shown.clips.length;
  if (recon.isPlaying) return 'Playing';
  if (isStartPending && !isHeld) return 'Preparing playback';
  if (isBlocked()) return 'Playback unavailable';
  if (states.has('ready') || (isMapShown && [...states].every((state) => state === 'failed')))
    return hasPlayed ? 'Paused' : 'Ready to play';
  if (states.has('queued') || states.has('preparing')) return 'Preparing playback';
  return states.size ? 'Loading video' : 'No active visual clip';
}

/** The other tabs have no grid. */
export const areVideosShown = (): boolean => recon.tab === 'clips' || recon.tab === 'playback';

function findShown(): Shown {
  if (!areVideosShown()) return { clips: [], panes: [], keys: '' };
  const clips = clipsAt(placed, recon.playheadMs).slice(0, MOST_PANES);
  const videos = clips.map((one) => videoPane(one, { onReadiness: startWhenReady, onEmptied }));
  const panes = choosePanes(videos, paneChoice);
  return {
    clips: clips.filter((_, index) => panes.includes(videos[index] as GridPane)),
    panes,
    keys: panes.map(({ key }) => key).join('\n'),
  };
}

function drawGrid(next = findShown()): void {
  shown = next;
  showPanes(shown.panes, paneChoice);
  followAll();
  startWhenReady();
  for (const { clip } of next.clips) void loadMedia(clip); // Draws the grid again.
}

function followAll(isJump = false): void {
  for (const one of shown.clips) followClock(one, isJump);
}

function onEmptied(key: string): void {
  stopPlayback();
  closePane(key);
  shown = { ...shown, keys: null }; // The next move opens the pane anew.
}
