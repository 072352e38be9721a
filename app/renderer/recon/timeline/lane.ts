import type { ReconSourceCategory } from '../../../src/shared/recon/source-categories.ts';
import { normalizeReconSourceCategory } from '../../../src/shared/recon/source-categories.ts';
import { lowerBoundEventIndex, nearestEventIndex } from '../event-search.ts';
import { recon } from '../state.ts';

/** The visible part of the timeline. */
export interface TimelineView {
  readonly start: number;
  readonly spanMs: number;
  /** In layout pixels. */
  readonly width: number;
}

/** Marks are 3 px wide, so those just outside still reach into the lane. */
const MARGIN = 2;
/** So many marks above it hide one completely, since each covers 72 %. */
const HIDING = 5;

/**
 * The places of the events whose marks can be seen, in their order. Of a million events in view these are a few
 * thousand: the last ones of each pixel column.
 */
export function findSeenEvents(times: Float64Array, { start, spanMs, width }: TimelineView): number[] {
  const seen: number[] = [];
  const timeAt = (x: number) => start + (x / width) * spanMs;
  let end = lowerBoundEventIndex(times, timeAt(-MARGIN));
  for (let x = 1 - MARGIN; x <= width + MARGIN; x++) {
    const first = end;
    end = lowerBoundEventIndex(times, timeAt(x), first);
    for (let index = Math.max(first, end - HIDING); index < end; index++) seen.push(index);
  }
  return seen;
}

/** The time of the event whose mark is at `x`, or undefined beside the marks. In a long view, a mark is as wide as minutes. */
export function markedTimeAt(
  times: Float64Array,
  { start, spanMs, width }: TimelineView,
  x: number,
): number | undefined {
  const pressed = start + ((x + 0.5) / width) * spanMs; // The middle of the pixel.
  const time = times[nearestEventIndex(times, pressed)];
  return time !== undefined && Math.abs(time - pressed) < (MARGIN / width) * spanMs ? time : undefined;
}

export type LaneColours = Readonly<Record<ReconSourceCategory, string>>;

export function drawEventLane(
  painter: CanvasRenderingContext2D,
  view: TimelineView,
  colours: LaneColours,
): void {
  const { events, conflicts, shown } = recon;
  const { start, spanMs, width } = view;
  for (const index of findSeenEvents(shown.times, view)) {
    const row = shown.rows[index] as number;
    const x = (((shown.times[index] as number) - start) / spanMs) * width;
    const category = normalizeReconSourceCategory(events.texts[events.category[row] as number]);
    painter.globalAlpha = conflicts[row] ? 0.95 : 0.72;
    painter.fillStyle = conflicts[row] ? colours.motion : colours[category];
    painter.fillRect(x - 1.5, 2, 3, 30);
  }
}
