import type { PackagePart } from '../export-state.ts';
import { auditTimeline } from './audit-timeline.ts';
import { custodyItems } from './custody-items.ts';
import { entityPhotos } from './entity-photos.ts';
import { evidenceFiles } from './evidence-files.ts';
import { incidentMaps } from './incident-maps.ts';
import { incidentReport } from './incident-report.ts';
import { integrityNotice } from './integrity-notice.ts';
import { linkAnalysis } from './link-analysis.ts';
import { reconstructions } from './reconstructions.ts';
import { ruleFolders } from './rule-folders.ts';
import { statements } from './statements.ts';

/**
 * In the order of building. Reconstructions come early, since the export begins again if one is changed before its events
 * are read, but after the maps, to whose pictures they refer. The report needs the originals that it shows copied; the notice needs all
 * of them.
 */
export const PACKAGE_PARTS: readonly PackagePart[] = [
  ruleFolders,
  incidentMaps,
  reconstructions,
  evidenceFiles,
  auditTimeline,
  linkAnalysis,
  custodyItems,
  entityPhotos,
  incidentReport,
  statements,
  integrityNotice,
];
