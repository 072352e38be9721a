import { formatActionError } from './action-error.ts';
import type { PageContext } from './context.ts';
import { confirmAsync } from './dialogs.ts';
import { currentSession, followSession } from './session.ts';
import { whenDbModalIsFree } from './shared-dialog.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

const TOAST_MS = 7000;

/** Shows stored files in the system's file manager, and says why where that isn't possible. */
export const qelRevealPathUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
  revealPathWithFeedback,
  offerRevealPromptForPath,
  isUnsupportedRevealPromptPath,
});

async function revealPathWithFeedback(
  path: string,
  { missingMessage = 'File path not available for this item.' } = {},
): Promise<void> {
  const { api, showToast } = context;
  if (!path.trim()) return showToast(missingMessage, 'warning');
  try {
    const answer = await api.exportsReveal(path.trim());
    if (!answer.ok)
      showToast(answer.error || 'Reveal is unavailable for this location.', 'warning', TOAST_MS);
  } catch (error) {
    const fallback = 'Unable to open the containing folder right now.';
    showToast(formatActionError('Opening the containing folder', error, { fallback }), 'error', TOAST_MS);
  }
}

/** Asks whether to show a file that was just written. Returns whether the user is asked. */
function offerRevealPromptForPath(path: string, message: string): boolean {
  if (!currentSession() || !path.trim() || isUnsupportedRevealPromptPath(path)) return false;
  void askToReveal(path, message);
  return true;
}

/** An export can end while the user types into the shared dialog, which the question would replace. */
async function askToReveal(path: string, message: string): Promise<void> {
  const isSameSession = followSession();
  await whenDbModalIsFree();
  if (isSameSession() && (await confirmAsync(message))) await revealPathWithFeedback(path);
}

/** The file manager isn't offered for a network share. */
function isUnsupportedRevealPromptPath(path: string): boolean {
  return /^\s*(\\\\|\/\/)/.test(path);
}
