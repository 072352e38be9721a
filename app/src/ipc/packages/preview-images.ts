import type { EvidenceNames } from '../../db/evidence/evidence-lookups.ts';
import { hasThumbnail } from '../../shared/evidence/image-evidence.ts';
import { isInside } from '../../utils/files/index.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/**
 * Whether the export preview may load the item's file as a thumbnail. A recorded path outside the workspace, such as a
 * network share named by a restored database, is never granted.
 */
export const isPreviewImage = (
  { dataDir, settings }: Pick<IpcHandlerContext, 'dataDir' | 'settings'>,
  item: EvidenceNames,
): boolean =>
  hasThumbnail(item) &&
  [settings.getConfiguredEvidenceRoot(), dataDir].some((folder) => isInside(folder, item.path));
