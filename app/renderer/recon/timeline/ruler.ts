import { toLocalParts } from '../../../src/shared/values/local-date.ts';
import { fmtTick, niceTickInterval } from '../time-text.ts';
import type { TimelineView } from './lane.ts';

const DAY_MS = 86_400_000;
/** The room that a label needs, without and with its date. */
const LABEL_WIDTH = 72;
const DATED_LABEL_WIDTH = 112;
const LABEL_GAP = 8;
/** The playhead's own time stands above the middle of the ruler. */
const PLAYHEAD_WIDTH = 100;

/** What to add to a local time, read as if it were UTC, to get the instant. */
const offsetAt = (ms: number): number => new Date(ms).getTimezoneOffset() * 60_000;

/** The ticks stand at round times of the local clock: those of days at midnight, also after the clocks have changed. */
export function findTicks({ start, spanMs, width }: TimelineView): { interval: number; ticks: number[] } {
  const most = Math.floor(width / (spanMs >= DAY_MS ? DATED_LABEL_WIDTH : LABEL_WIDTH));
  const interval = niceTickInterval(spanMs, most);
  const offset = offsetAt(start);
  const ticks: number[] = [];
  const first = Math.ceil((start - offset) / interval) * interval + offset;
  for (let tick = first; tick <= start + spanMs; tick += interval) {
    ticks.push(interval >= DAY_MS ? tick + offsetAt(tick) - offset : tick);
  }
  return { interval, ticks };
}

export interface RulerLook {
  readonly font: string;
  readonly text: string;
  readonly line: string;
}

export function drawRuler(
  painter: CanvasRenderingContext2D,
  view: TimelineView,
  { font, text, line }: RulerLook,
): void {
  const { start, spanMs, width } = view;
  const { interval, ticks } = findTicks(view);
  painter.font = font;
  let free = Number.NEGATIVE_INFINITY;
  for (const tick of ticks) {
    const x = ((tick - start) / spanMs) * width;
    painter.fillStyle = line;
    painter.fillRect(x - 0.5, 34, 1, 14);
    const label = fmtTick(tick, interval, spanMs);
    const labelWidth = painter.measureText(label).width;
    const left = Math.min(Math.max(0, x - labelWidth / 2), width - labelWidth); // A label is never cut off.
    const isUnderPlayhead = Math.abs(left + labelWidth / 2 - width / 2) < (labelWidth + PLAYHEAD_WIDTH) / 2;
    if (left < Math.max(0, free) || isUnderPlayhead) continue;
    painter.fillStyle = text;
    painter.fillText(label, left, 22);
    free = left + labelWidth + LABEL_GAP;
  }
}

/** "22:16:02.480". */
export const formatPlayheadTime = (ms: number): string =>
  `${toLocalParts(ms).time}.${String(new Date(ms).getMilliseconds()).padStart(3, '0')}`;
