export type TakeTurns = <Result>(key: string, work: () => Promise<Result>) => Promise<Result>;

/** Runs work of one key in turn, so that a flood under one user name holds up no other name. */
export function createTurns(): TakeTurns {
  const latest = new Map<string, Promise<unknown>>();
  return (key, work) => {
    const run = (latest.get(key) ?? Promise.resolve()).then(work, work);
    const forget = () => {
      if (latest.get(key) === run) latest.delete(key);
    };
    latest.set(key, run);
    run.then(forget, forget);
    return run;
  };
}
