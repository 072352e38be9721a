import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Page } from 'puppeteer-core';

/** Saves the page as `<path>-dark.png` and `<path>-light.png`. For another size, call `page.setViewport` first. */
export async function takePictures(page: Page, path: string): Promise<void> {
  mkdirSync(dirname(path), { recursive: true });
  await inBothThemes(page, (theme) => page.screenshot({ path: `${path}-${theme}.png` }));
}

/** Runs `look` once in each theme, then restores the page's theme. The user's setting is not changed. */
export async function inBothThemes(page: Page, look: (theme: string) => Promise<unknown>): Promise<void> {
  const original = await page.evaluate(() => document.documentElement.dataset.theme ?? 'dark');
  for (const theme of ['dark', 'light']) {
    await showTheme(page, theme);
    await look(theme);
  }
  await showTheme(page, original);
}

/** Runs `look` in a contrast theme of Windows, which replaces the page's colours by a few of its own. */
export async function inContrastTheme(page: Page, look: () => Promise<unknown>): Promise<void> {
  const session = await page.createCDPSession();
  const force = (value: string) =>
    session.send('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value }] });
  await force('active');
  await look();
  await force('none');
  await session.detach();
}

async function showTheme(page: Page, theme: string): Promise<void> {
  await page.evaluate((mode) => {
    document.documentElement.dataset.theme = mode;
    document.body.classList.toggle('theme-light', mode === 'light');
  }, theme);
  await finishAnimations(page);
}

/** Loads the fonts and skips to the end of every transition, so that colours and places are final. */
export function finishAnimations(page: Page): Promise<void> {
  return page.evaluate(async () => {
    await document.fonts.ready;
    const running = () =>
      document
        .getAnimations()
        .filter((one) => one.playState === 'running' && one.effect?.getComputedTiming().endTime !== Infinity);
    // An inherited colour starts a new transition in the children when the parent's has ended.
    while (running().length > 0) for (const animation of running()) animation.finish();
  });
}
