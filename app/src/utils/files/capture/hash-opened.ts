import { closeSync, fstatSync, openSync } from 'node:fs';
import { QelError } from '../../../shared/errors.ts';
import {
  type FileIdentities,
  type FileIdentityRecord,
  type FileStamp,
  identitiesOfNow,
  identityChanged,
  isSameFile,
  isSameStamp,
  stampOf,
} from './file-identity.ts';
import { hashToEnd, type ReadWatch } from './read-to-end.ts';

export interface HashedFile {
  /** SHA-256 in lower case. */
  readonly hash: string;
  readonly sizeBytes: number;
  /** Taken before the file was opened, and checked again after the last byte. */
  readonly identity: PresentFile;
}

/** The record of an existing regular file. */
export interface PresentFile extends FileIdentityRecord {
  readonly stamp: FileStamp;
}

/** Hashes a file. Refuses if the file was swapped or written to during the read. */
export async function hashOpened(
  path: string,
  watch: ReadWatch,
  identities: () => FileIdentities = identitiesOfNow,
): Promise<HashedFile> {
  watch.throwIfCancelled();
  const identity = identities().inspect(path, { allowHardLinks: true });
  assertPresentFile(identity);
  const file = openSync(path, 'r');
  try {
    assertUnchanged(file, identity, 'The source changed while it was opened.');
    const { hash, sizeBytes } = await hashToEnd(file, Number(identity.stamp.size), watch);
    assertUnchanged(file, identity, 'The source changed while it was read.');
    identities().assert(identity);
    if (sizeBytes !== Number(identity.stamp.size)) {
      throw identityChanged('The source size changed while it was read.');
    }
    return { hash, sizeBytes, identity };
  } finally {
    closeSync(file);
  }
}

/**
 * Hashes a file whose hash is known, so that no check of its identity is needed: it may be renamed or removed while it is
 * read. A write shows in the hash.
 */
export async function hashKnown(path: string, watch: ReadWatch, identities: () => FileIdentities) {
  watch.throwIfCancelled();
  const identity = identities().inspect(path, { allowHardLinks: true }); // Refuses a link on the way.
  assertPresentFile(identity);
  const file = openSync(path, 'r');
  try {
    if (!isSameFile(identity.stamp, stampOf(fstatSync(file, { bigint: true })))) {
      throw identityChanged('The source changed while it was opened.');
    }
    return await hashToEnd(file, Number(identity.stamp.size), watch);
  } finally {
    closeSync(file);
  }
}

/** Narrows a record to a regular file. For a missing file, throws the system's own error. */
export function assertPresentFile(record: FileIdentityRecord): asserts record is PresentFile {
  const { identity, stamp } = record;
  if (!stamp) closeSync(openSync(identity.targetPath, 'r'));
  if (!stamp || identity.parents.at(-1)?.directory) {
    throw new QelError('FILE_JOB_SOURCE_INVALID', 'The source is not a regular file.');
  }
}

/** Compares the file behind a handle with the record of its path. */
function assertUnchanged(file: number, { stamp }: PresentFile, message: string): void {
  if (!isSameStamp(stamp, stampOf(fstatSync(file, { bigint: true })))) throw identityChanged(message);
}
