import { QelError } from '../../../shared/errors.ts';
import { abortReason } from '../cancellation.ts';

const MAX_ACTIVE = 8;
const MAX_WAIT_MS = 15_000;

/**
 * Admits requests one at a time, in order, and none while all slots are taken. Two requests can therefore never count
 * on the same free space.
 */
export function createAdmission(countActive: () => number) {
  const waiting: (() => void)[] = [];
  let isBusy = false;

  /** Call it whenever a slot may have become free. */
  function admitNext(): void {
    if (isBusy || countActive() >= MAX_ACTIVE) return;
    const next = waiting.shift();
    isBusy = next !== undefined;
    next?.();
  }

  /** Waits for this request's turn, until its signal aborts or the wait times out. */
  function takeTurn(signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      const enter = () => {
        endWait();
        resolve();
      };
      const giveUp = (reason: Error) => {
        endWait();
        waiting.splice(waiting.indexOf(enter), 1);
        reject(reason);
      };
      const stop = () => signal && giveUp(abortReason(signal, 'Staging admission was canceled.'));
      const timeout = setTimeout(() => giveUp(busy()), MAX_WAIT_MS);
      const endWait = () => {
        clearTimeout(timeout);
        signal?.removeEventListener('abort', stop);
      };
      waiting.push(enter);
      signal?.addEventListener('abort', stop);
      if (signal?.aborted) stop();
      else admitNext();
    });
  }

  return {
    admitNext,
    async admit<Result>(signal: AbortSignal | undefined, work: () => Promise<Result>): Promise<Result> {
      await takeTurn(signal);
      try {
        return await work();
      } finally {
        isBusy = false;
        admitNext();
      }
    },
  };
}

const busy = () =>
  new QelError(
    'QEL_INTEGRITY_BUSY',
    'Other integrity operations are using staging. Try again when they finish.',
  );
