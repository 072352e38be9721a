import { ask } from './dialogs.ts';
import { make } from './elements.ts';
import { whenDbModalIsFree } from './shared-dialog.ts';
import { showToast } from './toasts.ts';

/** Tells why typed text can't be stored any more, and shows it, so that the user can copy it. */
export async function giveBack(reason: string, typed: string): Promise<void> {
  if (!typed) return showToast(reason, 'warning', 7000);
  await whenDbModalIsFree();
  const text = make('textarea', { id: 'given-back', rows: 5, readonly: true }, typed);
  const label = make(
    'label',
    { for: text.id },
    'What you typed could not be saved. Copy it if you still need it.',
  );
  const body = [make('div', { class: 'field' }, label, text)];
  await ask({ title: reason, body, tone: 'warning', confirmLabel: 'OK', showCancel: false }, () => true);
}
