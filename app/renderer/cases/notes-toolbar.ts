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
    onMarkup('data-qel-beforeinput', { note: cleanInsertion });
  },
});

/** Formats what is selected in the editor that the toolbar belongs to. */
function notesExecCommand(control: HTMLElement, command: string, value?: string): void {
  control.closest('.note-pane')?.querySelector<HTMLElement>('.note-editor')?.focus({ preventScroll: true });
  // Outside a list, a note keeps no indent.
  if (/^(in|out)dent$/.test(command) && !isCaretIn('li')) return;
  document.execCommand(command, false, value);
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
