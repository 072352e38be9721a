import { type BigIntStats, lstatSync } from 'node:fs';
import { dirname, normalize } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
} from '../artifact-path-identity.ts';

const STAMP_FIELDS = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;

/** Which file it is, its size and its times, as decimal texts: they are 64-bit numbers and go through JSON. */
export type FileStamp = Readonly<Record<(typeof STAMP_FIELDS)[number], string>>;

/** Binds a path to the file found there. Plain data, for journals and worker messages. */
export interface FileIdentityRecord {
  readonly identity: ArtifactPathIdentity;
  /** Null for a path where nothing was: comparing then proves that there still is nothing. */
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

export const identityChanged = (message: string, cause?: unknown): QelError =>
  new QelError('FILE_JOB_IDENTITY_CHANGED', message, { cause });

/** What paths lead to in one moment. */
export interface FileIdentities {
  /** Refuses links on the way and, unless allowed, a file with more than one name. */
  inspect(path: string, options?: { readonly allowHardLinks?: boolean }): FileIdentityRecord;
  /** Refuses when anything about the file differs from its record. Given another path, knows it after a rename. */
  assert(record: FileIdentityRecord, path?: string): void;
}

/**
 * Looks at each folder's way from the root only once, which is most of the work where many files share a folder.
 * For one synchronous stretch: after it, and after creating a folder, ask anew.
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

export const inspectFileIdentity: FileIdentities['inspect'] = (path, options) =>
  identitiesOfNow().inspect(path, options);

export const assertFileIdentity: FileIdentities['assert'] = (record, path) =>
  identitiesOfNow().assert(record, path);
