import { createEvent } from '../../page/event.ts';
import { moveTime, recon } from '../state.ts';

let nextFrame = 0;
/** When the clock last moved, in the time of the page's frames. */
let movedAt: number | null = null;

const switched = createEvent();
/** Runs when the clock has been started or stopped. */
export const onClockSwitched = switched.on;

export function startClock(): void {
  if (recon.isPlaying) return;
  recon.isPlaying = true;
  nextFrame = requestAnimationFrame(tick);
  switched.emit();
}

export function stopClock(): void {
  if (!recon.isPlaying) return;
  cancelAnimationFrame(nextFrame);
  movedAt = null;
  recon.isPlaying = false;
  switched.emit();
}

/** Where the clock stands at a moment shortly before or after the newest frame. */
export const clockAt = (time: number): number =>
  recon.playheadMs + (movedAt === null ? 0 : (time - movedAt) * recon.speed);

function tick(time: number): void {
  nextFrame = requestAnimationFrame(tick); // Before the others', so that they draw the time of their own frame.
  const advance = movedAt === null ? 0 : (time - movedAt) * recon.speed;
  const end = recon.spanMs / 2;
  movedAt = time;
  moveTime('play', { playheadMs: recon.playheadMs + Math.min(advance, end) });
  // Nothing was drawn for so long that the playhead would leave what the user has seen.
  if (advance >= end) stopClock();
}
