import { isDeepStrictEqual } from 'node:util';
import {
  type ArtifactPathIdentity,
  captureArtifactPathIdentity,
  type PathComponentIdentity,
} from '../artifact-path-identity.ts';

/** The file or folder that a path led to, if any. */
export const itemAt = ({ exists, parents }: ArtifactPathIdentity): PathComponentIdentity | undefined =>
  exists ? parents.at(-1) : undefined;

/** The folders on the way to it. */
export const folderOf = ({ exists, parents }: ArtifactPathIdentity): readonly PathComponentIdentity[] =>
  exists ? parents.slice(0, -1) : parents;

export const isSameFolder = (one: ArtifactPathIdentity, other: ArtifactPathIdentity): boolean =>
  isDeepStrictEqual(folderOf(one), folderOf(other));

/** Whether both paths led to one file or folder, which has kept its id when it was moved. */
export function isSameItem(one: ArtifactPathIdentity, other: ArtifactPathIdentity): boolean {
  const [item, otherItem] = [itemAt(one), itemAt(other)];
  return item !== undefined && item.dev === otherItem?.dev && item.ino === otherItem.ino;
}

/** Whether nothing is left where something was or would have been, in a folder that is still there. */
export function isGone(path: string, recorded: ArtifactPathIdentity): boolean {
  const now = captureArtifactPathIdentity(path, { allowHardLinks: true });
  return !now.exists && isSameFolder(now, recorded);
}
