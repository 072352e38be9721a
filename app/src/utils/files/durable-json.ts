import { randomUUID } from 'node:crypto';
import {
  closeSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  promises,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import { probeProcess } from '../process-identity.ts';
import { logFor } from '../rolling-log.ts';
import { type RetryOptions, removeFileSync, renamePath, renamePathSync } from './rename-remove.ts';

/** Writes or replaces a record. A power cut leaves the old one or the new one, never a part of either. */
export const writeJsonAtomically = (file: string, value: unknown): void =>
  writeFileAtomically(file, asLine(value));

/** The same for a small file of any content. */
export const writeFileAtomically = (file: string, content: string | Uint8Array): void =>
  publish(file, content, renamePathSync);

/** Writes a record that is never replaced: throws `EEXIST` if there is one already. */
export const writeJsonOnce = (file: string, value: unknown): void => publish(file, asLine(value), linkSync);

/** Returns the parsed file, or null if it is missing or invalid. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return null;
  }
}

/** Makes creations, renames and removals in a folder survive a power cut. */
export function flushFolder(folder: string): void {
  if (process.platform === 'win32') return; // Windows can't flush a folder; NTFS journals names itself.
  const descriptor = openSync(folder, 'r');
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/**
 * As `writeJsonAtomically`, for a host that must answer meanwhile: on a busy disk, a flush takes its time. `verify` runs
 * after that, right before the record gets its name.
 */
export async function writeJsonAtomicallyAsync(
  file: string,
  value: unknown,
  options?: RetryOptions,
): Promise<void> {
  const folder = dirname(file);
  makeFolder(folder);
  const temporary = temporaryNameFor(file);
  try {
    await promises.writeFile(temporary, asLine(value), { flag: 'wx', flush: true });
    await renamePath(temporary, file, options);
  } finally {
    removeFileSync(temporary);
  }
  await flushFolderAsync(folder);
}

export async function flushFolderAsync(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  const handle = await promises.open(folder, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

const temporaryNameFor = (file: string): string =>
  join(dirname(file), `.${basename(file)}.${process.pid}.${randomUUID()}.tmp`);

const TEMPORARY_NAME = /^\..+\.(\d+)\.[0-9a-f]{8}-[0-9a-f-]{27}\.tmp$/;
/** No process takes this long over a record. Another one may have the id of its writer by then. */
const ABANDONED_MS = 60_000;

/** Removes the half-written records that crashed processes have left in a folder. What can't be removed stays. */
export function removeAbandonedRecords(folder: string): void {
  for (const name of readdirSync(folder)) {
    const [, pid] = TEMPORARY_NAME.exec(name) ?? [];
    if (!pid) continue;
    const file = join(folder, name);
    const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (probeProcess(Number(pid)) !== 'dead' && Date.now() - writtenAt < ABANDONED_MS) continue;
    try {
      removeFileSync(file);
    } catch (error) {
      logFor('files').warn('A half-written record could not be removed.', { file, error: messageOf(error) });
    }
  }
}

const asLine = (value: unknown): string => `${JSON.stringify(value)}\n`;

function publish(
  file: string,
  content: string | Uint8Array,
  moveInPlace: (from: string, to: string) => void,
): void {
  const folder = dirname(file);
  makeFolder(folder);
  const temporary = temporaryNameFor(file);
  try {
    writeFlushed(temporary, content);
    moveInPlace(temporary, file);
  } finally {
    removeFileSync(temporary);
  }
  flushFolder(folder);
}

function writeFlushed(file: string, content: string | Uint8Array): void {
  const descriptor = openSync(file, 'wx');
  try {
    writeFileSync(descriptor, content);
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** A new folder survives a power cut only after its parent is flushed. */
function makeFolder(folder: string): void {
  const first = mkdirSync(folder, { recursive: true });
  if (!first) return;
  for (let made = folder; made.length >= first.length; made = dirname(made)) flushFolder(dirname(made));
}
