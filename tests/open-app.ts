import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import puppeteer, { type Page, type Target } from 'puppeteer-core';
import { readShownDialogs } from '../app/src/shell/dialogs/answers-from-file.ts';
import { builtFile } from '../app/src/utils/build-folder.ts';
import { stopClock } from './page-clock.ts';
import { PATIENCE_MS } from './wait-for.ts';

export { catchUpWithHost, passTime, tick } from './page-clock.ts';
export { hear, settled } from './settled.ts';

interface Options {
  /** Folders of an application that ran before; new ones if left out. */
  readonly workspace?: string;
  readonly local?: string;
  /** Answers to the system dialogs, in the order in which they will open; null closes one. */
  readonly dialogs?: readonly unknown[];
  readonly environment?: NodeJS.ProcessEnv;
  /** A window on the screen that `DISPLAY` names. */
  readonly isOnScreen?: boolean;
  /** Milliseconds to wait before connecting. For benches: a connected driver slows the page's start. */
  readonly aloneFor?: number;
}

/** A test, or anything else that calls these functions when it is over. */
export interface Lifetime {
  after(end: () => Promise<unknown>): void;
}

/** The whole application as it runs on a user's computer, headless unless `isOnScreen` is set. */
export interface RunningApp extends ReturnType<typeof launchHost> {
  readonly page: Page;
  /** Closes the window, as a user would, and waits for the host to exit. Returns its exit code. */
  close(): Promise<number | null>;
}

export const newFolder = (name: string): string => mkdtempSync(join(tmpdir(), `${name}-`));

/** Starts a host process without waiting for its window. */
export function launchHost(options: Options = {}) {
  const { workspace = newFolder('workspace'), local = newFolder('local') } = options;
  const answers = [...(options.dialogs ?? [])];
  const dialogFile = join(newFolder('dialogs'), 'answers.json');
  const saveAnswers = () => writeFileSync(dialogFile, JSON.stringify(answers));
  saveAnswers();

  const folders = ['--workspace', workspace, '--local', local, '--dialogs', dialogFile];
  const host = spawn(
    process.execPath,
    [builtFile('main.js'), ...(options.isOnScreen ? [] : ['--headless']), '--devtools', ...folders],
    { env: { ...process.env, ...options.environment }, stdio: ['ignore', 'pipe', 'pipe'] },
  );
  let output = '';
  for (const stream of [host.stdout, host.stderr]) {
    stream.on('data', (text) => {
      output += text;
    });
  }
  return {
    process: host,
    workspace,
    local,
    ended: once(host, 'close').then(() => host.exitCode),
    output: () => output,
    answerDialogs(...more: readonly unknown[]) {
      answers.push(...more);
      saveAnswers();
    },
    shownDialogs: () => readShownDialogs(dialogFile),
  };
}

/**
 * Starts the application and waits for its page; the application ends with the test. In a test the page's clock
 * stands still: a debounce, a toast or any other timer waits for `passTime`.
 */
export async function openApp(t: Lifetime, options: Options = {}): Promise<RunningApp> {
  const host = launchHost(options);
  t.after(async () => {
    host.process.kill();
    await host.ended;
  });
  const address = await Promise.race([addressIn(host.process), host.ended]);
  if (typeof address !== 'string')
    throw new Error(`The application ended without a window:\n${host.output()}`);
  if (options.aloneFor) await wait(options.aloneFor);
  const page = await connectToPage(address);
  return {
    ...host,
    page,
    async close() {
      await page.close();
      return host.ended;
    },
  };
}

/** The application's page, once it has loaded. The address is the one that the host prints. */
export async function connectToPage(browserWSEndpoint: string): Promise<Page> {
  const browser = await puppeteer.connect({ browserWSEndpoint, defaultViewport: null });
  const isOurs = (target: Target) => target.url().endsWith('/renderer/index.html');
  const page = await (await browser.waitForTarget(isOurs, { timeout: PATIENCE_MS })).page();
  if (!page) throw new Error('The window has no page.');
  page.setDefaultTimeout(PATIENCE_MS);
  // The plain page that the browser shows first has no bridge.
  await page.waitForFunction('globalThis.qelApi && document.readyState === "complete"');
  await stopClock(page);
  return page;
}

async function addressIn({ stdout }: ChildProcess): Promise<string | undefined> {
  if (!stdout) return undefined;
  for await (const line of createInterface(stdout)) {
    if (line.startsWith('devtools: ')) return line.slice('devtools: '.length);
  }
  return undefined;
}
