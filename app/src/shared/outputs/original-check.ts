import type { BaselineStatus, Comparison, ReadOutcome } from '../custody/custody-observation.ts';

/** Identifies one original within one export. A number and a string are never the same id. */
export type ArtifactId = number | string;

/** What the host found when it checked one original for an output. Holds no path, so the page may see it. */
export interface ExportOriginalCheck {
  readonly artifactId: ArtifactId;
  readonly caseId: number;
  readonly revisionId: number | string | null;
  readonly role: string;
  readonly displayName: string | null;
  /** Null unless the baseline is valid. */
  readonly baselineHash: string | null;
  readonly baselineOrigin: string | null;
  readonly baselineStatus: BaselineStatus;
  /** Null unless the original was read. */
  readonly observedHash: string | null;
  readonly observedSize: number | null;
  readonly readOutcome: ReadOutcome;
  readonly comparison: Comparison;
  readonly reasonCode: string;
  readonly startedAt: string | null;
  readonly completedAt: string | null;
}
