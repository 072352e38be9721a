import type { LeftFile } from '../shared/cases/left-file.ts';
import type { RetentionSweepCounts } from '../shared/cases/retention-sweep.ts';
import type { MaintenanceJobStatusEvent } from '../shared/channels/events.ts';
import { messageOf, QelError } from '../shared/errors.ts';
import { isDiskFull, workspaceDiskFull } from './disk-full.ts';
import type { ProvenPackages } from './files/index.ts';
import { jobRunner } from './job-worker.ts';
import { createMaintenanceQueue } from './maintenance-queue.ts';
import { logFor } from './rolling-log.ts';

const log = logFor('maintenance');

/** The case database that a job works on, with a connection of its own. */
interface Workspace {
  readonly dbPath: string;
  /** Never logged or sent to a window. */
  readonly passphrase: string | null;
}

/** The jobs that run in a worker under the maintenance lock. */
export interface MaintenanceJobs {
  readonly purgeCase: {
    readonly payload: Workspace & {
      readonly caseId: number;
      readonly actor: string;
      readonly provenPackages: ProvenPackages;
    };
    readonly result: {
      readonly cleanupWarnings: readonly object[];
      readonly preservedArtifacts: readonly LeftFile[];
    };
  };
  readonly retentionSweep: {
    readonly payload: Workspace & {
      /** The proven packages of each case that may be purged. */
      readonly packages: ReadonlyMap<number, ProvenPackages>;
      readonly administrators: readonly string[];
    };
    readonly result: RetentionSweepCounts;
  };
}

export type MaintenanceJobType = keyof MaintenanceJobs;

type Finished<Type extends MaintenanceJobType> = MaintenanceJobs[Type]['result'] & {
  readonly jobId: string;
  readonly queued: false;
};

let tellWindows: (event: MaintenanceJobStatusEvent) => void = () => {};
let jobsBegun = 0;
let running = 0;

/** Set at start-up, because `utils` can't import the windows. */
export function onMaintenanceJobStatus(listener: typeof tellWindows): void {
  tellWindows = listener;
}

/** Whether any maintenance worker of this process is at work. */
export const isMaintenanceJobRunning = (): boolean => running > 0;

const runInWorker = jobRunner<MaintenanceJobs>('maintenance-job-worker.js');

/** Runs a job now. The caller holds the maintenance lock. */
export async function runMaintenanceJobImmediately<Type extends MaintenanceJobType>(
  type: Type,
  payload: MaintenanceJobs[Type]['payload'],
): Promise<Finished<Type>> {
  const jobId = `${type}-${Date.now()}-${++jobsBegun}`;
  running++;
  tellWindows({ jobId, type, kind: 'started' });
  try {
    const result = await runInWorker(type, payload);
    tellWindows({ jobId, type, kind: 'done', result });
    return { ...result, jobId, queued: false };
  } catch (cause) {
    const stack = cause instanceof Error ? cause.stack : undefined;
    log.error('Maintenance worker failed.', { jobId, type, error: messageOf(cause), stack });
    const failure = isDiskFull(cause)
      ? workspaceDiskFull(cause)
      : new QelError(
          'QEL_MAINTENANCE_WORKER_FAILED',
          'Workspace maintenance failed. Check System Logs or contact support before retrying.',
          { cause },
        );
    tellWindows({ jobId, type, kind: 'error', error: failure.message });
    throw failure;
  } finally {
    running--;
  }
}

const queue = createMaintenanceQueue();

/**
 * Queues a job. A duplicate of a queued or running job shares its result. Nothing calls this: both kinds of job run
 * through `runMaintenanceJobImmediately`.
 */
export function enqueueMaintenanceJob<Type extends MaintenanceJobType>(
  type: Type,
  payload: MaintenanceJobs[Type]['payload'],
): Promise<Finished<Type>> {
  const key = 'caseId' in payload ? `${type}:${payload.caseId}` : type;
  return queue.add(key, () => runMaintenanceJobImmediately(type, payload));
}

/** Runs the work while no queued job does. */
export const withMaintenanceQueuePaused = queue.withPaused;
