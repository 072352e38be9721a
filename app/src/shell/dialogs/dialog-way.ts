import type { MessageBox, OpenDialog, SaveDialog } from '../shell.ts';

/** One way to put a question to the user. An answer of undefined means that the user closed the dialog. */
export interface DialogWay {
  /** Answers the index of the pressed button. */
  pressButton(box: MessageBox, signal: AbortSignal): Promise<number | undefined>;
  choosePaths(dialog: OpenDialog, signal: AbortSignal): Promise<readonly string[] | undefined>;
  chooseTarget(dialog: SaveDialog, signal: AbortSignal): Promise<string | undefined>;
}
