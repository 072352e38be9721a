import { escapeHtml } from '../../src/shared/text.ts';
import { BLOCKS, parseHtml } from './note-html.ts';
import { asOneBlock } from './pasted-note.ts';

/** What each editor showed between the two steps of `insertNote`. */
const halfWay = new WeakMap<HTMLElement, string>();

/**
 * Inserts note HTML in place of the selection. If that is the whole note, its first heading or list becomes plain text
 * first: the browser would put all that comes into it.
 */
export function insertNote(editor: HTMLElement, note: string): void {
  const content = parseHtml(note);
  const blocks = content.querySelectorAll(BLOCKS).length;
  if (isAllSelected(editor) ? editor.childElementCount > 1 || blocks : blocks > 1 && isEmptyHeading(editor)) {
    freeFirstLine(editor);
  }
  document.execCommand('insertHTML', false, note);
}

/** The same for lines of plain text. Returns false, and does nothing, where the browser inserts them well by itself. */
export function insertLines(editor: HTMLElement, text: string): boolean {
  const lines = text.trimEnd().split(/\r?\n/);
  if (lines.length < 2 || !firstBlockOf(editor) || !(isAllSelected(editor) || isEmptyHeading(editor))) {
    return false;
  }
  const blocks = lines.map(
    (line) => `<div>${escapeHtml(line).replace(/^ | (?= )/g, '&nbsp;') || '<br>'}</div>`,
  );
  insertNote(editor, asOneBlock(blocks.join(''), blocks.length));
  return true;
}

/** The browser leaves it where somebody has deleted a whole note that began with a heading. */
const isEmptyHeading = (editor: HTMLElement): boolean =>
  !editor.textContent.trim() && editor.firstElementChild?.matches('h1, h2, h3') === true;

function isAllSelected(editor: HTMLElement): boolean {
  const selection = getSelection();
  if (!selection?.rangeCount || selection.isCollapsed) return false;
  const selected = selection.getRangeAt(0);
  const [before, after] = [new Range(), new Range()];
  before.selectNodeContents(editor);
  before.setEnd(selected.startContainer, selected.startOffset);
  after.selectNodeContents(editor);
  after.setStart(selected.endContainer, selected.endOffset);
  return ![before, after].some((rest) => rest.toString().trim());
}

/** The heading or the point of a list with which the note begins. */
function firstBlockOf(editor: HTMLElement): Element | null {
  const first = editor.querySelector('h1, h2, h3, li');
  return editor.firstElementChild?.contains(first) ? first : null;
}

function freeFirstLine(editor: HTMLElement): void {
  const first = firstBlockOf(editor);
  const selection = getSelection();
  if (!selection || !first) return;
  const isReplaced = !selection.isCollapsed;
  selection.collapse(first, 0);
  if (first.matches('li')) document.execCommand('outdent');
  else document.execCommand('formatBlock', false, 'div');
  // The old end may have been in the line that was rebuilt.
  if (isReplaced) selection.extend(editor, editor.childNodes.length);
  if (!halfWay.has(editor)) editor.addEventListener('input', skipHalfWay);
  halfWay.set(editor, editor.innerHTML);
}

/** An undo or redo takes both steps at once. */
function skipHalfWay(event: Event): void {
  const { currentTarget: editor, inputType } = event as InputEvent;
  if (!(editor instanceof HTMLElement) || halfWay.get(editor) !== editor.innerHTML) return;
  // The browser runs no command within another.
  if (inputType === 'historyUndo') queueMicrotask(() => document.execCommand('undo'));
  if (inputType === 'historyRedo') queueMicrotask(() => document.execCommand('redo'));
}
