import { homedir } from 'node:os';
import { join, win32 } from 'node:path';
import type { PageRequest, SaveDialog, Shell, ShellWindow } from '../../shell/shell.ts';

export type DialogShell = Pick<Shell, 'dialogs' | 'windows' | 'focusedWindow'>;

/** The requesting window; if it has closed, the focused window, else the first. */
export const resolveDialogOwnerWindow = (
  shell: DialogShell,
  { window }: PageRequest,
): ShellWindow | undefined => (window.isClosed ? (shell.focusedWindow ?? shell.windows[0]) : window);

/**
 * Suggests the given name in the user's Downloads folder. Any user can have written it into the database, and Windows
 * signs in to the server that a path names: so nothing but the last name of a path is taken.
 */
export function normalizeSaveDialogOptions(options: SaveDialog): SaveDialog {
  const suggested = win32.basename(options.defaultPath?.trim() ?? '');
  return { ...options, defaultPath: suggested && join(homedir(), 'Downloads', suggested) };
}

/** Starts in the user's Downloads folder. */
export const showFolderDialogForEvent = (shell: DialogShell, request: PageRequest, title: string) =>
  shell.dialogs.showOpenDialog(
    { title, choose: 'folder', defaultPath: join(homedir(), 'Downloads') },
    resolveDialogOwnerWindow(shell, request),
  );

export const showSaveDialogForEvent = (shell: DialogShell, request: PageRequest, options: SaveDialog) =>
  shell.dialogs.showSaveDialog(normalizeSaveDialogOptions(options), resolveDialogOwnerWindow(shell, request));
