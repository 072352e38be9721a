import { sameEnds } from '../../src/shared/cases/note-merge.ts';
import { BLOCKS, normalizeNoteHtml, parseHtml } from './note-html.ts';

/** Splits a note into its top-level blocks. Text outside any block is wrapped in a <div>. */
export function linesOf(html: string): readonly string[] {
  const lines: Element[] = [];
  let isOpen = false;
  for (const node of [...parseHtml(html).childNodes]) {
    const isBlock = node instanceof Element && node.matches(BLOCKS);
    if (!isOpen && !isBlock) {
      if (!node.textContent?.trim()) continue; // Whitespace between blocks.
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

/** Shows the note in the editor. Unchanged lines keep their nodes, so that the caret stays where it is. */
export const showNote = (editor: HTMLElement, note: string): void =>
  syncChildren(editor, parseHtml(asShown(note)));

/** An empty note still holds an empty line, so `:empty` doesn't match it. */
export function showPlaceholder(editor: HTMLElement): void {
  const isEmpty = editor.childElementCount <= 1 && !editor.textContent && !editor.querySelector('li');
  editor.classList.toggle('is-empty', isEmpty);
}

function syncChildren(shown: Node, wanted: Node): void {
  shown.normalize(); // Typing splits text nodes.
  const [before, after] = [[...shown.childNodes], [...wanted.childNodes]];
  const [start, end] = sameEnds(before, after, (one, other) => one.isEqualNode(other));
  const removed = before.slice(start, before.length - end);
  const added = after.slice(start, after.length - end);
  const [old, fresh] = [removed[0], added[0]];
  // A list or a conclusion has all its lines in one element: compare inside that element.
  if (
    removed.length === 1 &&
    added.length === 1 &&
    old instanceof Element &&
    fresh?.cloneNode().isEqualNode(old.cloneNode())
  ) {
    syncChildren(old, fresh);
    return;
  }
  for (const node of removed) node.remove();
  for (const node of added) shown.insertBefore(node, before[before.length - end] ?? null);
}
