import type { ReconClip, ReconMapClip } from '../../src/shared/recon/recon-records.ts';
import { timeOf } from './state.ts';

type Start = Pick<ReconClip | ReconMapClip, 'clipStartAt'> & Partial<Pick<ReconClip, 'assumedStartAt'>>;
type Placed = Start & Pick<ReconClip | ReconMapClip, 'clipEndAt' | 'durationMs'>;

const DAY_MS = 86_400_000;
/** How long a video counts as long as its length is unknown. */
const UNKNOWN_LENGTH_MS = 3_600_000;

/** When the clip begins; null until somebody has given its time. A clock that was never set says 1970. */
export function givenStartOf({ clipStartAt }: Start): number | null {
  const start = timeOf(clipStartAt);
  return start !== null && start > DAY_MS ? start : null;
}

/**
 * Where the clip lies on the timeline, or null. That may be a time that nobody has given: to name it, ask
 * `givenStartOf`.
 */
export const startOf = (clip: Start): number | null => givenStartOf(clip) ?? timeOf(clip.assumedStartAt);

/** The length of a clip in milliseconds, or 0 if it is unknown. */
export function lengthOf({ clipStartAt, clipEndAt, durationMs }: Placed): number {
  return durationMs > 0
    ? durationMs
    : Math.max(0, (timeOf(clipEndAt) ?? 0) - (timeOf(clipStartAt) ?? Infinity));
}

export interface ClipSpan {
  readonly start: number;
  readonly end: number;
  /** Whether nobody has given these times. */
  readonly isAssumed?: boolean;
}

/** The part of the timeline that a video covers, both ends included; null if it lies nowhere. */
export function spanOf(clip: Placed): ClipSpan | null {
  const start = startOf(clip);
  if (start === null) return null;
  const end = timeOf(clip.clipEndAt) ?? start + (clip.durationMs || UNKNOWN_LENGTH_MS);
  return { start, end, isAssumed: givenStartOf(clip) === null };
}
