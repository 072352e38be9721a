/** How long automatic purging waits when many cases may have become due at once. */
export const PURGE_PAUSE_DAYS = 7;

/** What one run of the retention sweep has done. */
export interface RetentionSweepCounts {
  readonly archived: number;
  readonly purged: number;
  readonly archiveFailed: number;
  readonly purgeFailed: number;
  readonly purgeCleanupWarningCount: number;
  /** Purged cases some of whose files still wait to be deleted. */
  readonly purgeCleanupWarnings: readonly { readonly caseId: number; readonly warningCount: number }[];
  readonly purgePreservedArtifactCount: number;
  /** Purged cases that named files outside their own folders; a purge leaves those where they are. */
  readonly purgePreservedArtifacts: readonly { readonly caseId: number; readonly preservedCount: number }[];
}
