import { isSame, matchLines } from '../../src/shared/match-lines.ts';
import { pointAt } from '../page/keep-selection.ts';
import { caretAfter } from '../page/replace-text.ts';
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

/**
 * Shows the note in the editor. Lines that it had before keep their nodes: the caret and a selection stay in their words, and
 * typing can be undone. Of a changed line, only what differs is replaced.
 */
export function showNote(editor: HTMLElement, note: string): void {
  const selection = getSelection();
  // Otherwise, setting the selection would take the focus from a button.
  const hasCaret = document.activeElement === editor && editor.contains(selection?.focusNode ?? null);
  const ends = selection && hasCaret && note ? endsOf(selection) : [];
  syncChildren(editor, parseHtml(asShown(note)), ends);
  if (!selection || !ends.length) return;
  // Also if it hasn't moved: the browser would type into another line once an empty one has a new neighbour.
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const [anchor, focus] = ends;
  selection.setBaseAndExtent(
    ...(anchor?.moved ?? ([anchorNode ?? editor, anchorOffset] as const)),
    ...(focus?.moved ?? ([focusNode ?? editor, focusOffset] as const)),
  );
}

/** An empty note still holds an empty line, so `:empty` doesn't match it. */
export function showPlaceholder(editor: HTMLElement): void {
  const isEmpty = editor.childElementCount <= 1 && !editor.textContent && !editor.querySelector('li');
  editor.classList.toggle('is-empty', isEmpty);
}

/** An end of the selection. If its text is replaced, `moved` is where it goes. */
interface End {
  node: Node | null;
  offset: number;
  /** The break of the empty line that it is in. */
  readonly emptyLine: Node | undefined;
  readonly isStart: boolean;
  moved?: readonly [node: Node, offset: number];
}

function endsOf(selection: Selection): readonly End[] {
  const { startContainer, startOffset, collapsed } = selection.getRangeAt(0);
  const endAt = (node: Node | null, offset: number): End => {
    const isStart = !collapsed && node === startContainer && offset === startOffset;
    const next = node?.childNodes[offset];
    return { node, offset, isStart, emptyLine: next?.nodeName === 'BR' ? next : undefined };
  };
  return [
    endAt(selection.anchorNode, selection.anchorOffset),
    endAt(selection.focusNode, selection.focusOffset),
  ];
}

function syncChildren(shown: Node, wanted: Node, ends: readonly End[]): void {
  joinTexts(shown, ends);
  const [before, after] = [[...shown.childNodes], [...wanted.childNodes]];
  const gone: ChildNode[] = [];
  let next = 0;
  for (const [place, match] of matchNodes(before, after).entries()) {
    const node = before[place] as ChildNode;
    const fresh = match === undefined ? undefined : after[match];
    if (match === undefined || !fresh) {
      gone.push(node);
      continue;
    }
    const added = after.slice(next, match);
    for (const one of added) shown.insertBefore(one, node);
    if (added[0] instanceof Text && ends.length && ends.every(({ emptyLine }) => emptyLine === node)) {
      keepEmptyLine(added[0], ends);
    }
    next = match + 1;
    if (isSame(asLine(node), asLine(fresh))) continue;
    const isSameElement = node.cloneNode().isEqualNode(fresh.cloneNode());
    if (node instanceof Text && fresh instanceof Text) changeText(node, fresh, ends);
    else if (isSameElement && !isFormatted(node) && !isFormatted(fresh)) syncChildren(node, fresh, ends);
    else replaceNode(node, fresh, ends);
  }
  for (const added of after.slice(next)) shown.appendChild(added);
  for (const node of gone) removeLine(node, ends);
}

/**
 * Typing, and a colleague's words, can split a line's text into several nodes. They are joined only when the line changes:
 * what was typed into a node that is gone can't be undone.
 */
function joinTexts(line: Node, ends: readonly End[]): void {
  for (const text of [...line.childNodes]) {
    const before = text.previousSibling;
    if (!(text instanceof Text && before instanceof Text)) continue;
    for (const end of ends) {
      if (end.node !== text) continue;
      Object.assign(end, { node: before, offset: before.length + end.offset });
      end.moved = [before, end.offset];
    }
    before.appendData(text.data);
    text.remove();
  }
}

/** For each node the place of the one that it has become. */
function matchNodes(before: readonly Node[], after: readonly Node[]): readonly (number | undefined)[] {
  const matches = [...matchLines(before.map(asLine), after.map(asLine))];
  const gone = matches.indexOf(undefined);
  if (gone < 0 || matches.includes(undefined, gone + 1)) return matches;
  const match = (matches[gone - 1] ?? -1) + 1;
  const isOnly = match + 1 === (matches[gone + 1] ?? after.length);
  const [old, fresh] = [before[gone], after[match]];
  // A list or a conclusion has all its lines in one element, which stays even if they have little in common with the old ones.
  const isOneLine = isPlainLine(old) && isPlainLine(fresh);
  if (isOnly && !isOneLine && old?.textContent && fresh?.textContent) matches[gone] = match;
  return matches;
}

function asLine(node: Node) {
  const markup = node instanceof Element ? node.outerHTML : '';
  const text = markup ? markup.replace(/<[^>]*>/g, ' ').trim() : (node.textContent ?? '');
  return { key: markup || `text ${text}`, text, isBlank: !text.trim() };
}

/** Its text is spread over several elements, so that a caret is found only in the whole line. */
const isFormatted = (node: Node): boolean => isPlainLine(node) && (node as Element).childElementCount > 0;

/** Whether it is one line. An empty one holds a break. */
const isPlainLine = (node: Node | undefined): boolean =>
  node instanceof Element &&
  node.matches(BLOCKS) &&
  !node.querySelector(BLOCKS) &&
  !(node.textContent && node.querySelector('br'));

/** A line that a colleague has removed stays as an empty one while the caret is in it, or its user would type into another. */
function removeLine(node: ChildNode, ends: readonly End[]): void {
  const isTyping = ends.length > 0 && node.parentElement?.isContentEditable;
  if (isTyping && ends.every((end) => node.contains(end.emptyLine ?? end.node))) keepEmptyLine(node, ends);
  node.remove();
}

/** Puts an empty line above the node, and the caret into it. */
function keepEmptyLine(node: ChildNode, ends: readonly End[]): void {
  const parent = node.parentNode as ParentNode;
  const empty = document.createElement('br');
  let caret: readonly [node: Node, offset: number];
  if (node instanceof Element && node.matches(BLOCKS)) {
    const line = document.createElement(node.matches('li') ? 'li' : 'div');
    line.append(empty);
    node.before(line);
    caret = [line, 0];
  } else {
    if (!node.nextSibling) node.before(document.createElement('br')); // The last break only gives its line a height.
    node.before(empty);
    caret = [parent, [...parent.childNodes].indexOf(empty)];
  }
  for (const end of ends) end.moved = caret;
}

/**
 * What has been typed keeps its text node, or is replaced as a whole: undoing it in a changed text would remove a
 * colleague's letters instead.
 */
function changeText(node: Text, fresh: Text, ends: readonly End[]): void {
  const [text, wanted] = [node.data, fresh.data];
  const place = wanted.indexOf(text);
  if (!text || place < 0 || place !== wanted.lastIndexOf(text)) {
    replaceNode(node, fresh, ends);
    return;
  }
  const [above, below] = [wanted.slice(0, place), wanted.slice(place + text.length)];
  if (above) node.before(above);
  if (below) node.after(below);
}

function replaceNode(node: ChildNode, fresh: ChildNode, ends: readonly End[]): void {
  const [before, after] = [node.textContent ?? '', fresh.textContent ?? ''];
  const carets = ends.map((end) => {
    if (!node.contains(end.node)) return undefined;
    const range = document.createRange();
    range.setStart(node, 0);
    range.setEnd(end.node as Node, end.offset);
    return caretAfter(before, after, range.toString().length, end.isStart);
  });
  node.replaceWith(fresh);
  for (const [index, end] of ends.entries()) {
    const caret = carets[index];
    if (caret === undefined) continue;
    end.moved = fresh instanceof Element ? pointAt(fresh, caret, end.isStart ? 1 : 0) : [fresh, caret];
  }
}
