import type { Page } from 'puppeteer-core';

/** Looks over the network for a node, as a user does with the mouse, and returns its place in the window. */
export async function findNode(
  page: Page,
  label: string,
): Promise<{ readonly x: number; readonly y: number }> {
  const place = await page.$eval(
    '#graph-canvas',
    (canvas, wanted) => {
      const { left, right, top, bottom } = canvas.getBoundingClientRect();
      for (let y = top + 3; y < bottom; y += 5) {
        for (let x = left + 3; x < right; x += 5) {
          const at = { clientX: x, clientY: y, isPrimary: true };
          canvas.dispatchEvent(new PointerEvent('pointermove', at));
          if ((canvas as HTMLElement).title === wanted) return { x, y };
        }
      }
      return null;
    },
    label,
  );
  if (!place) throw new Error(`The network shows no "${label}".`);
  return place;
}
