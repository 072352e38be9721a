import { hideOverlay } from '../../app/renderer/access/auth-view.ts';
import { forgetSession, holdSession, publishSession } from '../../app/renderer/page/session.ts';
import type { Role } from '../../app/src/shared/channels/define.ts';

/** Runs in the page. Starts a session with this role without asking a host. */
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
