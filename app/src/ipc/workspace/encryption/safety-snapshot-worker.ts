/*
 * Answers the create, restore and remove jobs in a worker, because copying, hashing and
 * overwriting a large database block the thread that does them.
 */
import { answerJobs } from '../../../utils/job-worker.ts';
import type { SnapshotJobs } from './safety-snapshot-jobs.ts';
import { createSnapshot, removeSnapshot } from './snapshot-files.ts';
import { restoreSnapshot } from './snapshot-restore.ts';

answerJobs<SnapshotJobs>({
  create: createSnapshot,
  restore: (restore) => {
    restoreSnapshot(restore);
    return undefined;
  },
  remove: ({ dataDir, safetyDir }) => removeSnapshot(dataDir, safetyDir),
});
