import { type createAutosave, hasRefusedEdits, onRefusalsChanged, onSavedAfterAll } from './autosave.ts';
import type { PageContext } from './context.ts';
import { confirmAsync, confirmMeanwhile } from './dialogs.ts';
import { el, icon, make } from './elements.ts';
import { keepFocus } from './keep-focus.ts';
import { onMarkup } from './markup.ts';
import { redrawCase, refreshCase } from './open-case.ts';
import { listUnsaved, settleEdits } from './pending-edits.ts';

/** While the host refuses an autosaved edit, every view says "Not saved". The page asks before it is left with unsaved text. */
export const qelRefusedEditsUi = Object.freeze({
  init({ api, showToast }: Pick<PageContext, 'api' | 'showToast'>): void {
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
    onMarkup('data-qel-action', {
      async 'retry-refused-edits'(button) {
        await settleEdits();
        keepFocus(button);
      },
    });
    onRefusalsChanged(() => {
      sign.hidden = !hasRefusedEdits();
    });
    onSavedAfterAll(() => {
      if (!hasRefusedEdits()) showToast('What could not be saved before is saved now.', 'success');
    });
    addEventListener('beforeunload', holdUnsaved);
    api.onWindowHeld(async () => {
      if (await mayLose('close')) api.closeWindow();
    });
    document.addEventListener('keydown', async (event) => {
      if (!isReloadKey(event) || event.defaultPrevented || !wouldLoseText()) return;
      event.preventDefault(); // The shell can't tell a held reload from a held close.
      if (await mayLose('reload')) await api.appReloadRenderer();
    });
  },
});

/** Whether the user is being asked about the loss. */
let isAsking = false;

/** A pending autosave is still sent while the page closes. */
const wouldLoseText = (): boolean => isAsking || hasRefusedEdits() || listUnsaved().length > 0;

function holdUnsaved(event: BeforeUnloadEvent): void {
  if (wouldLoseText()) event.preventDefault();
}

/** As in the browser, `keyCode` tells the letter on every keyboard layout. */
const isReloadKey = ({ ctrlKey, shiftKey, keyCode }: KeyboardEvent): boolean =>
  ctrlKey && shiftKey && keyCode === 'R'.charCodeAt(0);

async function mayLose(action: 'close' | 'reload'): Promise<boolean> {
  if (isAsking) return false; // A second press is no answer.
  const title = action === 'close' ? 'Close QEL?' : 'Reload QEL?';
  const lost = listUnsaved().join(', ') || 'your last changes';
  isAsking = true;
  const isSure = await confirmMeanwhile(title, `Not saved yet, and lost if you ${action} now: ${lost}.`);
  isAsking = false;
  if (isSure) allowUnload();
  return isSure;
}

/** For a reload before which the user has already agreed to lose unsaved changes. */
export const allowUnload = (): void => removeEventListener('beforeunload', holdUnsaved);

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
