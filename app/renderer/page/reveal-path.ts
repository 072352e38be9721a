import { formatActionError } from './action-error.ts';
import type { PageContext } from './context.ts';
import type { ResultAction } from './toasts.ts';

let context: Pick<PageContext, 'api' | 'showToast' | 'roles'>;

const TOAST_MS = 7000;

/** Shows stored files in the system's file manager, and says why where that isn't possible. */
export const qelRevealPathUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
  revealPathWithFeedback,
  folderButtonFor,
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

/**
 * The button that shows a file that was just written, for its toast and its row of File activity. None for a file on a
 * network share, where the file manager can't be opened, nor for a user whose role may not open it.
 */
function folderButtonFor(path: string): ResultAction | undefined {
  if (!path.trim() || /^\s*(\\\\|\/\/)/.test(path)) return undefined;
  if (!context.roles.can('investigator')) return undefined;
  return { label: 'Show in folder', run: () => revealPathWithFeedback(path) };
}
