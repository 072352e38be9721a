import { writeSync } from 'node:fs';

/** Figures go to descriptor 3, because the measured code logs to stdout and stderr. */
const FIGURES = 3;

/** What a measurement compares: our time and that of a named reference, taken in the same run. */
export interface Comparison {
  readonly ours: number;
  readonly reference: number;
}

interface Options {
  readonly reference: string;
  /** The largest ratio that is still good. */
  readonly limit: number;
  readonly rounds?: number;
}

/** The median, which ignores one slow round. */
export function median(values: readonly number[]): number {
  const sorted = [...values].sort((one, other) => one - other);
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN;
}

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Prints one line, `name ratio reference`, and marks the run as failed when the ratio is over its limit. */
export async function measure(
  name: string,
  { reference, limit, rounds = 5 }: Options,
  round: () => Comparison | Promise<Comparison>,
): Promise<void> {
  await round(); // A warm-up round.
  const comparisons: Comparison[] = [];
  for (let count = 0; count < rounds; count++) comparisons.push(await round());
  const ratio = median(comparisons.map((one) => one.ours / one.reference));
  const ours = median(comparisons.map((one) => one.ours));
  report(name, ratio, limit, `${reference} (${ours.toFixed(ours < 10 ? 3 : 0)} ms)`);
}

/** The same for a figure that has a limit of its own instead of a reference. */
export function report(name: string, figure: number, limit: number, meaning: string): void {
  const isOver = !(figure <= limit);
  if (isOver) process.exitCode = 1;
  writeSync(FIGURES, `${name}  ${figure.toFixed(2)}  ${meaning}; limit ${limit}${isOver ? '  OVER' : ''}\n`);
}
