import { spawn } from 'node:child_process';
import { on, once } from 'node:events';
import { readFileSync } from 'node:fs';
import { launchBrowser } from '../app/src/shell/launch-browser.ts';
import { newFolder, openApp, type RunningApp } from '../tests/open-app.ts';
import { measure, median, report } from './measure.ts';

const CALLS = 1_000;

/** A test's end, for an application that no test owns. */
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

/** From the command to the first frame with something on it. */
async function startOfTheApplication(): Promise<number> {
  const start = Date.now();
  const painted = await withApp(
    ({ page }) =>
      page.evaluate(`new Promise((done) => {
      new PerformanceObserver((list) => done(performance.timeOrigin + list.getEntries()[0].startTime))
        .observe({ type: 'paint', buffered: true });
    })`),
    { isOnScreen: true, aloneFor: 1500 },
  );
  return Number(painted) - start;
}

/** The same for a browser window with a page of one word. */
async function startOfABrowser(): Promise<number> {
  const start = performance.now();
  const options = { profileFolder: newFolder('bare'), headless: false, devtools: false };
  const { connection, page } = await launchBrowser(options);
  await page.send('Page.enable');
  await page.send('Page.setLifecycleEventsEnabled', { enabled: true });
  const events = on(page, 'Page.lifecycleEvent'); // Several may come at once.
  await page.send('Page.navigate', { url: 'data:text/html,Kestrune' });
  for await (const [event] of events) if (event.name === 'firstPaint') break;
  const milliseconds = performance.now() - start;
  await connection.close();
  return milliseconds;
}

/** A screen that nobody looks at, for real windows. */
const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24'], {
  stdio: ['ignore', 'pipe', 'ignore'],
});
const [display] = await once(screen.stdout, 'data');
process.env.DISPLAY = `:${String(display).trim()}`;

await measure('start to the painted page', { reference: 'a bare browser window', limit: 1.3 }, async () => ({
  ours: await startOfTheApplication(),
  reference: await startOfABrowser(),
}));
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
