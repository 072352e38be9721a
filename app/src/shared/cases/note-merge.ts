import { ALLOWED_TAGS } from '../note-sanitiser.ts';

/**
 * One line of a note: from a block's start or a line break to its last text. It carries its surrounding tags, so that
 * it can follow any other line.
 */
interface Line {
  readonly openBefore: readonly string[];
  readonly html: string;
  readonly openAfter: readonly string[];
}

/** A range of the original lines, and the lines that replace it. */
interface Change<Item> {
  readonly from: number;
  readonly to: number;
  readonly lines: readonly Item[];
}

type Compare<Item> = (one: Item, other: Item) => boolean;

/** Three-way merge of a note. Where both users changed the same lines, both versions are kept. */
export function mergeNotes(before: string, theirs: string, mine: string): string {
  if (theirs === before || theirs === mine) return mine;
  if (mine === before) return theirs;
  return joinLines(mergeLines(splitLines(before), splitLines(theirs), splitLines(mine), isSameLine));
}

/** The members of records that hold plain text of several lines, to which two users may have added. */
export const MERGED_FIELDS: ReadonlySet<string> = new Set(['notes', 'reviewNote', 'description']);

/** As `mergeNotes`, for plain text. */
export function mergeTexts(before: string, theirs: string, mine: string): string {
  if (theirs === before || theirs === mine) return mine;
  if (mine === before) return theirs;
  const linesOf = (text: string) => (text ? text.split('\n') : []);
  return mergeLines(linesOf(before), linesOf(theirs), linesOf(mine), Object.is).join('\n');
}

function mergeLines<Item>(
  before: readonly Item[],
  theirs: readonly Item[],
  mine: readonly Item[],
  isSame: Compare<Item>,
): readonly Item[] {
  const changes = [changeOf(before, theirs, isSame), changeOf(before, mine, isSame)];
  const [first, second] = changes.toSorted((one, other) => one.from - other.from || one.to - other.to) as [
    Change<Item>,
    Change<Item>,
  ];
  if (first.to <= second.from) {
    return [
      ...before.slice(0, first.from),
      ...first.lines,
      ...before.slice(first.to, second.from),
      ...second.lines,
      ...before.slice(second.to),
    ];
  }
  // A common prefix and suffix are kept once.
  const [start, end] = sameEnds(theirs, mine, isSame);
  return [...theirs.slice(0, theirs.length - end), ...mine.slice(start)];
}

function changeOf<Item>(
  before: readonly Item[],
  after: readonly Item[],
  isSame: Compare<Item>,
): Change<Item> {
  const [from, tail] = sameEnds(before, after, isSame);
  return { from, to: before.length - tail, lines: after.slice(from, after.length - tail) };
}

const isSameLine = (one: Line, other: Line): boolean =>
  one.html === other.html && one.openBefore.join('') === other.openBefore.join('');

/** The lengths of the common prefix and, of the rest, the common suffix. */
export function sameEnds<Item>(
  one: readonly Item[],
  other: readonly Item[],
  isSame: Compare<Item>,
): readonly [start: number, end: number] {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && isSame(one[start] as Item, other[start] as Item)) start += 1;
  let end = 0;
  while (end < shorter - start && isSame(one.at(-1 - end) as Item, other.at(-1 - end) as Item)) end += 1;
  return [start, end];
}

const TAG = /(<\/?[a-z][^<>]*>)/i;
const BLOCK = /^<\/?(?:div|p|h[1-3]|ul|ol|li)\b/i;
const BREAK = /^<br\b/i;
/** Deeper than any editor nests; bounds the work on hostile input. */
const MAX_DEPTH = 64;

const nameOf = (tag: string): string => /^<\/?([a-z\d]+)/i.exec(tag)?.[1]?.toLowerCase() ?? '';
const closeTags = (open: readonly string[]): string =>
  open
    .map((tag) => `</${nameOf(tag)}>`)
    .reverse()
    .join('');

function splitLines(note: string): readonly Line[] {
  const lines: { -readonly [Member in keyof Line]: Line[Member] }[] = [];
  let line: (typeof lines)[number] | undefined;
  let open: readonly string[] = [];
  /** Text outside of all blocks gets one of its own, as it does in an editor. */
  let isLoose = false;
  for (const piece of note.split(TAG)) {
    const name = nameOf(piece);
    const isTag = ALLOWED_TAGS.has(name) && name !== 'br';
    if (isTag && piece.startsWith('</')) {
      const depth = open.findLastIndex((tag) => nameOf(tag) === name);
      if (depth >= 0) open = open.slice(0, depth);
      if (BLOCK.test(piece)) line = undefined;
      continue;
    }
    if (!piece || (!line && !piece.trim())) continue;
    const isBlock = BLOCK.test(piece);
    if (isBlock && isLoose) [open, isLoose] = [open.slice(1), false];
    if (!line || isBlock || BREAK.test(piece)) {
      line = { openBefore: open, html: '', openAfter: open };
      lines.push(line);
      if (!isBlock && !open.length) [line.html, open, isLoose] = ['<div>', ['<div>'], true];
    }
    line.html += closeTags(line.openAfter.slice(open.length)) + piece;
    if (isTag && open.length < MAX_DEPTH) open = [...open, piece];
    line.openAfter = open;
  }
  return lines;
}

function joinLines(lines: readonly Line[]): string {
  let note = '';
  let open: readonly string[] = [];
  for (const { openBefore, html, openAfter } of lines) {
    const [shared] = sameEnds(open, openBefore, (one, other) => one === other);
    const [closed, opened] = [open.slice(shared), openBefore.slice(shared)];
    const isApart = BREAK.test(html) || [...closed, ...opened, html].some((tag) => BLOCK.test(tag));
    note += closeTags(closed) + opened.join('') + (isApart ? '' : '<br>') + html;
    open = openAfter;
  }
  return note + closeTags(open);
}
