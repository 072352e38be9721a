import { htmlToPlainText, normalizeNoteHtml, noteIn } from '../../app/renderer/cases/note-html.ts';
import { linesOf } from '../../app/renderer/cases/note-lines.ts';

const noteModules = { htmlToPlainText, normalizeNoteHtml, noteIn, linesOf };
export type NoteModules = typeof noteModules;
Object.assign(globalThis, { noteModules });
