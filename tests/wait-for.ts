import { setTimeout as wait } from 'node:timers/promises';

/** Polls until `look` returns something truthy, and returns that. After 30 seconds it throws an error that names `what`. */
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
