import { normalizePath } from '../src/shared/packages/manifest-rules.ts';
import type { PackageFile, ShowProgress } from './compare-files.ts';
import { longPathAdvice } from './long-paths.ts';
import type { FolderListing } from './verify-package.ts';

/** What the browser's folder picker returns. */
export interface FolderHandle {
  readonly kind: 'directory';
  readonly name: string;
  values(): AsyncIterable<FolderHandle | Pick<FileSystemFileHandle, 'kind' | 'name' | 'getFile'>>;
}

/** Files are opened only when they are compared, so one that can't be opened is still listed and not taken as missing. */
export async function collectDirectoryFiles(
  root: FolderHandle,
  showProgress: ShowProgress,
): Promise<FolderListing> {
  const files: PackageFile[] = [];
  const unlistedFolders: string[] = [];

  async function walk(folder: FolderHandle, folderPath: string): Promise<void> {
    const showFolder = () => showProgress('Indexing export folder...', 4, folderPath);
    await showFolder();
    for await (const child of folder.values()) {
      const path = normalizePath(`${folderPath}/${child.name}`);
      if (child.kind === 'file') files.push({ path, open: async () => (await child.getFile()).stream() });
      else await walk(child, path).catch(() => unlistedFolders.push(path));
      await showFolder();
    }
  }

  await walk(root, root.name).catch(() => {
    throw new Error(`The browser could not list the files in the selected folder. ${longPathAdvice('Its')}`);
  });
  return { files, unlistedFolders };
}

/** For browsers without a folder picker: the files of an `<input webkitdirectory>`. */
export const listChosenFiles = (chosen: readonly File[]): FolderListing => ({
  files: chosen.map((file) => ({
    path: normalizePath(file.webkitRelativePath || file.name),
    open: async () => file.stream(),
  })),
  unlistedFolders: [],
});
