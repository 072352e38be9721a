import { diffIndices } from 'node-diff3';
import { sameEnds } from './same-ends.ts';

export interface ComparedLine {
  /** Lines with the same key are the same. */
  readonly key: string;
  readonly text: string;
  readonly isBlank: boolean;
}

export const isSame = (one: ComparedLine, other: ComparedLine): boolean => one.key === other.key;

/**
 * Compares two versions of a text. Returns for each line its place in the other version, where it may have been changed;
 * nothing for a removed line.
 */
export function matchLines(
  before: readonly ComparedLine[],
  after: readonly ComparedLine[],
): readonly (number | undefined)[] {
  const matches: (number | undefined)[] = [];
  let next = 0;
  const keepUpTo = (place: number) => {
    while (matches.length < place) matches.push(next++);
  };
  for (const { buffer1, buffer2 } of diffIndices(...anchorsOf(before, after))) {
    const [[from, removed], [start, written]] = [buffer1, buffer2];
    keepUpTo(from);
    const pairs = pairLines(before.slice(from, from + removed), after.slice(start, start + written));
    for (const pair of pairs) matches.push(pair === undefined ? undefined : start + pair);
    next = start + written;
  }
  keepUpTo(before.length);
  return matches;
}

/**
 * What to find each line by. Blank and other repeated lines are known by the last unique line above them. Found by
 * themselves, they would let a line between them count as moved; and thousands of them would take seconds.
 */
function anchorsOf(
  ...texts: readonly [readonly ComparedLine[], readonly ComparedLine[]]
): [string[], string[]] {
  const known = new Map<string, { readonly id: number; count: number }>();
  for (const { key } of texts.flat()) {
    const entry = known.get(key);
    if (entry) entry.count += 1;
    else known.set(key, { id: known.size, count: 1 });
  }
  const anchors = texts.map((lines) => {
    let [above, distance] = [-1, 0];
    return lines.map(({ key, isBlank }) => {
      const { id = 0, count = 0 } = known.get(key) ?? {};
      if (isBlank || count > texts.length) {
        distance += 1;
        return `${id} ${above} ${distance}`;
      }
      [above, distance] = [id, 0];
      return String(id);
    });
  });
  return anchors as [string[], string[]];
}

/** More pairs of lines are only counted off. */
const MOST_PAIRS = 1000;

/**
 * For each replaced line the new one that it has become: in their order, those that have most in common. Lines that have
 * nothing in common are different lines.
 */
function pairLines(
  old: readonly ComparedLine[],
  fresh: readonly ComparedLine[],
): readonly (number | undefined)[] {
  const pairs: (number | undefined)[] = old.map(() => undefined);
  const [start, end] = sameEnds(old, fresh, isSame);
  for (let place = 0; place < start; place++) pairs[place] = place;
  for (let place = 1; place <= end; place++) pairs[old.length - place] = fresh.length - place;
  const [height, width] = [old.length - start - end, fresh.length - start - end];
  if (height * width > MOST_PAIRS) {
    for (let place = start; place < start + Math.min(height, width); place++) pairs[place] = place;
    return pairs;
  }
  /** How much the lines from here on have in common at best. */
  const best = Array.from({ length: height + 1 }, () => new Uint32Array(width + 1));
  const bestFrom = (row: number, column: number) => best[row]?.[column] ?? 0;
  const [oldLines, freshLines] = [old.slice(start), fresh.slice(start)].map((lines) => lines.map(withWords));
  const asPair = (row: number, column: number) => {
    const common = likeness(oldLines?.[row] as LineOfWords, freshLines?.[column] as LineOfWords);
    return common ? common + bestFrom(row + 1, column + 1) : -1;
  };
  for (let row = height - 1; row >= 0; row--) {
    for (let column = width - 1; column >= 0; column--) {
      (best[row] as Uint32Array)[column] = Math.max(
        asPair(row, column),
        bestFrom(row + 1, column),
        bestFrom(row, column + 1),
      );
    }
  }
  for (let [row, column] = [0, 0]; row < height && column < width; ) {
    if (bestFrom(row, column) === asPair(row, column)) pairs[start + row++] = start + column++;
    else if (bestFrom(row, column) === bestFrom(row + 1, column)) row += 1;
    else column += 1;
  }
  return pairs;
}

/** Enough to tell a line from others like it. */
const [MOST_LETTERS, MOST_WORDS] = [20, 20];

interface LineOfWords extends ComparedLine {
  readonly words: ReadonlySet<string>;
}

const withWords = (line: ComparedLine): LineOfWords => ({
  ...line,
  words: new Set(line.text.split(/\s+/, MOST_WORDS)),
});

/** How many letters two lines have in common: at their beginning, at their end, and in the same words. */
function likeness(
  { text: one, key, words }: LineOfWords,
  { text: other, key: otherKey, words: otherWords }: LineOfWords,
): number {
  if (key === otherKey) return 1 + 2 * one.length;
  const most = Math.min(one.length, other.length, MOST_LETTERS);
  let [start, end] = [0, 0];
  while (start < most && one.charCodeAt(start) === other.charCodeAt(start)) start += 1;
  const [last, otherLast] = [one.length - 1, other.length - 1];
  while (end < most - start && one.charCodeAt(last - end) === other.charCodeAt(otherLast - end)) end += 1;
  let inWords = 0;
  for (const word of words) if (otherWords.has(word)) inWords += word.length;
  return start + end + inWords;
}
