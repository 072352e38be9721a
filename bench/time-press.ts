import type { Page } from 'puppeteer-core';

/** Milliseconds from the press on a control until the frame that shows its result is painted. */
export function timePress(page: Page, control: string, result: string): Promise<number> {
  return page.evaluate(
    async (pressed, awaited) => {
      const start = performance.now();
      document.querySelector<HTMLElement>(pressed)?.click();
      do await new Promise(requestAnimationFrame);
      while (!document.querySelector(awaited));
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - start;
    },
    control,
    result,
  );
}
