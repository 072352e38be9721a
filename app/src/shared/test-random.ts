/** For tests: a repeatable random source, so that a failure can be looked at. */
export function createRandom(seed: number) {
  let state = seed;
  const next = (limit: number): number => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  const pick = <Value>(...values: readonly Value[]): Value => values[next(values.length)] as Value;
  return { next, pick };
}
