export type TakeTurns = <Result>(key: string, work: () => Promise<Result>) => Promise<Result>;

/** Serialises work per key, so that a flood of attempts for one user name delays no other. */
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
