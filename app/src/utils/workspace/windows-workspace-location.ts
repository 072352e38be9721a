import { execFileSync } from 'node:child_process';
import { lstatSync, readFileSync, realpathSync, type Stats } from 'node:fs';
import { win32 } from 'node:path';
import { APP_DATA_FOLDER_NAME } from '../../shared/app-meta.ts';
import { codeOf } from '../../shared/errors.ts';
import { targetPathKey } from '../files/paths.ts';
import { getWindowsSystemBinary, POWERSHELL_ARGS, powerShellEnvironment } from '../windows-system.ts';
import { workspaceError } from './workspace-error.ts';

/** Written by the installer beside the executable; its text is the workspace root. */
export const WORKSPACE_ROOT_MARKER = 'qel-workspace-root.txt';
export const DEFAULT_INSTALL_ROOT = 'C:\\Program Files\\Kestrune';
/** Fixed, so that no environment variable can put other programs in place of the system's. */
export const DEFAULT_WINDOWS_ROOT = 'C:\\Windows';
const DEFAULT_PROGRAM_DATA_ROOT = 'C:\\ProgramData';
const PROFILE_LIST_KEY = 'HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\ProfileList';

/** The file access that the rules need. */
export interface LocationFiles {
  /** Doesn't follow links; a link or junction is neither file nor directory. */
  lstat(path: string): Pick<Stats, 'isFile' | 'isDirectory'>;
  readText(path: string): string;
  /** Follows every link, junction and mapping. */
  realPath(path: string): string;
}

const disk: LocationFiles = {
  lstat: (path) => lstatSync(path),
  readText: (path) => readFileSync(path, 'utf8'),
  realPath: (path) => realpathSync.native(path),
};

interface LocationOptions {
  readonly isPackaged: boolean;
  readonly executablePath?: string;
  readonly files?: LocationFiles;
  readonly queryRegistry?: () => string;
}

/** The one workspace root of this computer. A packaged build takes only the one that the installer made. */
export function resolveWindowsWorkspaceRoot({
  isPackaged,
  executablePath = process.execPath,
  files = disk,
  queryRegistry = queryProgramData,
}: LocationOptions): string {
  if (!isPackaged) return workspaceRootIn(DEFAULT_PROGRAM_DATA_ROOT);

  if (!isSamePath(win32.dirname(executablePath), DEFAULT_INSTALL_ROOT)) {
    throw locationError('Kestrune must run from its installer-managed Program Files location.');
  }
  const root = assertSafeWorkspaceRoot(
    readMarker(win32.join(DEFAULT_INSTALL_ROOT, WORKSPACE_ROOT_MARKER), files),
  );
  if (!isSamePath(root, workspaceRootIn(resolveRegistryProgramDataRoot(queryRegistry)))) {
    throw locationError(
      'Kestrune workspace configuration does not match the protected Windows ProgramData location. Repair the installation.',
    );
  }
  assertNonReparseWorkspaceRoot(root, files);
  return root;
}

const workspaceRootIn = (programDataRoot: string): string =>
  assertSafeWorkspaceRoot(win32.join(programDataRoot, APP_DATA_FOLDER_NAME));

function readMarker(marker: string, files: LocationFiles): string {
  try {
    if (files.lstat(marker).isFile()) return files.readText(marker);
  } catch (cause) {
    throw markerError(cause);
  }
  throw markerError();
}

const markerError = (cause?: unknown) =>
  locationError('Kestrune cannot read its installer-managed workspace location. Repair the installation.', {
    cause,
  });

/** The normalised path, if it is a local one that ends in the application's data folder. */
export function assertSafeWorkspaceRoot(value: string): string {
  const root = localPath(value);
  if (!root) throw locationError('Kestrune has an invalid shared-workspace location.');
  if (!isSamePath(win32.basename(root), APP_DATA_FOLDER_NAME)) {
    throw locationError('Kestrune has an unexpected shared-workspace location.');
  }
  return root;
}

/** The machine's ProgramData folder, from the registry: any user can change the environment. */
export function resolveRegistryProgramDataRoot(queryRegistry: () => string = queryProgramData): string {
  let output: string;
  try {
    output = queryRegistry();
  } catch (cause) {
    throw locationError('Kestrune cannot read the protected Windows ProgramData location.', { cause });
  }
  const value = output
    .split('\n')
    .map((line) => /^\s*ProgramData\s+REG_(?:EXPAND_)?SZ\s+(\S.*)$/i.exec(line.trimEnd())?.[1])
    .find(Boolean);
  if (!value) throw locationError('Kestrune received an invalid Windows ProgramData location.');
  const expanded = value.replace(/%SystemDrive%/gi, DEFAULT_WINDOWS_ROOT.slice(0, 2));
  if (/%[^%]+%/.test(expanded)) {
    throw locationError('Kestrune cannot expand the Windows ProgramData location safely.');
  }
  const root = localPath(expanded);
  if (!root) throw locationError('Kestrune received an invalid local Windows path.');
  return root;
}

function queryProgramData(): string {
  const system = { SystemRoot: DEFAULT_WINDOWS_ROOT };
  const run = (program: string, args: readonly string[], environment = {}) =>
    execFileSync(getWindowsSystemBinary(program, system), args, {
      env: { ...process.env, ...environment },
      encoding: 'utf8',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 10_000,
    });
  try {
    return run('reg', ['query', PROFILE_LIST_KEY, '/v', 'ProgramData', '/reg:64']);
  } catch {
    // A common policy forbids reg.exe to ordinary users. PowerShell puts the system's drive into the value.
    const key = PROFILE_LIST_KEY.replace('\\', ':\\');
    const command = `'ProgramData REG_SZ ' + (Get-ItemProperty '${key}').ProgramData`;
    const environment = { ...powerShellEnvironment(system), SYSTEMDRIVE: DEFAULT_WINDOWS_ROOT.slice(0, 2) };
    return run('powershell', [...POWERSHELL_ARGS, command], environment);
  }
}

/** A redirected root would let whoever made the link choose where evidence is kept. */
export function assertNonReparseWorkspaceRoot(root: string, files: LocationFiles = disk): void {
  let isInPlace: boolean;
  try {
    isInPlace = files.lstat(root).isDirectory() && isSamePath(files.realPath(root), root);
  } catch (cause) {
    throw locationError('Kestrune cannot verify its installer-managed workspace location.', {
      workspacePath: root,
      causeCode: codeOf(cause).toUpperCase(),
      cause,
    });
  }
  if (!isInPlace) throw locationError('Kestrune refuses a redirected shared-workspace location.');
}

/** The normalised path, or '' for one that doesn't begin with a drive: a share, a device, a relative path. */
function localPath(value: string): string {
  const path = value.trim();
  return /^[a-z]:[\\/]/i.test(path) ? win32.resolve(path) : '';
}

const isSamePath = (one: string, other: string): boolean =>
  targetPathKey(one, win32) === targetPathKey(other, win32);

const locationError = (message: string, detail?: Parameters<typeof workspaceError>[2]) =>
  workspaceError('QEL_PROGRAMDATA_UNAVAILABLE', message, detail);
