import { cancelKeyboardChoice } from './keyboard-choices.ts';

/** How each editor sends what its user has typed and the host not yet stored. Answers whether all of it is stored. */
type Settle = () => Promise<boolean>;

const settlers: Settle[] = [];

/** Nothing that would lose unsaved edits happens before they are settled. The editor tells its user why it can't save. */
export const onSettleEdits = (settle: Settle): void => void settlers.push(settle);

/** Sends all edits now, of every case. False: some couldn't be stored, and their editors still have them. */
export async function settleEdits(): Promise<boolean> {
  cancelKeyboardChoice(); // A lock or a closing window is not the user's confirmation.
  (document.activeElement as HTMLElement | null)?.blur(); // Some fields are done only when they are left.
  const areStored = await Promise.all(settlers.map((settle) => settle()));
  return areStored.every(Boolean);
}

let isClosing = false;

/** A page that closes can still send what it has, but gets no answer any more. */
export const isPageClosing = (): boolean => isClosing;

export function settleBeforeClosing(): void {
  isClosing = true;
  void settleEdits();
}
