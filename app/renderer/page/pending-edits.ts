import { cancelKeyboardChoice } from './keyboard-choices.ts';

/** Saves an editor's pending edits. Resolves to whether all of them are stored. */
type Settle = () => Promise<boolean>;

const settlers: Settle[] = [];

/** Registers an editor to be saved before any step that would lose its edits. The editor reports its own failures. */
export const onSettleEdits = (settle: Settle): void => void settlers.push(settle);

/** Saves all pending edits now. Returns false if some were refused; their editors keep them. */
export async function settleEdits(): Promise<boolean> {
  cancelKeyboardChoice(); // A lock or a closing window is not the user's confirmation.
  (document.activeElement as HTMLElement | null)?.blur(); // Some fields commit only on blur.
  const areStored = await Promise.all(settlers.map((settle) => settle()));
  return areStored.every(Boolean);
}

const questions: Settle[] = [];

/** Registers a question for before another case opens, about work that only the user can finish. False stays. */
export const onLeavingCase = (mayLeave: Settle): void => void questions.push(mayLeave);

/** Saves what saves itself, and asks about the rest. Returns false if the user stays in the case. */
export async function mayLeaveCase(): Promise<boolean> {
  if (!(await settleEdits())) return false;
  for (const mayLeave of questions) if (!(await mayLeave())) return false;
  return true;
}

type Find = () => string | false;
const unsavedTexts: Find[] = [];
const runningWork: Find[] = [];
const namesIn = (finders: readonly Find[]): string[] => finders.flatMap((find) => find() || []);

/** Registers text that would be lost with the page. `find` names it, such as "notes", or returns '' or false. */
export const onListUnsaved = (find: Find): void => void unsavedTexts.push(find);

/** The same for work that would end with the page. */
export const onListWork = (find: Find): void => void runningWork.push(find);

/** What a sign-out would lose. Call it after `settleEdits`, which saves what it can. */
export const listUnsaved = (): string[] => [...namesIn(unsavedTexts), ...namesIn(runningWork)];

const keptTexts: (() => boolean)[] = [];

/** Registers other text that a workstation lock keeps for its user. `find` runs when somebody signs in after the lock. */
export const onFindKept = (find: () => boolean): void => void keptTexts.push(find);

/** Work goes on while the workstation is locked, but somebody else's sign-in drops these texts. */
export const hasUnsavedTexts = (): boolean =>
  namesIn(unsavedTexts).length > 0 || keptTexts.some((find) => find());

let isClosing = false;

/** A closing page can still send requests, but receives no answers. */
export const isPageClosing = (): boolean => isClosing;

export function settleBeforeClosing(): void {
  isClosing = true;
  void settleEdits();
}
