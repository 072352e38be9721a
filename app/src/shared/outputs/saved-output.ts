/** How the host reports an output that stands at its final name, and how far the user may trust it. */

/** Only `match` may be relied on. `changed_after_check`: the bytes matched, but the file changed afterwards. */
export type VerificationOutcome = 'match' | 'mismatch' | 'unavailable' | 'changed_after_check';

/** What the receipts of a file and of a folder have in common. */
export interface PublicationReceipt {
  readonly artifactCreated: true;
  readonly path: string;
  readonly outputId: string;
  readonly operationId: string;
  readonly verificationOutcome: VerificationOutcome;
  readonly checkedInterval: { readonly startedAt: string; readonly completedAt: string };
  readonly includedScope: readonly string[];
  readonly qualifications: readonly string[];
  readonly auditOutcome: 'recorded' | 'unconfirmed';
  /** The audit row is missing, or a step after the publication failed. */
  readonly partial?: true;
  readonly cleanupIncomplete?: true;
  readonly workerDrainIncomplete?: true;
}

/** The receipt of one file. The optional members are what was read back, and are present only on a `match`. */
export interface ExportPublicationReceipt extends PublicationReceipt {
  readonly intendedSha256: string;
  readonly intendedSizeBytes: number;
  readonly hash?: string;
  readonly sha256?: string;
  readonly verifiedSha256?: string;
  readonly sizeBytes?: number;
  readonly verifiedSizeBytes?: number;
}

/** The receipt of a package folder. Count and size describe the intended files, whatever the outcome. */
export interface FolderPublicationReceipt extends PublicationReceipt {
  readonly artifactType: 'folder';
  readonly intendedInventorySha256: string;
  /** Present only on a `match`. */
  readonly inventorySha256?: string;
  readonly inventoryDigestScheme: string;
  readonly fileCount: number;
  readonly sizeBytes: number;
  readonly warning?: string;
}

/** A channel's answer for a saved output. It is never a plain failure, even when `ok` is false. */
export type SavedOutput<Receipt extends PublicationReceipt = ExportPublicationReceipt> = Receipt & {
  readonly ok: boolean;
  readonly reason?: 'output_unverified' | 'completion_registration_failed' | 'cleanup_incomplete';
  readonly warning?: string;
};

/** The answer for a PDF or CSV that the host generated. */
export type GeneratedExport = SavedOutput & {
  readonly savedTo: string;
  readonly filePath: string;
  readonly completionAuditRecorded: boolean;
};

/** Returns the warning for an output that is unverified or missing from case history, else null. */
export function savedOutputNotice(
  receipt: Pick<PublicationReceipt, 'verificationOutcome' | 'auditOutcome'>,
  messages: { readonly unverified: string; readonly notRecorded: string },
): Required<Pick<SavedOutput, 'reason' | 'warning'>> | null {
  if (receipt.verificationOutcome !== 'match') {
    return { reason: 'output_unverified', warning: messages.unverified };
  }
  if (receipt.auditOutcome === 'recorded') return null;
  return { reason: 'completion_registration_failed', warning: messages.notRecorded };
}

/** Whether the answer carries a notice of `savedOutputNotice`, which no later warning may replace. */
export const keepsSavedOutputWarning = ({ reason }: { readonly reason?: string }): boolean =>
  reason === 'output_unverified' || reason === 'completion_registration_failed';

/** Marks a saved output as partial because a later step failed. */
export const withLaterWarning = <Answer extends { readonly reason?: string }>(
  answer: Answer,
  warning: string,
): Answer => ({ ...answer, ok: false, partial: true, ...(!keepsSavedOutputWarning(answer) && { warning }) });

/** Marks a saved output whose temporary files could not all be removed. */
export const withCleanupWarning = <Answer extends { readonly reason?: string }>(
  answer: Answer,
  warning: string,
): Answer => ({ ...withLaterWarning(answer, warning), cleanupIncomplete: true });
