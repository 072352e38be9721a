import { QelError } from '../../shared/errors.ts';
import type { CanceledReviewCopy, SavedCopy } from '../../shared/evidence/save-as-result.ts';
import { withCleanupWarning } from '../../shared/outputs/saved-output.ts';
import type { PendingChecks } from '../access/pending-checks.ts';
import {
  type Cleanup,
  type Committed,
  createPendingTokens,
  type PendingTokenLimits,
  type PendingValue,
  type TokenOwner,
  type TokenRefusal,
} from './pending-tokens.ts';

/** The part of a publisher's result that the registry reads or overrides. */
export interface PublishedReviewCopy {
  readonly ok: boolean;
  readonly artifactCreated?: boolean;
  readonly partial?: boolean;
  readonly cleanupIncomplete?: boolean;
  readonly reason?: string;
  readonly warning?: string;
}

/** A checked original that waits for its user's reason. */
export interface PendingReviewCopy extends Required<PendingValue> {
  publish(reason: string, signal: AbortSignal): Promise<SavedCopy>;
}

/** Holds one checked Save As copy per window while its user decides whether to publish it for review. */
export interface ReviewCopyRegistry<Copy, Result> extends PendingChecks {
  /** Returns the token. After a refusal the caller still has to dispose of the copy. */
  issue(owner: TokenOwner, copy: Copy): Promise<string>;
  /** Publishes the copy once, then disposes of it. */
  commit(
    owner: TokenOwner,
    token: string,
    publish: (copy: Copy, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result>;
  /** Returns the publisher's result if the copy was already being published and that succeeds. */
  cancel(owner: TokenOwner, token: string): Promise<CanceledReviewCopy | Result>;
  dispose(): Promise<Cleanup>;
}

export function createReviewCopyRegistry<
  Copy extends Required<PendingValue>,
  Result extends PublishedReviewCopy,
>(limits: PendingTokenLimits = {}): ReviewCopyRegistry<Copy, Result> {
  const tokens = createPendingTokens<Copy, Result>(refuse, limits);
  return Object.freeze({
    issue: async (owner, copy) => (await tokens.prepare(owner, () => copy)).token,

    async commit(owner, token, publish) {
      const committed = await tokens.commit(owner, token, async (copy, signal) => {
        const result = await publish(copy, signal).catch((cause: unknown) => {
          throw cause instanceof Error
            ? cause
            : new Error('The review copy could not be completed.', { cause });
        });
        if (result.artifactCreated === true) return result;
        throw new QelError('QEL_REVIEW_COPY_RESULT', 'The copy did not return a published output receipt.');
      });
      return resultOf(committed);
    },

    async cancel(owner, token) {
      const outcome = await tokens.cancel(owner, { token });
      if (!outcome) return { ok: true, canceled: false };
      return 'result' in outcome ? resultOf(outcome) : { ok: true, canceled: true, ...outcome };
    },

    cancelSession: tokens.cancelSession,
    cancelUser: tokens.cancelUser,
    dispose: tokens.dispose,
  } satisfies ReviewCopyRegistry<Copy, Result>);
}

/** The host's one registry. It is registered for sign-out, account changes and quit with the file handlers. */
export const reviewCopyRegistry = createReviewCopyRegistry<PendingReviewCopy, SavedCopy>();

const resultOf = <Result extends PublishedReviewCopy>({
  result,
  cleanupIncomplete,
}: Committed<Result>): Result =>
  cleanupIncomplete ? withCleanupWarning(result, 'The copy was saved. Cleanup is pending.') : result;

function refuse(reason: TokenRefusal): QelError {
  switch (reason) {
    case 'committing':
      return new QelError('QEL_REVIEW_COPY_BUSY', 'The previous copy is still finishing.');
    case 'full':
      return new QelError('QEL_REVIEW_COPY_BUSY', 'Finish a pending file check before starting another.');
    default:
      return new QelError(
        'QEL_REVIEW_COPY_EXPIRED',
        'This file check is no longer available. Save the file again to check it.',
      );
  }
}
