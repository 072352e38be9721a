import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { QelError } from '../shared/errors.ts';
import { readList } from '../shared/values/read.ts';
import { readRegistry } from './registry.ts';
import { type RunProgram, runProgram } from './run-program.ts';

/** The address of pages for pictures. No real server has it, and a page there can't read local files. */
export const PICTURE_ORIGIN = 'https://map.invalid';

const WINDOW_ADDRESSES = ['file://*', 'about:*'];
/** What `DeveloperToolsAvailabilityAllowlist` must hold for the window, its workers and the pictures of maps. */
export const TOOLS_ALLOWLIST = [...WINDOW_ADDRESSES, 'blob:*', PICTURE_ORIGIN];
/** What `URLAllowlist` must hold for the window, PDFs and the pictures of maps. */
export const URL_ALLOWLIST = ['file://*', PICTURE_ORIGIN];

/** What an organisation prescribes for a browser, by the policy's name. */
export type BrowserPolicies = Readonly<Record<string, unknown>>;

interface Places {
  readonly registry: string;
  readonly folder: string;
}

const EDGE: Places = { registry: 'Microsoft\\Edge', folder: '/etc/opt/edge/policies/managed' };
const CHROME: Places = { registry: 'Google\\Chrome', folder: '/etc/opt/chrome/policies/managed' };
const CHROMIUM: Places = { registry: 'Chromium', folder: '/etc/chromium/policies/managed' };

function placesOf(browser: string): Places {
  if (/edge/i.test(basename(browser))) return EDGE;
  return /google/i.test(browser) ? CHROME : CHROMIUM; // On Windows, Chromium's program is named chrome.exe, too.
}

/** Returns no policies where they can't be read. */
export async function readBrowserPolicies(
  browser: string,
  platform: NodeJS.Platform = process.platform,
  run: RunProgram = runProgram,
): Promise<BrowserPolicies> {
  const { registry, folder } = placesOf(browser);
  if (platform !== 'win32') return readPolicyFolder(folder);
  const [ofUser, ofComputer] = await Promise.all(
    ['HKCU', 'HKLM'].map((hive) =>
      readRegistry(`${hive}\\SOFTWARE\\Policies\\${registry}`, run).catch(() => ({})),
    ),
  );
  return { ...ofUser, ...ofComputer }; // The computer's policies outrank the user's.
}

function readPolicyFolder(folder: string): BrowserPolicies {
  try {
    const files = readdirSync(folder).sort();
    return Object.assign({}, ...files.map((file) => JSON.parse(readFileSync(join(folder, file), 'utf8'))));
  } catch {
    return {};
  }
}

export interface BrowserState {
  readonly isHeadless: boolean;
  /** The browser answers but shows no page, as when it waits for a sign-in. */
  readonly isWithoutPage: boolean;
  /** Workers or pictures of maps are needed, and not just a window. */
  readonly needsAll?: boolean;
}

/** Names the policy that keeps the browser from working for us, and what helps. Returns undefined if there is none. */
export function explainPolicies(policies: BrowserPolicies, state: BrowserState): string | undefined {
  const allowed = readList(policies.DeveloperToolsAvailabilityAllowlist).map(withoutEnd);
  // An entry may allow more, or only some addresses of its kind.
  const isAllowed = (address: string) =>
    allowed.some((entry) => entry.startsWith(withoutEnd(address)) || withoutEnd(address).startsWith(entry));
  const needed = state.needsAll ? TOOLS_ALLOWLIST : WINDOW_ADDRESSES;
  if (Number(policies.DeveloperToolsAvailability) === 2 && !needed.every(isAllowed)) {
    return `${refusal('DeveloperToolsAvailability')} to add ${list(TOOLS_ALLOWLIST)} to the policy DeveloperToolsAvailabilityAllowlist.`;
  }
  const rules: readonly [name: string, value: number, applies: boolean][] = [
    ['RemoteDebuggingAllowed', 0, true],
    ['HeadlessModeEnabled', 0, state.isHeadless], // Edge's name.
    ['HeadlessMode', 2, state.isHeadless],
    ['BrowserSignin', 2, state.isWithoutPage],
    ['InPrivateModeAvailability', 2, state.isHeadless], // Edge's name.
    ['IncognitoModeAvailability', 2, state.isHeadless],
  ];
  const found = rules.find(
    ([name, value, applies]) => applies && name in policies && Number(policies[name]) === value,
  );
  return (
    found &&
    `${refusal(found[0])} to change it, or to install another browser based on Chromium and to name its program in the environment variable KESTRUNE_BROWSER.`
  );
}

const withoutEnd = (address: unknown): string => String(address).replace(/\/*\*?$/, '');

/** What the browser answers for an address that a policy blocks. */
export const ADDRESS_BLOCKED = 'net::ERR_BLOCKED_BY_ADMINISTRATOR';

export const addressBlocked = (): QelError =>
  new QelError(
    'QEL_BROWSER_FORBIDDEN',
    `${refusal('URLBlocklist')} to add ${list(URL_ALLOWLIST)} to the policy URLAllowlist.`,
  );

function list(addresses: readonly string[]): string {
  const quoted = addresses.map((address) => `"${address}"`);
  return `${quoted.slice(0, -1).join(', ')} and ${quoted.at(-1)}`;
}

const refusal = (name: string) =>
  `The policy ${name} of this computer keeps ${APP_PRODUCT_NAME} from using the browser. Ask your administrator`;
