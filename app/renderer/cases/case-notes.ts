/*
 * Connects the three note editors with the stored notes of the case. A key press only records the
 * editor in the case's draft; the autosave later calls `saveNotes`, which reads the editors and
 * sends each changed note in its own request. One shared text per field supplies the base that a
 * save sends as `expected`, and writes a merged note back into an editor with unsaved changes. A
 * redraw leaves such an editor alone, and pending changes are flushed before the view or the note
 * tab changes.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { reconcileNotes } from '../../src/shared/cases/note-merge.ts';
import { codeOf } from '../../src/shared/errors.ts';
import { formatActionError } from '../page/action-error.ts';
import { createAutosave, onRefusalsChanged } from '../page/autosave.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLoaded, storeInCase } from '../page/open-case.ts';
import { before, perform } from '../page/operations.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { saveOrOfferToDiscard } from '../page/refused-edits.ts';
import { createSharedText } from '../page/shared-text.ts';
import { beforeSwitchView } from '../page/switch-view.ts';
import { tellMerged } from '../page/tell-merged.ts';
import { lockOfCase } from './case-changes.ts';
import { renderConclusionValidationState } from './conclusion.ts';
import { noteIn } from './note-html.ts';
import { asShown, showNote, showPlaceholder } from './note-lines.ts';

type Notes = Partial<CaseBundle['notes']>;
type Field = keyof Notes;
/**
 * The element ids by field. `FIELDS` is derived from the keys, and `noteChanged` finds the field
 * by the id, so both follow a change made here.
 */
const EDITORS: Readonly<Record<Field, string>> = {
  intake: 'intake-editor',
  investigation: 'investigation-editor',
  conclusion: 'conclusion-textarea',
};
const FIELDS = Object.keys(EDITORS) as Field[];
/** The editors that have unsaved changes. Their content is read when the draft is sent. */
type Draft = { readonly [Edited in Field]?: HTMLElement };

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

const autosave = createAutosave<Draft>({
  what: 'notes',
  pauseMs: 500,
  save: saveNotes,
  onFailed(error) {
    console.error('notesUpdate failed', error);
    const message =
      codeOf(error) === 'QEL_CASE_NOT_FOUND'
        ? 'The case no longer exists, so its last notes could not be saved.'
        : formatActionError('Notes save', error);
    context.showToast(message, 'error', 7000);
  },
});

const shareNote = (field: Field) =>
  createSharedText<number>({
    // Reads the text from the editor itself, or gives undefined when this field has no unsaved
    // changes.
    typed(caseId) {
      const editor = autosave.draftOf(caseId)?.[field];
      return editor && noteIn(editor);
    },
    merging: {
      merge: reconcileNotes,
      adopt(caseId, note) {
        const editor = autosave.draftOf(caseId)?.[field];
        if (editor) showNote(editor, note);
      },
      tell: (caseId, hasConflict) => tellMerged(`case ${caseId}, ${field}`, hasConflict),
    },
  });

/** By the case's id. */
const sharedNotes = {
  intake: shareNote('intake'),
  investigation: shareNote('investigation'),
  conclusion: shareNote('conclusion'),
};

/** The three notes of a case, which are saved at each pause in typing. */
export const qelCaseNotesUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(draw);
    onRefusalsChanged(showRefusal);
    onMarkup('data-qel-input', { note: noteChanged });
    onSettleEdits(settleNotes);
    // The flush is started but not awaited, so switching doesn't wait for the host.
    const saveNow = () => void autosave.flush();
    beforeSwitchView(saveNow);
    before('notesTab', saveNow);
  },
});

function draw({ case: { id }, notes }: CaseBundle): void {
  // Taken once before the loop. The loop asks the autosave again when it queues, so that moving a
  // second editor doesn't undo the move of the first.
  const draft = autosave.draftOf(id) ?? {};
  const isLocked = lockOfCase() !== undefined;
  el('center-notes').classList.toggle('notes-locked', isLocked);
  for (const field of FIELDS) {
    const editor = el(EDITORS[field]);
    const unsaved = draft[field];
    editor.dataset.qelEditable = String(!isLocked);
    // A new editor has no child nodes and must be filled even if the note is unchanged. One that
    // already shows the stored note is skipped.
    const isDrawn = editor.hasChildNodes() && sharedNotes[field].baseOf(id) === notes[field];
    // The user's typing is in this very element, so it must not be overwritten. A draft that holds
    // another element was typed in an earlier editor, and this one still has to be filled.
    if (unsaved ? unsaved === editor : isDrawn) continue;
    showNote(editor, sharedNotes[field].show(id, notes[field]));
    // The draft was typed before the case was left: move it to the new editor.
    if (unsaved) autosave.queue(id, { ...autosave.draftOf(id), [field]: editor });
  }
  for (const field of FIELDS) showPlaceholder(el(EDITORS[field]));
  // An unsaved conclusion is judged by what is typed, not by what is stored, so the state matches
  // the text on screen.
  if (draft.conclusion) renderConclusionValidationState(noteIn(draft.conclusion), { editing: true });
  else renderConclusionValidationState(notes.conclusion);
  showRefusal();
}

function showRefusal(): void {
  const { bundle } = context.state;
  el('notes-not-saved').hidden = !bundle || !autosave.isRefused(bundle.case.id);
}

/** Runs at every key, so it only queues the editor and doesn't read the note. */
function noteChanged(editor: HTMLElement): void {
  const { bundle } = context.state;
  if (!bundle) return;
  const { id } = bundle.case;
  const field = FIELDS.find((one) => EDITORS[one] === editor.id) as Field;
  // The sign speaks of the text before this key, so it goes at once.
  savedSignOf(editor).hidden = true;
  showPlaceholder(editor);
  // Builds a new draft object at each key and keeps the other edited fields. `saveNotes` relies on
  // the new object to notice typing during a save.
  autosave.queue(id, { ...autosave.draftOf(id), [field]: editor });
  if (paneOf(editor).hidden) perform('notesTab', field); // An undo can change a hidden note: show that note.
}

/**
 * Each editor must stand inside a `.note-pane` that also holds a `.notes-saved` element; the casts
 * take both for granted.
 */
const paneOf = (editor: HTMLElement) => editor.closest('.note-pane') as HTMLElement;
const savedSignOf = (editor: HTMLElement) => paneOf(editor).querySelector('.notes-saved') as HTMLElement;

function settleNotes(): Promise<boolean> {
  return saveOrOfferToDiscard(autosave, () => {
    const { activeCaseId } = context.state;
    // Drops the shared texts of the open case, whose bases `draw` uses to judge whether an editor
    // is up to date.
    if (activeCaseId !== null) for (const field of FIELDS) sharedNotes[field].forget(activeCaseId);
  });
}

async function saveNotes(caseId: number, draft: Draft): Promise<void> {
  // All edited notes are read here, before the first wait, so the requests carry the texts of one
  // moment.
  const edited = FIELDS.flatMap((field) => {
    const editor = draft[field];
    return editor ? [{ field, editor, note: noteIn(editor) }] : [];
  });
  // Both sides are compared as shown, and a missing base counts as empty. A letter typed and
  // deleted again therefore causes no request.
  const changed = edited.filter(
    ({ field, note }) => asShown(note) !== asShown(sharedNotes[field].baseOf(caseId) ?? ''),
  );
  // One request for each, so that a refused note holds back no other.
  const stored = await Promise.allSettled(changed.map(({ field, note }) => storeNote(caseId, field, note)));
  // By now all requests have ended, so the other notes are stored even though this reports the
  // first refusal. The saved signs below are then not shown for any of them.
  for (const one of stored) if (one.status === 'rejected') throw one.reason;
  // True if no key was pressed since the save began, as each key replaces the draft object.
  // Otherwise the sign would claim that newer text is saved.
  const isNewest = autosave.draftOf(caseId) === draft;
  // Goes through the edited notes and not just the changed ones: a note typed back to its stored
  // text is saved too.
  for (const { editor } of edited) {
    const sign = savedSignOf(editor);
    sign.hidden = !isNewest;
    // Otherwise it would show again whenever its note does.
    sign.onanimationend = () => {
      sign.hidden = true;
    };
  }
  // The user may have left the case during the save, and its editor is then no longer in the
  // document.
  if (draft.conclusion?.isConnected)
    renderConclusionValidationState(sharedNotes.conclusion.baseOf(caseId) ?? '', { editing: true });
}

const storeNote = (caseId: number, field: Field, note: string): Promise<string> =>
  sharedNotes[field].save(caseId, note, async (expected = '') => {
    // In the bundle, the sent note is set first and the host's merged text is spread over it, so a
    // merged version wins.
    const { merged, hasConflict } = await storeInCase(
      caseId,
      context.api.notesUpdate(caseId, { [field]: note, expected: { [field]: expected } }),
      (bundle, answer) => ({ ...bundle, notes: { ...bundle.notes, [field]: note, ...answer.merged } }),
    );
    // If the host has merged "a b" with a colleague's text into "a b c", the shared text receives
    // "a b c"; without a merge it receives the note as sent.
    return { text: merged[field] ?? note, hasConflict };
  });
