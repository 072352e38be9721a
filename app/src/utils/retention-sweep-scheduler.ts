import { messageOf } from '../shared/errors.ts';
import { singleFlight } from './flow.ts';
import { logFor } from './rolling-log.ts';

/** Lets the window open first. */
const FIRST_SWEEP_MS = 2000;
const INTERVAL_MS = 4 * 3_600_000;
/** How long to wait when a sweep was put off. */
const RETRY_MS = 15 * 60_000;

const log = logFor('main');

interface SweepOptions {
  readonly automatic: true;
  /** The first sweep of the process. */
  readonly startup: boolean;
}

/** Sweeps soon after the start and then every few hours, one sweep at a time. Returns a function that stops it. */
export function startRetentionSweeps(
  runSweep: (options: SweepOptions) => Promise<{ readonly deferred?: boolean }>,
): () => void {
  let retry: NodeJS.Timeout | undefined;

  const sweep = singleFlight(async (startup: boolean) => {
    try {
      const { deferred } = await runSweep({ automatic: true, startup });
      if (deferred) {
        retry ??= setTimeout(tryAgain, RETRY_MS).unref();
      } else {
        clearTimeout(retry);
        retry = undefined;
      }
    } catch (error) {
      log.warn('[retention] Automatic sweep failed.', { error: messageOf(error) });
    }
  });

  function tryAgain(): void {
    retry = undefined;
    void sweep(false);
  }

  const first = setTimeout(() => sweep(true), FIRST_SWEEP_MS).unref();
  const interval = setInterval(() => sweep(false), INTERVAL_MS).unref();
  return () => {
    for (const timer of [first, interval, retry]) clearTimeout(timer);
  };
}
