import type { EvidenceNames } from '../../db/evidence/evidence-lookups.ts';
import { hasThumbnail } from '../../shared/evidence/image-evidence.ts';
import { isInside } from '../../utils/files/index.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/**
 * Tells which items' files the export preview may load as thumbnails. A recorded path outside the workspace, such as a
 * network share named by a restored database, is never granted.
 */
export function createPreviewRule({ dataDir, settings }: Pick<IpcHandlerContext, 'dataDir' | 'settings'>) {
  const folders = [settings.getConfiguredEvidenceRoot(), dataDir]; // Finding the root takes long.
  return (item: EvidenceNames): boolean =>
    hasThumbnail(item) && folders.some((folder) => isInside(folder, item.path));
}
