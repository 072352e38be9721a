/*
 * Declares the answers that ZIP exports give, whether cancelled or saved, and the refusal text
 * that is matched literally.
 */
import type { SavedOutput } from './saved-output.ts';

export interface CancelledExport {
  readonly ok: false;
  readonly canceled: true;
  /**
   * Spelled with two l's, unlike the `canceled` flag, so comparisons must use each form exactly.
   */
  readonly reason: 'cancelled';
}

/** The library recognises this refusal by its text. */
export const SELECTION_NOT_FOUND = 'One or more selected files were not found';

/** The answer of Compress Files for a ZIP that stands at its destination. */
export type CompressedFiles = { readonly artifactCreated: true; readonly zipPath: string } & (
  | {
      readonly ok: false;
      readonly partial: true;
      /**
       * Narrow on this value: `ok` can be false in both variants, so it doesn't tell whether size,
       * count and audit fields exist.
       */
      readonly reason: 'output_unverified';
      readonly warning: string;
    }
  | {
      readonly ok: boolean;
      readonly partial: boolean;
      readonly reason: 'completion_audit_failed' | null;
      readonly error: string | null;
      readonly sizeBytes: number;
      readonly fileCount: number;
      readonly caseIds: readonly number[];
      readonly completionAuditRecorded: boolean;
    }
);

/**
 * Builds on the single-file receipt, so `sizeBytes` stays optional here, while `fileCount` is
 * required.
 */
export type SelectedEvidenceZip = SavedOutput & {
  readonly zipPath: string;
  readonly savedTo: string;
  readonly fileCount: number;
  readonly useFolderStructure: boolean;
  readonly completionAuditRecorded: boolean;
  readonly jobId: string;
  readonly error?: string;
};
