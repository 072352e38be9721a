/*
 * Picks the time limit of a job from a table by type, unless the caller sets a duration or asks
 * for none. The result also says whether progress restarts the clock.
 */
import type { FileJobType, FileOperationType, TimeLimitOptions } from './job-types.ts';

const MINUTE = 60_000;

interface TimeLimit {
  readonly ms: number;
  /** Whether each progress report restarts the limit. */
  readonly renews: boolean;
}

/**
 * The Record type demands an entry for each job and operation type, so a new type without a limit
 * doesn't compile.
 */
const LIMITS: Readonly<Record<FileJobType | FileOperationType, TimeLimit>> = {
  copyFileAndHash: { ms: 30 * MINUTE, renews: true },
  copyFilesAndHash: { ms: 30 * MINUTE, renews: true },
  copyFiles: { ms: 30 * MINUTE, renews: true },
  copyDirectory: { ms: 60 * MINUTE, renews: true },
  zipDirectory: { ms: 30 * MINUTE, renews: true },
  zipFiles: { ms: 30 * MINUTE, renews: true },
  verifyZippedFiles: { ms: 30 * MINUTE, renews: true },
  checkArchiveCrcs: { ms: 30 * MINUTE, renews: true },
  encryptDirectory: { ms: 30 * MINUTE, renews: true },
  extractArchive: { ms: 30 * MINUTE, renews: true },
  hashFile: { ms: 20 * MINUTE, renews: true },
  hashFiles: { ms: 20 * MINUTE, renews: true },
  hashZipEntries: { ms: 20 * MINUTE, renews: true },
  captureReceivedBytes: { ms: 5 * MINUTE, renews: false },
  evidenceIntake: { ms: 20 * MINUTE, renews: true },
  custodyPhotoIntake: { ms: 20 * MINUTE, renews: true },
  custodyFileIntake: { ms: 20 * MINUTE, renews: true },
  entityPhotoIntake: { ms: 20 * MINUTE, renews: true },
  fullCaseExport: { ms: 20 * MINUTE, renews: false },
  selectedEvidenceExport: { ms: 20 * MINUTE, renews: false },
  compressedFilesExport: { ms: 20 * MINUTE, renews: false },
  pdfPrint: { ms: 20 * MINUTE, renews: true },
};

/** Returns null for work without a time limit. */
export function timeLimitOf(
  type: FileJobType | FileOperationType,
  { timeoutMs = 0, resetTimeoutOnProgress, noOverallDeadline }: TimeLimitOptions,
): TimeLimit | null {
  // Wins over a timeoutMs given along with it.
  if (noOverallDeadline) return null;
  const usual = LIMITS[type];
  // Written as a negation so that NaN falls back to the table too, like zero and negative values.
  if (!(timeoutMs > 0)) return { ...usual, renews: resetTimeoutOnProgress ?? usual.renews };
  // A caller's limit is at least one second: 20 becomes 1000. It is fixed unless renewal is
  // requested, even for types that renew in the table.
  return { ms: Math.max(1000, Math.round(timeoutMs)), renews: resetTimeoutOnProgress ?? false };
}
