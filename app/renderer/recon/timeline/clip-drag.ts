import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { el, make } from '../../page/elements.ts';
import type { Gesture, Point } from '../../page/pointer-gestures.ts';
import { showToast } from '../../page/toasts.ts';
import { lengthOf, startOf } from '../clip-times.ts';
import { wordMapPlacement } from '../map-clips/changes.ts';
import { reloadRecon } from '../records.ts';
import { moveTime, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import { fmtTs } from '../time-text.ts';
import { currentView, isShownDragged, showDragged, timeAt } from './canvas.ts';
import { barNameOf, type DraggedClip, type TimelineClip } from './clip-bars.ts';
import { previewInDrawer } from './drawer-preview.ts';

/** Near an edge, the timeline moves along: by this part of the view with each move of a pointer at the very edge. */
const EDGE_PAN = 0.05;
const EDGE_GUARD = { pixels: 72, share: 0.18 };

let context: Pick<PageContext, 'api' | 'roles'>;
/** Map clips whose new places the host hasn't answered yet. */
const mapsUnderWay = new Set<number>();

export const qelReconClipDrag = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

const mayMove = (): boolean => context.roles.require('investigator', 'move reconstruction clips');

/** Keeps the point at which the bar was taken under the pointer. */
export function dragClip({ kind, clip }: TimelineClip, at: Point): Gesture | undefined {
  const from = startOf(clip);
  if (from === null || !mayMove()) return undefined;
  if (kind === 'map' && mapsUnderWay.has(clip.id)) {
    showToast("Please wait for this map's previous placement to finish.");
    return undefined;
  }
  const length = lengthOf(clip);
  const grip = gripOf(from, length, at);
  const tip = make('div', { class: 'recon-clip-drag-tip mono' });
  const preview = previewInDrawer(kind, clip.id);
  let dragged: DraggedClip = { kind, clip, startMs: from };

  function show(startMs: number, { x, y }: Point): void {
    dragged = { kind, clip, startMs };
    showDragged(dragged);
    preview.show(startMs, length);
    tip.textContent = fmtTs(startMs);
    tip.style.left = `min(${x + 14}px, 100% - ${tip.offsetWidth}px)`;
    tip.style.top = `${Math.max(0, y - 32)}px`;
  }
  async function drop(isWanted: boolean): Promise<void> {
    tip.remove();
    const isStored = isWanted && (await store(dragged));
    preview.restore(); // Or the drawer would keep its times as if the user had typed them.
    if (isStored) await reload(dragged);
    if (isShownDragged(dragged)) showDragged(null);
  }

  el('recon-timeline-area').append(tip);
  show(from, at);
  return {
    move(to) {
      const pan = panAt(to.x);
      if (pan) moveTime('pan', { playheadMs: recon.playheadMs + pan });
      show(timeAt(to.x) - grip, to);
    },
    end: (released) => void drop(Boolean(released) && mayMove()),
  };
}

/** How far into the clip the pointer is. One outside of the view, drawn as a stub at the edge, is held at its start. */
function gripOf(start: number, length: number, { x }: Point): number {
  const view = currentView();
  const isInView = start + length > view.start && start < view.start + view.spanMs;
  return isInView ? timeAt(x) - start : 0;
}

function panAt(x: number): number {
  const { spanMs, width } = currentView();
  const guard = Math.max(1, Math.min(EDGE_GUARD.pixels, EDGE_GUARD.share * width));
  const depth = Math.min(0, x - guard) + Math.max(0, x - (width - guard));
  return (depth / guard) * spanMs * EDGE_PAN;
}

/** Returns whether the host has stored the new place, and tells the user if it hasn't. */
async function store({ kind, clip, startMs }: DraggedClip): Promise<boolean> {
  const { api } = context;
  const length = lengthOf(clip);
  const clipStartAt = new Date(startMs).toISOString();
  const clipEndAt = new Date(startMs + length).toISOString();
  try {
    if (kind === 'map') {
      mapsUnderWay.add(clip.id);
      await api.reconMapClipUpdate(clip.id, { clipStartAt }).finally(() => mapsUnderWay.delete(clip.id));
    } else await api.reconClipUpdate(clip.id, { clipStartAt, ...(length && { clipEndAt }) });
    return true;
  } catch (error) {
    const message = kind === 'map' ? wordMapPlacement(error) : formatActionError('Moving the clip', error);
    showToast(message, 'error');
    return false;
  }
}

async function reload({ kind, clip, startMs }: DraggedClip): Promise<void> {
  try {
    await reloadRecon(kind === 'map' ? 'mapClips' : 'clips');
    const what = kind === 'map' ? 'Map clip' : 'Clip';
    showStatus(
      `${what} repositioned: ${barNameOf({ kind, clip })} begins at ${fmtTs(startMs)}.`,
      'info',
      5000,
    );
  } catch (error) {
    showToast(formatActionError('Reading the clips', error), 'error');
  }
}
