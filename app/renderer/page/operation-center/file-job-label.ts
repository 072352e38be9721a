import type { FileJobProgressEvent } from '../../../src/shared/channels/events.ts';
import { FILE_JOB_WORDS } from '../../../src/shared/file-job-words.ts';
import { fmtBytes } from '../../../src/shared/text.ts';
import { readText } from '../../../src/shared/values/read.ts';

/** What a file job is doing, as one line. */
export function labelForFileJob(event: FileJobProgressEvent): string {
  const { type, currentStep, fileIndex, fileCount, currentPath, transferred, totalBytes } = event;
  const words = FILE_JOB_WORDS[type];
  if (type === 'evidenceIntake') {
    const place = Number(fileCount) > 1 ? ` (${fileIndex} of ${fileCount})` : '';
    return `${currentStep ?? words}${place}`;
  }
  if (currentStep) return currentStep;
  if (fileIndex && fileCount) {
    const name = readText(currentPath).split(/[\\/]/).at(-1);
    return `${words}: ${fileIndex} of ${fileCount}${name ? ` - ${name}` : ''}`;
  }
  if (transferred && totalBytes) return `${words}: ${fmtBytes(transferred)} of ${fmtBytes(totalBytes)}`;
  return words;
}

/** How much of the whole job is done. An import reports the percentage of its current file only. */
export function percentOfFileJob({
  type,
  progress,
  fileIndex,
  fileCount,
}: FileJobProgressEvent): number | undefined {
  if (typeof progress !== 'number') return undefined;
  if (type !== 'evidenceIntake' || !fileIndex || !fileCount) return progress;
  return Math.floor(((Number(fileIndex) - 1) * 100 + progress) / Number(fileCount));
}
