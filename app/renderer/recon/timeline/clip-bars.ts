import type { ReconClip, ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { el, icon, make } from '../../page/elements.ts';
import { placeChildren } from '../../page/windowed-list.ts';
import { nameOf } from '../clip-names.ts';
import { givenStartOf, lengthOf, startOf } from '../clip-times.ts';
import { isBeingPrepared } from '../playback/media.ts';
import { recon } from '../state.ts';
import type { TimelineView } from './lane.ts';

export type ClipKind = 'video' | 'map';

const NARROWEST = 8;
const STUB_STEP = NARROWEST + 2;
/** At each edge of a row; further ones would cover the clips in view. */
const MOST_STUBS = 12;
const SHORTEST_MS = 60_000;
const MOST_ROWS = 4;
const ICONS = { video: 'film', map: 'map-location-dot' };

/**
 * Where a bar is drawn. A clip outside of the view shows as a stub at the edge on its side, and one of unknown length as
 * a short bar.
 */
export function getClipBarLayout(
  startMs: number,
  durationMs: number,
  { start, spanMs, width }: TimelineView,
): { readonly left: number; readonly width: number } {
  const drawnMs = durationMs > 0 ? durationMs : Math.max(0.02 * spanMs, SHORTEST_MS);
  const placeOf = (time: number) => Math.min(width, Math.max(0, ((time - start) / spanMs) * width));
  const left = placeOf(startMs);
  return {
    left: Math.min(left, Math.max(0, width - NARROWEST)),
    width: Math.max(NARROWEST, placeOf(startMs + drawnMs) - left),
  };
}

export interface TimelineClip {
  readonly kind: ClipKind;
  readonly clip: ReconClip | ReconMapClip;
}

/** A clip that is being dragged, or that was just dropped, and where it stands meanwhile. */
export interface DraggedClip extends TimelineClip {
  readonly startMs: number;
}

interface Bar extends TimelineClip {
  readonly element: HTMLElement;
  /** Of the clip track, from 0. */
  readonly row: number;
}

let bars: readonly Bar[] = [];

/** To be called when the clips or the tab have changed. */
export function drawClipBars(): void {
  const before = bars;
  const drawBars = (kind: ClipKind, clips: readonly TimelineClip['clip'][]) =>
    clips.map((clip) => {
      const drawn = drawBar(kind, clip);
      const same = before.find(({ element }) => element.isEqualNode(drawn)); // It may have the focus.
      return { kind, clip, element: same?.element ?? drawn };
    });
  const drawn = [...drawBars('video', recon.clips), ...drawBars('map', recon.mapClips)];
  const rows = stackClips(drawn.map(({ clip }) => clip));
  bars = drawn.map((bar, index) => ({ ...bar, row: rows[index] ?? 0 }));
  for (const { element, row } of bars) {
    if (row) element.style.setProperty('--clip-row', String(row)); // An unplaced bar has no style.
  }
  el('recon-clip-track').style.setProperty('--clip-rows', String(1 + Math.max(0, ...rows)));
  placeChildren(
    el('recon-clip-track'),
    bars.map(({ element }) => element),
  );
}

/** Clips that run at the same time stand below each other. Returns the row of each. */
export function stackClips(clips: readonly TimelineClip['clip'][]): readonly number[] {
  const ends: number[] = [];
  const rows = new Map<TimelineClip['clip'], number>();
  for (const clip of clips.toSorted((one, other) => (startOf(one) ?? 0) - (startOf(other) ?? 0))) {
    const start = startOf(clip);
    if (start === null) continue;
    const free = ends.findIndex((end) => end <= start);
    const hasRoom = ends.length < MOST_ROWS;
    const row = free >= 0 ? free : hasRoom ? ends.length : ends.indexOf(Math.min(...ends));
    ends[row] = start + (lengthOf(clip) || SHORTEST_MS);
    rows.set(clip, row);
  }
  return clips.map((clip) => rows.get(clip) ?? 0);
}

/** To be called in each frame in which the timeline or the dragged clip has moved. */
export function placeClipBars(view: TimelineView, dragged: DraggedClip | null): void {
  const before: Bar[] = [];
  const after: Bar[] = [];
  for (const bar of bars) {
    const { kind, clip, element } = bar;
    const isDragged = kind === dragged?.kind && clip.id === dragged.clip.id;
    const start = isDragged ? dragged.startMs : startOf(clip);
    if (start === null) continue;
    const { left, width } = getClipBarLayout(start, lengthOf(clip), view);
    element.classList.toggle('is-dragged', isDragged);
    element.style.left = `${left}px`;
    element.style.width = `${width}px`;
    if (start + lengthOf(clip) < view.start) before.push(bar);
    else if (start > view.start + view.spanMs) after.push(bar);
  }
  placeStubs(before, (place) => place);
  placeStubs(after.toReversed(), (place) => view.width - NARROWEST - place);
}

function placeStubs(stubs: readonly Bar[], leftOf: (place: number) => number): void {
  const places = findStubPlaces(stubs.map(({ row }) => row));
  for (const [index, { element }] of stubs.entries()) element.style.left = `${leftOf(places[index] ?? 0)}px`;
}

/** The stubs of a row stand side by side, so that each can be seen and taken. Returns their distances from the edge. */
export function findStubPlaces(rows: readonly number[]): readonly number[] {
  const counts: number[] = [];
  return rows.map((row) => {
    const count = counts[row] ?? 0;
    counts[row] = count + 1;
    return Math.min(count, MOST_STUBS - 1) * STUB_STEP;
  });
}

/** The placed clip whose bar holds this element. */
export const findPlacedClip = (target: Element): TimelineClip | undefined =>
  bars.find(({ clip, element }) => element.contains(target) && startOf(clip) !== null);

export const barNameOf = ({ kind, clip }: TimelineClip): string =>
  kind === 'video' ? nameOf(clip as ReconClip) : clip.label || 'Incident Map';

function drawBar(kind: ClipKind, clip: TimelineClip['clip']): HTMLElement {
  const video = kind === 'video' ? (clip as ReconClip) : null;
  const isPlaced = startOf(clip) !== null;
  const isAssumed = givenStartOf(clip) === null;
  const name = barNameOf({ kind, clip });
  const state = isPlaced ? (isAssumed ? ' recon-clip-bar--assumed' : '') : ' recon-clip-bar--unplaced';
  const work = video && isBeingPrepared(video) ? ' recon-clip-bar--preparing' : '';
  const look = { class: `recon-clip-bar recon-clip-bar--${kind}${state}${work}` };
  const label = make('span', { class: 'truncate', dir: 'auto' }, name);
  if (isPlaced) {
    const isFixed = recon.tab === 'playback'; // A press there moves the time.
    const what = isAssumed ? `${name} - not placed yet` : name;
    return make(
      'div',
      { ...look, title: isFixed ? what : `${what} - drag to reposition, click to open` },
      icon('grip-vertical'),
      label,
    );
  }
  const action = video
    ? { 'data-qel-action': 'recon-open-clip', 'data-clip-id': clip.id }
    : { 'data-qel-action': 'recon-open-map-clip', 'data-map-clip-id': clip.id };
  const title = `${name} - not placed yet. Open drawer to set position.`;
  return make('button', { ...look, ...action, type: 'button', title }, icon(ICONS[kind]), label);
}
