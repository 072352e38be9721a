import { type ComparedLine, isSame, matchLines } from '../match-lines.ts';
import { type MutationWarning, mutationWarning } from '../mutation-result.ts';
import { ALLOWED_TAGS } from '../note-sanitiser.ts';
import { sameEnds } from '../same-ends.ts';

/** For the answers of channels that merge. */
export interface MergeOutcome {
  /** Whether both users have changed the same line, so that it now stands in the text twice. */
  readonly hasConflict: boolean;
}

export interface MergedText extends MergeOutcome {
  readonly text: string;
}

/** What became of the fields of a record that two users have changed. */
export interface MergedFields extends MergeOutcome {
  /** The stored texts that hold what both have written. */
  readonly merged: Readonly<Record<string, string>>;
}

/** Whoever saved second is told this each time. */
export const BOTH_KEPT =
  'Another user has changed the same lines as you. Both versions are kept, one below the other. Remove what is not needed.';

export const mergeWarnings = ({ hasConflict }: MergeOutcome): readonly MutationWarning[] =>
  hasConflict ? [mutationWarning('both_kept', BOTH_KEPT)] : [];

/** Three-way merge of a note, line by line. Where both users changed the same line, both versions are kept. */
export function reconcileNotes(before: string, theirs: string, mine: string): MergedText {
  const tags: Tags = new Map();
  return reconcile([before, theirs, mine], (note) => splitNote(note, tags), joinNote);
}

/** As `reconcileNotes`, for plain text. */
export const reconcileTexts = (before: string, theirs: string, mine: string): MergedText =>
  reconcile([before, theirs, mine], splitText, (lines) => lines.map(({ text }) => text).join('\n'));

/** The members of records that hold plain text of several lines, to which two users may have added. */
export const MERGED_FIELDS: ReadonlySet<string> = new Set(['notes', 'reviewNote', 'description']);

interface Line extends ComparedLine {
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
  let originals: ReadonlySet<string> | undefined;
  /** A long line that stood elsewhere was pasted: it is no other version of the line whose place it takes. */
  const isTyped = (line: Kind) => {
    if (!isLong(line)) return true;
    originals ??= new Set(before.map(({ key }) => key));
    return !originals.has(line.key);
  };
  const typedAt = (version: Version<Kind>, place: number) => writtenAt(version, place).filter(isTyped);
  const lines: Kind[] = [];
  let hasConflict = false;
  /** Whether both have removed the text above. Two who write in the same empty line have changed none. */
  let isRewritten = false;
  for (let place = 0; place <= before.length; place++) {
    const [added, alsoAdded] = [theirs.added.get(place) ?? [], mine.added.get(place) ?? []];
    // What both have added is kept once.
    const [start, end] = sameEnds(added, alsoAdded, isSame);
    lines.push(...added.slice(0, added.length - end), ...alsoAdded.slice(start));
    hasConflict ||=
      isRewritten && [added, alsoAdded].every((one) => one.slice(start, one.length - end).some(isTyped));
    const original = before[place];
    if (!original) break;
    const [theirLine, myLine] = [theirs.lines[place], mine.lines[place]];
    lines.push(...mergeLine(original, theirLine, myLine));
    const isKeptByOne = theirLine?.key === original.key || myLine?.key === original.key;
    hasConflict ||=
      !isKeptByOne && !original.isBlank && areDifferent(typedAt(theirs, place), typedAt(mine, place));
    isRewritten = !theirLine && !myLine && (isRewritten || !original.isBlank);
  }
  return { lines, hasConflict };
}

/** Whether both have written something, and none of it is the same. */
function areDifferent(one: readonly Line[], other: readonly Line[]): boolean {
  const keys = new Set(one.map(({ key }) => key));
  return keys.size > 0 && other.length > 0 && !other.some(({ key }) => keys.has(key));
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

/**
 * Whoever moves a line doesn't bring it back after the other has struck it out, or changed it. Where it may have been
 * typed again instead, both versions of a changed line are kept.
 */
function withoutStruckOut<Kind extends Line>(
  before: readonly Kind[],
  theirs: Version<Kind>,
  mine: Version<Kind>,
): readonly [Version<Kind>, Version<Kind>] {
  const [movedByThem, movedByMe] = [movedLines(before, theirs), movedLines(before, mine)];
  const struckOut = (moved: Moved, other: Version<Kind>) => {
    const isKept = ([key, { place, mayBeTyped }]: readonly [string, MovedLine]) =>
      other.lines[place]?.key === key || (mayBeTyped && writtenAt(other, place).length > 0);
    return new Set([...moved].filter((line) => !isKept(line)).map(([key]) => key));
  };
  // A line that both have moved stands where they have put it.
  for (const [key, line] of movedByMe) if (movedByThem.delete(key)) line.mayBeTyped = false;
  return [without(theirs, struckOut(movedByThem, mine)), without(mine, struckOut(movedByMe, theirs))];
}

interface MovedLine {
  readonly place: number;
  /** Whether its user may have corrected it, and typed the same again elsewhere. */
  mayBeTyped: boolean;
}
type Moved = Map<string, MovedLine>;

/** A longer line that stands elsewhere now was cut and pasted, not typed again. */
const MOST_LETTERS_RETYPED = 40;
const isLong = ({ text }: Line): boolean => text.length > MOST_LETTERS_RETYPED;

/**
 * The lines that stand elsewhere now. Lines that are repeated can't be told apart. A short answer with something new
 * written in its place was corrected, and its user has given the same answer again elsewhere. Two answers that have
 * changed places were swapped, or both corrected.
 */
function movedLines<Kind extends Line>(before: readonly Kind[], version: Version<Kind>): Moved {
  const { lines, added } = version;
  const changed = lines.filter((line, place) => line && line.key !== before[place]?.key).filter(isThere);
  const written = new Set<string>();
  const repeated = new Set<string>();
  for (const { key } of [...[...added.values()].flat(), ...changed]) {
    if (written.has(key)) repeated.add(key);
    written.add(key);
  }
  const moved: Moved = new Map();
  if (!written.size) return moved;
  const places = new Map<string, number>();
  for (const [place, { key, isBlank }] of before.entries()) {
    if (isBlank || !written.has(key)) continue;
    if (places.has(key) || lines[place]?.key === key) repeated.add(key);
    places.set(key, place);
  }
  for (const key of repeated) places.delete(key);
  const isAt = (key: string, place: number | undefined) =>
    place !== undefined && writtenAt(version, place).some((line) => line.key === key);
  for (const [key, place] of places) {
    const inItsPlace = writtenAt(version, place);
    const isSwapped = inItsPlace.some((line) => isAt(key, places.get(line.key)));
    const isShort = !isLong(before[place] as Kind);
    if (isShort && inItsPlace.length && !isSwapped) continue;
    moved.set(key, { place, mayBeTyped: isShort && isSwapped });
  }
  return moved;
}

/** What stands in place of an original line. */
function writtenAt<Kind extends Line>({ lines, added }: Version<Kind>, place: number): readonly Kind[] {
  const line = lines[place];
  return (line ? [line] : (added.get(place + 1) ?? [])).filter(({ isBlank }) => !isBlank);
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
  const added = new Map<number, readonly Kind[]>();
  let next = 0;
  const takeUpTo = (match: number, place: number) => {
    if (match > next) added.set(place, after.slice(next, match));
    next = match + 1;
    return after[match];
  };
  const lines = matchLines(before, after).map((match, place) =>
    match === undefined ? undefined : takeUpTo(match, place),
  );
  takeUpTo(after.length, before.length);
  return { lines, added };
}

const TAG = /(<\/?[a-z][^<>]*>)/i;
const BLOCKS: ReadonlySet<string> = new Set(['div', 'p', 'h1', 'h2', 'h3', 'ul', 'ol', 'li']);
const NO_TEXT = /^(?:<[^<>]*>|&nbsp;|\s)*$/;
/** A break before the end of a block only gives an empty line its height. */
const FILLER = /<br[^<>]*>(?=(?:<\/(?!div|p>|h[1-3]|ul|ol|li)[a-z]+>)*<\/(?:div|p|h[1-3]|li)>)/gi;
/** Deeper than any editor nests; bounds the work on hostile input. */
const MAX_DEPTH = 64;

/** An open tag together with those around it: there is one object for each combination. */
interface Tag {
  readonly id: number;
  readonly html: string;
  readonly name: string;
}
/** The open tags by the last one and the id of the one before. */
type Tags = Map<string, readonly Tag[]>;

/**
 * One line of a note: from a block's start or a line break to its last text. It carries its surrounding tags, so that
 * it can follow any other line.
 */
interface NoteLine extends Line {
  readonly open: readonly Tag[];
  readonly openAfter: readonly Tag[];
}

const nameOf = (tag: string): string => /^<\/?([a-z\d]+)/i.exec(tag)?.[1]?.toLowerCase() ?? '';
const isBlock = ({ name }: Tag): boolean => BLOCKS.has(name);
const closeTags = (open: readonly Tag[]): string => open.reduce((html, { name }) => `</${name}>${html}`, '');

function splitNote(note: string, tags: Tags): readonly NoteLine[] {
  const lines: { -readonly [Member in keyof NoteLine]: NoteLine[Member] }[] = [];
  let line: (typeof lines)[number] | undefined;
  let open: readonly Tag[] = [];
  /** Text outside of all blocks gets one of its own, as it does in an editor. */
  let isLoose = false;
  const openTag = (outer: readonly Tag[], html: string): readonly Tag[] => {
    if (outer.length === MAX_DEPTH) return outer;
    const path = `${outer.at(-1)?.id ?? ''} ${html}`;
    const known = tags.get(path);
    if (known) return known;
    const opened = [...outer, { id: tags.size, html, name: nameOf(html) }];
    tags.set(path, opened);
    return opened;
  };
  for (const [place, piece] of note.replace(FILLER, '').split(TAG).entries()) {
    const name = place % 2 ? nameOf(piece) : '';
    const [isBreak, startsBlock] = [name === 'br', BLOCKS.has(name)];
    const isTag = ALLOWED_TAGS.has(name) && !isBreak;
    if (isTag && piece.startsWith('</')) {
      const depth = open.findLastIndex((tag) => tag.name === name);
      if (depth >= 0) open = open.slice(0, depth);
      if (startsBlock) line = undefined;
      continue;
    }
    if (!piece || (!line && !piece.trim())) continue;
    if (startsBlock && isLoose) {
      if (open.length > 1 && NO_TEXT.test(line?.text ?? '')) lines.pop(); // Only formatting around the block.
      open = open.slice(1).reduce((outer, { html }) => openTag(outer, html), [] as readonly Tag[]);
      isLoose = false;
    }
    if (!line || startsBlock || isBreak) {
      const depth = open.length;
      if (startsBlock) open = openTag(open, piece);
      else if (!depth) [open, isLoose] = [openTag(open, '<div>'), true];
      line = { key: '', text: '', isBlank: true, depth, open, openAfter: open };
      lines.push(line);
      if (startsBlock || isBreak) continue;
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
  const close = (tags: readonly Tag[]) => (isEmpty && tags.some(isBlock) ? '<br>' : '') + closeTags(tags);
  for (const { open: wanted, depth, text, isBlank, openAfter } of lines) {
    const [same] = sameEnds(open, wanted, Object.is);
    const shared = Math.min(same, depth);
    const [closed, opened] = [open.slice(shared), wanted.slice(shared)];
    const isApart = closed.some(isBlock) || opened.some(isBlock);
    note += close(closed) + opened.map(({ html }) => html).join('') + (isApart ? '' : '<br>') + text;
    open = openAfter;
    isEmpty = isBlank && !['ul', 'ol'].includes(wanted.findLast(isBlock)?.name ?? '');
  }
  return note + close(open);
}
