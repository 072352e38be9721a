import { sameEnds } from './same-ends.ts';

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Escapes text for HTML, including quoted attributes. Returns '' for null or undefined. */
export const escapeHtml = (value: unknown): string =>
  String(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character] as string);

const CHARACTERS: Readonly<Record<string, string>> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
  '&apos;': "'",
  '&nbsp;': ' ',
};

/** Replaces the character references that an editor writes. */
export const unescapeHtml = (html: string): string =>
  html.replace(/&(?:amp|lt|gt|quot|#39|apos|nbsp);/g, (reference) => CHARACTERS[reference] ?? reference);

const INLINE_TAG = /<\/?(?:b|em|font|i|s|span|strong|u)\b[^<>]*>/gi;
const TAG = /<\/?[a-z][^<>]*>/gi;

/** The words of a stored note or statement in one line, as they are searched and quoted. */
export const wordsOfHtml = (html: string): string =>
  unescapeHtml(html.replace(INLINE_TAG, '').replace(TAG, ' '))
    .replace(/\s\s+|[^\S ]/g, ' ') // Much faster than to replace each single blank by itself.
    .trim();

const NOT_ASCII = /[^ -~]/;

/** The form in which texts are compared: without regard to letter case and Unicode composition. */
export function searchForm(value: unknown): string {
  const text = String(value ?? '');
  if (!NOT_ASCII.test(text)) return text.toLowerCase();
  return (
    text
      .normalize('NFC')
      .toLowerCase()
      // Some capitals have two small letters: Σ has σ and ς, the Turkish I and İ have ı and i.
      .replaceAll('ς', 'σ')
      .replaceAll('ı', 'i')
      .replaceAll('i\u0307', 'i')
  );
}

/** How much of a long text an excerpt shows before the place that it is about. */
const LEAD = 40;

/** At most so many characters of the text, among them those at this place. */
export function excerptAt(text: string, place: number, length: number): string {
  if (text.length <= length) return text;
  const start = place > length / 2 ? place - LEAD : 0;
  return cut(text, start, start + length);
}

function cut(text: string, start: number, end: number): string {
  // An emoji that was cut in two would leave half a character.
  const piece = text.slice(start, end).replace(/^[\udc00-\udfff]|[\ud800-\udbff]$/g, '');
  return `${start > 0 ? '…' : ''}${piece}${end < text.length ? '…' : ''}`;
}

/** Some lines: a text that is no longer is shown and stored whole when it changes. */
const WHOLE_LENGTH = 500;

/**
 * What differs between the two texts, with some characters around it: at most so many of each. Both ends of that part have
 * changed, so what has no room is left out between them.
 */
export function excerptsOfChange(before: string, after: string, length: number): [string, string] {
  const { isLong, start, end } = compareTexts(before, after);
  const from = isLong ? Math.max(start - LEAD, 0) : 0;
  const excerpt = (text: string) => {
    const to = Math.min(isLong ? text.length - end + LEAD : text.length, text.length);
    if (to - from <= length || !before || !after) return cut(text, from, Math.min(to, from + length));
    const half = Math.floor(length / 2);
    return `${cut(text, from, from + half)} ${cut(text, to - half, to)}`;
  };
  return [excerpt(before), excerpt(after)];
}

/**
 * What differs between the two texts, for a record of the change. If there is a file path just before, it is whole: a
 * reader who may not see paths must be able to recognise it.
 */
export function partsOfChange(before: string, after: string): [string, string] {
  const { isLong, start, end } = compareTexts(before, after);
  if (!isLong) return [before, after];
  const from = Math.max(Math.min(start - LEAD, startOfPath(before, start)), 0);
  const part = (text: string) => cut(text, from, text.length - end + LEAD);
  return [part(before), part(after)];
}

/** The same for a part that has no room in its record: leaves out the middle, since both ends may have changed. */
export function shortenPart(part: string, length: number): string {
  if (part.length <= length) return part;
  const half = Math.floor(length / 2);
  const next = Math.max(startOfPath(part, part.length - half), half);
  return `${cut(part, 0, half)} ${cut(part, next, part.length)}`;
}

/** Where the path begins that stands just before this place of the text, or else the word at this place. */
function startOfPath(text: string, place: number): number {
  const nearStart = Math.max(place - WHOLE_LENGTH, 0);
  const path = text.slice(nearStart, place).search(/\S*[\\/]/);
  return startOfWord(text, path < 0 ? place : nearStart + path);
}

/** Without its beginning, "24/12" would look like the path "/12". */
const startOfWord = (text: string, place: number): number =>
  place - (/\S*$/.exec(text.slice(Math.max(place - WHOLE_LENGTH, 0), place))?.[0].length ?? 0);

/** Whether the text still says what `partsOfChange` has kept of it. */
export const holdsPart = (text: string, part: string): boolean =>
  text === part ||
  (text.length > WHOLE_LENGTH &&
    part
      .replace(/^…|…$/g, '')
      .split('… …')
      .every((piece) => text.includes(piece)));

/** Counts the same characters at the start of both texts and, of the rest, at their end. A part of a text stays long. */
function compareTexts(before: string, after: string) {
  const [start, end] = sameEnds(before, after, Object.is);
  const isLong = Math.max(before.length, after.length) > WHOLE_LENGTH || /^…|…$/.test(before);
  return { start, end, isLong };
}

const SHORT_NAME_LENGTH = 60;

/** A long file name with its start and its end, for a system dialog, which would grow beyond the screen. */
export function shortenMiddle(name: string): string {
  const characters = Array.from(name);
  if (characters.length <= SHORT_NAME_LENGTH) return name;
  const half = SHORT_NAME_LENGTH / 2;
  return `${characters.slice(0, half).join('')}…${characters.slice(1 - half).join('')}`;
}

const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

/** A size in bytes as people read it: "1023 B", "1.5 KB", "10 KB". */
export function fmtBytes(bytes: unknown): string {
  const size = Number(bytes);
  if (!(size > 0 && size < Number.POSITIVE_INFINITY)) return '0 B';
  const step = Math.min(Math.floor(Math.log2(size) / 10), SIZE_UNITS.length - 1);
  const amount = size / 1024 ** Math.max(step, 0);
  return `${step > 0 && amount < 10 ? amount.toFixed(1) : Math.round(amount)} ${SIZE_UNITS[Math.max(step, 0)]}`;
}

/** For the log of a record that may have been renamed: "Greta Talvik (was Ingrid Talvik)". */
export const withFormerName = (name: string, former: string): string =>
  name && former && name !== former ? `${name} (was ${former})` : name;

/** "SL" for "Sara Maria Lee", "SA" for "sara"; "??" for an empty name. */
export function initials(name: string): string {
  const words = name.trim().split(/\s+/);
  const letters = words.length > 1 ? `${words[0]?.[0]}${words.at(-1)?.[0]}` : words[0]?.slice(0, 2);
  return letters?.toUpperCase() || '??';
}

/** "1 file", "2 files": for nouns whose plural adds an s. */
export const countOf = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`;

/** "A, B and 3 more": at most so many of the names. */
export function listNames(names: readonly string[], most = 20): string {
  const more = names.length - most;
  return names.slice(0, most).join(', ') + (more > 0 ? ` and ${more} more` : '');
}

/** The first texts that together fit into this length, with two characters between them. */
export function takeFitting(
  texts: readonly string[],
  longest: number,
  lengthOf = (text: string): number => text.length,
): readonly string[] {
  let length = 0;
  const end = texts.findIndex((text) => {
    length += lengthOf(text) + 2;
    return length > longest;
  });
  return end < 0 ? texts : texts.slice(0, end);
}

/** Where the part occurs in the text, as near to the place as possible; -1 if nowhere. */
export function nearestIndexOf(text: string, part: string, place: number): number {
  const [before, after] = [text.lastIndexOf(part, place), text.indexOf(part, place)];
  if (before < 0 || after < 0) return Math.max(before, after);
  return place - before <= after - place ? before : after;
}
