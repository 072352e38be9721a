/*
 * Blocks the start after a database was quarantined, until someone decides how to go on. The role
 * picks the text, the button label and the action of one shared dialog that can't be dismissed. An
 * administrator's confirmation is reported to the host and then resolves the promise; another
 * user's leads back to sign-in and leaves it pending, so a caller that awaits it goes no further.
 */
import type { CorruptDbRecoveryState } from '../../src/shared/channels/workspace.ts';
import type { PageContext } from '../page/context.ts';
import { make } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { currentRole } from '../page/session.ts';
import { hideDbModal, showDbModal } from '../page/shared-dialog.ts';
import type { SessionLife } from './session-life.ts';

interface Needs extends Pick<PageContext, 'api' | 'showToast'>, Pick<SessionLife, 'returnToSignIn'> {}

/**
 * Reports that a damaged database was quarantined. Resolves once an administrator chooses to continue with an empty
 * workspace; other users can only sign out.
 */
export function showRecoveryAcknowledgement(needs: Needs, recovery: CorruptDbRecoveryState): Promise<void> {
  const { api, showToast, returnToSignIn } = needs;
  // Read once, so that the text, the label and the action agree while the dialog is open.
  const isAdmin = currentRole() === 'admin';

  return new Promise((resolve) => {
    async function acknowledge(): Promise<void> {
      // The host comes first: if this call rejects, the dialog isn't told to hide and the promise
      // stays pending.
      await api.acknowledgeRecovery(recovery.markerId);
      hideDbModal('confirmed');
      resolve();
    }
    async function leave(): Promise<void> {
      // A failure comes back as a message, not as an exception. Throwing it lets onConfirm report
      // both roles' failures in one place.
      const error = await returnToSignIn();
      if (error) throw new Error(error);
    }

    showDbModal({
      title: 'Your case database could not open',
      body: [...explain(isAdmin), preservedLocation(recovery.quarantineDir)],
      tone: 'danger',
      confirmLabel: isAdmin ? 'Open Empty Workspace' : 'Return to Sign In',
      dismissible: false,
      restoreFocus: false,
      async onConfirm() {
        try {
          await (isAdmin ? acknowledge() : leave());
        } catch (error) {
          showToast(`Recovery acknowledgement failed: ${hostMessageOf(error)}`, 'error', 8000);
        }
      },
    });
  });
}

function explain(isAdmin: boolean): readonly HTMLElement[] {
  const whatHappened = make(
    'p',
    {},
    'The damaged database has been preserved. Your cases have not been restored.',
  );
  if (!isAdmin) {
    const ask = 'Ask a QEL administrator to restore a backup. Sign out so they can continue.';
    return [whatHappened, make('p', {}, ask)];
  }
  const way = make('b', {}, 'Settings > Database > Restore from Backup');
  return [
    whatHappened,
    make('p', {}, 'To recover your cases, open an empty workspace, then go to ', way, '.'),
    make('p', {}, 'If you do not have a backup, contact support before adding case data.'),
  ];
}

/**
 * An empty folder falls back to a general description, so that the details are never blank.
 */
const preservedLocation = (folder: string): HTMLElement =>
  make(
    'details',
    {},
    make('summary', {}, 'Preserved database location'),
    make('p', { class: 'mono' }, folder || 'the QEL ProgramData recovery folder'),
  );
