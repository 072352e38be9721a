/*
 * Writes and reads the small JSON record that ties a staging folder to its operation and process.
 * A record is accepted only if it is well formed, names the folder that it lies in, and that
 * folder is still the one whose identity was captured at creation. Writers and readers share one
 * size limit, so code that extends a record must check its size before writing it.
 */
import { basename, isAbsolute, join } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import { readList, readRecord } from '../../../shared/values/read.ts';
import { assertArtifactPathIdentity } from '../artifact-path-identity.ts';
import { writeJsonAtomically } from '../durable-json.ts';
import { hasBuildFolderName, MAX_BUILD_FOLDERS } from './build-folders.ts';
import { readPlainFile } from './read-plain-file.ts';
import type { StagingOwnerRecord } from './staging-types.ts';

export const OWNER_FILE = 'owner.json';
const MAX_OWNER_BYTES = 16 * 1024;
/**
 * Matches the lower-case version 4 form that randomUUID returns, so other names under the root are
 * not taken for operations.
 */
const OPERATION_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export const stagingUnavailable = (message: string): QelError =>
  new QelError('QEL_INTEGRITY_STAGING_UNAVAILABLE', message);

export const isOperationId = (name: string): boolean => OPERATION_ID.test(name);

/** This process, as owner records name it. The start time tells it from a later process with the same id. */
export const thisOwner = Object.freeze({
  pid: process.pid,
  processStartedAt: new Date(performance.timeOrigin).toISOString(),
});

/** Refuses a record that would leave less than `reserveBytes` below the size that readers accept. */
export function assertOwnerFits(owner: StagingOwnerRecord, reserveBytes: number, message: string): void {
  // Counts UTF-8 bytes, not characters, so a path with "é" costs two bytes for that letter. With
  // 1024 bytes reserved, the limit is 16,384 - 1024 = 15,360.
  const bytes = Buffer.byteLength(`${JSON.stringify(owner)}\n`);
  if (bytes > MAX_OWNER_BYTES - reserveBytes) throw stagingUnavailable(message);
}

/**
 * Doesn't check the size itself, so a caller that adds to the record has to call assertOwnerFits
 * first.
 */
export const writeOwner = (owner: StagingOwnerRecord): void =>
  writeJsonAtomically(join(owner.identity.targetPath, OWNER_FILE), owner);

/** Reads an operation's owner record, and verifies that the folder is still the one that was created. */
export function readOwner(directory: string): StagingOwnerRecord {
  const bytes = readPlainFile(join(directory, OWNER_FILE), MAX_OWNER_BYTES);
  const owner: unknown = bytes && JSON.parse(bytes.toString());
  // Content without a usable record ends here, while malformed JSON already throws a SyntaxError
  // in the line before.
  if (!isOwnerOf(directory, owner)) throw stagingUnavailable('Staging ownership record is invalid.');
  // The record can be valid and the folder still wrong: a copy put at the same path has the right
  // content but another identity.
  assertArtifactPathIdentity(owner.identity, directory);
  return owner;
}

/**
 * The directory must be spelled exactly as it was at creation, because the recorded path is
 * compared as a string. Process id 0 is refused since it names no single process: on POSIX, a
 * signal to it reaches the caller's whole group.
 */
function isOwnerOf(directory: string, value: unknown): value is StagingOwnerRecord {
  const owner = readRecord(value);
  const identity = readRecord(owner.identity);
  return (
    owner.product === 'kestrune' &&
    owner.version === 1 &&
    owner.id === basename(directory) &&
    isOperationId(basename(directory)) &&
    isCount(owner.pid) &&
    owner.pid !== 0 &&
    isTime(owner.processStartedAt) &&
    isTime(owner.createdAt) &&
    isCount(owner.reservedBytes) &&
    ['temporary', 'prepared', 'published', 'registered'].includes(String(owner.state)) &&
    identity.targetPath === directory &&
    Array.isArray(identity.parents) &&
    (owner.workspaces === undefined || areBuildFolders(owner.workspaces))
  );
}

const isCount = (value: unknown): boolean => Number.isSafeInteger(value) && Number(value) >= 0;

/**
 * Accepts whatever Date.parse can read, not just the ISO form that this program writes.
 */
const isTime = (value: unknown): boolean => typeof value === 'string' && !Number.isNaN(Date.parse(value));

/**
 * Applies the same name rule and count limit as registration. Each link in an identity's chain
 * must be a pair of strings, and an empty list passes.
 */
const areBuildFolders = (value: unknown): boolean =>
  Array.isArray(value) &&
  value.length <= MAX_BUILD_FOLDERS &&
  value.every((entry) => {
    const { path, identity } = readRecord(entry);
    const { chain } = readRecord(identity);
    return (
      typeof path === 'string' &&
      isAbsolute(path) &&
      hasBuildFolderName(path) &&
      Array.isArray(chain) &&
      chain.every(
        (pair) => readList(pair).length === 2 && readList(pair).every((id) => typeof id === 'string'),
      )
    );
  });
