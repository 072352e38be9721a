import type { EvidenceItem } from '../../shared/cases/evidence-item.ts';
import { hasThumbnail } from '../../shared/evidence/image-evidence.ts';
import { isInside } from '../../utils/files/index.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/**
 * The files that the export preview may load as thumbnails. A recorded path outside the workspace, such as a network
 * share named by a restored database, is never granted.
 */
export function listPreviewImages(
  { dataDir, settings }: Pick<IpcHandlerContext, 'dataDir' | 'settings'>,
  evidence: readonly EvidenceItem[],
): string[] {
  const folders = [settings.getConfiguredEvidenceRoot(), dataDir];
  return evidence
    .filter(hasThumbnail)
    .map(({ path }) => path)
    .filter((path) => folders.some((folder) => isInside(folder, path)));
}
