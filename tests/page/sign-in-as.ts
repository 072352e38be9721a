import { hideOverlay } from '../../app/renderer/access/auth-view.ts';
import { forgetSession, holdSession, publishSession } from '../../app/renderer/page/session.ts';
import type { Role } from '../../app/src/shared/channels/define.ts';

/** Runs in the page: someone of this role works there now, though no host has let them in. */
export function signInAs(role: Role): void {
  const session = {
    username: role,
    displayName: role,
    role,
    isFirstLogin: false,
    requirePasswordChange: false,
    requireRecoveryRenewal: false,
    idleExpiresAt: Date.now() + 3_600_000,
  };
  forgetSession();
  holdSession({ token: 'token', session });
  publishSession();
  hideOverlay();
}
