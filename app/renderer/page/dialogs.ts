import { el, make } from './elements.ts';
import {
  type DbModal,
  DISCARD_QUESTION,
  hideDbModal,
  interjectDbModal,
  showDbModal,
} from './shared-dialog.ts';

/** Shows the dialog and resolves to the confirmed value, or to null if it is dismissed. */
export const ask = <Answer>(
  dialog: Omit<DbModal, 'onConfirm' | 'onHidden'>,
  readAnswer: () => Answer,
  show = showDbModal,
): Promise<Answer | null> =>
  new Promise((resolve) => {
    show({
      ...dialog,
      onConfirm() {
        resolve(readAnswer());
        hideDbModal('confirmed');
      },
      onHidden: () => resolve(null),
    });
  });

/** Asks for confirmation. Resolves to true only on Confirm. */
export const confirmAsync = async (title: string, detail = ''): Promise<boolean> =>
  (await ask({ title, body: detail, tone: 'warning', confirmLabel: 'Confirm' }, () => true)) ?? false;

/** Like `confirmAsync`, but a shared dialog that is open returns, with what was typed, unless the user confirms. */
export const confirmMeanwhile = async (title: string, detail: string): Promise<boolean> =>
  (await ask(
    { title, body: detail, tone: 'warning', confirmLabel: 'Confirm' },
    () => true,
    interjectDbModal,
  )) ?? false;

/** Asks before a permanent deletion. */
export const confirmIrreversible = async (
  title: string,
  detail: string,
  confirmLabel: string,
): Promise<boolean> =>
  (await ask({ title, body: detail, tone: 'danger', confirmLabel }, () => true)) ?? false;

/** Asks before typed text is dropped. */
export const confirmDiscard = async (): Promise<boolean> =>
  (await ask(DISCARD_QUESTION, () => true)) ?? false;

/** Shows a message with one OK button. Resolves when the dialog has closed. */
export async function showNotice(title: string, detail = ''): Promise<void> {
  await ask({ title, body: detail, tone: 'warning', confirmLabel: 'OK', showCancel: false }, () => true);
}

/** Makes Enter in a field of the shared dialog press its confirm button. */
export function confirmOnEnter(field: HTMLElement): void {
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return;
    event.preventDefault(); // Otherwise Enter would also press the control that gets the focus next.
    el('db-modal-confirm').click();
  });
}

/** Asks for one line of text and returns it as it was typed; null when the user cancels. */
export function showPrompt(title: string, value = ''): Promise<string | null> {
  const field = make('input', {
    type: 'text',
    id: '_prompt-input',
    value,
    'aria-labelledby': 'db-modal-title',
  });
  confirmOnEnter(field);
  const answer = ask({ title, body: [field], confirmLabel: 'OK' }, () => field.value);
  field.select();
  return answer;
}
