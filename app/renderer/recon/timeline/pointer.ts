import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { el } from '../../page/elements.ts';
import { type Gesture, listenToGestures, type Point } from '../../page/pointer-gestures.ts';
import { openClipDrawer } from '../clips/clip-drawer.ts';
import { openMapClip } from '../map-clips/clip-drawer.ts';
import { moveTime, onReconSessionLeft, recon, scrub, seekTo } from '../state.ts';
import { currentView, timeAt } from './canvas.ts';
import { findPlacedClip, type TimelineClip } from './clip-bars.ts';
import { dragClip } from './clip-drag.ts';
import { markedTimeAt } from './lane.ts';
import { zoomTimeline } from './viewport.ts';

/** A press that moves less, in pixels, is a click. */
const DRAG_START = 2;
/** The same on a clip's bar or an event's mark: their times are exact, and in a long view a few pixels are minutes. */
const EXACT_DRAG_START = 4;

export function listenToTimeline(): void {
  let held: Gesture | undefined;
  function letGo(at?: Point): void {
    const ended = held;
    held = undefined;
    ended?.end?.(at);
  }
  listenToGestures(el('recon-timeline-area'), {
    press(at, { button, target }) {
      if (button !== 0) return undefined;
      const clip = recon.tab === 'playback' ? undefined : findPlacedClip(target as Element);
      held = clip ? pressClip(clip, at) : panTimeline(at, target === el('recon-lane'));
      return { move: (to) => held?.move?.(to), end: letGo };
    },
    wheel: zoomTimeline,
  });
  addEventListener('blur', () => letGo());
  onReconSessionLeft(letGo);
  // The timeline would take the click of an unplaced clip's button.
  el('recon-clip-track').addEventListener('pointerdown', (event) => {
    if ((event.target as Element).closest('button')) event.stopPropagation();
  });
}

/** A click opens the clip's drawer, and leaves the playhead where the clip may be wanted. */
function pressClip(pressed: TimelineClip, start: Point): Gesture {
  let isDrag = false;
  let drag: Gesture | undefined;
  return {
    move(to) {
      if (!isDrag && Math.hypot(to.x - start.x, to.y - start.y) < EXACT_DRAG_START) return;
      if (!isDrag) drag = dragClip(pressed, start);
      isDrag = true;
      drag?.move?.(to);
    },
    end(at) {
      if (isDrag) drag?.end?.(at);
      else if (at) openDrawerOf(pressed);
    },
  };
}

function openDrawerOf({ kind, clip }: TimelineClip): void {
  if (kind === 'map') openMapClip(clip.id);
  else void openClipDrawer(clip as ReconClip);
}

/** During playback, the pictures wait for the release. Elsewhere, a press already brings its time to the playhead. */
function panTimeline(start: Point, isOnLane: boolean): Gesture {
  const isPlayback = recon.tab === 'playback';
  const marked =
    isOnLane && !isPlayback ? markedTimeAt(recon.shown.times, currentView(), start.x) : undefined;
  if (isPlayback) scrub('hold');
  else seekTo(marked ?? timeAt(start.x));
  const { playheadMs } = recon;
  let hasMoved = false;
  return {
    move({ x }) {
      const { spanMs, width } = currentView();
      const distance = x - start.x;
      hasMoved ||= Math.abs(distance) >= (marked === undefined ? DRAG_START : EXACT_DRAG_START);
      if (hasMoved) moveTime('drag', { playheadMs: playheadMs - (distance / width) * spanMs });
    },
    end(at) {
      if (isPlayback) scrub(at ? 'resume' : 'stop');
    },
  };
}
