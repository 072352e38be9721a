import { setTimeout as wait } from 'node:timers/promises';

/** How long a test waits for anything. A busy computer may need ten times as long as an idle one. */
export const PATIENCE_MS = 120_000;

/** Polls until `look` returns something truthy, and returns that. Throws an error that names `what` if that takes too long. */
export async function waitFor<Found>(
  what: string,
  look: () => Found | Promise<Found>,
): Promise<NonNullable<Found>> {
  const start = performance.now();
  for (;;) {
    const found = await look();
    if (found) return found;
    const waited = performance.now() - start;
    if (waited > PATIENCE_MS) throw new Error(`Waited in vain for ${what}`);
    // Asking all the time would slow down what is waited for.
    await wait(Math.min(100, Math.max(5, waited / 20)));
  }
}
