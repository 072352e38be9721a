import { lstatSync } from 'node:fs';
import { join, parse, resolve } from 'node:path';

const MAX_NUMBER = 999;

/** The path itself if it is free, else the first free one of `name_1.ext` to `name_999.ext`, else one with the time. */
export const uniquePath = (path: string): string => reserveUniquePath(path);

/**
 * As `uniquePath`, for files that aren't written yet. `reserved` collects the chosen paths, ignoring letter case. `own`
 * is the path of the file that the name is for: it counts as free.
 */
export function reserveUniquePath(path: string, reserved = new Set<string>(), own = ''): string {
  const { dir, name, ext } = parse(path);
  const numbered = (number: number) => join(dir, `${name}_${number}${ext}`);
  const keyOf = (candidate: string) => resolve(candidate).toLowerCase();
  const isTaken = (candidate: string) =>
    (!own || keyOf(candidate) !== keyOf(own)) && (reserved.has(keyOf(candidate)) || exists(candidate));
  let chosen = path;
  for (let number = 1; isTaken(chosen); number++) {
    chosen = numbered(number > MAX_NUMBER ? Date.now() : number);
    if (number > MAX_NUMBER) break;
  }
  reserved.add(keyOf(chosen));
  return chosen;
}

/** A dangling link takes its name too. An unreadable path counts as free: writing to it reports the real error. */
function exists(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}
