import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { reconcileTexts } from '../../src/shared/cases/note-merge.ts';
import { codeOf } from '../../src/shared/errors.ts';
import { formatActionError } from '../page/action-error.ts';
import { createAutosave, GIVEN_UP, onRefusalsChanged } from '../page/autosave.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft, refreshCase, storeInCase } from '../page/open-case.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { saveOrOfferToDiscard } from '../page/refused-edits.ts';
import { replaceText } from '../page/replace-text.ts';
import { onSessionEnd } from '../page/session.ts';
import { createSharedText } from '../page/shared-text.ts';
import { tellMerged } from '../page/tell-merged.ts';
import { withEvidence } from './case-files.ts';

interface NoteDraft {
  readonly caseId: number;
  readonly note: string;
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

/** The items whose note was saved in this session and not edited since. */
const savedIds = new Set<number>();

/** The item of each box. */
const shownItems = new WeakMap<HTMLTextAreaElement, EvidenceItem>();
/** Items that another user has removed while their note was being typed. */
const removedIds = new Set<number>();

const REMOVED =
  " Another user has removed this file, so this note can't be saved. Copy what you want to keep.";

/** Keyed by evidence id, so that a note goes to the file it was typed for. */
const autosave = createAutosave<NoteDraft>({
  what: 'file notes',
  pauseMs: 350,
  save: saveNote,
  onFailed(error) {
    refreshCase();
    if (codeOf(error) === 'QEL_EVIDENCE_NOT_FOUND') return; // The reloaded case shows that it was removed.
    context.showToast(formatActionError('Saving the file note', error), 'error', 7000);
  },
});

const notes = createSharedText<number>({
  typed: (id) => autosave.draftOf(id)?.note,
  merging: {
    merge: reconcileTexts,
    adopt(id, note, isUnsaved) {
      const draft = autosave.draftOf(id);
      if (draft && isUnsaved) autosave.queue(id, { ...draft, note });
      for (const box of noteBoxes()) if (Number(box.dataset.evidenceId) === id) replaceText(box, note);
    },
    tell: (id, hasConflict) => tellMerged(`file ${id}`, hasConflict),
  },
});

/**
 * The note boxes of evidence items, which save themselves. A box is a `<textarea data-qel-input="evidence-note">` whose
 * `aria-describedby` names an empty element for "Auto-saved" and "Not saved". `showEvidenceNote` fills both.
 */
export const qelEvidenceNotes = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-input', { 'evidence-note': queueNote });
    onSettleEdits(() => saveOrOfferToDiscard(autosave));
    onRefusalsChanged(showAllOutcomes);
    onSessionEnd(() => savedIds.clear());
    onCaseLeft(() => removedIds.clear());
  },
});

/** Shows the note of an item of the open case, or none. Call it on every redraw: unsaved text is kept. */
export function showEvidenceNote(box: HTMLTextAreaElement, item: EvidenceItem | undefined): void {
  const shownId = Number(box.dataset.evidenceId);
  if (shownId !== item?.id) {
    if (autosave.draftOf(shownId)) void autosave.flush();
    if (document.activeElement === box) box.blur(); // Or the rest of the text would go to the other item.
  }
  if (item) shownItems.set(box, item);
  if (item && removedIds.has(item.id)) {
    showOutcome(box);
    return;
  }
  box.dataset.evidenceId = String(item?.id ?? '');
  box.dataset.caseId = String(context.state.bundle?.case.id ?? '');
  box.disabled = !item;
  const note = item ? notes.show(item.id, item.note) : '';
  if (shownId === item?.id)
    replaceText(box, note); // A colleague's words leave the caret in place.
  else box.value = note;
  showOutcome(box);
}

/**
 * The selected item of a box if another user has removed it while its note was being typed. It stays selected, so that
 * the text can be copied, until the user selects another.
 */
export function itemRemovedWhileTyping(
  box: HTMLTextAreaElement,
  selectedId: number | null,
): EvidenceItem | undefined {
  const item = shownItems.get(box);
  const { bundle } = context.state;
  if (!item || item.id !== selectedId || Number(box.dataset.caseId) !== bundle?.case.id) return undefined;
  if (bundle.evidence.some(({ id }) => id === item.id)) return undefined;
  const hasDraft = autosave.draftOf(item.id) !== undefined;
  if (hasDraft || (savedIds.has(item.id) && document.activeElement === box)) removedIds.add(item.id);
  return removedIds.has(item.id) ? item : undefined;
}

/** Stores what has been typed so far. */
export const saveNotes = (): Promise<boolean> => autosave.flush();

function queueNote(box: HTMLTextAreaElement): void {
  const id = Number(box.dataset.evidenceId);
  autosave.queue(id, { caseId: Number(box.dataset.caseId), note: box.value });
  savedIds.delete(id);
  showOutcome(box);
}

async function saveNote(id: number, draft: NoteDraft): Promise<unknown> {
  const { caseId, note } = draft;
  const { bundle } = context.state;
  // The host would refuse this note for ever, and an unsaved note keeps its case open.
  if (bundle?.case.id === caseId && !bundle.evidence.some((item) => item.id === id)) {
    if (!removedIds.has(id)) {
      context.showToast('The file has been removed, so its last note was not saved.', 'warning', 7000);
    } // Otherwise its box says so.
    return GIVEN_UP;
  }
  const stored = await notes.save(id, note, async (expected) => {
    const { note: text, hasConflict } = await storeInCase(
      caseId,
      context.api.evidenceNoteSet(caseId, id, note, expected),
      (bundle, answer) => withEvidence([id], { note: answer.note })(bundle),
    );
    return { text, hasConflict };
  });
  if (autosave.draftOf(id) === draft) savedIds.add(id); // Otherwise newer text is waiting.
  showAllOutcomes();
  return stored;
}

const noteBoxes = () => document.querySelectorAll<HTMLTextAreaElement>('[data-qel-input="evidence-note"]');
const showAllOutcomes = (): void => noteBoxes().forEach(showOutcome);

function showOutcome(box: HTMLTextAreaElement): void {
  const status = el(box.getAttribute('aria-describedby') ?? '');
  const id = Number(box.dataset.evidenceId);
  const outcome = removedIds.has(id)
    ? 'removed'
    : autosave.isRefused(id)
      ? 'refused'
      : savedIds.has(id)
        ? 'saved'
        : '';
  if (status.dataset.outcome === outcome) return; // A screen reader would announce it again.
  status.dataset.outcome = outcome;
  const hasFailed = outcome === 'refused' || outcome === 'removed';
  status.className = hasFailed ? 'note-status tone-danger tone-text' : 'note-status muted';
  if (outcome === 'removed') status.replaceChildren(icon('circle-exclamation'), REMOVED);
  else if (outcome === 'refused') status.replaceChildren(icon('circle-exclamation'), ' Not saved');
  else if (outcome === 'saved') status.replaceChildren(icon('floppy-disk'), ' Auto-saved');
  else status.replaceChildren();
}
