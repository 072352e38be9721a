import type { Page } from 'puppeteer-core';

/** The milliseconds between frames that 95 % of them stay below while the work goes on. */
export async function timeFrames(
  page: Page,
  duration: number,
  work: () => Promise<unknown>,
): Promise<number> {
  const recording = recordFrames(page, duration);
  let isOver = false;
  const working = (async () => {
    while (!isOver) await work();
  })();
  const times = await recording;
  isOver = true;
  await working;
  const sorted = times.toSorted((one, other) => one - other);
  return sorted[Math.floor(sorted.length * 0.95)] ?? Number.NaN;
}

const recordFrames = (measured: Page, duration: number) =>
  measured.evaluate(async (milliseconds) => {
    const times: number[] = [];
    const start = performance.now();
    for (let last = start; last - start < milliseconds; ) {
      const now = await new Promise<number>((resolve) =>
        requestAnimationFrame(() => resolve(performance.now())),
      );
      times.push(now - last);
      last = now;
    }
    return times;
  }, duration);
