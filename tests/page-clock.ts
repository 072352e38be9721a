import { createRequire } from 'node:module';
import type { Clock, install } from '@sinonjs/fake-timers';
import { build } from 'esbuild';
import type { Page } from 'puppeteer-core';
import { settled } from './settled.ts';

declare const FakeTimers: { install: typeof install };
declare const testClock: Clock;

let script: Promise<string> | undefined;

/**
 * Stops the clock of the page and of its later documents: `Date`, `performance.now` and timers move only with `tick`.
 * Animation frames and timers without a delay run as usual. Benches keep the real clock.
 */
export async function stopClock(page: Page): Promise<void> {
  if (!import.meta.filename.endsWith('.test.js')) return;
  script ??= buildClockScript();
  await page.evaluateOnNewDocument(await script);
  await page.evaluate(await script);
}

/** Moves the page's clock forward and runs the timers that fall due. Waits for no request. */
export async function tick(page: Page, milliseconds: number): Promise<void> {
  await page.evaluate((time) => testClock.tickAsync(time), milliseconds);
}

/**
 * Moves the page's date up to the host's, which goes on while the page's clock stands still: for what the page sorts or
 * filters by times that the host has stored. No timer runs.
 */
export async function catchUpWithHost(page: Page): Promise<void> {
  await page.evaluate((now) => testClock.setSystemTime(Math.max(now, Date.now())), Date.now());
}

/** Lets open requests finish, moves the page's clock forward, and waits for the requests that the timers send. */
export async function passTime(page: Page, milliseconds: number): Promise<void> {
  await settled(page);
  await tick(page, milliseconds);
  await settled(page);
}

async function buildClockScript(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [createRequire(import.meta.url).resolve('@sinonjs/fake-timers')],
    bundle: true,
    globalName: 'FakeTimers',
    external: ['timers', 'timers/promises', 'util'],
    write: false,
  });
  return `(() => { ${outputFiles[0]?.text}; (${installClock})(); })()`;
}

/** Runs in the page. */
function installClock(): void {
  if (window !== top || 'testClock' in window) return;
  const realTimeout = window.setTimeout;
  const clock = FakeTimers.install({
    now: Date.now(),
    toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
    shouldClearNativeTimers: true,
  });
  const fakeTimeout = window.setTimeout;
  Object.defineProperty(window, 'testClock', { value: clock });
  Object.assign(window, {
    setTimeout: (run: TimerHandler, delay = 0, ...given: unknown[]) =>
      (delay > 0 ? fakeTimeout : realTimeout)(run, delay, ...given),
  });
}
