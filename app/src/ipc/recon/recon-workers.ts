/*
 * Runs reconstruction jobs in workers that each live for one piece of work. withWorker starts a
 * worker, hands it over with the location of the case database, and closes it again. read and
 * write each run a single job through it, and write also goes through runWrite, which passes the
 * job to longWrites and notes the log rows that it wrote. The workers at work are kept in one set,
 * so that quitting and maintenance can close them all.
 */
import type { DatabaseFile } from '../../db/backup/database-jobs.ts';
import { type JobWorker, startJobWorker } from '../../utils/job-worker.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { caseDatabaseFile } from '../workspace/encryption/case-db-security.ts';
import { stopBeforeMaintenance } from '../workspace/workspace-maintenance-coordinator.ts';
import type { ReconJobs, Written } from './recon-jobs.ts';

type ReconWorker = JobWorker<ReconJobs>;

export interface ReconWorkers {
  /** Starts a worker for this work alone. It ends when the application quits or maintenance needs the workspace. */
  withWorker<Result>(work: (worker: ReconWorker, database: DatabaseFile) => Promise<Result>): Promise<Result>;
  /** Does one job that only reads the database. */
  read<Type extends 'listEvents' | 'packEvents' | 'summarizeEvents' | 'writeEventsCsv'>(
    type: Type,
    payload: Omit<ReconJobs[Type]['payload'], keyof DatabaseFile>,
  ): Promise<ReconJobs[Type]['result']>;
  /** Does one job that writes for long. */
  write<Type extends 'updateSource' | 'remove'>(
    type: Type,
    payload: Omit<ReconJobs[Type]['payload'], keyof DatabaseFile>,
  ): Promise<ReconJobs[Type]['result']['answer']>;
  /** Runs such a job in a worker that has already been started. */
  runWrite<Answer>(write: () => Promise<Written<Answer>>): Promise<Answer>;
}

export function createReconWorkers({
  caseDb,
  longWrites,
  beforeQuit,
}: Pick<IpcHandlerContext, 'caseDb' | 'longWrites' | 'beforeQuit'>): ReconWorkers {
  // Shared by all calls of this instance. stopAll reads it at the moment of the stop, so it closes
  // the workers of that moment and not those of the registration.
  const running = new Set<ReconWorker>();
  const stopAll = () => Promise.all([...running].map((worker) => worker.close()));
  beforeQuit(stopAll);
  stopBeforeMaintenance(stopAll);

  async function withWorker<Result>(
    work: (worker: ReconWorker, database: DatabaseFile) => Promise<Result>,
  ): Promise<Result> {
    const worker = startJobWorker<ReconJobs>('recon-job-worker.js');
    running.add(worker);
    try {
      return await work(worker, caseDatabaseFile(caseDb));
    } finally {
      // Also runs when the work fails or the database file can't be determined. The worker leaves
      // the set only once it has closed, so a stop that comes meanwhile still finds it.
      await worker.close();
      running.delete(worker);
    }
  }

  async function runWrite<Answer>(write: () => Promise<Written<Answer>>): Promise<Answer> {
    const { answer, logRows } = await longWrites.run(write);
    // The database may have been closed while the job ran. The ranges are then dropped, but the
    // answer still reaches the caller.
    for (const range of logRows) caseDb.getDbRef()?.ownLogRows.add(range);
    return answer;
  }

  return {
    withWorker,
    // The database fields are spread last, so nothing in a payload can point the job at another
    // file.
    read: (type, payload) =>
      withWorker((worker, database) => worker.run(type, { ...payload, ...database } as never)),
    write: (type, payload) =>
      withWorker((worker, database) =>
        runWrite(() => worker.run(type, { ...payload, ...database } as never) as Promise<Written<never>>),
      ),
    runWrite,
  };
}
