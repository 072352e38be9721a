/*
 * Fills in the screen that asks for the database passphrase, and handles its two buttons.
 * `showUnlockScreen` derives a mode from the recovery, the missing database and the user's role;
 * the mode selects the texts and whether the passphrase must be confirmed. The confirmation field
 * then carries that choice: while it is visible, `unlock` treats the passphrase as one for a new
 * database. Once the host accepts it, the start-up continues, and the device may keep the
 * passphrase.
 */
import type { CaseDbEncryptionStatus } from '../../src/shared/backup/encryption.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { currentRole, followSession } from '../page/session.ts';
import type { AuthStartup, LockedDatabase, StartupOutcome } from './auth-startup.ts';
import { runAction, showError, showScreen } from './auth-view.ts';
import { emptyFields, typedIn } from './form.ts';
import type { SessionLife } from './session-life.ts';

interface Needs
  extends Pick<PageContext, 'api' | 'state' | 'showToast'>,
    Pick<SessionLife, 'returnToSignIn'>,
    Pick<AuthStartup, 'continueIntoAppAfterAuth'> {}

/** What the screen asks for: the database's passphrase, or one for the database that takes a damaged or missing one's place. */
const TEXTS = {
  unlock: {
    title: 'Unlock Case Database',
    label: 'Database Passphrase',
    placeholder: 'Enter the case database passphrase',
    autocomplete: 'current-password',
    button: 'Unlock Case Database',
  },
  create: {
    title: 'Secure Recovered Workspace',
    label: 'New Database Passphrase',
    placeholder: 'Enter a new database passphrase',
    autocomplete: 'new-password',
    button: 'Prepare Encrypted Workspace',
  },
  replace: {
    title: 'Case Database Missing',
    label: 'New Database Passphrase',
    placeholder: 'Enter a passphrase for a new, empty database',
    autocomplete: 'new-password',
    button: 'Begin With an Empty Database',
  },
} as const;
type Mode = keyof typeof TEXTS;

const DATABASE_MISSING =
  'The case database is not in the workspace any more. If it was moved, or lies on a drive that is away, put it back and sign in again: then nothing is lost.';

export function showUnlockScreen(
  status: CaseDbEncryptionStatus | null,
  { recovery, error }: LockedDatabase,
): void {
  // A recovery takes precedence: while there is one, the database doesn't count as missing.
  // Without a status, nothing counts as missing or remembered, and the box for saving is disabled.
  const isMissing = recovery === null && status?.isDatabaseMissing === true;
  const mode = modeFor(recovery, isMissing);
  const texts = TEXTS[mode];
  const isRemembered = status?.deviceRemember.remembered === true;
  // Other users than administrators get the mode `unlock` for a missing database. Title and reason
  // then tell of the loss, while label and button stay those for an existing passphrase.
  el('auth-dbunlock-title').textContent = isMissing ? TEXTS.replace.title : texts.title;
  el('auth-dbunlock-reason').textContent = isMissing
    ? reasonOfLoss(mode)
    : reasonFor(mode, recovery !== null, isRemembered);
  el('auth-dbunlock-pass-label').textContent = texts.label;
  el('auth-dbunlock-btn').textContent = texts.button;
  const field = el<HTMLInputElement>('auth-dbunlock-pass');
  field.placeholder = texts.placeholder;
  field.autocomplete = texts.autocomplete;
  // This is state as well as layout: `readPassphrase` and `unlock` read it to tell a new
  // passphrase from an existing one, so it must follow the mode.
  el('auth-dbunlock-confirm-field').hidden = mode === 'unlock';
  emptyFields('auth-dbunlock-confirm');

  const remember = el<HTMLInputElement>('auth-dbunlock-remember');
  remember.checked = isRemembered;
  // The box can be ticked and disabled at once. It then only shows that an unlock is saved, and
  // `unlock` saves nothing.
  remember.disabled = currentRole() !== 'admin' || status?.deviceRemember.available !== true;
  el('auth-dbunlock-device-note').textContent = deviceNote(status, isRemembered);
  const warning = el('auth-dbunlock-recovery-warning');
  warning.textContent = status?.recoveryWarning ?? '';
  warning.hidden = !status?.recoveryWarning;

  showScreen('dbunlock');
  if (error) showError(error);
}

/** Only an administrator can restore a backup, for which the workspace needs a database. */
function modeFor(recovery: LockedDatabase['recovery'], isMissing: boolean): Mode {
  // A missing database implies that `recovery` is null, so this never hides a `create`. For anyone
  // but an administrator the next line yields `unlock`.
  if (isMissing && currentRole() === 'admin') return 'replace';
  return recovery?.passphraseMode === 'create' ? 'create' : 'unlock';
}

const reasonOfLoss = (mode: Mode): string =>
  mode === 'replace'
    ? `${DATABASE_MISSING} Otherwise choose a passphrase for a new, empty database, and then restore a backup in the Database settings.`
    : `${DATABASE_MISSING} Otherwise an administrator can restore a backup.`;

function reasonFor(mode: Mode, isRecovery: boolean, isRemembered: boolean): string {
  if (mode === 'create') {
    return 'QEL preserved the corrupt encrypted database under its existing protection. Enter a database passphrase to secure the new workspace before administrator acknowledgement.';
  }
  if (isRecovery) {
    return 'QEL preserved the corrupt encrypted database. Enter the existing recovered-workspace passphrase to complete administrator recovery verification.';
  }
  const isEncrypted = 'This QEL workspace has case database encryption enabled.';
  return isRemembered
    ? `${isEncrypted} QEL will try the saved device unlock first, or you can enter the database passphrase to continue.`
    : `${isEncrypted} Enter the database passphrase to continue.`;
}

function deviceNote(status: CaseDbEncryptionStatus | null, isRemembered: boolean): string {
  // A null status counts as unavailable. This comes before the role, because without device
  // support not even an administrator can save an unlock.
  if (!status?.deviceRemember.available) {
    return 'OS-protected device unlock is unavailable on this device, so the passphrase must be entered manually.';
  }
  if (currentRole() !== 'admin') {
    return isRemembered
      ? 'This device already has an OS-protected database unlock saved. Only administrators can change this setting.'
      : 'Only administrators can save a database unlock on this device.';
  }
  return isRemembered
    ? 'This device already has an OS-protected database unlock saved for the current OS user account.'
    : 'Check this to save an OS-protected unlock for this Windows or macOS user account on this device only.';
}

export function initUnlockScreen(needs: Needs): void {
  const { api, state, showToast, returnToSignIn, continueIntoAppAfterAuth } = needs;

  /** Returns the passphrase as typed, or shows what is wrong with it and returns undefined. */
  function readPassphrase(): string | undefined {
    const passphrase = typedIn('auth-dbunlock-pass');
    // Length and confirmation are checked for a new passphrase only: 7 characters are refused and
    // 8 pass. An existing one is left to the host, whatever its length.
    const isNew = !el('auth-dbunlock-confirm-field').hidden;
    if (!passphrase) {
      showError('Enter the case database passphrase to continue.', 'auth-dbunlock-pass');
    } else if (isNew && passphrase.length < 8) {
      showError('The new database passphrase must be at least 8 characters.', 'auth-dbunlock-pass');
    } else if (isNew && typedIn('auth-dbunlock-confirm') !== passphrase) {
      showError('Database passphrases do not match.', 'auth-dbunlock-confirm');
    } else {
      return passphrase;
    }
    return undefined;
  }

  async function unlock(): Promise<void> {
    const passphrase = readPassphrase();
    if (!passphrase) return;
    // Taken before the first request. If the session changes while the host answers, the answer is
    // dropped and can't alter the screen of whoever comes next.
    const isSameSession = followSession();
    const isNew = !el('auth-dbunlock-confirm-field').hidden;
    const answer = await api.dbUnlockEncryption(passphrase, isNew);
    if (!isSameSession()) return;
    if (!answer.ok) {
      const now = await api.dbEncryptionStatus();
      if (!isSameSession()) return;
      // Equal values mean that the screen still asks for the right kind of passphrase, so the
      // error is shown in place. If an existing database has vanished, `isNew` is false and the
      // other is true, and the start-up has to run again.
      if (now.isDatabaseMissing === isNew) return showError(answer.error, 'auth-dbunlock-pass');
      // The database has been lost, or put back, since the screen was shown.
      emptyFields('auth-dbunlock-pass', 'auth-dbunlock-confirm');
      // The refusal goes along, so that the start-up can still show it.
      await continueIntoAppAfterAuth(answer.error);
      return;
    }

    const { checked, disabled } = el<HTMLInputElement>('auth-dbunlock-remember');
    const isRemembering = checked && !disabled;
    // The passphrase of a new database can't be verified until the start-up has created the file.
    const isDeferred = isRemembering && answer.recoveryPrepared === true;
    // `remember` returns its failure as text instead of throwing, so a passphrase that can't be
    // saved doesn't hold up the start-up.
    let saveError = isRemembering && !isDeferred ? await remember(passphrase) : '';
    // The fields are emptied before the start-up, which may take a while or fail. The local
    // variable keeps the passphrase for a deferred save.
    emptyFields('auth-dbunlock-pass', 'auth-dbunlock-confirm');
    // Only fills a gap: `remember` may just have stored a newer status, which this must not
    // overwrite.
    state.dbEncryption ??= answer.status;

    const outcome = await goOn();
    if (isDeferred) saveError = await remember(passphrase);
    // The messages below belong to an open workspace. After `failed`, `goOn` has already shown the
    // error.
    if (outcome !== 'opened') return;
    if (saveError) {
      const message = `Database unlocked, but QEL could not save the device unlock on this device: ${saveError}`;
      showToast(message, 'warning', 9000);
    }
    if (answer.status.recoveryWarning) showToast(answer.status.recoveryWarning, 'warning', 12_000);
  }

  /** The passphrase was accepted; later failures show their own messages. */
  async function goOn(): Promise<StartupOutcome | 'failed'> {
    // Caught here because an error that left `unlock` would reach `runAction`, whose failure text
    // says that the database could not be unlocked.
    try {
      return await continueIntoAppAfterAuth();
    } catch (error) {
      console.error('The start-up after an unlock failed.', error);
      showError(hostMessageOf(error));
      return 'failed';
    }
  }

  /** Returns why this device couldn't keep the passphrase, or ''. */
  async function remember(passphrase: string): Promise<string> {
    try {
      const answer = await api.dbRememberUnlock(passphrase);
      if (!answer.ok) return answer.error;
      state.dbEncryption = answer.status;
      return '';
    } catch (error) {
      // Needs a fallback text, since an empty string would tell the caller that saving succeeded.
      return hostMessageOf(error) || 'Could not save the device unlock.';
    }
  }

  onMarkup('data-qel-action', {
    'auth-dbunlock': (button: HTMLButtonElement) =>
      runAction(button, {
        label: 'Unlocking...',
        work: unlock,
        failure: 'The case database could not be unlocked. Please try again.',
      }),
    'auth-dbunlock-signout': async () => {
      // On success there is nothing left to do: `returnToSignIn` has already switched to the login
      // screen.
      const error = await returnToSignIn();
      if (error) showError(error);
    },
  });
}
