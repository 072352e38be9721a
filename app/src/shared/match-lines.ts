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
  const pairUpTo = (place: number, match: number) => {
    const pairs = pairLines(before.slice(matches.length, place), after.slice(next, match));
    for (const pair of pairs) matches.push(pair === undefined ? undefined : next + pair);
    next = match;
  };
  for (const { place, match, length } of keptRuns(before, after)) {
    pairUpTo(place, match);
    while (next < match + length) matches.push(next++);
  }
  pairUpTo(before.length, after.length);
  return matches;
}

/** Lines that follow one another in both texts. */
interface Run {
  readonly place: number;
  readonly match: number;
  length: number;
  /** The run to keep above this one, and the weight of all that are then kept. */
  above: Run | undefined;
  weight: number;
}

/**
 * Returns the longest common subsequence. Of several, it is the one with most lines that are in their place, or below the
 * same line as before. Otherwise, a "No" that now stands above a question could be kept instead of the question.
 */
function keptRuns(before: readonly ComparedLine[], after: readonly ComparedLine[]): readonly Run[] {
  const [old, fresh] = anchorsOf(before, after);
  const matches = new Map<string, number>();
  for (const [match, anchor] of fresh.entries()) matches.set(anchor, match);
  const runs: Run[] = [];
  for (const [place, anchor] of old.entries()) {
    const match = matches.get(anchor);
    if (match === undefined) continue;
    const run = runs.at(-1);
    const isNext = run && place === run.place + run.length && match === run.match + run.length;
    if (isNext) run.length += 1;
    else runs.push({ place, match, length: 1, above: undefined, weight: 0 });
  }
  /** A Fenwick tree over the places in the new text. */
  const heaviest: (Run | undefined)[] = Array.from({ length: fresh.length + 1 });
  const heavier = (one: Run | undefined, other: Run | undefined) =>
    (other?.weight ?? 0) >= (one?.weight ?? 0) ? other : one;
  const heaviestAbove = (match: number) => {
    let found: Run | undefined;
    for (let node = match; node > 0; node -= node & -node) found = heavier(found, heaviest[node]);
    return found;
  };
  const growth = fresh.length - old.length;
  /** A kept line weighs more than the places of all. Blank and other repeated lines weigh least. */
  const most = old.length + 1;
  for (const run of runs) {
    const { place, match, length } = run;
    // An answer must not outweigh a question by the empty line below it, which is only found by the answer.
    const unique = old.slice(place, place + length).filter((anchor) => !anchor.includes(' ')).length;
    const shift = match - place;
    const isInPlace = shift === 0 || shift === growth;
    // Lines that were added above it have moved it by no more than the text has grown.
    const isNear = shift >= Math.min(0, growth) && shift <= Math.max(0, growth);
    const isBelowSame = before[place - 1]?.key === after[match - 1]?.key;
    run.above = heaviestAbove(match);
    run.weight =
      (run.above?.weight ?? 0) +
      unique * most * (6 * most + Number(isInPlace) + Number(isNear) + 2 * Number(isBelowSame)) +
      length;
    for (let node = match + 1; node <= fresh.length; node += node & -node) {
      heaviest[node] = heavier(heaviest[node], run);
    }
  }
  const kept: Run[] = [];
  for (let run = heaviestAbove(fresh.length); run; run = run.above) kept.push(run);
  return kept.reverse();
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
