/*
 * Finds an installed browser for the window by testing known paths in order, and throws an error
 * that tells the user what to install if there is none. Platform, environment and file check are
 * parameters, so the search can run without the real system.
 */
import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { QelError } from '../shared/errors.ts';
import { findLinuxBrowsers } from './linux-browsers.mjs';

/** The path of the browser that draws the window. `KESTRUNE_BROWSER` overrides it. */
export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
  exists: (path: string) => boolean = existsSync,
): string {
  const candidates = platform === 'win32' ? edgePaths(environment) : findLinuxBrowsers(environment);
  // An override that is unset or points to no file is passed over, and the usual places are tried.
  const found = [environment.KESTRUNE_BROWSER, ...candidates].find((path) => path && exists(path));
  if (found) return found;
  const browser = platform === 'win32' ? 'Microsoft Edge' : 'Chromium or Google Chrome';
  throw new QelError(
    'QEL_BROWSER_MISSING',
    `${APP_PRODUCT_NAME} needs ${browser} to show its window. Install ${browser}, then start ${APP_PRODUCT_NAME} again.`,
  );
}

/**
 * `win32.join` gives backslashes on any platform. Folders whose variable is unset are dropped,
 * since `join` throws on `undefined`.
 */
const edgePaths = (environment: NodeJS.ProcessEnv): string[] =>
  [environment['ProgramFiles(x86)'], environment.ProgramFiles, environment.LOCALAPPDATA]
    .filter((folder) => folder !== undefined)
    .map((folder) => win32.join(folder, 'Microsoft', 'Edge', 'Application', 'msedge.exe'));
