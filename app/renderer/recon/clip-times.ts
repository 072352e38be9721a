import type { ReconClip, ReconMapClip } from '../../src/shared/recon/recon-records.ts';
import { timeOf } from './state.ts';

type Placed = Pick<ReconClip | ReconMapClip, 'clipStartAt' | 'clipEndAt' | 'durationMs'>;

const DAY_MS = 86_400_000;
/** How long a video counts as long as its length is unknown. */
const UNKNOWN_LENGTH_MS = 3_600_000;

/** Where the clip begins on the timeline; null until it has been placed. A clock that was never set says 1970. */
export function startOf({ clipStartAt }: Pick<Placed, 'clipStartAt'>): number | null {
  const start = timeOf(clipStartAt);
  return start !== null && start > DAY_MS ? start : null;
}

/** The length of a clip in milliseconds, or 0 if it is unknown. */
export function lengthOf({ clipStartAt, clipEndAt, durationMs }: Placed): number {
  return durationMs > 0
    ? durationMs
    : Math.max(0, (timeOf(clipEndAt) ?? 0) - (timeOf(clipStartAt) ?? Infinity));
}

/** The part of the timeline that a video covers, both ends included; null until it has been placed. */
export function spanOf(clip: Placed): { readonly start: number; readonly end: number } | null {
  const start = startOf(clip);
  return start === null
    ? null
    : { start, end: timeOf(clip.clipEndAt) ?? start + (clip.durationMs || UNKNOWN_LENGTH_MS) };
}
