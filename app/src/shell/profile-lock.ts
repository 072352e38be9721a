import { closeSync, lstatSync, openSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { codeOf } from '../shared/errors.ts';
import { probeProcess, processStartedAt } from '../utils/process-identity.ts';

/**
 * Whether a browser is running with this profile. Another one that is started with it would only open a blank window in
 * the first and end.
 */
export const isProfileHeld = (profileFolder: string): boolean =>
  process.platform === 'win32'
    ? isFileHeld(join(profileFolder, 'lockfile'))
    : isLinkHeld(join(profileFolder, 'SingletonLock'));

/** On Windows the browser keeps this file open and lets nobody else write to it. */
function isFileHeld(file: string): boolean {
  try {
    closeSync(openSync(file, 'r+'));
    return false;
  } catch (error) {
    return codeOf(error) !== 'ENOENT';
  }
}

/** On Linux a link names the browser's process, as `computer-123`. It stays after a crash. */
function isLinkHeld(link: string): boolean {
  try {
    const pid = Number(readlinkSync(link).split('-').at(-1));
    if (probeProcess(pid) !== 'alive') return false;
    const isReused = Date.parse(processStartedAt(pid) ?? '') > lstatSync(link).mtimeMs + 1000;
    return !isReused;
  } catch {
    return false;
  }
}
