import { diffIndices } from 'node-diff3';
import { ALLOWED_TAGS } from '../note-sanitiser.ts';

/** For the answers of channels that merge. */
export interface MergeOutcome {
  /** Whether both users have changed the same line, so that it now stands in the text twice. */
  readonly hasConflict: boolean;
}

export interface MergedText extends MergeOutcome {
  readonly text: string;
}

/** Three-way merge of a note, line by line. Where both users changed the same line, both versions are kept. */
export function reconcileNotes(before: string, theirs: string, mine: string): MergedText {
  const tags: TagIds = new Map();
  return reconcile([before, theirs, mine], (note) => splitNote(note, tags), joinNote);
}

/** As `reconcileNotes`, for plain text. */
export const reconcileTexts = (before: string, theirs: string, mine: string): MergedText =>
  reconcile([before, theirs, mine], splitText, (lines) => lines.map(({ text }) => text).join('\n'));

export const mergeNotes = (before: string, theirs: string, mine: string): string =>
  reconcileNotes(before, theirs, mine).text;
export const mergeTexts = (before: string, theirs: string, mine: string): string =>
  reconcileTexts(before, theirs, mine).text;

/** The members of records that hold plain text of several lines, to which two users may have added. */
export const MERGED_FIELDS: ReadonlySet<string> = new Set(['notes', 'reviewNote', 'description']);

interface Line {
  /** Lines with the same key read the same. */
  readonly key: string;
  readonly text: string;
  readonly isBlank: boolean;
  /** How many of the tags around a note's line are opened before the line begins. */
  readonly depth: number;
}

const splitText = (text: string): readonly Line[] =>
  text ? text.split('\n').map((line) => ({ key: line, text: line, isBlank: !line.trim(), depth: 0 })) : [];

function reconcile<Kind extends Line>(
  [before, theirs, mine]: readonly [before: string, theirs: string, mine: string],
  split: (text: string) => readonly Kind[],
  join: (lines: readonly Kind[]) => string,
): MergedText {
  if (theirs === before || theirs === mine) return { text: mine, hasConflict: false };
  if (mine === before) return { text: theirs, hasConflict: false };
  const { lines, hasConflict } = mergeLines(split(before), split(theirs), split(mine));
  return { text: join(lines), hasConflict };
}

/** What one user has made of the original lines. */
interface Version<Kind> {
  /** For each original line what stands in its place; nothing if it was removed. */
  readonly lines: readonly (Kind | undefined)[];
  /** New lines, by the original line that they stand above. */
  readonly added: ReadonlyMap<number, readonly Kind[]>;
}

function mergeLines<Kind extends Line>(
  before: readonly Kind[],
  ...versions: readonly [theirs: readonly Kind[], mine: readonly Kind[]]
): { readonly lines: readonly Kind[]; readonly hasConflict: boolean } {
  const [theirs, mine] = withoutStruckOut(
    before,
    versionOf(before, versions[0]),
    versionOf(before, versions[1]),
  );
  const lines: Kind[] = [];
  let hasConflict = false;
  for (let place = 0; place <= before.length; place++) {
    const [added, alsoAdded] = [theirs.added.get(place) ?? [], mine.added.get(place) ?? []];
    // What both have added is kept once.
    const [start, end] = sameEnds(added, alsoAdded, isSame);
    lines.push(...added.slice(0, added.length - end), ...alsoAdded.slice(start));
    const original = before[place];
    if (!original) break;
    const kept = mergeLine(original, theirs.lines[place], mine.lines[place]);
    lines.push(...kept);
    hasConflict ||= kept.length > 1;
  }
  return { lines, hasConflict };
}

function mergeLine<Kind extends Line>(
  original: Kind,
  theirs: Kind | undefined,
  mine: Kind | undefined,
): readonly Kind[] {
  const changed = [theirs, mine].filter((line) => line?.key !== original.key);
  if (!changed.length) return [theirs?.depth === original.depth ? mine : theirs].filter(isThere);
  const written = changed.filter(isThere);
  if (changed.length === 1) return written;
  // What one has removed or emptied, and the other has written anew, stays.
  const [one, other] = written.toSorted((a, b) => Number(a.isBlank) - Number(b.isBlank));
  if (!one) return [];
  return other && !other.isBlank && !isSame(one, other) ? written : [one];
}

const isThere = <Kind>(line: Kind | undefined): line is Kind => line !== undefined;
const isSame = (one: Line, other: Line): boolean => one.key === other.key;

/** Whoever moves a line doesn't bring it back after the other has struck it out, or changed it. */
function withoutStruckOut<Kind extends Line>(
  before: readonly Kind[],
  theirs: Version<Kind>,
  mine: Version<Kind>,
): readonly [Version<Kind>, Version<Kind>] {
  const [movedByThem, movedByMe] = [movedLines(before, theirs), movedLines(before, mine)];
  const isChanged = ({ lines }: Version<Kind>, place: number) => lines[place]?.key !== before[place]?.key;
  const struckOut = (moved: Moved, other: Version<Kind>) =>
    new Set([...moved].filter(([, place]) => isChanged(other, place)).map(([key]) => key));
  // A line that both have moved stands where they have put it.
  for (const key of movedByMe.keys()) movedByThem.delete(key);
  return [without(theirs, struckOut(movedByThem, mine)), without(mine, struckOut(movedByMe, theirs))];
}

type Moved = Map<string, number>;

/** The places of lines that stand elsewhere now. Lines that are repeated can't be told apart. */
function movedLines<Kind extends Line>(before: readonly Kind[], { lines, added }: Version<Kind>): Moved {
  const changed = lines.filter((line, place) => line && line.key !== before[place]?.key).filter(isThere);
  const written = new Set([...[...added.values()].flat(), ...changed].map(({ key }) => key));
  const places = new Map<string, number>();
  if (!written.size) return places;
  const repeated = new Set<string>();
  for (const [place, { key, isBlank }] of before.entries()) {
    if (isBlank || !written.has(key)) continue;
    if (places.has(key) || lines[place]?.key === key) repeated.add(key);
    places.set(key, place);
  }
  for (const key of repeated) places.delete(key);
  return places;
}

function without<Kind extends Line>(version: Version<Kind>, keys: ReadonlySet<string>): Version<Kind> {
  if (!keys.size) return version;
  const isKept = (line: Kind | undefined) => !line || !keys.has(line.key);
  return {
    lines: version.lines.map((line) => (isKept(line) ? line : undefined)),
    added: new Map([...version.added].map(([place, lines]) => [place, lines.filter(isKept)])),
  };
}

function versionOf<Kind extends Line>(before: readonly Kind[], after: readonly Kind[]): Version<Kind> {
  const lines: (Kind | undefined)[] = [];
  const added = new Map<number, readonly Kind[]>();
  const add = (place: number, fresh: readonly Kind[]) => fresh.length && added.set(place, fresh);
  let next = 0;
  const keepUpTo = (place: number) => {
    while (lines.length < place) lines.push(after[next++]);
  };
  for (const { buffer1, buffer2 } of diffIndices(...anchorsOf(before, after))) {
    const [[from, removed], [start, written]] = [buffer1, buffer2];
    keepUpTo(from);
    const fresh = after.slice(start, start + written);
    let done = 0;
    for (const match of pairLines(before.slice(from, from + removed), fresh)) {
      if (match !== undefined) {
        add(lines.length, fresh.slice(done, match));
        done = match + 1;
      }
      lines.push(match === undefined ? undefined : fresh[match]);
    }
    add(lines.length, fresh.slice(done));
    next = start + written;
  }
  keepUpTo(before.length);
  return { lines, added };
}

/**
 * What to find each line by. Blank and other repeated lines are known by the last unique line above them. Found by
 * themselves, they would let a line between them count as moved; and thousands of them would take seconds.
 */
function anchorsOf(...texts: readonly [readonly Line[], readonly Line[]]): [string[], string[]] {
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
const MOST_PAIRS = 2500;

/**
 * For each replaced line the new one that it has become: in their order, those that have most in common. Lines that have
 * nothing in common are different lines.
 */
function pairLines(old: readonly Line[], fresh: readonly Line[]): readonly (number | undefined)[] {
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
  const asPair = (row: number, column: number) => {
    const common = likeness(old[start + row] as Line, fresh[start + column] as Line);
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
const MOST_LETTERS = 20;

/** How many letters two lines have in common at their beginning and their end. */
function likeness({ text: one, key }: Line, { text: other, key: otherKey }: Line): number {
  if (key === otherKey) return 1 + Math.min(one.length, MOST_LETTERS);
  const most = Math.min(one.length, other.length, MOST_LETTERS);
  let [start, end] = [0, 0];
  while (start < most && one.charCodeAt(start) === other.charCodeAt(start)) start += 1;
  const [last, otherLast] = [one.length - 1, other.length - 1];
  while (end < most - start && one.charCodeAt(last - end) === other.charCodeAt(otherLast - end)) end += 1;
  return start + end;
}

/** The lengths of the common prefix and, of the rest, the common suffix. */
export function sameEnds<Item>(
  one: ArrayLike<Item>,
  other: ArrayLike<Item>,
  isEqual: (one: Item, other: Item) => boolean,
): readonly [start: number, end: number] {
  const shorter = Math.min(one.length, other.length);
  let start = 0;
  while (start < shorter && isEqual(one[start] as Item, other[start] as Item)) start += 1;
  const [last, otherLast] = [one.length - 1, other.length - 1];
  let end = 0;
  while (end < shorter - start && isEqual(one[last - end] as Item, other[otherLast - end] as Item)) end += 1;
  return [start, end];
}

const TAG = /(<\/?[a-z][^<>]*>)/i;
const BLOCK = /^<\/?(?:div|p|h[1-3]|ul|ol|li)\b/i;
const BREAK = /^<br\b/i;
const NO_TEXT = /^(?:<[^<>]*>|&nbsp;|\s)*$/;
/** A break before the end of a block only gives an empty line its height. */
const FILLER = /<br[^<>]*>(?=(?:<\/(?!div|p>|h[1-3]|ul|ol|li)[a-z]+>)*<\/(?:div|p|h[1-3]|li)>)/gi;
/** Deeper than any editor nests; bounds the work on hostile input. */
const MAX_DEPTH = 64;

/** An open tag. Those with the same id have the same tags around them, too. */
interface Tag {
  readonly html: string;
  readonly id: number;
}
type TagIds = Map<string, number>;

/**
 * One line of a note: from a block's start or a line break to its last text. It carries its surrounding tags, so that
 * it can follow any other line.
 */
interface NoteLine extends Line {
  readonly open: readonly Tag[];
  readonly openAfter: readonly Tag[];
}

const nameOf = (tag: string): string => /^<\/?([a-z\d]+)/i.exec(tag)?.[1]?.toLowerCase() ?? '';
const closeTags = (open: readonly Tag[]): string =>
  open
    .map(({ html }) => `</${nameOf(html)}>`)
    .reverse()
    .join('');

function splitNote(note: string, ids: TagIds): readonly NoteLine[] {
  const lines: { -readonly [Member in keyof NoteLine]: NoteLine[Member] }[] = [];
  let line: (typeof lines)[number] | undefined;
  let open: readonly Tag[] = [];
  /** Text outside of all blocks gets one of its own, as it does in an editor. */
  let isLoose = false;
  const openTag = (outer: readonly Tag[], html: string): readonly Tag[] => {
    if (outer.length === MAX_DEPTH) return outer;
    const path = `${outer.at(-1)?.id ?? ''} ${html}`;
    const id = ids.get(path) ?? ids.size;
    ids.set(path, id);
    return [...outer, { html, id }];
  };
  for (const piece of note.replace(FILLER, '').split(TAG)) {
    const name = nameOf(piece);
    const isTag = ALLOWED_TAGS.has(name) && name !== 'br';
    if (isTag && piece.startsWith('</')) {
      const depth = open.findLastIndex((tag) => nameOf(tag.html) === name);
      if (depth >= 0) open = open.slice(0, depth);
      if (BLOCK.test(piece)) line = undefined;
      continue;
    }
    if (!piece || (!line && !piece.trim())) continue;
    const isBlock = BLOCK.test(piece);
    if (isBlock && isLoose) {
      if (open.length > 1 && NO_TEXT.test(line?.text ?? '')) lines.pop(); // Only formatting around the block.
      open = open.slice(1).reduce((outer, { html }) => openTag(outer, html), [] as readonly Tag[]);
      isLoose = false;
    }
    if (!line || isBlock || BREAK.test(piece)) {
      const depth = open.length;
      if (isBlock) open = openTag(open, piece);
      else if (!depth) [open, isLoose] = [openTag(open, '<div>'), true];
      line = { key: '', text: '', isBlank: true, depth, open, openAfter: open };
      lines.push(line);
      if (isBlock || BREAK.test(piece)) continue;
    }
    line.text += closeTags(line.openAfter.slice(open.length)) + piece;
    if (isTag) open = openTag(open, piece);
    line.openAfter = open;
  }
  for (const one of lines) {
    one.key = `${one.open.at(-1)?.id} ${one.text}`;
    one.isBlank = NO_TEXT.test(one.text);
  }
  return lines;
}

function joinNote(lines: readonly NoteLine[]): string {
  let note = '';
  let open: readonly Tag[] = [];
  let isEmpty = false;
  const isBlock = ({ html }: Tag) => BLOCK.test(html);
  const close = (tags: readonly Tag[]) => (isEmpty && tags.some(isBlock) ? '<br>' : '') + closeTags(tags);
  for (const { open: wanted, depth, text, isBlank, openAfter } of lines) {
    const [same] = sameEnds(open, wanted, (one, other) => one.id === other.id);
    const shared = Math.min(same, depth);
    const [closed, opened] = [open.slice(shared), wanted.slice(shared)];
    const isApart = [...closed, ...opened].some(isBlock);
    note += close(closed) + opened.map(({ html }) => html).join('') + (isApart ? '' : '<br>') + text;
    open = openAfter;
    isEmpty = isBlank && !/^<[uo]l\b/i.test(wanted.findLast(isBlock)?.html ?? '');
  }
  return note + close(open);
}
