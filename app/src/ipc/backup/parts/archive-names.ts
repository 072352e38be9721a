import { posix } from 'node:path';

/** The longest file name that both Windows and Linux store, in bytes of UTF-8. */
const MAX_NAME_BYTES = 255;

/**
 * Returns a function that gives each file a path of its own. A name that is taken in its folder, in any letter case,
 * gets a number before its extension.
 */
export function createArchiveNames(): (folder: string, name: string) => string {
  const taken = new Set<string>();
  /** By the taken path, the last number that was tried. */
  const numbers = new Map<string, number>();

  return (folder, name) => {
    const first = `${folder}/${name}`.toLowerCase();
    const { name: stem, ext } = posix.parse(name);
    let path = `${folder}/${name}`;
    while (taken.has(path.toLowerCase())) {
      const number = (numbers.get(first) ?? 0) + 1;
      numbers.set(first, number);
      path = `${folder}/${shorten(stem, `_${number}${ext}`)}`;
    }
    taken.add(path.toLowerCase());
    return path;
  };
}

function shorten(stem: string, ending: string): string {
  const letters = [...stem];
  while (letters.length > 1 && Buffer.byteLength(letters.join('') + ending) > MAX_NAME_BYTES) letters.pop();
  return letters.join('') + ending;
}
