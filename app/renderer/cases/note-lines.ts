import { sameEnds } from '../../src/shared/cases/note-merge.ts';
import { BLOCKS, normalizeNoteHtml, parseHtml } from './note-html.ts';

/** A note's paragraphs, headings and lists. Text that stands outside of them gets a paragraph of its own. */
export function linesOf(html: string): readonly string[] {
  const lines: Element[] = [];
  let isOpen = false;
  for (const node of [...parseHtml(html).childNodes]) {
    const isBlock = node instanceof Element && node.matches(BLOCKS);
    if (!isOpen && !isBlock) {
      if (!node.textContent?.trim()) continue; // Only how the HTML is written.
      lines.push(document.createElement('div'));
    }
    if (isBlock) lines.push(node);
    else lines.at(-1)?.append(node);
    isOpen = !isBlock;
  }
  return lines.map(({ outerHTML }) => outerHTML);
}

/** The note as an editor shows it. */
export const asShown = (note: string): string =>
  linesOf(normalizeNoteHtml(note)).join('') || '<div><br></div>';

/** Puts the note into the editor. The lines that are there already stay, with the caret that may stand in them. */
export const showNote = (editor: HTMLElement, note: string): void =>
  takeChildren(editor, parseHtml(asShown(note)));

function takeChildren(shown: Node, wanted: Node): void {
  shown.normalize(); // Typing leaves a text in pieces.
  const [before, after] = [[...shown.childNodes], [...wanted.childNodes]];
  const [start, end] = sameEnds(before, after, (one, other) => one.isEqualNode(other));
  const gone = before.slice(start, before.length - end);
  const come = after.slice(start, after.length - end);
  const [old, fresh] = [gone[0], come[0]];
  // A list or a conclusion has its lines within one element.
  if (
    gone.length === 1 &&
    come.length === 1 &&
    old instanceof Element &&
    fresh?.cloneNode().isEqualNode(old.cloneNode())
  ) {
    takeChildren(old, fresh);
    return;
  }
  for (const node of gone) node.remove();
  for (const node of come) shown.insertBefore(node, before[before.length - end] ?? null);
}
