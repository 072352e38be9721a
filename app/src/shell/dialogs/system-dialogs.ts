import type { ShellWindow, SystemDialogs } from '../shell.ts';
import { answersFromFile } from './answers-from-file.ts';
import type { DialogWay } from './dialog-way.ts';
import { formsDialogs } from './forms-dialogs.ts';
import { unseenDialogs } from './unseen-dialogs.ts';
import { zenityDialogs } from './zenity-dialogs.ts';

export interface DialogOptions {
  readonly headless: boolean;
  /** A JSON file with the answers, for tests. */
  readonly answers: string | undefined;
}

export function openSystemDialogs({ headless, answers }: DialogOptions): SystemDialogs {
  if (answers) return dialogsThrough(answersFromFile(answers));
  if (headless) return dialogsThrough(unseenDialogs);
  return dialogsThrough(process.platform === 'win32' ? formsDialogs() : zenityDialogs());
}

export const dialogsThrough = (way: DialogWay): SystemDialogs => ({
  showMessageBox: async (box, owner) =>
    (await askFor(owner, (signal) => way.pressButton(box, signal))) ?? box.cancelId,
  async showErrorBox(title, message) {
    const box = { type: 'error', title, message, buttons: ['OK'], defaultId: 0, cancelId: 0 } as const;
    await askFor(undefined, (signal) => way.pressButton(box, signal));
  },
  async showOpenDialog(dialog, owner) {
    const filePaths = (await askFor(owner, (signal) => way.choosePaths(dialog, signal))) ?? [];
    return { canceled: !filePaths.length, filePaths: [...filePaths] };
  },
  async showSaveDialog(dialog, owner) {
    const filePath = (await askFor(owner, (signal) => way.chooseTarget(dialog, signal))) ?? '';
    return { canceled: !filePath, filePath };
  },
});

/** A dialog goes with the window that it belongs to, as if the user had closed it. */
async function askFor<Answer>(
  owner: ShellWindow | undefined,
  ask: (signal: AbortSignal) => Promise<Answer | undefined>,
): Promise<Answer | undefined> {
  const gone = new AbortController();
  const unsubscribe = owner?.on('closed', () => gone.abort());
  try {
    return await ask(gone.signal);
  } catch (error) {
    if (gone.signal.aborted) return undefined;
    throw error;
  } finally {
    unsubscribe?.();
  }
}
