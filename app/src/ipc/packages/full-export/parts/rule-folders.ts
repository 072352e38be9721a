import { buildExportDirMap, normalizeExportRelativePath } from '../../folder-rules.ts';
import type { PackagePart } from '../export-state.ts';

/** The folders that the administrator wants in every package, whatever it holds. */
export const ruleFolders: PackagePart = {
  async add({ bundle, folderRules, payload }) {
    const folders = buildExportDirMap(folderRules, '', bundle);
    for (const { id, createIfEmpty } of folderRules) {
      const folder = folders.get(id);
      if (!folder) continue;
      const directory = payload.claimFolder(normalizeExportRelativePath(folder));
      if (createIfEmpty) await payload.createFolder(directory);
    }
  },
};
