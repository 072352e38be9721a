import { setTimeout as wait } from 'node:timers/promises';

/** Looks again and again until there is something, and answers it. A test that waits in vain says for what. */
export async function waitFor<Found>(
  what: string,
  look: () => Found | Promise<Found>,
): Promise<NonNullable<Found>> {
  const deadline = performance.now() + 30_000;
  for (;;) {
    const found = await look();
    if (found) return found;
    if (performance.now() > deadline) throw new Error(`Waited in vain for ${what}`);
    await wait(5);
  }
}
