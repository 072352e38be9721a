/** Runs one call at a time: a call made during a run shares that run's result. */
export function singleFlight<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  let running: Promise<Result> | undefined;
  return (...args) => {
    running ??= work(...args).finally(() => {
      running = undefined;
    });
    return running;
  };
}

/** Like `Promise.all`, but rejects only after all have settled, so that clean-up can't race unfinished work. */
export async function allEnded<const Work extends readonly unknown[]>(work: Work) {
  await Promise.allSettled(work);
  return Promise.all(work);
}

/** Rejects if the promise hasn't settled in time. The work behind the promise is not stopped. */
export function withTimeout<Result>(
  promise: Promise<Result>,
  timeoutMs: number,
  timeoutMessage = 'Operation timed out',
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(timeoutMessage)), Math.max(timeoutMs || 1, 1));
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** Like `withTimeout`, but the time counts from the work's last call of `onProgress`. */
export function withIdleTimeout<Result>(
  work: (onProgress: () => void) => Promise<Result>,
  timeoutMs: number,
  timeoutMessage: string,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    let timer: NodeJS.Timeout | undefined;
    function restart(): void {
      clearTimeout(timer);
      timer = setTimeout(() => reject(new Error(timeoutMessage)), timeoutMs);
    }
    restart();
    work(restart)
      .then(resolve, reject)
      .finally(() => clearTimeout(timer));
  });
}
