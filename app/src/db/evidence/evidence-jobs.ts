import { type JobWorker, startJobWorker } from '../../utils/job-worker.ts';
import type { DatabaseFile } from '../backup/database-jobs.ts';

export interface EvidenceJobs {
  /** The evidence of a case as a member of its bundle, in the JSON of `ListStretch`es. */
  readonly listEvidence: {
    readonly payload: DatabaseFile & { readonly caseId: number };
    readonly result: readonly string[];
  };
}

/** Kept, since a worker takes longer to start than to read a long list. */
let worker: JobWorker<EvidenceJobs> | undefined;

/** Call it as soon as a long list is likely to be asked for. */
export function startEvidenceWorker(): JobWorker<EvidenceJobs> {
  if (!worker || worker.hasEnded()) worker = startJobWorker<EvidenceJobs>('evidence-worker.js');
  return worker;
}

export const listEvidenceInWorker = (file: DatabaseFile, caseId: number): Promise<readonly string[]> =>
  startEvidenceWorker().run('listEvidence', { ...file, caseId });

export function endEvidenceWorker(): void {
  void worker?.close();
  worker = undefined;
}
