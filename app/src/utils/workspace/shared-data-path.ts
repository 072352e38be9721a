import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { join, resolve, win32 } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { IS_PACKAGED } from '../../shared/app-meta.ts';
import { codeOf, type QelError } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import { appLocalPaths } from '../app-local-paths.ts';
import { removeFileSync, renamePathSync } from '../files/rename-remove.ts';
import { launchOptions } from '../launch-options.ts';
import { resolveLinks } from '../resolve-links.ts';
import { logFor } from '../rolling-log.ts';
import { resolveWindowsWorkspaceRoot } from './windows-workspace-location.ts';
import { workspaceError } from './workspace-error.ts';

/** The local Windows group whose members may use the workspace. */
export const AUTHORIZED_GROUP_NAME = 'Kestrune Users';

const DATA_FOLDER = 'qel-data';
/** How long to wait before each attempt. */
const PROBE_RETRY_DELAYS_MS = [0, 125, 300];
const TRANSIENT_PROBE_CODES = new Set(['EBUSY', 'EMFILE', 'ENFILE', 'ETXTBSY']);

let sharedDataDir: string | undefined;

/** Proves that this account can use the shared data directory, which is made if missing, and remembers it. */
export async function initSharedDataPath(): Promise<string> {
  const dataDir = locateSharedDataDir();
  await probeDataDir(dataDir);
  sharedDataDir = dataDir;
  const kind = process.platform === 'win32' ? 'authoritative shared ProgramData' : 'platform user-data';
  logFor('qel-data').info(`Using ${kind} workspace.`, { dataDir });
  return dataDir;
}

export const getSharedDataDir = (): string => sharedDataDir ?? locateSharedDataDir();

function locateSharedDataDir(): string {
  if (launchOptions.workspace) return join(resolveLinks(resolve(launchOptions.workspace)), DATA_FOLDER);
  if (process.platform !== 'win32') return join(appLocalPaths().root, DATA_FOLDER);
  return dataDirOnWindows(() => resolveLinks(resolveWindowsWorkspaceRoot({ isPackaged: IS_PACKAGED })));
}

/** Turns a permission error on the root into a refusal that the operator can act on. */
export function dataDirOnWindows(resolveRoot: () => string): string {
  try {
    return win32.join(resolveRoot(), DATA_FOLDER);
  } catch (error) {
    const { causeCode, workspacePath, cause } = readRecord(error);
    if (causeCode !== 'EACCES' && causeCode !== 'EPERM') throw error;
    throw refusalOf(win32.join(String(workspacePath), DATA_FOLDER), cause);
  }
}

/** Creates, renames and deletes a file there, as the databases and the evidence store will. */
export async function probeDataDir(dataDir: string): Promise<void> {
  let failure: unknown;
  for (const delay of PROBE_RETRY_DELAYS_MS) {
    if (delay) await wait(delay);
    try {
      return probeOnce(dataDir);
    } catch (error) {
      failure = error;
      if (!TRANSIENT_PROBE_CODES.has(codeOf(error).toUpperCase())) break;
    }
  }
  throw refusalOf(dataDir, failure);
}

function probeOnce(dataDir: string): void {
  const token = `${process.pid}-${Date.now()}-${randomBytes(6).toString('hex')}`;
  const written = join(dataDir, `.qel-write-probe-${token}.tmp`);
  const renamed = join(dataDir, `.qel-write-probe-${token}.ok`);
  try {
    makeFolder(dataDir);
    fs.writeFileSync(written, `QEL workspace probe ${token}\n`, { flag: 'wx', mode: 0o600, flush: true });
    // A virus scanner may hold every new file, so waiting for this one helps more than making another.
    renamePathSync(written, renamed);
    removeFileSync(renamed);
  } catch (error) {
    removeQuietly(written);
    removeQuietly(renamed);
    throw error;
  }
}

function makeFolder(folder: string): void {
  try {
    fs.mkdirSync(folder, { recursive: true });
  } catch {
    fs.mkdirSync(folder); // Only the non-recursive call distinguishes a read-only drive from a missing folder.
  }
}

function removeQuietly(file: string): void {
  try {
    removeFileSync(file);
  } catch {
    // The earlier error is the one to report.
  }
}

function refusalOf(dataDir: string, cause: unknown): QelError {
  const causeCode = codeOf(cause).toUpperCase();
  const [code, advice] = REFUSALS[causeCode] ?? [
    'QEL_WORKSPACE_UNAVAILABLE',
    `Windows reported ${causeCode || 'an unknown storage error'}. Close other Kestrune instances, verify the drive is available, and start the app again.`,
  ];
  const message = `Kestrune cannot open its shared workspace at ${dataDir}. ${advice}`;
  return workspaceError(code, message, { workspacePath: dataDir, causeCode, cause });
}

const ACCESS_DENIED = [
  'QEL_WORKSPACE_ACCESS_DENIED',
  `Verify that this Windows account is authorized for the local "${AUTHORIZED_GROUP_NAME}" workspace. If access was just granted, sign out of Windows and sign back in. Otherwise, repair the installation or contact your system administrator.`,
] as const;

const REFUSALS: Readonly<Record<string, readonly [code: string, advice: string]>> = {
  EACCES: ACCESS_DENIED,
  EPERM: ACCESS_DENIED,
  ENOSPC: [
    'QEL_WORKSPACE_DISK_FULL',
    'The workspace drive is full. Free disk space and start the app again.',
  ],
  EROFS: [
    'QEL_WORKSPACE_READ_ONLY',
    'The workspace drive is read-only. Restore write access and start the app again.',
  ],
};
