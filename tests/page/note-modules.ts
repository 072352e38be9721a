/*
 * Bundles the note helpers into one global object, so that a test can call them by name inside the
 * page.
 */
import { htmlToPlainText, normalizeNoteHtml, noteIn } from '../../app/renderer/cases/note-html.ts';
import { linesOf } from '../../app/renderer/cases/note-lines.ts';
import { pastedNote } from '../../app/renderer/cases/pasted-note.ts';

const noteModules = { htmlToPlainText, normalizeNoteHtml, noteIn, linesOf, pastedNote };
export type NoteModules = typeof noteModules;
Object.assign(globalThis, { noteModules });
