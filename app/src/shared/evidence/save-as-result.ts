import type { Refusal } from '../channels/outcome.ts';
import type { ExportOriginalCheck } from '../outputs/original-check.ts';
import type { SavedOutput } from '../outputs/saved-output.ts';

export type SavedCopy = SavedOutput & { readonly savedTo: string; readonly reviewCopy?: true };

/** The original doesn't match its baseline, or has none. The token lets its user save it for review. */
export interface ReviewNeed {
  readonly ok: false;
  readonly requiresReview: true;
  readonly operationToken: string;
  readonly result: ExportOriginalCheck;
  readonly message: string;
}

export interface UnsavedCopy extends Partial<Refusal> {
  readonly ok: false;
  readonly canceled?: true;
  readonly cleanupIncomplete?: true;
}

export type EvidenceSaveAsResult = SavedCopy | ReviewNeed | UnsavedCopy;

/** `canceled` is false if the host held no such review. */
export interface CanceledReviewCopy {
  readonly ok: true;
  readonly canceled: boolean;
  readonly cleanupIncomplete?: boolean;
}

export const MAX_REVIEW_REASON_LENGTH = 2000;

/** Not blank, not too long, and without control characters other than tabs and line breaks. */
export const isReviewReason = (reason: unknown): reason is string =>
  typeof reason === 'string' &&
  reason.trim() !== '' &&
  reason.length <= MAX_REVIEW_REASON_LENGTH &&
  !/[^\t\n\r -\uffff]/.test(reason);
