import type { ElementHandle } from 'puppeteer-core';
import { waitFor } from './wait-for.ts';

/**
 * Drags one element onto another with the mouse. The browser runs a drag asynchronously, so the button is released only
 * once the target has seen `dragover`, and the function returns only after the drop.
 */
export async function dragOnto(source: ElementHandle, target: ElementHandle): Promise<void> {
  const { mouse } = source.frame.page();
  const seen = await target.evaluateHandle((element) => {
    const events = new Set<string>();
    for (const type of ['dragover', 'drop']) element.addEventListener(type, () => events.add(type));
    return events;
  });
  const hasSeen = (type: string) => seen.evaluate((events, wanted) => events.has(wanted), type);

  await source.hover();
  await mouse.down();
  const { x, y } = await target.clickablePoint();
  let nudge = 0;
  await waitFor('the drag to reach its target', async () => {
    nudge = 1 - nudge; // A move to the same point sends no event.
    await mouse.move(x + nudge, y);
    return hasSeen('dragover');
  });
  await mouse.up();
  await waitFor('the drop', () => hasSeen('drop'));
}
