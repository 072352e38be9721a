import { type BigIntStats, lstatSync } from 'node:fs';
import { dirname, normalize } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
} from '../artifact-path-identity.ts';

const STAMP_FIELDS = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;

/** A file's id, size and times, as decimal strings: they are 64-bit numbers and pass through JSON. */
export type FileStamp = Readonly<Record<(typeof STAMP_FIELDS)[number], string>>;

/** Binds a path to the file found there. Plain data, for journals and worker messages. */
export interface FileIdentityRecord {
  readonly identity: ArtifactPathIdentity;
  /** Null if the path didn't exist; a later comparison then checks that it still doesn't. */
  readonly stamp: FileStamp | null;
  readonly allowHardLinks: boolean;
}

export const stampOf = (stats: BigIntStats): FileStamp => ({
  dev: String(stats.dev),
  ino: String(stats.ino),
  size: String(stats.size),
  mtimeNs: String(stats.mtimeNs),
  ctimeNs: String(stats.ctimeNs),
});

export const isSameStamp = (one: FileStamp | null, other: FileStamp | null): boolean =>
  one === other || (!!one && !!other && STAMP_FIELDS.every((field) => one[field] === other[field]));

/** Compares everything but the time of the last change, which also covers names, attributes and permissions. */
export const isSameFile = (one: FileStamp, other: FileStamp): boolean =>
  isSameStamp({ ...one, ctimeNs: '' }, { ...other, ctimeNs: '' });

export const identityChanged = (message: string, cause?: unknown): QelError =>
  new QelError('FILE_JOB_IDENTITY_CHANGED', message, { cause });

/** Reads and checks file identities within one synchronous stretch. */
export interface FileIdentities {
  /** Refuses symbolic links in the path and, unless allowed, a file with hard links. */
  inspect(path: string, options?: { readonly allowHardLinks?: boolean }): FileIdentityRecord;
  /** Throws if the file differs from its record. Pass the new path to check a renamed file. */
  assert(record: FileIdentityRecord, path?: string): void;
}

/**
 * Caches each parent folder's identity, which is most of the work when many files share a folder. Create a new one
 * after every `await` and after creating a folder.
 */
export function identitiesOfNow(): FileIdentities {
  const folders = new Map<string, ArtifactPathIdentity>();

  function find(path: string) {
    const parent = dirname(normalize(path));
    const folder = folders.get(parent) ?? captureArtifactPathIdentity(parent, { allowVolumeRoot: true });
    folders.set(parent, folder);
    return { folder, stats: lstatSync(path, { bigint: true, throwIfNoEntry: false }) };
  }

  return {
    inspect(path, { allowHardLinks = false } = {}) {
      const found = find(path);
      const identity = captureArtifactPathIdentity(path, { allowHardLinks, found });
      return { identity, stamp: found.stats ? stampOf(found.stats) : null, allowHardLinks };
    },
    assert({ identity, stamp, allowHardLinks }, path = identity.targetPath) {
      const found = find(path);
      assertArtifactPathIdentity(identity, path, { allowHardLinks, found });
      if (stamp && !(found.stats && isSameStamp(stamp, stampOf(found.stats)))) {
        throw identityChanged('The file changed during background processing.');
      }
    },
  };
}

/** How long a run of small files may rely on what it knows of their folders. */
const RECENT_MS = 20;

/**
 * For many small files in one run: the checks of their folders would take longer than the reading. A folder that is
 * swapped is noticed within 20 ms.
 */
export function recentIdentities(): () => FileIdentities {
  let identities = identitiesOfNow();
  let since = performance.now();
  return () => {
    if (performance.now() - since > RECENT_MS) {
      identities = identitiesOfNow();
      since = performance.now();
    }
    return identities;
  };
}

export const inspectFileIdentity: FileIdentities['inspect'] = (path, options) =>
  identitiesOfNow().inspect(path, options);

export const assertFileIdentity: FileIdentities['assert'] = (record, path) =>
  identitiesOfNow().assert(record, path);

/** As `assertFileIdentity`, as a question. A file that can't be inspected counts as changed. */
export function isFileUnchanged(record: FileIdentityRecord): boolean {
  try {
    assertFileIdentity(record);
    return true;
  } catch {
    return false;
  }
}
