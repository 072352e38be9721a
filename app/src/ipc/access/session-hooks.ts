import type { PendingChecks } from './pending-checks.ts';

/** How an area has its own state ended with a session. It adds its hooks when it registers its handlers. */
export interface SessionHooks {
  /** The registry's checks are cancelled at sign-out and when an account or its password changes. */
  addPendingChecks(registry: PendingChecks): void;
  /** Runs after each sign-out, once the session is gone. */
  onSignedOut(forget: () => void): void;
}

/** The hooks as the sign-in handlers read them. */
export interface AddedSessionHooks {
  readonly pendingChecks: readonly PendingChecks[];
  readonly signedOutHooks: readonly (() => void)[];
}

export function createSessionHooks(): SessionHooks & AddedSessionHooks {
  const pendingChecks: PendingChecks[] = [];
  const signedOutHooks: (() => void)[] = [];
  return Object.freeze({
    pendingChecks,
    signedOutHooks,
    addPendingChecks: (registry: PendingChecks) => void pendingChecks.push(registry),
    onSignedOut: (forget: () => void) => void signedOutHooks.push(forget),
  });
}
