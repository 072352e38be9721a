/*
 * Carries out the two hashing copy jobs inside the worker. Both measure every source first, so the
 * byte total for progress is fixed before any copying begins, and then pass the list to
 * `captureAll`. That function copies batch by batch and confirms each batch one round late, after
 * the next one has been copied.
 */
import { type CaptureWatch, copyToCandidates } from '../capture/capture-files.ts';
import type { CaptureDescriptor } from '../capture/captures.ts';
import type { CaptureRequest } from '../capture/plan-captures.ts';
import { bytesOf, inBatches, type MeasuredCopy, measureCopies, progressOf } from './copy-list.ts';
import type { CopiedFile } from './job-types.ts';
import type { JobWork, WorkerJob } from './worker-job.ts';

export const copyFileAndHash: JobWork<'copyFileAndHash'> = async (request, job) => {
  const copies = measureCopies([request]);
  const tracker = job.trackProgress(bytesOf(copies));
  const [copied] = await captureAll(copies, job, {
    onCopied: (_request, bytes) => tracker.add(bytes),
    onReadBack: (_request, bytes) => tracker.verify(bytes),
  });
  tracker.finish();
  return copied as CopiedFile; // One request gives exactly one result.
};

export const copyFilesAndHash: JobWork<'copyFilesAndHash'> = async ({ files, callerReadsBack }, job) => {
  const copies = measureCopies(files);
  const [copiedCount, totalBytes] = [copies.length, bytesOf(copies)];
  const tracker = job.trackProgress(totalBytes);
  const results = await captureAll(copies, job, {
    onCopied: (copy, bytes) => tracker.add(bytes, progressOf(copy, copiedCount)),
    onReadBack: (copy, bytes) => tracker.verify(bytes, progressOf(copy, copiedCount)),
    callerReadsBack,
  });
  tracker.finish({ fileIndex: copiedCount, fileCount: copiedCount });
  return { copiedCount, totalBytes, results };
};

/** Leaves a verified candidate for each file; the host publishes them when the whole job is done. */
async function captureAll(
  copies: readonly (MeasuredCopy & CaptureRequest)[],
  { throwIfCancelled, announceCandidates, handOver, captureId }: WorkerJob,
  progress: Pick<CaptureWatch, 'onCopied' | 'onReadBack' | 'callerReadsBack'>,
): Promise<CopiedFile[]> {
  const watch = { throwIfCancelled, onCandidates: announceCandidates, ...progress };
  const copied: CopiedFile[] = [];
  // Confirms one batch, hands its captures over and then notes the results. Batches are finished
  // one at a time in list order, so the results keep the order of the batches.
  const finish = async (confirm: () => Promise<CaptureDescriptor[]>) => {
    const captures = await confirm();
    handOver(captures);
    for (const { hash, sizeBytes, destPath } of captures) copied.push({ hash, sizeBytes, destPath });
  };
  // Stands in for the batch before the first and yields no captures. With batches A and B the
  // order is: copy A, finish nothing, copy B, finish A, and after the loop finish B.
  let confirm = async (): Promise<CaptureDescriptor[]> => [];
  for (const batch of inBatches(copies)) {
    const next = await copyToCandidates(batch, captureId, watch);
    await finish(confirm);
    confirm = next;
  }
  // The last batch is still unconfirmed when the loop ends; without this call its files would be
  // neither handed over nor returned.
  await finish(confirm);
  return copied;
}
