import type { SavedOutput } from '../outputs/saved-output.ts';

export interface CaseReportCounts {
  readonly fileCount: number;
  /** Files whose original was not found. */
  readonly missingEvidenceCount: number;
  readonly previewFailureCount: number;
  /** Originals that differ from their baseline now, or are flagged from an earlier check. */
  readonly integrityMismatchCount: number;
  /** Originals that exist but could not be compared with a baseline. */
  readonly unverifiedEvidenceCount: number;
}

export type SavedCaseReport = SavedOutput & CaseReportCounts & { readonly filePath: string };
