import type { MutationResult } from '../mutation-result.ts';

/** What a check of a stored file against its baseline found. */
export interface EvidenceVerification {
  /** The SHA-256 just computed. */
  readonly hash: string;
  /** The baseline after the check. */
  readonly storedHash: string;
  /** Null when the item had no baseline to compare with. */
  readonly matched: boolean | null;
  readonly baselineCreated: boolean;
  readonly verifyStatus: 'baseline_created' | 'match' | 'mismatch';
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
