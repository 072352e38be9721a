import { QelError } from '../shared/errors.ts';

const LONGEST_WAIT_MS = 30_000;

/** Runs one job at a time, in order, and none while the queue is paused. */
export interface MaintenanceQueue {
  /** A job with the key of a queued or running one shares its result. */
  add<Result>(key: string, work: () => Promise<Result>): Promise<Result>;
  /** Runs the work between two jobs. Fails if the running job takes too long. */
  withPaused<Result>(work: () => Promise<Result>, options?: { readonly timeoutMs?: number }): Promise<Result>;
}

export function createMaintenanceQueue(): MaintenanceQueue {
  const jobs = new Map<string, Promise<unknown>>();
  const waiting: (() => Promise<void>)[] = [];
  let active: Promise<void> | undefined;
  let pauses = 0;

  function startNext(): void {
    if (active || pauses) return;
    active = waiting
      .shift()?.()
      .finally(() => {
        active = undefined;
        setImmediate(startNext);
      });
  }

  async function activeJobEnded(timeoutMs: number): Promise<void> {
    let timer: NodeJS.Timeout | undefined;
    const tooLong = new Promise<never>((_, reject) => {
      const message = 'A background workspace maintenance job did not finish in time.';
      timer = setTimeout(() => reject(new QelError('QEL_MAINTENANCE_JOB_BUSY', message)), timeoutMs);
    });
    await Promise.race([active, tooLong]).finally(() => clearTimeout(timer));
  }

  return {
    add<Result>(key: string, work: () => Promise<Result>) {
      const known = jobs.get(key);
      if (known) return known as Promise<Result>;
      const job = new Promise<Result>((resolve, reject) => {
        waiting.push(() => work().then(resolve, reject));
      }).finally(() => jobs.delete(key));
      jobs.set(key, job);
      setImmediate(startNext);
      return job;
    },

    async withPaused(work, { timeoutMs = LONGEST_WAIT_MS } = {}) {
      pauses++;
      try {
        if (active) await activeJobEnded(timeoutMs);
        return await work();
      } finally {
        pauses--;
        setImmediate(startNext);
      }
    },
  };
}
