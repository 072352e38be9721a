/*
 * Works out where a user's local folders lie, as path strings. The root comes from the system's
 * own location for application data, and fixed subfolders are joined to it. For the running
 * process a launch option may replace that root, and links in it are resolved first. A root that
 * cannot be determined throws.
 */
import { homedir } from 'node:os';
import nodePath from 'node:path';
import { APP_DATA_FOLDER_NAME } from '../shared/app-meta.ts';
import { QelError } from '../shared/errors.ts';
import { launchOptions } from './launch-options.ts';
import { resolveLinks } from './resolve-links.ts';

/** The folders in which each user keeps what is never shared through the workspace. */
export interface AppLocalPaths {
  readonly root: string;
  /** The browser's own data of our page. */
  readonly sessionData: string;
  /** The remembered unlock of the case database. */
  readonly secureState: string;
  readonly logs: string;
  readonly cacheRoot: string;
  readonly reconPlaybackCache: string;
}

export interface LocalRootOptions {
  readonly platform?: NodeJS.Platform;
  /** Used on Windows. */
  readonly localAppData?: string | undefined;
  /** Used on other systems. */
  readonly userData?: string;
}

/**
 * Follows the named system instead of the host, so Windows paths can be worked out elsewhere.
 */
const rulesOf = (platform: NodeJS.Platform) => (platform === 'win32' ? nodePath.win32 : nodePath.posix);

/**
 * The defaults replace only undefined: an empty string that is passed in stays empty and is
 * refused.
 */
export function resolveAppLocalRoot({
  platform = process.platform,
  localAppData = process.env.LOCALAPPDATA,
  userData = userDataFolder(),
}: LocalRootOptions = {}): string {
  const path = rulesOf(platform);
  if (platform !== 'win32') {
    if (!userData) throw unavailable('The application user-data path is unavailable for QEL local state.');
    return path.resolve(userData);
  }
  const base = localAppData?.trim();
  if (!base) throw unavailable('Windows LocalAppData is unavailable for QEL local state.');
  // `resolve` would complete a relative base with the working directory, and the folders would
  // then depend on where the process was started.
  if (!path.isAbsolute(base)) {
    throw unavailable('Windows LocalAppData must be an absolute path for QEL local state.');
  }
  return path.resolve(base, APP_DATA_FOLDER_NAME);
}

export const getAppLocalPaths = (options: LocalRootOptions = {}): AppLocalPaths =>
  foldersBelow(resolveAppLocalRoot(options), rulesOf(options.platform ?? process.platform));

/** The local folders of this process, honouring `--local`. Creates nothing. */
export const appLocalPaths = (): AppLocalPaths =>
  foldersBelow(resolveLinks(nodePath.resolve(launchOptions.local ?? resolveAppLocalRoot())), nodePath);

/**
 * The playback cache lies inside `cacheRoot`, so removing that folder removes it too.
 */
const foldersBelow = (root: string, path: nodePath.PlatformPath): AppLocalPaths =>
  Object.freeze({
    root,
    sessionData: path.join(root, 'session-data'),
    secureState: path.join(root, 'secure-state'),
    logs: path.join(root, 'logs'),
    cacheRoot: path.join(root, 'cache'),
    reconPlaybackCache: path.join(root, 'cache', 'recon-playback'),
  });

/**
 * An empty `XDG_CONFIG_HOME` counts as unset, which leads to `.config` in the home folder.
 */
const userDataFolder = (): string =>
  nodePath.join(process.env.XDG_CONFIG_HOME || nodePath.join(homedir(), '.config'), APP_DATA_FOLDER_NAME);

const unavailable = (message: string) => new QelError('QEL_LOCAL_APP_DATA_UNAVAILABLE', message);
