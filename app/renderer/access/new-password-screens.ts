/*
 * Sets a password in two situations and leads on from there. Set-up creates the first account,
 * signs it in and shows its recovery codes. A forced change starts with askForNewPassword, which
 * notes whether codes must follow; changePassword reads that note once the host has accepted the
 * password. Each step after a wait first makes sure that the same session still runs.
 */
import type { RecoveryCodes } from '../../src/shared/channels/access.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { rememberFirstAdministrator } from '../page/first-administrator.ts';
import { onMarkup } from '../page/markup.ts';
import { followSession, updateSession } from '../page/session.ts';
import { runAction, showError, showScreen, showSuccess } from './auth-view.ts';
import { emptyFields, readNewPassword, typedIn } from './form.ts';
import { updatePasswordStrength } from './password-strength.ts';
import type { SessionLife } from './session-life.ts';

interface Needs
  extends Pick<PageContext, 'api'>,
    Pick<SessionLife, 'signIn' | 'setAuthResult' | 'afterAuthSuccess' | 'endIfGone'> {
  readonly showRecoveryCodes: (made: RecoveryCodes) => void;
  readonly offerRecoveryRenewal: (password: string) => Promise<void>;
  readonly showUnconfirmedCodes: () => Promise<boolean>;
}

/** Long enough to read that the password has changed. */
const SUCCESS_MS = 900;

/** The screens that set a password: first-run set-up, and a forced change at sign-in. */
export function initNewPasswordScreens(needs: Needs) {
  const { api, signIn, setAuthResult, afterAuthSuccess, endIfGone } = needs;
  const { showRecoveryCodes, offerRecoveryRenewal, showUnconfirmedCodes } = needs;
  // Set by askForNewPassword each time the screen opens, and read by changePassword.
  let renewsCodes = false;

  async function setUp(): Promise<void> {
    const username = typedIn('auth-setup-user').trim();
    const displayName = typedIn('auth-setup-display').trim();
    if (!username) return showError('Username is required.', 'auth-setup-user');
    if (!displayName) return showError('Display name is required.', 'auth-setup-display');
    const password = readNewPassword('auth-setup-pass', 'auth-setup-confirm');
    // readNewPassword has already shown what is wrong.
    if (!password) return;
    const answer = await signIn(() => api.authSetup({ username, displayName, password }));
    if (!answer.ok) {
      // Another workstation may have finished set-up first, or only the sign-in after set-up failed.
      if ((await api.authStatus()).state === 'needs_login') {
        emptyFields('auth-setup-pass', 'auth-setup-confirm');
        showScreen('login');
      }
      // Has to follow showScreen, which clears the banners and would wipe this message.
      return showError(answer.error);
    }
    setAuthResult(answer);
    emptyFields('auth-setup-pass', 'auth-setup-confirm');
    // No generation is passed, so the codes screen finishes without asking the host to acknowledge
    // the set.
    showRecoveryCodes({ codes: answer.recoveryCodes });
    rememberFirstAdministrator(answer.session);
  }

  async function changePassword(): Promise<void> {
    const newPassword = readNewPassword('auth-cpw-new', 'auth-cpw-confirm');
    if (!newPassword) return;
    const isSameSession = followSession(); // A lock ends it, and someone else may be at the computer.
    const answer = await api.authChangePassword({ newPassword });
    if (!isSameSession()) return;
    // If the session is gone, endIfGone deals with it and an error here would be out of place.
    if (!answer.ok) return (await endIfGone()) ? undefined : showError(answer.error);
    updateSession({ requirePasswordChange: false, isFirstLogin: false });
    emptyFields('auth-cpw-new', 'auth-cpw-confirm');
    // Renewal goes first, as it drops this user's unconfirmed codes: the new set replaces them
    // anyway.
    if (renewsCodes) return offerRecoveryRenewal(newPassword);
    if (await showUnconfirmedCodes()) return;
    showSuccess('Password updated! Loading the application...');
    await new Promise((resolve) => setTimeout(resolve, SUCCESS_MS));
    // Checked again, because a lock may have come during the 900 ms pause.
    if (isSameSession()) await afterAuthSuccess();
  }

  onMarkup('data-qel-action', {
    'auth-setup': (button: HTMLButtonElement) =>
      runAction(button, {
        label: 'Creating account...',
        work: setUp,
        failure: 'Setup failed unexpectedly. Please restart the app.',
      }),
    'auth-change-password': (button: HTMLButtonElement) =>
      runAction(button, {
        label: 'Saving...',
        work: changePassword,
        failure: 'An error occurred. Please try again.',
      }),
  });
  onMarkup('data-qel-input', { 'auth-password-strength': updatePasswordStrength });

  return {
    /** Forces a new password, optionally followed by new recovery codes. */
    askForNewPassword(reason: string, thenRenewsCodes: boolean): void {
      renewsCodes = thenRenewsCodes;
      el('auth-changepw-reason').textContent = reason;
      showScreen('changepw');
    },
  };
}
