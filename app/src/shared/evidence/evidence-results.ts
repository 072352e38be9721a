import type { MutationResult } from '../mutation-result.ts';

/** How the last check of an item's file ended; `missing`: the file was gone. */
export type CheckResult = 'match' | 'mismatch' | 'missing';

/** What a check of a stored file against its baseline found. */
export interface EvidenceVerification {
  /** The SHA-256 just computed; null for a missing file. */
  readonly hash: string | null;
  /** The baseline after the check. */
  readonly storedHash: string | null;
  /** Null when there was nothing to compare: no baseline, or no file. */
  readonly matched: boolean | null;
  readonly baselineCreated: boolean;
  readonly verifyStatus: 'baseline_created' | CheckResult;
  readonly verifiedAt: string | null;
}

export interface EvidenceHashResult extends MutationResult, EvidenceVerification {}

export interface EvidenceRenameResult extends MutationResult {
  readonly storedName: string;
  readonly path: string;
}

export interface EvidenceRemovalResult extends MutationResult {
  /** Set when the record is gone but a file or the journal could not be deleted yet. */
  readonly cleanupWarning: string | null;
}
