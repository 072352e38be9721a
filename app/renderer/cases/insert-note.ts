import { BLOCKS, parseHtml } from './note-html.ts';

/** What each editor showed between the two steps of `insertNote`. */
const halfWay = new WeakMap<HTMLElement, string>();

/**
 * Inserts note HTML in place of the selection. If that is the whole note, its first heading or list becomes plain text
 * first: the browser would put all that comes into it.
 */
export function insertNote(editor: HTMLElement, note: string): void {
  if (isAllSelected(editor) && (editor.childElementCount > 1 || parseHtml(note).querySelector(BLOCKS))) {
    freeFirstLine(editor);
  }
  document.execCommand('insertHTML', false, note);
}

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

function freeFirstLine(editor: HTMLElement): void {
  const first = editor.querySelector('h1, h2, h3, li');
  const selection = getSelection();
  if (!selection || !first || !editor.firstElementChild?.contains(first)) return;
  const { endContainer, endOffset } = selection.getRangeAt(0);
  selection.collapse(first, 0);
  if (first.matches('li')) document.execCommand('outdent');
  else document.execCommand('formatBlock', false, 'div');
  if (selection.anchorNode) selection.setBaseAndExtent(selection.anchorNode, 0, endContainer, endOffset);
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
