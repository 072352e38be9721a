import type { SessionRecord } from '../../shared/session.ts';
import { logFor } from '../../utils/rolling-log.ts';

const log = logFor('auth');

type Cancelled = Promise<{ readonly cleanupIncomplete?: boolean }>;

/** File checks that wait for the user's confirmation. They end with the session, or when the account changes. */
export interface PendingChecks {
  cancelSession(session: SessionRecord): Cancelled;
  cancelUser(userId: number): Cancelled;
}

/** Cancels in every registry and waits for all of them. What couldn't clean up is left to the next start. */
export async function cancelPendingIntegrityChecks(
  registries: readonly PendingChecks[],
  cancel: (registry: PendingChecks) => Cancelled,
): Promise<{ readonly cleanupIncomplete?: true }> {
  const results = await Promise.allSettled(registries.map(async (registry) => cancel(registry)));
  let isIncomplete = false;
  for (const result of results) {
    if (result.status === 'rejected') log.warn('Could not cancel a pending file check.', result.reason);
    isIncomplete ||= result.status === 'rejected' || result.value.cleanupIncomplete === true;
  }
  return isIncomplete ? { cleanupIncomplete: true } : {};
}
