import { closeSync, fstatSync, openSync } from 'node:fs';
import { QelError } from '../../../shared/errors.ts';
import {
  type FileIdentities,
  type FileIdentityRecord,
  type FileStamp,
  identitiesOfNow,
  identityChanged,
  isSameStamp,
  stampOf,
} from './file-identity.ts';
import { hashToEnd, type ReadWatch } from './read-to-end.ts';

export interface HashedFile {
  /** SHA-256 in lower case. */
  readonly hash: string;
  readonly sizeBytes: number;
  /** The file as it was before it was opened, and still is. */
  readonly identity: PresentFile;
}

/** A record of a regular file that is there. */
export interface PresentFile extends FileIdentityRecord {
  readonly stamp: FileStamp;
}

/** Hashes a file, and refuses when it was another or was written to before its last byte was read. */
export async function hashOpened(
  path: string,
  watch: ReadWatch,
  look: () => FileIdentities = identitiesOfNow,
): Promise<HashedFile> {
  watch.throwIfCancelled();
  const identity = look().inspect(path, { allowHardLinks: true });
  assertPresentFile(identity);
  const file = openSync(path, 'r');
  try {
    assertUnchanged(file, identity, 'The source changed while it was opened.');
    const { hash, sizeBytes } = await hashToEnd(file, Number(identity.stamp.size), watch);
    assertUnchanged(file, identity, 'The source changed while it was read.');
    look().assert(identity);
    if (sizeBytes !== Number(identity.stamp.size)) {
      throw identityChanged('The source size changed while it was read.');
    }
    return { hash, sizeBytes, identity };
  } finally {
    closeSync(file);
  }
}

/** Narrows a record to a regular file; for a missing one throws what the system says of it. */
export function assertPresentFile(record: FileIdentityRecord): asserts record is PresentFile {
  const { identity, stamp } = record;
  if (!stamp) closeSync(openSync(identity.targetPath, 'r'));
  if (!stamp || identity.parents.at(-1)?.directory) {
    throw new QelError('FILE_JOB_SOURCE_INVALID', 'The source is not a regular file.');
  }
}

/** Compares the file behind a handle with the record of its path. */
export function assertUnchanged(file: number, { stamp }: PresentFile, message: string): void {
  if (!isSameStamp(stamp, stampOf(fstatSync(file, { bigint: true })))) throw identityChanged(message);
}
