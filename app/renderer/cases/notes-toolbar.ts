import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { insertLines, insertNote } from './insert-note.ts';
import { countOnAfterEnter } from './list-numbers.ts';
import { isOnlyPicture, pastedNote } from './pasted-note.ts';

let context: Pick<PageContext, 'showToast'>;

/** The notes' formatting toolbar. It uses `execCommand`, so that every step can be undone. */
export const qelNotesToolbarUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-mousedown', { 'keep-note-selection': (_buttons, event) => event.preventDefault() });
    onMarkup('data-qel-action', {
      'note-command': (button) => notesExecCommand(button, button.dataset.noteCommand ?? ''),
    });
    onMarkup('data-qel-change', { 'note-format': applyFormat });
    onMarkup('data-qel-keydown', { 'note-format': openChoices });
    onMarkup('data-qel-beforeinput', { note: cleanInsertion });
  },
});

/** Formats the selection in the toolbar's editor. */
function notesExecCommand(control: HTMLElement, command: string, value?: string): void {
  const editor = control.closest('.note-pane')?.querySelector<HTMLElement>('.note-editor');
  if (!editor) return;
  editor.focus({ preventScroll: true });
  // A note stores indentation only in lists.
  if (/^(in|out)dent$/.test(command) && !isCaretIn('li')) return;
  const caret = command.endsWith('List') ? lettersBeforeCaret(editor) : undefined;
  document.execCommand(command, false, value);
  // The browser rebuilds the line for a list command, and may leave the caret at its start.
  if (caret !== undefined && caret !== lettersBeforeCaret(editor)) putCaretAfter(editor, caret);
}

/** Returns undefined while text is selected. */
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

/** Arrow keys open the list, so that the user sees the formats before applying one. */
function openChoices(select: HTMLSelectElement, event: KeyboardEvent): void {
  if (!/^(Arrow|Page|Home$|End$)/.test(event.key) || event.altKey) return;
  event.preventDefault();
  select.showPicker();
}

function applyFormat(select: HTMLSelectElement): void {
  const { value } = select;
  select.value = ''; // Lets the same option be chosen again.
  // After this event the list closes and focuses the select, which would take the focus from the editor again.
  setTimeout(() => notesExecCommand(select, select.dataset.noteCommand ?? '', value));
}

export function isCaretIn(selector: string): boolean {
  const node = getSelection()?.anchorNode;
  return Boolean((node instanceof Element ? node : node?.parentElement)?.closest(selector));
}

/** Reduces pasted or dropped HTML to note HTML: no foreign styles, and nothing that the page would fetch. */
function cleanInsertion(editor: HTMLElement, event: InputEvent): void {
  if (event.inputType === 'insertParagraph') countOnAfterEnter(editor);
  const { dataTransfer: given } = event;
  const html = given?.getData('text/html');
  if (!html && !given?.files.length) {
    if (given && insertLines(editor, given.getData('text/plain'))) event.preventDefault();
    return; // The browser inserts all other plain text itself.
  }
  event.preventDefault();
  const note = pastedNote(html ?? '');
  if (note && !isOnlyPicture(note)) insertNote(editor, note);
  else context.showToast('Notes hold no pictures or files. Add them to the case instead.', 'info', 7000);
}
