import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { startOf } from '../clip-times.ts';

/** The map that plays at the playhead. A pinned one stays while none does. */
export function findMapClip(mapClips: readonly ReconMapClip[], playheadMs: number): ReconMapClip | undefined {
  const placed = mapClips.filter((clip) => startOf(clip) !== null);
  const plays = (clip: ReconMapClip) => {
    const elapsedMs = playheadMs - Number(startOf(clip));
    return elapsedMs >= 0 && elapsedMs < clip.durationMs;
  };
  return placed.find(plays) ?? placed.find(({ isPinned }) => isPinned);
}
