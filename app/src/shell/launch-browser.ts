import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { QelError } from '../shared/errors.ts';
import { removeFileSync } from '../utils/files/rename-remove.ts';
import { BrowserConnection, type BrowserSession } from './browser-connection.ts';
import { quietBrowserFlags, windowFlags } from './browser-flags.ts';
import { prepareProfile } from './browser-profile.ts';
import { findBrowser } from './find-browser.ts';

export interface BrowserOptions {
  readonly profileFolder: string;
  readonly headless: boolean;
  /** Allows the developer tools, and prints an address through which a browser driver can connect. */
  readonly devtools: boolean;
}

/** A running browser and the one page that it shows. */
export interface BrowserPage {
  readonly connection: BrowserConnection;
  readonly page: BrowserSession;
  readonly targetId: string;
}

export type LaunchedBrowser = BrowserPage & BrowserOptions;

/** A browser that doesn't reply for this long has remote debugging forbidden by a policy. */
const REPLY_TIMEOUT_MS = 30_000;
/** After a host crash, its browser keeps the profile locked for a moment; new browsers exit with these codes. */
const PROFILE_WAIT_MS = 5000;
const PROFILE_IN_USE: readonly unknown[] = [0, 21];

export async function launchBrowser(options: BrowserOptions): Promise<LaunchedBrowser> {
  const { profileFolder, headless, devtools } = options;
  const executable = findBrowser();
  prepareProfile(profileFolder);
  const portFile = join(profileFolder, 'DevToolsActivePort');
  // Synchronous: a wait for I/O here would let the rest of the host load before the browser has been started.
  if (devtools) removeFileSync(portFile);
  const flags = [
    ...(await quietBrowserFlags(profileFolder)),
    ...(devtools ? ['--remote-debugging-port=0'] : []),
    ...windowFlags(headless),
  ];

  const deadline = performance.now() + PROFILE_WAIT_MS;
  for (;;) {
    const connection = new BrowserConnection(executable, flags);
    const browser = await reachPage(connection);
    if (browser && devtools) void printAddress(connection, portFile);
    if (browser) return { ...options, ...browser };
    const exitCode = await connection.closed;
    if (!PROFILE_IN_USE.includes(exitCode) || performance.now() > deadline) {
      throw new QelError(
        'QEL_BROWSER_ENDED',
        `The browser that shows the window ended as soon as it had started: ${executable} (exit code ${exitCode}).`,
      );
    }
    await sleep(200);
  }
}

/** Attaches to the browser's first page. Returns undefined if the browser has exited. */
export async function reachPage(connection: BrowserConnection): Promise<BrowserPage | undefined> {
  let isForbidden = false;
  const silence = setTimeout(() => {
    isForbidden = true;
    void connection.close();
  }, REPLY_TIMEOUT_MS);
  try {
    const targetId = await findPage(connection.browser);
    const target = { targetId, flatten: true };
    const { sessionId } = await connection.browser.send<{ sessionId: string }>(
      'Target.attachToTarget',
      target,
    );
    return { connection, targetId, page: connection.session(sessionId) };
  } catch (cause) {
    isForbidden ||= !connection.isClosed; // The browser runs but refuses our commands.
    await connection.close();
    if (!isForbidden) return undefined;
    throw new QelError(
      'QEL_BROWSER_FORBIDDEN',
      `A policy of this computer keeps ${APP_PRODUCT_NAME} from using the browser for its window. Ask your administrator to allow the browser's developer tools and remote debugging.`,
      { cause },
    );
  } finally {
    clearTimeout(silence);
  }
}

interface Targets {
  readonly targetInfos: readonly { readonly type: string; readonly targetId: string }[];
}

async function findPage(browser: BrowserSession): Promise<string> {
  for (;;) {
    const { targetInfos } = await browser.send<Targets>('Target.getTargets');
    const page = targetInfos.find(({ type }) => type === 'page');
    if (page) return page.targetId;
    await sleep(20);
  }
}

async function printAddress(connection: BrowserConnection, portFile: string): Promise<void> {
  while (!connection.isClosed) {
    const [port, path] = (await readFile(portFile, 'utf8').catch(() => '')).split('\n');
    if (port && path) {
      process.stdout.write(`devtools: ws://127.0.0.1:${port}${path}\n`);
      return;
    }
    await sleep(20);
  }
}
