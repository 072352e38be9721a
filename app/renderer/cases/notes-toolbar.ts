import { onMarkup } from '../page/markup.ts';
import { noteIn, parseHtml } from './note-html.ts';

/** What formats the notes. The browser's own commands do it, so that each of them can be undone. */
export const qelNotesToolbarUi = Object.freeze({
  init(): void {
    onMarkup('data-qel-mousedown', { 'keep-note-selection': (_buttons, event) => event.preventDefault() });
    onMarkup('data-qel-action', {
      'note-command': (button) => notesExecCommand(button, button.dataset.noteCommand ?? ''),
    });
    onMarkup('data-qel-change', { 'note-format': applyFormat });
    onMarkup('data-qel-keydown', { 'note-format': openChoices });
    onMarkup('data-qel-beforeinput', { note: cleanInsertion });
  },
});

/** Formats what is selected in the editor that the toolbar belongs to. */
function notesExecCommand(control: HTMLElement, command: string, value?: string): void {
  const editor = control.closest('.note-pane')?.querySelector<HTMLElement>('.note-editor');
  if (!editor) return;
  editor.focus({ preventScroll: true });
  // Outside a list, a note keeps no indent.
  if (/^(in|out)dent$/.test(command) && !isCaretIn('li')) return;
  const caret = command.endsWith('List') ? lettersBeforeCaret(editor) : undefined;
  document.execCommand(command, false, value);
  // The browser builds a list's line anew, and may leave the caret at its start.
  if (caret !== undefined && caret !== lettersBeforeCaret(editor)) putCaretAfter(editor, caret);
}

/** Undefined while something is selected. */
function lettersBeforeCaret(editor: HTMLElement): number | undefined {
  const selection = getSelection();
  if (!selection?.isCollapsed || !selection.anchorNode) return undefined;
  const before = new Range();
  before.setStart(editor, 0);
  before.setEnd(selection.anchorNode, selection.anchorOffset);
  return before.toString().length;
}

function putCaretAfter(editor: HTMLElement, letters: number): void {
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
  let left = letters;
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (left <= text.length) {
      getSelection()?.collapse(text, left);
      return;
    }
    left -= text.length;
  }
}

/** In a closed list, the first step would already be the choice. */
function openChoices(select: HTMLSelectElement, event: KeyboardEvent): void {
  if (!/^(Arrow|Page|Home$|End$)/.test(event.key) || event.altKey) return;
  event.preventDefault();
  select.showPicker();
}

function applyFormat(select: HTMLSelectElement): void {
  const { value } = select;
  select.value = ''; // The same choice can be made again for another line.
  notesExecCommand(select, select.dataset.noteCommand ?? '', value);
}

export function isCaretIn(selector: string): boolean {
  const node = getSelection()?.anchorNode;
  return Boolean((node instanceof Element ? node : node?.parentElement)?.closest(selector));
}

/** What is pasted or dropped comes in as a note: no other program's looks, and nothing that the page would fetch. */
function cleanInsertion(_editor: HTMLElement, event: InputEvent): void {
  const { dataTransfer: given } = event;
  const html = given?.getData('text/html');
  if (!html && !given?.files.length) return; // A plain text comes in as it is.
  event.preventDefault();
  const note = noteIn(parseHtml(html));
  if (note) document.execCommand('insertHTML', false, note);
}
