import { isDeepStrictEqual } from 'node:util';
import {
  type ArtifactPathIdentity,
  captureArtifactPathIdentity,
  type PathComponentIdentity,
} from '../artifact-path-identity.ts';

/** The file or folder that a path led to, if any. */
export const itemAt = ({ exists, parents }: ArtifactPathIdentity): PathComponentIdentity | undefined =>
  exists ? parents.at(-1) : undefined;

/** The parent folders of the item. */
export const folderOf = ({ exists, parents }: ArtifactPathIdentity): readonly PathComponentIdentity[] =>
  exists ? parents.slice(0, -1) : parents;

export const isSameFolder = (one: ArtifactPathIdentity, other: ArtifactPathIdentity): boolean =>
  isDeepStrictEqual(folderOf(one), folderOf(other));

/** Whether both identities name the same file or folder, by device and file id. */
export function isSameItem(one: ArtifactPathIdentity, other: ArtifactPathIdentity): boolean {
  const [item, otherItem] = [itemAt(one), itemAt(other)];
  return item !== undefined && item.dev === otherItem?.dev && item.ino === otherItem.ino;
}

/** Whether the path is free while its recorded folder is still there. */
export function isGone(path: string, recorded: ArtifactPathIdentity): boolean {
  const now = captureArtifactPathIdentity(path, { allowHardLinks: true });
  return !now.exists && isSameFolder(now, recorded);
}
