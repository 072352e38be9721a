/*
 * Signs a user in and decides which screen comes next. Both ways check the typed values, call the
 * host through signIn, hand the answer to setAuthResult and empty the secret field. A forced
 * password change goes before everything else; after it, or without it, come codes still to be
 * confirmed, a renewal of codes, or the application itself.
 */
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { runAction, showError, showScreen } from './auth-view.ts';
import { emptyFields, typedIn } from './form.ts';
import { hookRecoveryCodeInput } from './recovery-code.ts';
import type { SessionLife } from './session-life.ts';

interface Needs
  extends Pick<PageContext, 'api' | 'state'>,
    Pick<SessionLife, 'signIn' | 'setAuthResult' | 'afterAuthSuccess'> {
  /**
   * Gets the password just typed, because making new codes needs it and the field is empty by
   * then.
   */
  readonly offerRecoveryRenewal: (password: string) => Promise<void>;
  readonly showUnconfirmedCodes: () => Promise<boolean>;
  /**
   * The flag is kept until the password has been changed, and then leads to new recovery codes.
   */
  readonly askForNewPassword: (reason: string, thenRenewsCodes: boolean) => void;
}

/** Two ways to sign in: with the password, or with one of the recovery codes. */
export function initLoginScreen(needs: Needs): void {
  const { api, state, setAuthResult, afterAuthSuccess } = needs;
  const { offerRecoveryRenewal, showUnconfirmedCodes, askForNewPassword } = needs;

  async function signInWithPassword(): Promise<void> {
    const username = typedIn('auth-login-user').trim();
    const password = typedIn('auth-login-pass');
    if (!username || !password) {
      // Focuses the first empty field: with "ann" and no password that is the password, with both
      // empty the user name.
      const missing = username ? 'auth-login-pass' : 'auth-login-user';
      return showError('Please enter your username and password.', missing);
    }
    const answer = await needs.signIn(() => api.authLogin({ username, password }), username);
    if (!answer.ok) return showError(answer.error, 'auth-login-pass');
    const { session, dbAutoUnlock } = answer;
    setAuthResult(answer, dbAutoUnlock.error);
    // Without a new status from the automatic unlock, the known one stays.
    state.dbEncryption = dbAutoUnlock.status ?? state.dbEncryption;
    emptyFields('auth-login-pass');
    // Codes can't be renewed yet, since that takes the final password. The need for it is passed
    // along instead.
    if (session.requirePasswordChange) {
      askForNewPassword(
        session.isFirstLogin
          ? 'This is your first login. Please set a personal password before continuing.'
          : 'Your password has been reset. Please set a new password to continue.',
        session.requireRecoveryRenewal,
      );
    } else if (!(await showUnconfirmedCodes())) {
      // Reached only if no unconfirmed codes are on show. Otherwise the codes screen itself
      // continues to the application.
      await (session.requireRecoveryRenewal ? offerRecoveryRenewal(password) : afterAuthSuccess());
    }
  }

  async function signInWithCode(): Promise<void> {
    const username = typedIn('auth-rec-user').trim();
    const code = typedIn('auth-rec-code').trim();
    if (!username) return showError('Please enter your username.', 'auth-rec-user');
    if (!code) return showError('Please enter a recovery code.', 'auth-rec-code');
    const answer = await needs.signIn(() => api.authVerifyRecovery({ username, code }));
    if (!answer.ok) return showError(answer.error, 'auth-rec-code');
    setAuthResult(answer);
    emptyFields('auth-rec-code');
    // Always true here: signing in has used up a code, so a new set follows the new password.
    askForNewPassword('You signed in with a recovery code. Set a new password to continue.', true);
  }

  onMarkup('data-qel-action', {
    'auth-login': (button: HTMLButtonElement) =>
      runAction(button, {
        label: 'Signing in...',
        work: signInWithPassword,
        failure: 'An unexpected error occurred. Please try again.',
      }),
    'auth-recovery': (button: HTMLButtonElement) =>
      runAction(button, {
        label: 'Verifying...',
        work: signInWithCode,
        failure: 'An error occurred. Please try again.',
      }),
    'auth-goto-recovery': () => showScreen('recovery'),
    'auth-goto-login': () => showScreen('login'),
  });
  onMarkup('data-qel-input', { 'auth-recovery-code': hookRecoveryCodeInput });
}
