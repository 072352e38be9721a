import { QelError } from '../../../shared/errors.ts';
import { abortReason } from '../cancellation.ts';

const MAX_ACTIVE = 8;
const LONGEST_WAIT_MS = 15_000;

/**
 * Lets in one request at a time, in their order, and none while all slots are taken. So two can never count on the
 * same free space.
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

  /** Waits for this request's turn, at most as long as its caller will. */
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
      const impatience = setTimeout(() => giveUp(busy()), LONGEST_WAIT_MS);
      const endWait = () => {
        clearTimeout(impatience);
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
