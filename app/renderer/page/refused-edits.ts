import type { createAutosave } from './autosave.ts';
import { confirmAsync } from './dialogs.ts';
import { loadActiveCaseBundle, redrawCase } from './open-case.ts';

/**
 * Saves what waits, and answers whether all of it is stored. The host may refuse an edit for good, and until that is
 * stored or given up its case can't be left: so the user is asked whether to give it up.
 */
export async function saveOrOfferToDiscard<Draft>(
  autosave: ReturnType<typeof createAutosave<Draft>>,
  what: 'notes' | 'tags',
  onDiscarded = () => {},
): Promise<boolean> {
  if (await autosave.flush()) return true;
  if (autosave.waiting().length) void offer(); // Not awaited: a workstation that locks can't wait for an answer.
  return false;

  async function offer(): Promise<void> {
    const detail = `Your last changes to the ${what} could not be saved. Confirm to discard them, or cancel to keep them and copy the text or try again later.`;
    if (!(await confirmAsync(`Discard unsaved ${what}?`, detail))) return;
    await autosave.discard();
    onDiscarded();
    redrawCase();
    loadActiveCaseBundle().catch(redrawCase); // Shows what the refusal was about.
  }
}
