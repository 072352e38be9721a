import type { EvidenceNames } from '../../db/evidence/evidence-lookups.ts';
import { hasThumbnail } from '../../shared/evidence/image-evidence.ts';
import { type CheckedPath, isInside, vouchChecked } from '../../utils/files/index.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/**
 * Returns the path of an item's file if the export preview may load it as a thumbnail. A recorded path outside the
 * workspace, such as a network share named by a restored database, is never granted.
 */
export function createPreviewFinder({ dataDir, settings }: Pick<IpcHandlerContext, 'dataDir' | 'settings'>) {
  const folders = [settings.getConfiguredEvidenceRoot(), dataDir]; // Finding the root takes long.
  return (item: EvidenceNames): CheckedPath | null =>
    hasThumbnail(item) && folders.some((folder) => isInside(folder, item.path))
      ? vouchChecked(item.path)
      : null;
}
