import type { MessageBox, OpenDialog, SaveDialog, TextBox } from '../shell.ts';

/** Shows dialogs by one means, such as zenity. A result of undefined means that the user closed the dialog. */
export interface DialogBackend {
  /** Returns the index of the pressed button. */
  pressButton(box: MessageBox, signal: AbortSignal): Promise<number | undefined>;
  showText(box: TextBox, signal: AbortSignal): Promise<unknown>;
  choosePaths(dialog: OpenDialog, signal: AbortSignal): Promise<readonly string[] | undefined>;
  chooseTarget(dialog: SaveDialog, signal: AbortSignal): Promise<string | undefined>;
}
