/*
 * Picks the backend that shows dialogs and wraps it in the interface the application calls.
 * `dialogsThrough` makes control characters visible in message and text boxes, then hands the
 * question to the backend through `askFor`. That function gives the backend one abort signal,
 * which fires when the owner closes or the caller withdraws the question. It returns `undefined`
 * for a cancel, and each method turns this into its own cancelled result.
 */
import { showHiddenControls } from '../../shared/reports/html.ts';
import { vouchNotNamedByPage } from '../../utils/files/picked-path.ts';
import { awaitUser } from '../../utils/files/session-work.ts';
import { hasScreen } from '../has-screen.ts';
import type { MessageBox, ShellWindow, SystemDialogs } from '../shell.ts';
import { answersFromFile } from './answers-from-file.ts';
import type { DialogBackend } from './dialog-backend.ts';
import { formsDialogs } from './forms-dialogs.ts';
import { headlessDialogs } from './headless-dialogs.ts';
import { zenityDialogs } from './zenity-dialogs.ts';

export interface DialogOptions {
  readonly headless: boolean;
  /** A JSON file with the answers, for tests. */
  readonly answers: string | undefined;
}

export function openSystemDialogs({ headless, answers }: DialogOptions): SystemDialogs {
  // Comes before the check for a screen, so that tests can set `headless` and still get answers.
  if (answers) return dialogsThrough(answersFromFile(answers));
  if (headless || !hasScreen()) return dialogsThrough(headlessDialogs);
  return dialogsThrough(process.platform === 'win32' ? formsDialogs() : zenityDialogs());
}

export const dialogsThrough = (backend: DialogBackend): SystemDialogs => ({
  async showMessageBox(box, owner, withdrawn) {
    const ask = (signal: AbortSignal) => backend.pressButton(withVisibleControls(box), signal);
    // `??` rather than `||`, since 0 is the index of the first button.
    return (await askFor(owner, ask, withdrawn)) ?? box.cancelId;
  },
  async showErrorBox(title, message) {
    const box = { type: 'error', title, message, buttons: ['OK'], defaultId: 0, cancelId: 0 } as const;
    await askFor(undefined, (signal) => backend.pressButton(box, signal));
  },
  async showTextBox({ title, text }, owner) {
    await askFor(owner, (signal) => backend.showText({ title, text: showHiddenControls(text) }, signal));
  },
  async showOpenDialog(dialog, owner) {
    const filePaths = (await askFor(owner, (signal) => backend.choosePaths(dialog, signal))) ?? [];
    // No paths and a cancel are the same result here.
    return { canceled: !filePaths.length, filePaths: filePaths.map(vouchNotNamedByPage) };
  },
  async showSaveDialog(dialog, owner, withdrawn) {
    const ask = (signal: AbortSignal) => backend.chooseTarget(dialog, signal);
    const filePath = (await askFor(owner, ask, withdrawn)) ?? '';
    return { canceled: !filePath, filePath };
  },
});

/** A box may quote a file name, in which a direction override would disguise the file's type. */
const withVisibleControls = (box: MessageBox): MessageBox => ({
  ...box,
  message: showHiddenControls(box.message),
  ...(box.detail && { detail: showHiddenControls(box.detail) }),
});

/** When its owner closes, the dialog closes too and counts as cancelled. */
async function askFor<Answer>(
  owner: ShellWindow | undefined,
  ask: (signal: AbortSignal) => Promise<Answer | undefined>,
  withdrawn?: AbortSignal,
): Promise<Answer | undefined> {
  // Joins both reasons to close into the single signal that the backend watches.
  const gone = new AbortController();
  const close = () => gone.abort();
  const unsubscribe = owner?.on('closed', close);
  withdrawn?.addEventListener('abort', close, { once: true });
  try {
    return await awaitUser(gone, () => ask(gone.signal));
  } catch (error) {
    // After an abort, any error counts as a cancel. Others, such as a missing dialog program,
    // reach the caller.
    if (gone.signal.aborted) return undefined;
    throw error;
  } finally {
    // Otherwise a window that stays open would collect a listener with every dialog.
    unsubscribe?.();
    withdrawn?.removeEventListener('abort', close);
  }
}
