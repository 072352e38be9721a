/** Gives every file of a package a path of its own, also on a recipient's system that ignores letter case. */
import { posix } from 'node:path';
import { toStorableName } from '../../../utils/storage/managed-names.ts';
import { fitPackageEntryName, packagePathKey } from '../../outputs/entries/package-names.ts';

export interface PayloadPaths {
  /** Returns the folder as it was first spelt: "files" and "Files" would be two folders here and one on Windows. */
  claimFolder(directory: string): string;
  /** Returns a free path for the name, which is numbered `_1`, `_2`, … if need be. */
  claimFile(directory: string, name: string): string;
}

/** `fixedFolders` and `fixedFiles` are the application's own; the administrator's folder rules yield to them. */
export function createPayloadPaths(
  fixedFolders: readonly string[],
  fixedFiles: readonly string[],
): PayloadPaths {
  const folders = new Map<string, string>();
  const files = new Set(fixedFiles.map(packagePathKey));

  function claimFolder(directory: string): string {
    let spelt = '';
    for (const segment of directory.split('/')) {
      const wanted = posix.join(spelt, segment);
      let path = wanted;
      // A file may already have the folder's name, such as evidence called "People".
      for (let number = 1; files.has(packagePathKey(path)); number++) path = `${wanted}_${number}`;
      spelt = folders.get(packagePathKey(path)) ?? path;
      folders.set(packagePathKey(path), spelt);
    }
    return spelt;
  }

  function claimFile(wantedDirectory: string, wantedName: string): string {
    const directory = claimFolder(wantedDirectory);
    const { name: stem, ext } = posix.parse(toStorableName(wantedName, 'file'));
    for (let number = 0; ; number++) {
      const name = number ? `${stem}_${number}${ext}` : stem + ext;
      const path = `${directory}/${fitPackageEntryName({ directory, name })}`;
      const key = packagePathKey(path);
      if (files.has(key) || folders.has(key)) continue;
      files.add(key);
      return path;
    }
  }

  for (const folder of fixedFolders) claimFolder(folder);
  return { claimFolder, claimFile };
}
