import { extname } from 'node:path';

/** What a reconstruction can take in, by the file's extension. */
const FILE_TYPES = {
  source: {
    extensions: ['csv'],
    refusal: 'Unsupported reconstruction source type <type>. Remove this source and import a CSV log file.',
  },
  clip: {
    extensions: 'mp4 m4v mov avi mkv wmv mts m2ts mpg mpeg webm ogv ogg'.split(' '),
    refusal: 'Unsupported video type <type>. Remove this clip and add a supported video file.',
  },
} as const;

export type ReconAssetType = keyof typeof FILE_TYPES;

/** For the filter of an open dialog. */
export const supportedReconExtensions = (type: ReconAssetType): readonly string[] =>
  FILE_TYPES[type].extensions;

/** Returns the sentence that refuses the file, or null for one of a supported type. */
export function unsupportedReconType(type: ReconAssetType, path: string): string | null {
  const extension = extname(path.trim()).toLowerCase();
  if (supportedReconExtensions(type).includes(extension.slice(1))) return null;
  return FILE_TYPES[type].refusal.replace('<type>', extension || '(no extension)');
}
