/*
 * Lets signed-in users change their own password and generate recovery codes. Both actions note
 * the session token before they ask the host and show no result if the token has changed by the
 * time of the answer. The end of a session empties both forms.
 */
import { getPasswordWriteError } from '../../../src/shared/password-rules.ts';
import type { PageContext } from '../../page/context.ts';
import { showNotice } from '../../page/dialogs.ts';
import { el } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { perform } from '../../page/operations.ts';
import { onSessionEnd, sessionToken } from '../../page/session.ts';
import { runOnce } from '../../page/shared-dialog.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** The two sections of Users & Roles that every role may use: the user's own password and recovery codes. */
export const qelOwnAccountUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'users-change-self-password': (button) => runOnce(button, usersChangeSelfPassword),
      'users-generate-recovery-codes': (button) => runOnce(button, () => usersGenerateRecoveryCodes(button)),
    });
    onSessionEnd(() => {
      for (const id of ['users-password-form', 'users-recovery-form']) el<HTMLFormElement>(id).reset();
      showRecoveryError('');
    });
  },
});

const field = (name: string) => el<HTMLInputElement>(`users-${name}`);

async function usersChangeSelfPassword(): Promise<void> {
  const oldPassword = field('cpw-old').value;
  const newPassword = field('cpw-new').value;
  // Computed here but told only after the check for the current password, so the user gets one
  // notice at a time.
  const weakness = getPasswordWriteError(newPassword);
  if (!oldPassword) return refuse('cpw-old', 'Current password is required.');
  if (weakness) return refuse('cpw-new', weakness);
  if (newPassword !== field('cpw-confirm').value) return refuse('cpw-confirm', 'Passwords do not match.');

  const token = sessionToken();
  // A rejected call becomes null and gets a general notice, while an answer with `ok` false can
  // bring its own text.
  const answer = await context.api.authChangePassword({ token, oldPassword, newPassword }).catch(() => null);
  if (sessionToken() !== token) return;
  if (!answer) return showNotice('An error occurred. Please try again.');
  if (!answer.ok) return showNotice(answer.error || 'Failed to change password.');
  // Reached only after a success, so a refused entry stays in the form and can be corrected.
  el<HTMLFormElement>('users-password-form').reset();
  context.showToast('Password updated successfully.', 'success');
}

async function refuse(name: string, message: string): Promise<void> {
  // The focus moves only once the notice is closed, and selecting the text lets the next typing
  // replace it.
  await showNotice(message);
  field(name).focus();
  field(name).select();
}

async function usersGenerateRecoveryCodes(button: HTMLElement): Promise<void> {
  const input = field('recovery-password');
  const password = input.value;
  const label = button.textContent;
  // The password has been copied above, so the field can be emptied before the wait and does not
  // keep it on screen.
  input.value = '';
  showRecoveryError('');
  button.textContent = 'Generating...';
  const token = sessionToken();
  const answer = await perform('generateRecoveryFromSettings', password);
  // Comes before the session check, because the button outlives the session and would otherwise
  // keep saying 'Generating...'.
  button.textContent = label;
  if (answer?.ok || sessionToken() !== token) return;
  // Also reached if there is no answer at all, in which case the general sentence is shown.
  showRecoveryError(answer?.error || 'Could not generate recovery codes. Try again.');
  input.focus();
}

function showRecoveryError(message: string): void {
  // An empty message hides the element as well, so the same call serves to show and to clear.
  Object.assign(el('users-recovery-error'), { textContent: message, hidden: !message });
}
