import nodePath, { type PlatformPath } from 'node:path';

/** Whether the path is below the folder, by name only. A folder is not its own descendant. */
export function isDescendantPath(folder: string, path: string, rules: PlatformPath = nodePath): boolean {
  const way = rules.relative(folder, path);
  return way !== '' && way !== '..' && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way);
}

/** As `isDescendantPath`, for managed folders: a first segment that begins with two dots counts as outside. */
export const isInside = (folder: string, path: string, rules: PlatformPath = nodePath): boolean =>
  isDescendantPath(folder, path, rules) && !rules.relative(folder, path).startsWith('..');

/** A key for comparing paths: normalised, and lower-cased on Windows. Returns '' for a blank path. */
export function targetPathKey(path: string, rules: PlatformPath = nodePath): string {
  if (!path.trim()) return '';
  const normal = rules.normalize(path);
  return rules.sep === '\\' ? normal.toLowerCase() : normal;
}
