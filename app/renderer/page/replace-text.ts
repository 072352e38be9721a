import { sameEnds } from '../../src/shared/cases/note-merge.ts';

/** Changes only the part of a field's text that differs, so that the caret stays where it is in the text. */
export function replaceText(field: HTMLTextAreaElement | HTMLInputElement, text: string): void {
  const [start, end] = sameEnds(field.value.split(''), text.split(''), Object.is);
  field.setRangeText(text.slice(start, text.length - end), start, field.value.length - end, 'preserve');
}
