import { matchLines } from '../../src/shared/match-lines.ts';
import { sameEnds } from '../../src/shared/same-ends.ts';

/** Changes only the part of a field's text that differs, and leaves the caret or the selection in its user's own words. */
export function replaceText(field: HTMLTextAreaElement | HTMLInputElement, text: string): void {
  const before = field.value;
  if (before === text) return;
  const { selectionStart, selectionEnd, selectionDirection } = field;
  const [start, end] = sameEnds(before, text, Object.is);
  field.setRangeText(text.slice(start, text.length - end), start, before.length - end);
  const from = caretAfter(before, text, selectionStart ?? 0, selectionStart !== selectionEnd);
  const to = caretAfter(before, text, selectionEnd ?? 0);
  field.setSelectionRange(from, Math.max(from, to), selectionDirection ?? 'none');
}

/** Each piece begins with its blank, so that a caret at the start of a line is in that line, and one behind a word in that word. */
const [LINES, WORDS] = [/(?=\n)/, /(?=\s)/];

/**
 * Where a caret stands once the text has been replaced: in the same line, behind the same word. The start of a selection
 * stays before its first letter.
 */
export const caretAfter = (before: string, text: string, caret: number, isStart = false): number =>
  placeIn([`\n${before}`, `\n${text}`], caret + 1, isStart, [LINES, WORDS]) - 1;

function placeIn(
  [before, text]: readonly [before: string, text: string],
  caret: number,
  isStart: boolean,
  [pieces, ...finer]: readonly RegExp[],
): number {
  if (before === text) return caret;
  if (!pieces) return placeInWord(before, text, caret, isStart);
  const [old, fresh] = [before.split(pieces), text.split(pieces)];
  const matches = matchLines(old.map(asLine), fresh.map(asLine));
  let [index, from] = [0, 0];
  for (const { length } of old.slice(0, -1)) {
    if (caret < from + length || (caret === from + length && !isStart)) break;
    index += 1;
    from += length;
  }
  const startOf = (place: number) => fresh.slice(0, place).join('').length;
  const match = matches[index];
  if (match !== undefined) {
    const pair = [old[index] ?? '', fresh[match] ?? ''] as const;
    return startOf(match) + placeIn(pair, caret - from, isStart, finer);
  }
  const place = startOf((matches.slice(0, index).findLast((one) => one !== undefined) ?? -1) + 1);
  return text[place] === '\n' ? place + 1 : place;
}

function asLine(piece: string) {
  const text = piece.trim();
  return { key: text, text, isBlank: !text };
}

function placeInWord(before: string, text: string, caret: number, isStart: boolean): number {
  const [start, end] = sameEnds(before, text, Object.is);
  const isAfter = caret >= before.length - end;
  if (caret <= start && !(isStart && isAfter)) return caret;
  return isAfter ? caret + text.length - before.length : start;
}
