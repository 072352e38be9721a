import type { ReconClip } from '../../src/shared/recon/recon-records.ts';

/** The name of its file as it came in. */
export const fileNameOf = ({ originalName, filePath }: ReconClip): string =>
  originalName ?? filePath.split(/[\\/]/).at(-1) ?? filePath;

/** What the page calls a clip. */
export const nameOf = (clip: ReconClip): string => clip.label || fileNameOf(clip);
