/*
 * Turns byte counts into progress reports, fewer than the chunks that cause them. Every report
 * goes through one function that notes the percent and time sent, and the next chunk is judged
 * against these.
 */
import type { FileProgress, ProgressTracker } from './worker-job.ts';
import type { ProgressReport } from './worker-messages.ts';

const REPEAT_AFTER_MS = 200;

export function createProgressTracker(
  totalBytes: number,
  send: (report: ProgressReport) => void,
): ProgressTracker {
  let transferred = 0;
  // No real percent equals -1, so the first chunk is reported at once.
  let lastPercent = -1;
  let lastReport = Number.NEGATIVE_INFINITY;
  let lastVerification = Number.NEGATIVE_INFINITY;

  function report(details: Partial<ProgressReport>): void {
    lastPercent = percentOf(transferred, totalBytes);
    lastReport = performance.now();
    send({ progress: lastPercent, transferred, totalBytes, ...details });
  }

  return {
    add(bytes: number, file: FileProgress = {}) {
      transferred += bytes;
      const isNew = percentOf(transferred, totalBytes) !== lastPercent;
      if (isNew || performance.now() - lastReport >= REPEAT_AFTER_MS) report(file);
    },
    verify(verifiedBytes: number, file: FileProgress = {}) {
      // Readbacks keep a clock of their own, so a recent copy report doesn't hold back the first
      // one.
      if (performance.now() - lastVerification < REPEAT_AFTER_MS) return;
      lastVerification = performance.now();
      report({ ...file, phase: 'verifying', verifiedBytes });
    },
    finish(file: FileProgress = {}) {
      transferred = totalBytes;
      report(file);
    },
  };
}

/** 100 only once everything is done, 0 only before the first byte. */
function percentOf(transferred: number, totalBytes: number): number {
  // Tested first, so a job of 0 bytes gives 100 and never divides by zero.
  if (transferred >= totalBytes) return 100;
  // Of 1000 bytes, 1 gives 1 percent and 999 give 99.
  return transferred === 0 ? 0 : Math.max(1, Math.floor((transferred * 100) / totalBytes));
}
