import { Worker } from 'node:worker_threads';
import type { RetentionSweepCounts } from '../shared/cases/retention-sweep.ts';
import type { MaintenanceJobStatusEvent } from '../shared/channels/events.ts';
import { messageOf, QelError } from '../shared/errors.ts';
import { builtFile } from './build-folder.ts';
import { isDiskFull, workspaceDiskFull } from './disk-full.ts';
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
    readonly payload: Workspace & { readonly caseId: number; readonly actor: string };
    readonly result: {
      readonly cleanupWarnings: readonly object[];
      readonly preservedArtifacts: readonly object[];
    };
  };
  readonly retentionSweep: { readonly payload: Workspace; readonly result: RetentionSweepCounts };
}

export type MaintenanceJobType = keyof MaintenanceJobs;

export type MaintenanceJobStart = {
  readonly [Type in MaintenanceJobType]: {
    readonly type: Type;
    readonly payload: MaintenanceJobs[Type]['payload'];
  };
}[MaintenanceJobType];

/** The worker's only message. It counts only if the worker then exits with code 0. */
export type MaintenanceJobMessage =
  | { readonly kind: 'done'; readonly result: object }
  | {
      readonly kind: 'error';
      readonly error: {
        readonly message: string;
        readonly stack: string | undefined;
        readonly code?: 'ENOSPC';
      };
    };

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

/** Runs a job now. The caller holds the maintenance lock. */
export async function runMaintenanceJobImmediately<Type extends MaintenanceJobType>(
  type: Type,
  payload: MaintenanceJobs[Type]['payload'],
): Promise<Finished<Type>> {
  const jobId = `${type}-${Date.now()}-${++jobsBegun}`;
  running++;
  tellWindows({ jobId, type, kind: 'started' });
  try {
    const result = (await runWorker(type, payload)) as MaintenanceJobs[Type]['result'];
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

function runWorker(type: MaintenanceJobType, payload: object): Promise<object> {
  const worker = new Worker(builtFile('maintenance-job-worker.js'), {
    workerData: { type, payload },
    argv: process.argv.slice(2),
  });
  return new Promise((resolve, reject) => {
    let last: MaintenanceJobMessage | undefined;
    worker.on('message', (message) => {
      last = message;
    });
    worker.on('error', reject);
    worker.on('exit', (code) => {
      if (last?.kind === 'done' && code === 0) return resolve(last.result);
      const how = code ? `with code ${code}` : 'without a completion result';
      const error = new Error(`Maintenance job ${type} exited ${how}`);
      reject(last?.kind === 'error' ? Object.assign(error, last.error) : error);
    });
  });
}

const queue = createMaintenanceQueue();

/** Queues a job. A duplicate of a queued or running job shares its result. */
export function enqueueMaintenanceJob<Type extends MaintenanceJobType>(
  type: Type,
  payload: MaintenanceJobs[Type]['payload'],
): Promise<Finished<Type>> {
  const key = 'caseId' in payload ? `${type}:${payload.caseId}` : type;
  return queue.add(key, () => runMaintenanceJobImmediately(type, payload));
}

/** Runs the work while no queued job does. */
export const withMaintenanceQueuePaused = queue.withPaused;
