/** Binary searches in the times of `recon.shown`. */

/** The place of the first time that isn't before `target`, from `start` on; the number of times if there is none. */
export function lowerBoundEventIndex(times: Float64Array, target: number, start = 0): number {
  let low = start;
  let high = times.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((times[middle] as number) < target) low = middle + 1;
    else high = middle;
  }
  return low;
}

/**
 * The event nearest to `target`, or -1 if none has a time. Half-way between two it is the earlier one, and the first of
 * several at the same time.
 */
export function nearestEventIndex(times: Float64Array, target: number): number {
  const next = lowerBoundEventIndex(times, target);
  const before = times[next - 1] ?? Number.NEGATIVE_INFINITY;
  const after = times[next] ?? Number.POSITIVE_INFINITY;
  if (target - before > after - target) return next;
  return Number.isFinite(before) ? lowerBoundEventIndex(times, before) : -1;
}

/** Events without a time stand first. */
export const firstTimedEventIndex = (times: Float64Array): number =>
  lowerBoundEventIndex(times, -Number.MAX_VALUE);
