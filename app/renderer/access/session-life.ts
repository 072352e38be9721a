import type { PublicSession, SessionEnd, SignedIn } from '../../src/shared/channels/access.ts';
import type { Outcome, Refusal } from '../../src/shared/channels/outcome.ts';
import type { EndedWork } from '../../src/shared/workstream/ended-work.ts';
import type { PageContext } from '../page/context.ts';
import { ask } from '../page/dialogs.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { perform } from '../page/operations.ts';
import { hasUnsavedTexts, listUnsaved, settleEdits } from '../page/pending-edits.ts';
import { allowUnload } from '../page/refused-edits.ts';
import {
  currentSession,
  forgetSession,
  heldUser,
  holdSession,
  onSessionStart,
  publishSession,
  sessionToken,
} from '../page/session.ts';
import { hideDbModal, showDbModal } from '../page/shared-dialog.ts';
import type { AuthStartup } from './auth-startup.ts';
import { showError, showScreen } from './auth-view.ts';
import { emptySecrets, typedIn } from './form.ts';
import { askForRestart } from './restart-notice.ts';
import { trackSessionActivity } from './session-activity.ts';

type Context = Pick<PageContext, 'api' | 'showToast' | 'operations'>;

const END_MESSAGES: Readonly<Record<SessionEnd, string>> = {
  inactive: 'Your session ended after 60 minutes of inactivity. Sign in to continue.',
  role_changed: 'Your session ended because your role was changed. Sign in to continue with the new one.',
  password_changed: 'Your session ended because your password was changed. Sign in with the new one.',
  account_closed: 'Your session ended because your account was closed. Ask an administrator.',
};
const LOCKED = 'QEL was locked with Windows. Sign in to continue.';

const NO_SESSION = 'QEL cannot confirm the current session. Restart QEL to sign in again safely.';
const SIGN_OUT_FAILED = 'QEL could not safely sign out. Restart QEL and try again.';
const NOT_CLOSED = 'QEL could not safely close the case database. Restart QEL before signing in again.';

/** A save that was under way when the workstation locked has ended by then. */
const SHORT_WORK_MS = 3000;
/** File activity doesn't list everything that takes long, such as reading a log. */
const UNLISTED_WORK = 'A longer task';

interface LeftSession {
  readonly token: string;
  readonly name: string;
  readonly username: string;
  readonly since: number;
  isAtWork: boolean;
}

export type SessionLife = ReturnType<typeof createSessionLife>;

/** The life cycle of a session on this page: its start, opening the workspace, and the three ways it ends. */
export function createSessionLife({ api, showToast, operations }: Context, startup: AuthStartup) {
  /** Why the host couldn't open the case database with the passphrase that this device remembers. */
  let unlockError = '';
  let ending: Promise<void> | undefined;
  let stopTracking = () => {};
  /** The session whose file work still runs while the workstation is locked. */
  let left: LeftSession | null = null;
  /** The last user of the page. What they have left unsaved is dropped when somebody else signs in. */
  let author: PublicSession | null = null;
  /** Counts the locks: what was asked for before one is not carried out after it. */
  let locks = 0;
  /** A sign-in and the end of the session that was left take turns, so that neither meets the other half-way. */
  let turn: Promise<unknown> = Promise.resolve();

  function takeTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const mine = turn.then(work);
    turn = mine.catch(() => {});
    return mine;
  }

  onSessionStart((session) => {
    const onExpired = () => void endInactiveSession('inactive');
    stopTracking = trackSessionActivity({ api, session, onExpired });
  });
  api.onAuthRequired(() => endInactiveSession('inactive'));

  function setAuthResult(signedIn: SignedIn, autoUnlockError = ''): void {
    if (sessionToken()) clearAuthResult(); // The previous session's workspace failed to open, so the user has signed in again.
    holdSession(signedIn);
    api.authSetSessionToken(signedIn.token);
    unlockError = autoUnlockError;
  }

  /** The page forgets everything that belongs to the session; open dialogs close. */
  function clearAuthResult(): void {
    author = currentSession() ?? author;
    startup.invalidateSession();
    stopTracking();
    for (const media of document.querySelectorAll<HTMLMediaElement>('video, audio')) media.pause();
    forgetSession();
    api.authClearSessionToken();
  }

  /** Opens the workspace once the sign-in screens are done. Returns whether it opened. */
  async function afterAuthSuccess(): Promise<boolean> {
    publishSession();
    try {
      const outcome = await startup.continueIntoAppAfterAuth(takeUnlockError());
      if (outcome === 'opened') void perform('updatesInitAfterAuth');
      return outcome !== 'canceled';
    } catch (error) {
      console.error('Bootstrap failed', error);
      showDbModal({
        title: 'Startup failed',
        body: hostMessageOf(error),
        tone: 'danger',
        confirmLabel: 'OK',
        onConfirm: () => hideDbModal(),
        showCancel: false,
      });
      return false;
    }
  }

  function takeUnlockError(): string {
    const error = unlockError;
    unlockError = '';
    return error;
  }

  async function signOut(token = sessionToken(), endedWork: readonly EndedWork[] = []): Promise<string> {
    if (!token) return NO_SESSION;
    try {
      const answer = await api.authLogout(token, endedWork);
      return answer.ok ? '' : answer.error || SIGN_OUT_FAILED;
    } catch (error) {
      return hostMessageOf(error) || SIGN_OUT_FAILED;
    }
  }

  /** Signs out. Returns '' on success; otherwise the reason, and the user stays signed in. */
  async function returnToSignIn(): Promise<string> {
    const error = await signOut();
    if (!error) {
      clearAuthResult();
      showScreen('login');
    }
    return error;
  }

  /**
   * Signs a user in. The session that was left ends first, unless its user returns to it: `returning` is the name of a
   * user who can. Anyone else is asked before its work ends.
   */
  const signIn = <Answer extends Outcome<SignedIn>>(
    request: () => Promise<Answer>,
    returning = '',
  ): Promise<Answer | Refusal> =>
    takeTurn(async () => {
      const locksBefore = locks;
      if (left && left.username !== returning.toLowerCase() && !(await mayEndWork(left))) {
        return { ok: false, error: `The work of ${left.name} goes on. You can sign in when it has ended.` };
      }
      // A recovery code returns to no session, but its user still finds their own entries.
      if (author && !(await mayDropEntries(author, returning || typedIn('auth-rec-user')))) {
        emptySecrets(); // Whoever leaves the page to its author may walk away.
        const error = `The unsaved entries of ${author.displayName} are kept until somebody else signs in.`;
        return { ok: false, error };
      }
      if (locks !== locksBefore) return { ok: false, error: LOCKED };
      const answer = await request();
      if (answer.ok && answer.hasReturned) left = null;
      else if (answer.ok) {
        await endLeftSession(`Ended early, because ${answer.session.displayName} signed in at the computer.`);
      }
      return answer;
    });

  function listRunning({ since, isAtWork }: LeftSession): readonly string[] {
    const listed = operations.listActive();
    const isUnlisted = !listed.length && isAtWork && Date.now() - since >= SHORT_WORK_MS;
    return isUnlisted ? [UNLISTED_WORK] : listed;
  }

  async function mayEndWork(session: LeftSession): Promise<boolean> {
    const { name } = session;
    const running = listRunning(session);
    if (!running.length) return true;
    const question = {
      title: `End the work of ${name}?`,
      body: `Still running: ${running.join(', ')}. Signing in now ends it, and ${name} is told at the next sign-in.`,
      tone: 'warning',
      confirmLabel: 'End It and Sign In',
    } as const;
    return (await ask(question, () => true)) ?? false;
  }

  /** Asked before the password is checked, so it doesn't tell what the entries are. */
  async function mayDropEntries({ username, displayName }: PublicSession, next: string): Promise<boolean> {
    if (next.trim().toLowerCase() === username.toLowerCase() || !hasUnsavedTexts()) return true;
    const question = {
      title: `Discard the unsaved entries of ${displayName}?`,
      body: `${displayName} has begun something here that is not saved yet. Signing in now discards it. Cancel to leave it to ${displayName}.`,
      tone: 'warning',
      confirmLabel: 'Discard and Sign In',
    } as const;
    return (await ask(question, () => true)) ?? false;
  }

  async function endLeftSession(endedBy?: string): Promise<void> {
    const ending = left;
    left = null;
    if (!ending) return;
    const work = operations.listUnseen(endedBy);
    if (endedBy && listRunning(ending).includes(UNLISTED_WORK)) {
      work.push({ operationId: '', title: UNLISTED_WORK, hasFailed: true, outcome: endedBy, details: [] });
    }
    if (await signOut(ending.token, work)) askForRestart(api, 'Session ended', NOT_CLOSED);
  }

  /** The page gives the session up at once. The host ends it when the requests under way have been answered. */
  async function leaveSession({ username, displayName }: PublicSession): Promise<void> {
    const leaving: LeftSession = {
      token: sessionToken(),
      username: username.toLowerCase(),
      name: displayName,
      since: Date.now(),
      isAtWork: true,
    };
    left = leaving;
    clearAuthResult();
    showScreen('login');
    showError(LOCKED);
    await api.authLeave(leaving.token).catch(() => {}); // What went wrong shows when the session is ended.
    leaving.isAtWork = false;
    await takeTurn(async () => {
      if (left === leaving) await endLeftSession();
    });
  }

  /** Whoever comes next finds the sign-in screen, and nothing that another has typed there. */
  async function lock(): Promise<void> {
    locks += 1;
    emptySecrets();
    if (!sessionToken()) await turn; // A sign-in may be under way.
    if (sessionToken()) await endInactiveSession('workstation_locked');
  }

  /** Call after a refused request. Returns true if the host had ended the session. */
  async function endIfGone(): Promise<boolean> {
    const answer = await api.authGetSession().catch(() => null);
    if (answer?.ok !== false) return false;
    await endInactiveSession('inactive');
    return true;
  }

  function endInactiveSession(reason: 'inactive' | 'workstation_locked'): Promise<void> {
    ending ??= end(reason).finally(() => {
      ending = undefined;
    });
    return ending;
  }

  async function end(reason: 'inactive' | 'workstation_locked'): Promise<void> {
    startup.invalidateSession();
    stopTracking();
    if (reason === 'workstation_locked') await settleEdits().catch(() => {});
    const user = heldUser();
    if (!user) return; // The user has signed out meanwhile.
    if (reason === 'workstation_locked') return void leaveSession(user);
    const answer = await api.authGetSession().catch(() => null);
    const hostsReason = answer?.ok === false && answer.reason;
    const isSafe = (await signOut()) === '';
    clearAuthResult();
    showScreen('login');
    if (isSafe) showError(END_MESSAGES[hostsReason || 'inactive']);
    else askForRestart(api, 'Session ended', NOT_CLOSED);
  }

  async function qelLogout(button: HTMLElement): Promise<void> {
    await settleEdits().catch(() => {});
    keepFocus(button);
    const unsaved = listUnsaved();
    const lost = unsaved.length ? ` These are not saved and will be lost: ${unsaved.join(', ')}.` : '';
    const consequence = `The app will reopen to a clean login screen.${lost}`;
    showDbModal({
      title: 'Sign out of QEL?',
      body: consequence,
      tone: 'warning',
      confirmLabel: 'Confirm',
      // The dialog stays, and shows that it works, while the host stops what is running.
      async onConfirm() {
        const error = await returnToSignIn();
        hideDbModal('confirmed');
        if (error) return showToast(error, 'error', 12_000);
        if (perform('keepsRecoveryCodes')) return; // Of somebody who has left this computer locked.
        allowUnload();
        await api.appReloadRenderer();
      },
    });
  }

  return {
    signIn,
    setAuthResult,
    afterAuthSuccess,
    returnToSignIn,
    endIfGone,
    lock,
    qelLogout,
  };
}
