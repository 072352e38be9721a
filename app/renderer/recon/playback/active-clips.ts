import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { spanOf } from '../clip-times.ts';

export interface ClipOnTimeline {
  readonly clip: ReconClip;
  readonly span: ReturnType<typeof spanOf>;
}

/** To be kept, since finding out takes longer than a frame of playback can wait for a thousand clips. */
export const placeClips = (clips: readonly ReconClip[]): readonly ClipOnTimeline[] =>
  clips.map((clip) => ({ clip, span: spanOf(clip) }));

export const isAt = (span: ClipOnTimeline['span'], ms: number): boolean =>
  span !== null && ms >= span.start && ms <= span.end;

/** The clips to be seen at this time. Pinned ones come first and are always there. */
export const clipsAt = (placed: readonly ClipOnTimeline[], ms: number): readonly ClipOnTimeline[] => [
  ...placed.filter(({ clip }) => clip.isPinned),
  ...placed.filter((one) => !one.clip.isPinned && isAt(one.span, ms)),
];
