import { RECON_SOURCE_CATEGORIES } from '../../../src/shared/recon/source-categories.ts';
import { countOf } from '../../../src/shared/text.ts';
import { type CanvasSurface, createCanvasSurface, keepLook } from '../../page/canvas-surface.ts';
import { el } from '../../page/elements.ts';
import { recon } from '../state.ts';
import { type DraggedClip, placeClipBars } from './clip-bars.ts';
import { drawEventLane, type LaneColours, type TimelineView } from './lane.ts';
import { drawRuler, formatPlayheadTime, type RulerLook } from './ruler.ts';

/** In pixels. Nobody sees the timeline move less, and drawing a crowd of events takes a quarter of a frame. */
const SMALLEST_MOVE = 1 / 8;

let ruler: CanvasSurface;
let lane: CanvasSurface;
/** Writing into a text is far quicker than replacing it, after which the browser looks through its rules again. */
const playheadTime = document.createTextNode('');
let drawnPlayheadMs = 0;
let dragged: DraggedClip | null = null;

export function openTimeline(): void {
  el('recon-playhead-time').append(playheadTime);
  ruler = createCanvasSurface(el<HTMLCanvasElement>('recon-ruler'), {
    draw(painter) {
      const view = currentView();
      drawRuler(painter, view, readLook());
      lane.drawNow();
      placeClipBars(view, dragged);
      drawnPlayheadMs = recon.playheadMs;
      showPlayheadTime();
      return false;
    },
  });
  lane = createCanvasSurface(el<HTMLCanvasElement>('recon-lane'), {
    draw(painter) {
      drawEventLane(painter, currentView(), readLook().colours);
      return false;
    },
  });
  document.fonts.addEventListener('loadingdone', redrawTimeline);
}

export const redrawTimeline = (): void => ruler.redraw();

function showPlayheadTime(): void {
  playheadTime.data = formatPlayheadTime(recon.playheadMs);
}

/** To be called in each frame of playback. */
export function followClock(): void {
  const { playheadMs, spanMs } = recon;
  const distance = (Math.abs(playheadMs - drawnPlayheadMs) / spanMs) * ruler.width;
  if (distance < SMALLEST_MOVE) showPlayheadTime();
  else redrawTimeline();
}

/** The clip that stands elsewhere than its record says; null when it is stored, or back in its place. */
export function showDragged(clip: DraggedClip | null): void {
  dragged = clip;
  redrawTimeline();
}

export const isShownDragged = (clip: DraggedClip): boolean => dragged === clip;

export const currentView = (): TimelineView => ({
  start: recon.playheadMs - recon.spanMs / 2,
  spanMs: recon.spanMs,
  width: ruler.width,
});

export const timeAt = (x: number): number => {
  const { start, spanMs, width } = currentView();
  return start + (x / width) * spanMs;
};

export function describeLane(): void {
  el('recon-lane').ariaLabel = `Event lane with ${countOf(recon.shown.rows.length, 'event')}`;
}

const readLook = keepLook((): RulerLook & { readonly colours: LaneColours } => {
  const style = getComputedStyle(el('recon-ruler'));
  return {
    font: style.font,
    text: style.color,
    line: style.getPropertyValue('--line-control'),
    colours: Object.fromEntries(
      RECON_SOURCE_CATEGORIES.map((category) => [category, style.getPropertyValue(`--recon-${category}`)]),
    ) as LaneColours,
  };
});
