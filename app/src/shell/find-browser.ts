import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { QelError } from '../shared/errors.ts';

/** Programs that can draw the window, the most likely first. */
const LINUX_BROWSERS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
];

/** The path of the browser that draws the window. `KESTRUNE_BROWSER` overrides it. */
export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
  exists: (path: string) => boolean = existsSync,
): string {
  const candidates = platform === 'win32' ? edgePaths(environment) : pathsOnLinux(environment);
  const found = [environment.KESTRUNE_BROWSER, ...candidates].find((path) => path && exists(path));
  if (found) return found;
  const browser = platform === 'win32' ? 'Microsoft Edge' : 'Chromium';
  throw new QelError(
    'QEL_BROWSER_MISSING',
    `${APP_PRODUCT_NAME} needs ${browser} to show its window. Install ${browser}, then start ${APP_PRODUCT_NAME} again.`,
  );
}

const edgePaths = (environment: NodeJS.ProcessEnv): string[] =>
  [environment['ProgramFiles(x86)'], environment.ProgramFiles, environment.LOCALAPPDATA]
    .filter((folder) => folder !== undefined)
    .map((folder) => win32.join(folder, 'Microsoft', 'Edge', 'Application', 'msedge.exe'));

function pathsOnLinux({ PATH = '' }: NodeJS.ProcessEnv): string[] {
  const folders = PATH.split(':').filter(Boolean);
  return LINUX_BROWSERS.flatMap((name) => folders.map((folder) => posix.join(folder, name)));
}
