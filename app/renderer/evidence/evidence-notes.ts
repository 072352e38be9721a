import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { formatActionError } from '../page/action-error.ts';
import { createAutosave, onRefusalsChanged } from '../page/autosave.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { storeInCase } from '../page/open-case.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { saveOrOfferToDiscard } from '../page/refused-edits.ts';
import { onSessionEnd } from '../page/session.ts';
import { withEvidence } from './case-files.ts';

interface NoteDraft {
  readonly caseId: number;
  readonly note: string;
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

/** The items whose note was saved in this session and not edited since. */
const savedIds = new Set<number>();

/** Keyed by evidence id, so that a note goes to the file it was typed for. */
const autosave = createAutosave<NoteDraft>({
  pauseMs: 350,
  save: saveNote,
  onFailed: (error) => context.showToast(formatActionError('Saving the file note', error), 'error', 7000),
});

/**
 * The note boxes of evidence items, which save themselves. A box is a `<textarea data-qel-input="evidence-note">` whose
 * `aria-describedby` names an empty element for "Auto-saved" and "Not saved". `showEvidenceNote` fills both.
 */
export const qelEvidenceNotes = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-input', { 'evidence-note': queueNote });
    onSettleEdits(() => saveOrOfferToDiscard(autosave, 'file notes'));
    onRefusalsChanged(showAllOutcomes);
    onSessionEnd(() => savedIds.clear());
  },
});

/** Shows the note of an item of the open case, or none. Call it on every redraw: unsaved text is kept. */
export function showEvidenceNote(box: HTMLTextAreaElement, item: EvidenceItem | undefined): void {
  const shownId = Number(box.dataset.evidenceId);
  if (shownId !== item?.id) {
    if (autosave.draftOf(shownId)) void autosave.flush();
    if (document.activeElement === box) box.blur(); // Or the rest of the text would go to the other item.
  }
  box.dataset.evidenceId = String(item?.id ?? '');
  box.dataset.caseId = String(context.state.bundle?.case.id ?? '');
  box.disabled = !item;
  const note = item ? (autosave.draftOf(item.id)?.note ?? item.note) : '';
  if (box.value !== note) box.value = note;
  showOutcome(box);
}

function queueNote(box: HTMLTextAreaElement): void {
  const id = Number(box.dataset.evidenceId);
  autosave.queue(id, { caseId: Number(box.dataset.caseId), note: box.value });
  savedIds.delete(id);
  showOutcome(box);
}

async function saveNote(id: number, draft: NoteDraft): Promise<void> {
  const { caseId, note } = draft;
  const { bundle } = context.state;
  // The host would refuse this note for ever, and an unsaved note keeps its case open.
  if (bundle?.case.id === caseId && !bundle.evidence.some((item) => item.id === id)) {
    return context.showToast('The file has been removed, so its last note was not saved.', 'warning', 7000);
  }
  await storeInCase(caseId, context.api.evidenceNoteSet(caseId, id, note), withEvidence([id], { note }));
  if (autosave.draftOf(id) === draft) savedIds.add(id); // Otherwise newer text is waiting.
  showAllOutcomes();
}

function showAllOutcomes(): void {
  document.querySelectorAll<HTMLTextAreaElement>('[data-qel-input="evidence-note"]').forEach(showOutcome);
}

function showOutcome(box: HTMLTextAreaElement): void {
  const status = el(box.getAttribute('aria-describedby') ?? '');
  const id = Number(box.dataset.evidenceId);
  const outcome = autosave.isRefused(id) ? 'refused' : savedIds.has(id) ? 'saved' : '';
  if (status.dataset.outcome === outcome) return; // A screen reader would announce it again.
  status.dataset.outcome = outcome;
  status.className = outcome === 'refused' ? 'note-status tone-danger tone-text' : 'note-status muted';
  if (outcome === 'refused') status.replaceChildren(icon('circle-exclamation'), ' Not saved');
  else if (outcome === 'saved') status.replaceChildren(icon('floppy-disk'), ' Auto-saved');
  else status.replaceChildren();
}
