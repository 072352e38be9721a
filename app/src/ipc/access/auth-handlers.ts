import { logFor } from '../../utils/rolling-log.ts';
import type { AuthAudit } from './auth-audit.ts';
import type { AuthDb } from './auth-db.ts';
import type { AutoUnlockNeeds } from './case-db-auto-unlock.ts';
import { attachOwnAccountHandlers } from './own-account-handlers.ts';
import { createSignInDoor, type SignInDoorNeeds } from './sign-in-door.ts';
import { attachSignInHandlers } from './sign-in-handlers.ts';
import type { SignOutNeeds } from './sign-out.ts';
import { attachUserAdministrationHandlers } from './user-administration-handlers.ts';

export interface AuthHandlerNeeds extends SignInDoorNeeds, AutoUnlockNeeds, SignOutNeeds {
  readonly authDb: AuthDb;
  readonly authAudit: AuthAudit;
}

/** Opens the user database and registers the sign-in and account channels. */
export function registerAuthHandlers(needs: AuthHandlerNeeds): void {
  try {
    needs.authDb.initAuthDb(needs.dataDir);
  } catch (error) {
    // The host still starts, so that the channels can tell the user.
    logFor('auth').error('Failed to init auth DB.', error);
  }
  const attach = createSignInDoor(needs);
  attachSignInHandlers(attach, needs);
  attachOwnAccountHandlers(attach, needs);
  attachUserAdministrationHandlers(attach, needs);
}
