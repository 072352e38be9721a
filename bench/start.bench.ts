import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { BrowserConnection } from '../app/src/shell/browser-connection.ts';
import { quietBrowserFlags, windowFlags } from '../app/src/shell/browser-flags.ts';
import { prepareProfile } from '../app/src/shell/browser-profile.ts';
import { findBrowser } from '../app/src/shell/find-browser.ts';
import { reachPage } from '../app/src/shell/launch-browser.ts';
import { newFolder, openApp, type RunningApp } from '../tests/open-app.ts';
import { waitFor } from '../tests/wait-for.ts';
import { measure, median, report } from './measure.ts';

const CALLS = 1_000;
let lastCache = '';

/** Cleans up an application that no test owns. */
async function withApp<Result>(
  work: (app: RunningApp) => Promise<Result>,
  options: Parameters<typeof openApp>[1] = {},
): Promise<Result> {
  const ends: (() => unknown)[] = [];
  const app = await openApp({ after: (end) => ends.push(end as () => unknown) }, options);
  try {
    return await work(app);
  } finally {
    for (const end of ends) await end();
  }
}

/** A connected driver slows the start, so both sides run alone for this long before their paint time is read. */
const ALONE_MILLISECONDS = 1500;
const WHEN_PAINTED = `new Promise((done) => {
  new PerformanceObserver((list) => {
    const [paint] = list.getEntriesByName('first-contentful-paint');
    if (paint) done(performance.timeOrigin + paint.startTime);
  }).observe({ type: 'paint', buffered: true });
})`;

/** From the start of the host's process to the first frame of the sign-in screen. */
async function startOfTheApplication(): Promise<number> {
  // The browser's profile is new on both sides; the host keeps its compiled code, as on every start but the first.
  const local = newFolder('local');
  if (existsSync(lastCache)) cpSync(lastCache, join(local, 'cache'), { recursive: true });
  lastCache = join(local, 'cache');
  const start = Date.now();
  const painted = await withApp(({ page }) => page.evaluate(WHEN_PAINTED), {
    local,
    isOnScreen: true,
    aloneFor: ALONE_MILLISECONDS,
    // A developer's proxy may ask for this; Node.js then reads every certificate before it runs a line of ours.
    environment: { NODE_EXTRA_CA_CERTS: undefined },
  });
  return Number(painted) - start;
}

/** The same for a browser, as quiet as ours, whose window opens straight at a page of one word. */
async function startOfABrowser(): Promise<number> {
  const profileFolder = newFolder('bare');
  prepareProfile(profileFolder);
  const flags = [
    ...(await quietBrowserFlags(profileFolder)),
    ...windowFlags(false, 'data:text/html,Kestrune'),
    '--remote-debugging-port=0', // The application has one too while it is measured.
  ];
  const start = Date.now();
  const connection = new BrowserConnection(findBrowser(), flags);
  await sleep(ALONE_MILLISECONDS);
  const { page } = (await reachPage(connection)) ?? assert.fail('The browser has ended.');
  // On a busy machine the page may still be loading, which ends the evaluation.
  const { result } = await waitFor('the first paint', () =>
    page
      .send<{ result: { value: number } }>('Runtime.evaluate', {
        expression: WHEN_PAINTED,
        awaitPromise: true,
      })
      .catch(() => null),
  );
  await connection.close();
  return result.value - start;
}

/** A screen that nobody looks at, for real windows. */
const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24'], {
  stdio: ['ignore', 'pipe', 'ignore'],
});
const [display] = await once(screen.stdout, 'data');
process.env.DISPLAY = `:${String(display).trim()}`;

await measure(
  'start to the painted page',
  { reference: 'a bare browser window', limit: 1.3, rounds: 15 },
  async () => ({
    ours: await startOfTheApplication(),
    reference: await startOfABrowser(),
  }),
);
screen.kill();

await withApp(async ({ page, process: host }) => {
  const status = readFileSync(`/proc/${host.pid}/status`, 'utf8');
  const memory = Number(/^VmRSS:\s+(\d+)/m.exec(status)?.[1]) / 1024;
  report('memory of the host after its start', memory, 120, 'MB');

  const calls = (await page.evaluate(`(async () => {
    const times = [];
    for (let call = 0; call < ${CALLS}; call++) {
      const start = performance.now();
      await qelApi.getPaths();
      times.push(performance.now() - start);
    }
    return times;
  })()`)) as number[];
  report('a call through bridge and door', median(calls), 1, `ms, the median of ${CALLS}`);
});
