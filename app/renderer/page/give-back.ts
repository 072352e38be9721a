import { ask } from './dialogs.ts';
import { make } from './elements.ts';
import { onFindKept } from './pending-edits.ts';
import { currentSession, onOtherUser } from './session.ts';
import { whenDbModalIsFree } from './shared-dialog.ts';
import { afterSwitchView } from './switch-view.ts';
import { showToast } from './toasts.ts';

interface GivenBack {
  readonly reason: string;
  readonly typed: string;
}

/** What its user has yet to read. It waits while the workstation is locked, and nobody else may see it. */
let unread: readonly GivenBack[] = [];
let isShowing = false;
onOtherUser(() => {
  unread = [];
});
onFindKept(() => unread.length > 0);
afterSwitchView(() => void showUnread()); // A sign-in ends with the first view.

/** Tells why typed text can't be stored any more, and shows it, so that the user can copy it. */
export async function giveBack(reason: string, typed: string): Promise<void> {
  if (!typed) return showToast(reason, 'warning', 7000);
  unread = [...unread, { reason, typed }];
  await showUnread();
}

async function showUnread(): Promise<void> {
  if (isShowing) return;
  isShowing = true;
  while (unread.length) {
    await whenDbModalIsFree();
    const [next] = unread;
    if (!next || !currentSession()) break;
    if (await show(next)) unread = unread.filter((one) => one !== next);
  }
  isShowing = false;
}

/** Resolves to true once the user has read it, and to null if a lock or another dialog has closed it. */
function show({ reason, typed }: GivenBack): Promise<true | null> {
  const text = make('textarea', { id: 'given-back', rows: 5, readonly: true }, typed);
  const label = make(
    'label',
    { for: text.id },
    'What you typed could not be saved. Copy it if you still need it.',
  );
  const body = [make('div', { class: 'field' }, label, text)];
  return ask(
    { title: reason, body, tone: 'warning', confirmLabel: 'OK', showCancel: false, dismissible: false },
    () => true,
  );
}
