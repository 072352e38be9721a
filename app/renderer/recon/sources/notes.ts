/*
 * Keeps what a user types into the session notes as a draft under the session's id until the host
 * has stored it. Typing queues a draft, and a pause, leaving the field or settling the edits sends
 * it through `save`, `sharedNotes` and `storeInSession`. `sharedNotes` reads the drafts of
 * `autosave`, and a merge can queue a new one there, so the two depend on each other. `init` has
 * to run first, because saving and its error messages use `context`.
 */
import { reconcileTexts } from '../../../src/shared/cases/note-merge.ts';
import { formatActionError } from '../../page/action-error.ts';
import { createAutosave, GIVEN_UP } from '../../page/autosave.ts';
import type { PageContext } from '../../page/context.ts';
import { el } from '../../page/elements.ts';
import { giveBack } from '../../page/give-back.ts';
import { onMarkup } from '../../page/markup.ts';
import { onSettleEdits } from '../../page/pending-edits.ts';
import { saveOrOfferToDiscard } from '../../page/refused-edits.ts';
import { replaceText } from '../../page/replace-text.ts';
import { createSharedText } from '../../page/shared-text.ts';
import { tellMerged } from '../../page/tell-merged.ts';
import { storeInSession } from '../records.ts';
import { onReconChanged, recon } from '../state.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

const box = () => el<HTMLTextAreaElement>('recon-session-notes');

const autosave = createAutosave<string>({
  what: 'session notes',
  pauseMs: 60_000, // Each save adds a line to the case's history, so the notes are usually saved when the field is left.
  save,
  onFailed: (error) => context.showToast(formatActionError('Saving the session notes', error), 'error', 7000),
});

const sharedNotes = createSharedText<number>({
  typed: autosave.draftOf,
  merging: {
    merge: reconcileTexts,
    // A merge can end after another session was drawn, so the field is changed only while it still
    // carries this session's id. The queue needs no such check, since its drafts are kept by id.
    adopt(sessionId, notes, isUnsaved) {
      if (isUnsaved) autosave.queue(sessionId, notes);
      if (box().dataset.sessionId === String(sessionId)) replaceText(box(), notes);
    },
    tell: (sessionId, hasConflict) =>
      tellMerged(
        `reconstruction ${sessionId}`,
        hasConflict,
        'Another user has changed these notes, too. They now hold both texts.',
      ),
  },
});

/** The notes of a reconstruction session, by the session's id. */
export const qelReconNotes = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-input', { 'recon-notes': queueNotes });
    onMarkup('data-qel-blur', { 'recon-notes': () => autosave.flush() });
    onSettleEdits(() => saveOrOfferToDiscard(autosave));
    onReconChanged(draw);
  },
});

/** Returns the notes that wait to be saved, and forgets them. */
export function takeTypedNotes(sessionId: number): string {
  // Read before `discardDraft`, which forgets the text. No draft gives an empty string, not
  // undefined.
  const notes = autosave.draftOf(sessionId);
  return autosave.discardDraft(sessionId) ? (notes ?? '') : '';
}

function queueNotes({ dataset, value }: HTMLTextAreaElement): void {
  // The id is the one that `draw` wrote on the field, so the text goes to the session it was typed
  // for.
  autosave.queue(Number(dataset.sessionId), value);
}

async function save(sessionId: number, notes: string): Promise<unknown> {
  try {
    // `await` is needed here: without it, a rejected save would pass by the `catch` below.
    return await sharedNotes.save(sessionId, notes, async (expected = '') => {
      const answer = await storeInSession(sessionId, { notes }, { notes: expected });
      // The host's text may differ from the one sent. If the answer has no notes, the sent ones
      // count as stored.
      return { text: answer.notes ?? notes, hasConflict: answer.hasConflict };
    });
  } catch (error) {
    // A session that still exists means an ordinary failure, which is left to `autosave`. If this
    // request fails as well, its own error is thrown instead.
    if (await context.api.reconSessionGet(sessionId)) throw error;
    // The host would refuse these notes for ever.
    void giveBack('Another user has deleted this reconstruction.', notes);
    return GIVEN_UP;
  }
}

function draw(): void {
  const { session } = recon;
  const field = box();
  // Compared before the next line overwrites the id. Without a session this compares with
  // "undefined", which is never equal to the empty id written below, so the field is simply
  // emptied.
  const isSame = field.dataset.sessionId === String(session?.id);
  field.dataset.sessionId = String(session?.id ?? '');
  const notes = session ? sharedNotes.show(session.id, session.notes) : '';
  if (isSame)
    replaceText(field, notes); // A colleague's words leave the caret in place.
  else field.value = notes;
}
