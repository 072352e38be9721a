import type { MotionTrack } from '../../src/shared/maps/motion.ts';
import {
  buildMotionTracks,
  evaluateMotionTracks,
  getMotionDurationMs,
} from '../../src/shared/maps/motion.ts';
import { metersBetweenLatLng } from '../../src/shared/maps/projection.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon } from '../page/elements.ts';
import { passFocusOn } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import { mapItems } from './items.ts';
import { drawMap, maps, onMapChanged, type PlaybackStatus, STOPPED } from './state.ts';

let context: Pick<PageContext, 'showToast'>;

/** Moves all pins that follow a path, on one clock, so that the map shows who was where and when. */
export const qelMapPlaybackUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMapChanged(drawControls);
    onMarkup('data-qel-action', {
      'maps-play': play,
      'maps-pause': pause,
      'maps-stop'() {
        stopMapMotion();
        drawMap();
      },
      'maps-loop'() {
        maps.isLooping = !maps.isLooping;
        drawMap();
      },
    });
  },
});

/** Built anew for each frame, so that a change of a path or its pins shows at once. */
const tracksNow = (): readonly MotionTrack[] => buildMotionTracks(mapItems());

function play(): void {
  if (!tracksNow().length) {
    context.showToast('Link a pin to a path before starting playback', 'info');
    return;
  }
  const elapsedMs = maps.playback.status === 'paused' ? maps.playback.elapsedMs : 0;
  maps.playback = { status: 'playing', elapsedMs, startedAt: performance.now() - elapsedMs };
  drawMap();
}

function pause(): void {
  if (maps.playback.status !== 'playing') return;
  maps.playback = { ...maps.playback, status: 'paused' };
  drawMap();
}

/** Puts all pins back to where they are stored. The caller draws the map. */
export function stopMapMotion(): void {
  maps.playback = STOPPED;
  maps.positions = new Map();
}

/** To be called before each frame is drawn. Returns whether the pins go on moving. */
export function movePins(): boolean {
  if (maps.playback.status !== 'playing') return false;
  const tracks = tracksNow();
  if (!tracks.length) {
    stopMapMotion();
    drawMap();
    return false;
  }
  const now = performance.now();
  const durationMs = getMotionDurationMs(tracks);
  let { startedAt } = maps.playback;
  const isOver = now - startedAt >= durationMs;
  if (isOver && maps.isLooping) startedAt = now;
  const elapsedMs = Math.min(now - startedAt, durationMs);
  maps.positions = evaluateMotionTracks(tracks, elapsedMs, metersBetweenLatLng);
  const isComplete = isOver && !maps.isLooping;
  maps.playback = { status: isComplete ? 'complete' : 'playing', elapsedMs, startedAt };
  if (isComplete) drawMap();
  return !isComplete;
}

const PLAY: Readonly<Record<PlaybackStatus, string>> = {
  stopped: 'Play',
  playing: 'Play',
  paused: 'Resume',
  complete: 'Replay',
};

function drawControls(): void {
  const { status } = maps.playback;
  const focused = document.activeElement;
  const button = (id: string) => el<HTMLButtonElement>(id);
  const canMove = mapItems().some(({ type, motionPathId }) => type === 'pin' && motionPathId);
  if (button('maps-play').textContent !== PLAY[status])
    button('maps-play').replaceChildren(icon('play'), PLAY[status]);
  button('maps-play').disabled = !canMove || status === 'playing';
  button('maps-pause').disabled = status !== 'playing';
  button('maps-stop').disabled = !canMove || status === 'stopped';
  button('maps-loop').ariaPressed = String(maps.isLooping);
  passFocusOn(focused, button('maps-play').parentElement as HTMLElement);
}
