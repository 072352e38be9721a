import { closeSync, openSync } from 'node:fs';
import { atDestination } from '../jobs/failure-side.ts';
import type { WorkerJob } from '../jobs/worker-job.ts';
import { inspectNew } from './capture-files.ts';
import { identitiesOfNow } from './file-identity.ts';

/** Creates and opens an empty file, and announces it so that the host removes it if the job fails. */
export function createCandidate(candidatePath: string, destPath: string, job: WorkerJob): number {
  const file = atDestination(destPath, () => openSync(candidatePath, 'wx+'));
  try {
    const candidateIdentity = inspectNew(candidatePath, identitiesOfNow());
    job.announceCandidates([{ candidatePath, destPath, candidateIdentity }]);
    return file;
  } catch (error) {
    closeSync(file);
    throw error;
  }
}
