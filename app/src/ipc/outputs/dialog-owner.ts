import { homedir } from 'node:os';
import { basename, isAbsolute, join } from 'node:path';
import type { PageRequest, SaveDialog, Shell, ShellWindow } from '../../shell/shell.ts';

export type DialogShell = Pick<Shell, 'dialogs' | 'windows' | 'focusedWindow'>;

/** The requesting window; if it has closed, the focused window, else the first. */
export const resolveDialogOwnerWindow = (
  shell: DialogShell,
  { window }: PageRequest,
): ShellWindow | undefined => (window.isClosed ? (shell.focusedWindow ?? shell.windows[0]) : window);

/** Places a relative suggested path in the user's Downloads folder, without its own folders. */
export function normalizeSaveDialogOptions(options: SaveDialog): SaveDialog {
  const suggested = options.defaultPath?.trim();
  if (!suggested || isAbsolute(suggested)) return options;
  return { ...options, defaultPath: join(homedir(), 'Downloads', basename(suggested)) };
}

/** Starts in the user's Downloads folder. */
export const showFolderDialogForEvent = (shell: DialogShell, request: PageRequest, title: string) =>
  shell.dialogs.showOpenDialog(
    { title, choose: 'folder', defaultPath: join(homedir(), 'Downloads') },
    resolveDialogOwnerWindow(shell, request),
  );

export const showSaveDialogForEvent = (shell: DialogShell, request: PageRequest, options: SaveDialog) =>
  shell.dialogs.showSaveDialog(normalizeSaveDialogOptions(options), resolveDialogOwnerWindow(shell, request));
