import { sameEnds } from '../../src/shared/cases/note-merge.ts';
import { nearestIndexOf } from '../../src/shared/text.ts';

/** Changes only the part of a field's text that differs, and leaves the caret or the selection in its user's own words. */
export function replaceText(field: HTMLTextAreaElement | HTMLInputElement, text: string): void {
  const before = field.value;
  if (before === text) return;
  const { selectionStart, selectionEnd, selectionDirection } = field;
  const [start, end] = sameEnds(before.split(''), text.split(''), Object.is);
  field.setRangeText(text.slice(start, text.length - end), start, before.length - end);
  const [from, to] = [selectionStart, selectionEnd].map((caret) => caretAfter(before, text, caret ?? 0));
  field.setSelectionRange(from ?? 0, to ?? 0, selectionDirection ?? 'none');
}

/** Where a caret stands once the text has been replaced. Where there were changes on both sides, its line is looked for. */
export function caretAfter(before: string, text: string, caret: number): number {
  const [start, end] = sameEnds(before.split(''), text.split(''), Object.is);
  if (caret <= start) return caret;
  if (caret >= before.length - end) return caret + text.length - before.length;
  const lineStart = before.lastIndexOf('\n', caret - 1) + 1;
  const [line] = before.slice(lineStart).split('\n', 1);
  const place = nearestIndexOf(`\n${text}\n`, `\n${line}\n`, lineStart);
  return place < 0 ? start : place + caret - lineStart;
}
