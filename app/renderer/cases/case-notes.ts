import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { formatActionError } from '../page/action-error.ts';
import { createAutosave } from '../page/autosave.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { loadActiveCaseBundle, onCaseLoaded, storeInCase } from '../page/open-case.ts';
import { before, perform } from '../page/operations.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { beforeSwitchView } from '../page/switch-view.ts';
import { lockOfCase } from './case-changes.ts';
import { renderConclusionValidationState } from './conclusion.ts';
import { normalizeNoteHtml, noteIn } from './note-html.ts';
import { linesOf, mergeLines, showLines } from './note-merge.ts';

type Notes = Partial<CaseBundle['notes']>;
type Field = keyof Notes;
const EDITORS: Readonly<Record<Field, string>> = {
  intake: 'intake-editor',
  investigation: 'investigation-editor',
  conclusion: 'conclusion-textarea',
};
const FIELDS = Object.keys(EDITORS) as Field[];
/** The editors in which the user has changed something. What stands in them is read when it is sent. */
type Draft = { readonly [Edited in Field]?: HTMLElement };

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** The stored note from which the text in an editor has come. */
const storedNotes = new WeakMap<HTMLElement, string>();

const autosave = createAutosave<Draft>({
  pauseMs: 500,
  save: saveNotes,
  onFailed(error) {
    console.error('notesUpdate failed', error);
    context.showToast(formatActionError('Notes save', error), 'error', 7000);
  },
});

/** The three notes of a case. They have no save button: each pause of the user is one. */
export const qelCaseNotesUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(draw);
    onMarkup('data-qel-input', { note: noteChanged });
    onSettleEdits(autosave.flush);
    const saveNow = () => void autosave.flush();
    beforeSwitchView(saveNow);
    before('notesTab', saveNow);
  },
});

function draw({ case: { id }, notes }: CaseBundle): void {
  const draft = autosave.draftOf(id) ?? {};
  const isLocked = lockOfCase() !== undefined;
  el('center-notes').classList.toggle('notes-locked', isLocked);
  for (const field of FIELDS) {
    const editor = el(EDITORS[field]);
    const unsaved = draft[field];
    editor.dataset.qelEditable = String(!isLocked);
    if (unsaved ? unsaved === editor : storedNotes.get(editor) === notes[field]) continue;
    showLines(editor, linesOf(unsaved ? noteIn(unsaved) : normalizeNoteHtml(notes[field])));
    storedNotes.set(editor, (unsaved && storedNotes.get(unsaved)) ?? notes[field]);
    // It was typed before the case was left, and goes on here.
    if (unsaved) autosave.queue(id, { ...autosave.draftOf(id), [field]: editor });
  }
  if (draft.conclusion) renderConclusionValidationState(noteIn(draft.conclusion), { editing: true });
  else renderConclusionValidationState(notes.conclusion);
}

/** Runs at every key, and so it only remembers that there is something to save. */
function noteChanged(editor: HTMLElement): void {
  const { bundle } = context.state;
  if (!bundle) return;
  const { id } = bundle.case;
  const field = FIELDS.find((one) => EDITORS[one] === editor.id) as Field;
  savedSignOf(editor).hidden = true;
  autosave.queue(id, { ...autosave.draftOf(id), [field]: editor });
  if (paneOf(editor).hidden) perform('notesTab', field); // An undo reaches other notes, too: the user has to see it.
}

const paneOf = (editor: HTMLElement) => editor.closest('.note-pane') as HTMLElement;
const savedSignOf = (editor: HTMLElement) => paneOf(editor).querySelector('.notes-saved') as HTMLElement;

interface Edited {
  readonly field: Field;
  readonly editor: HTMLElement;
  readonly note: string;
}

async function saveNotes(caseId: number, draft: Draft): Promise<void> {
  const { api } = context;
  const edited = FIELDS.flatMap((field): readonly Edited[] => {
    const editor = draft[field];
    return editor ? [{ field, editor, note: noteIn(editor) }] : [];
  });
  const notes: Notes = Object.fromEntries(edited.map(({ field, note }) => [field, note]));
  const expected: Notes = Object.fromEntries(
    edited.map(({ field, editor }) => [field, storedNotes.get(editor)]),
  );
  try {
    await storeInCase(caseId, api.notesUpdate(caseId, { ...notes, expected }), (bundle) => ({
      ...bundle,
      notes: { ...bundle.notes, ...notes },
    }));
  } catch (error) {
    // Without a draft, the session has ended meanwhile.
    if (!autosave.draftOf(caseId) || !(await resolveRefusal(caseId, draft, edited))) throw error;
    return;
  }
  const isNewest = autosave.draftOf(caseId) === draft;
  for (const { editor, note } of edited) {
    storedNotes.set(editor, note);
    savedSignOf(editor).hidden = !isNewest;
  }
  if (draft.conclusion?.isConnected)
    renderConclusionValidationState(notes.conclusion ?? '', { editing: true });
}

/** Answers whether what the host has refused is settled nevertheless. */
async function resolveRefusal(caseId: number, draft: Draft, edited: readonly Edited[]): Promise<boolean> {
  const { api, showToast } = context;
  const bundle = await api.caseGetBundle(caseId);
  if (!bundle) {
    showToast('The case no longer exists, so its last notes could not be saved.', 'error', 7000);
    await loadActiveCaseBundle();
    return true;
  }
  const outdated = edited.filter(({ field, editor }) => storedNotes.get(editor) !== bundle.notes[field]);
  if (!outdated.length) return false;
  for (const { field, editor } of outdated) takeInOthersText(editor, bundle.notes[field]);
  showToast('Another user has changed this note, too. It now holds both texts.', 'info', 7000);
  await saveNotes(caseId, draft);
  return true;
}

function takeInOthersText(editor: HTMLElement, theirs: string): void {
  const [before, changed, typed] = [storedNotes.get(editor), theirs, noteIn(editor)].map((note) =>
    linesOf(normalizeNoteHtml(note)),
  ) as [readonly string[], readonly string[], readonly string[]];
  showLines(editor, mergeLines(before, changed, typed));
  storedNotes.set(editor, theirs);
}
