import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { APP_PRODUCT_NAME, IS_PACKAGED } from '../shared/app-meta.ts';
import { QelError } from '../shared/errors.ts';
import { removeFileSync } from '../utils/files/rename-remove.ts';
import { BrowserConnection, type BrowserSession } from './browser-connection.ts';
import { quietBrowserFlags, windowFlags } from './browser-flags.ts';
import { explainPolicies, readBrowserPolicies } from './browser-policies.ts';
import { prepareProfile } from './browser-profile.ts';
import { findBrowser } from './find-browser.ts';
import { hasScreen } from './has-screen.ts';
import { isProfileHeld } from './profile-lock.ts';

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

/** While the browser shows no page, its policies are read this often: one may be the reason. */
const POLICY_CHECK_MS = 3000;
/** A browser that doesn't reply for this long is probably kept from it by a policy that we can't read. */
const REPLY_TIMEOUT_MS = 30_000;
/** After a host crash, its browser keeps the profile locked for a moment. */
const PROFILE_WAIT_MS = 5000;
/** With these codes, a browser ends that has found another one with its profile. */
const PROFILE_IN_USE: readonly unknown[] = [0, 21];
const MAX_STARTS = 3;

export async function launchBrowser(options: BrowserOptions): Promise<LaunchedBrowser> {
  const { profileFolder, headless, devtools } = options;
  if (!headless && !hasScreen()) {
    throw new QelError(
      'QEL_SCREEN_MISSING',
      `${APP_PRODUCT_NAME} needs a desktop to show its window; without one, start it with \`xvfb-run ./${IS_PACKAGED ? 'kestrune' : 'start'}\`.`,
    );
  }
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

  for (let start = 1; ; start++) {
    await untilFree(profileFolder, executable);
    const connection = new BrowserConnection(executable, flags);
    const browser = await reachPage(connection);
    if (browser && devtools) void printAddress(connection, portFile);
    if (browser) return { ...options, ...browser };
    const exitCode = await connection.closed;
    if (!PROFILE_IN_USE.includes(exitCode)) {
      throw new QelError(
        'QEL_BROWSER_ENDED',
        `The browser that shows the window ended as soon as it had started: ${executable} (exit code ${exitCode}).`,
      );
    }
    // With one profile for all windows, each further start would only open one more.
    const isShared = 'UserDataDir' in (await readBrowserPolicies(executable));
    if (isShared || start === MAX_STARTS) throw await profileHeld(executable);
  }
}

async function untilFree(profileFolder: string, executable: string): Promise<void> {
  const deadline = performance.now() + PROFILE_WAIT_MS;
  while (isProfileHeld(profileFolder)) {
    if (performance.now() > deadline) throw await profileHeld(executable);
    await sleep(50);
  }
}

async function profileHeld(executable: string): Promise<QelError> {
  const { UserDataDir } = await readBrowserPolicies(executable);
  const browser = /edge/i.test(basename(executable)) ? 'Microsoft Edge' : 'the browser';
  const advice = UserDataDir
    ? `The policy UserDataDir of this computer makes all windows of ${browser} share one profile. Close them all, then start ${APP_PRODUCT_NAME} again, or ask your administrator to remove the policy.`
    : `Close the blank windows of ${browser} and those named ${APP_PRODUCT_NAME}, then start ${APP_PRODUCT_NAME} again. If there are none, sign out of the computer and in again.`;
  return new QelError(
    'QEL_BROWSER_PROFILE_IN_USE',
    `Another process of ${browser} uses the profile of ${APP_PRODUCT_NAME}. ${advice}`,
  );
}

/** Attaches to the page that the browser was started with. Returns undefined if the browser has exited. */
export async function reachPage(connection: BrowserConnection): Promise<BrowserPage | undefined> {
  const { browser, executable, flags } = connection;
  const isHeadless = flags.includes('--headless=new');
  let isWithoutPage = false;
  let isForbidden = false;

  const explain = async () =>
    explainPolicies(await readBrowserPolicies(executable), { isHeadless, isWithoutPage });
  const giveUp = () => {
    isForbidden = true;
    void connection.close();
  };
  const policyCheck = setInterval(async () => {
    if (await explain()) giveUp();
  }, POLICY_CHECK_MS);
  const silence = setTimeout(giveUp, REPLY_TIMEOUT_MS);

  /** Edge may open a page of its own as well, so the address is compared. */
  async function findPage(): Promise<string> {
    for (;;) {
      const { targetInfos } = await browser.send<Targets>('Target.getTargets');
      const page = targetInfos.find(({ type, url }) => type === 'page' && isOwnAddress(url, flags));
      if (page) return page.targetId;
      isWithoutPage = true;
      await sleep(20);
    }
  }

  try {
    const targetId = await findPage();
    const target = { targetId, flatten: true };
    const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', target);
    return { connection, targetId, page: connection.session(sessionId) };
  } catch (cause) {
    isForbidden ||= !connection.isClosed; // The browser runs but refuses our commands.
    await connection.close();
    const explanation = await explain();
    if (!isForbidden && !explanation) return undefined;
    throw new QelError(
      'QEL_BROWSER_FORBIDDEN',
      explanation ??
        `The browser does not show the window of ${APP_PRODUCT_NAME}. A policy of this computer may forbid it; the browser lists its policies at the address about:policy. Ask your administrator to allow developer tools and remote debugging.`,
      { cause },
    );
  } finally {
    clearInterval(policyCheck);
    clearTimeout(silence);
  }
}

interface Targets {
  readonly targetInfos: readonly {
    readonly type: string;
    readonly targetId: string;
    readonly url: string;
  }[];
}

/** Compares only the address's last part: the browser may write the rest differently. */
function isOwnAddress(url: string, flags: readonly string[]): boolean {
  const name = url.slice(url.lastIndexOf('/') + 1);
  return name !== '' && flags.some((flag) => flag.endsWith(name));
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
