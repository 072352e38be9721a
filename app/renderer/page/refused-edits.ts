import { type createAutosave, hasRefusedEdits, onRefusalsChanged } from './autosave.ts';
import type { PageContext } from './context.ts';
import { confirmAsync } from './dialogs.ts';
import { el, icon, make } from './elements.ts';
import { onMarkup } from './markup.ts';
import { redrawCase, refreshCase } from './open-case.ts';
import { listUnsaved, settleEdits } from './pending-edits.ts';

/** While the host refuses an autosaved edit, every view says "Not saved" and the window asks before it closes. */
export const qelRefusedEditsUi = Object.freeze({
  init({ api }: Pick<PageContext, 'api'>): void {
    const sign = make(
      'button',
      {
        type: 'button',
        class: 'btn btn-sm topbar-alert tone-danger',
        id: 'not-saved',
        title: 'Some changes could not be saved. QEL keeps trying; click to try now.',
        'data-qel-action': 'retry-refused-edits',
        hidden: true,
      },
      icon('circle-exclamation'),
      'Not saved',
    );
    el('topbar-global-actions').append(sign);
    onMarkup('data-qel-action', { 'retry-refused-edits': settleEdits });
    onRefusalsChanged(() => {
      sign.hidden = !hasRefusedEdits();
    });
    addEventListener('beforeunload', askBeforeUnload);
    api.onWindowHeld(async () => {
      const lost = listUnsaved().join(', ') || 'your last changes';
      if (!(await confirmAsync('Close QEL?', `Not saved yet, and lost if you close now: ${lost}.`))) return;
      allowUnload();
      api.closeWindow();
    });
  },
});

function askBeforeUnload(event: BeforeUnloadEvent): void {
  if (hasRefusedEdits()) event.preventDefault();
}

/** For a reload before which the user has already agreed to lose unsaved changes. */
export const allowUnload = (): void => removeEventListener('beforeunload', askBeforeUnload);

/**
 * Saves the waiting drafts and returns whether all are stored. A case can't be left while it has a draft, and the host
 * may refuse one for good, so the user is offered to discard it.
 */
export async function saveOrOfferToDiscard<Draft>(
  autosave: ReturnType<typeof createAutosave<Draft>>,
  onDiscarded = () => {},
): Promise<boolean> {
  if (await autosave.flush()) return true;
  if (autosave.waiting().length) void offer(); // Not awaited: a workstation lock can't wait for the user's reply.
  return false;

  async function offer(): Promise<void> {
    const what = autosave.nameUnsaved();
    const detail = `Your last changes to the ${what} could not be saved. Confirm to discard them, or cancel to keep them and copy the text or try again later.`;
    if (!(await confirmAsync(`Discard unsaved ${what}?`, detail))) return;
    await autosave.discard();
    onDiscarded();
    redrawCase();
    refreshCase(); // Shows the reason for the refusal, such as a new status.
  }
}
