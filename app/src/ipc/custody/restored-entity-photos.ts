/*
 * Holds the entity photo records of a database against the files below an evidence root. The
 * photos are checked one after another, so the first fault ends the run and the photos after it
 * stay unchecked.
 */
import { existsSync, lstatSync } from 'node:fs';
import { resolve } from 'node:path';
import type { EntityPhotoOriginal } from '../../db/custody/entity-photo-paths.ts';
import type { QelDb } from '../../db/qel-db.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { hashFileWithWorker, isDescendantPath } from '../../utils/files/index.ts';

/** Rejects at the first entity photo that isn't in the root with its stored hash. Returns how many were checked. */
export async function verifyRestoredEntityPhotos(db: QelDb, evidenceRoot: string): Promise<number> {
  const photos = db.listEntityPhotoOriginals();
  for (const photo of photos) {
    const fault = await faultOf(photo, evidenceRoot);
    const label = `${photo.entityType} photo ${photo.entityKey || 'unknown'} in case ${photo.caseNo || 'unknown'}`;
    if (fault) throw new Error(`Restore cannot continue because ${label} ${fault}.`);
  }
  return photos.length;
}

async function faultOf(photo: EntityPhotoOriginal, evidenceRoot: string): Promise<string | null> {
  const path = resolve(photo.path);
  const hash = normalizeSha256(photo.hash);
  // The checks go from the record to the disk: a path outside the root or an unusable hash is
  // refused before the file is read, and hashing, the slowest step, comes last.
  if (!isDescendantPath(evidenceRoot, path)) return 'is outside the managed evidence directory';
  if (!hash) return 'has no valid stored SHA-256';
  if (!existsSync(path)) return 'is missing';
  // lstatSync doesn't follow a link, so a symbolic link to a regular file is refused too.
  if (!lstatSync(path).isFile()) return 'is not a regular managed file';
  return (await hashFileWithWorker(path)) === hash ? null : 'does not match its stored SHA-256';
}
