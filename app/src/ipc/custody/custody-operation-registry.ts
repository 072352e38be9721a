/*
 * Keeps checked custody events behind one-time tokens and makes commits of the same item wait for
 * each other. A prepare runs the caller's work and trades its value for a token; a commit hands
 * that value back to the caller's record function. Ownership, limits and token states are left to
 * the pending tokens, while this code adds the queue for each item, the error codes and the shapes
 * of the answers. A queued commit looks at its abort signal and its age again when its turn comes,
 * since either may have changed during the wait.
 */
import { randomBytes } from 'node:crypto';
import type { CustodyCancelResult } from '../../shared/custody/custody-recording.ts';
import { QelError } from '../../shared/errors.ts';
import type { PendingChecks } from '../access/pending-checks.ts';
import {
  type Cleanup,
  createPendingTokens,
  type PendingTokenLimits,
  type PendingValue,
  type TokenOwner,
  type TokenRefusal,
} from '../files/pending-tokens.ts';

export interface PreparedCheck extends PendingValue {
  /** Commits with the same key run one after another. */
  readonly itemKey: string;
}

export interface CheckRun {
  readonly signal: AbortSignal;
  readonly operationId: string;
}

/**
 * The least that a result must carry, so that a cancel that comes too late can name the recorded
 * event.
 */
interface Recorded {
  readonly custodyEventId: number;
}

/** Holds one checked custody event per window while its user decides whether to record it. */
export interface CustodyOperationRegistry<Value, Result> extends PendingChecks {
  prepare(
    owner: TokenOwner,
    requestId: unknown,
    work: (run: CheckRun) => Promise<Value>,
  ): Promise<{ readonly operationToken: string; readonly value: Value }>;
  /** Uses the token up, whether or not `record` succeeds. */
  commit(
    owner: TokenOwner,
    operationToken: string,
    record: (value: Value, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result>;
  /** The request id also reaches a check that has no token yet. */
  cancel(
    owner: TokenOwner,
    selection: { readonly operationToken: string } | { readonly requestId: string },
  ): Promise<CustodyCancelResult>;
  dispose(): Promise<Cleanup>;
}

/**
 * One to 128 letters, digits, underscores or hyphens.
 */
const REQUEST_ID = /^[\w-]{1,128}$/;

/**
 * The Record type demands an entry for each refusal reason, so a reason added to TokenRefusal
 * won't compile until it has a code and message here.
 */
const REFUSALS: Readonly<Record<TokenRefusal, readonly [code: string, message: string]>> = {
  canceled: ['CUSTODY_OPERATION_CANCELED', 'The custody check was canceled.'],
  committing: ['CUSTODY_OPERATION_BUSY', 'The previous custody check is still finishing.'],
  overtaken: ['CUSTODY_OPERATION_BUSY', 'Another custody check is already pending.'],
  full: [
    'CUSTODY_OPERATION_CAPACITY',
    'Too many custody checks are pending. Finish an existing check and try again.',
  ],
  unknown: [
    'CUSTODY_OPERATION_NOT_FOUND',
    'This custody check is no longer available. Check the item again.',
  ],
  expired: ['CUSTODY_OPERATION_EXPIRED', 'This custody check expired. Check the item again.'],
};

const refuse = (reason: TokenRefusal): QelError => new QelError(...REFUSALS[reason]);

export function createCustodyOperationRegistry<Value extends PreparedCheck, Result extends Recorded>(
  limits: PendingTokenLimits = {},
): CustodyOperationRegistry<Value, Result> {
  // The flag comes after the spread, so the caller's limits can't switch it off. With it, an owner
  // whose check is still being cancelled gets the busy error for a new prepare.
  const tokens = createPendingTokens<Value, Result>(refuse, { ...limits, isBusyWhileCanceling: true });
  // Holds the newest commit of each item key, running or waiting. Earlier ones are reached through
  // it, as each waits for the one before.
  const lastCommits = new Map<string, Promise<unknown>>();

  async function inTurn(itemKey: string, work: () => Promise<Result>): Promise<Result> {
    // allSettled never rejects, so a failed commit doesn't stop the next one. With no earlier
    // commit it settles an undefined entry, and the work starts without waiting.
    const commit = Promise.allSettled([lastCommits.get(itemKey)]).then(work);
    // Set before the first await, so that a commit arriving next queues behind this one.
    lastCommits.set(itemKey, commit);
    try {
      return await commit;
    } finally {
      // Only the last in the queue removes the entry. If commit 1 deleted it while 2 was waiting,
      // a new commit 3 would find no predecessor and run beside 2.
      if (lastCommits.get(itemKey) === commit) lastCommits.delete(itemKey);
    }
  }

  return Object.freeze({
    async prepare(owner, requestId, work) {
      if (typeof requestId !== 'string' || !REQUEST_ID.test(requestId)) {
        throw new QelError('CUSTODY_INVALID_REQUEST', 'Invalid custody preparation request.');
      }
      // Becomes 32 hex digits. It is made here and passed to the work, separate from the request
      // id that the caller chose.
      const operationId = randomBytes(16).toString('hex');
      const { token, value } = await tokens.prepare(
        owner,
        (signal) => work({ signal, operationId }),
        requestId,
      );
      return { operationToken: token, value };
    },

    async commit(owner, operationToken, record) {
      const { result, cleanupIncomplete } = await tokens.commit(
        owner,
        operationToken,
        (value, signal, isExpired) =>
          inTurn(value.itemKey, () => {
            // Throws the abort reason, so a commit cancelled in the queue never reaches record.
            signal.throwIfAborted();
            // Age is tested once, just before record starts; a record that runs long isn't stopped
            // by it here.
            if (!isExpired()) return record(value, signal);
            throw new QelError(
              'CUSTODY_OPERATION_EXPIRED',
              'This custody check expired while waiting. Check the item again.',
            );
          }),
      );
      return cleanupIncomplete ? { ...result, cleanupIncomplete } : result;
    },

    async cancel(owner, selection) {
      const outcome = await tokens.cancel(
        owner,
        'requestId' in selection ? selection : { token: selection.operationToken },
      );
      // Nothing matched the selection, which is an ordinary answer and not an error.
      if (!outcome) return { ok: true, canceled: false };
      const { cleanupIncomplete } = outcome;
      // Without a result the check ended unrecorded. The outcome is spread in only when its
      // cleanup is incomplete; spreading a falsy value adds nothing.
      if (!('result' in outcome)) return { ok: true, canceled: true, ...(cleanupIncomplete && outcome) };
      const { custodyEventId } = outcome.result;
      // The commit won the race against the cancel, so the caller learns which event now exists.
      return { ok: true, canceled: false, committed: true, custodyEventId, cleanupIncomplete };
    },

    cancelSession: tokens.cancelSession,
    cancelUser: tokens.cancelUser,
    dispose: tokens.dispose,
  } satisfies CustodyOperationRegistry<Value, Result>);
}
