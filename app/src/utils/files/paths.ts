import nodePath, { type PlatformPath } from 'node:path';

/** Whether the path lies below the folder. Judges the names alone; the folder isn't below itself. */
export function isDescendantPath(folder: string, path: string, rules: PlatformPath = nodePath): boolean {
  const way = rules.relative(folder, path);
  return way !== '' && way !== '..' && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way);
}

/** The same for managed folders, where no name begins with two dots: one that does counts as outside. */
export const isInside = (folder: string, path: string, rules: PlatformPath = nodePath): boolean =>
  isDescendantPath(folder, path, rules) && !rules.relative(folder, path).startsWith('..');

/** Two paths with one key are the same path: Windows doesn't tell letter case apart. '' for a blank path. */
export function targetPathKey(path: string, rules: PlatformPath = nodePath): string {
  if (!path.trim()) return '';
  const normal = rules.normalize(path);
  return rules.sep === '\\' ? normal.toLowerCase() : normal;
}
