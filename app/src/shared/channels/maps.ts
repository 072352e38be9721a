import type { OfflineMapActionResult, OfflineMapStatus } from '../maps/offline-map-results.ts';
import { toCase } from './common-payloads.ts';
import { answers, asGiven, channel, nothing } from './define.ts';

interface HeatMapPdf {
  readonly view: object;
  readonly filters: object;
  readonly exportMeta: object;
  readonly operationId: string | null;
}

const ofMap = (caseId: number, workspaceId: string | null = null) => ({ caseId, workspaceId });
const ofPlanRevision = (caseId: number, revisionId: string, workspaceId: string | null = null) => ({
  caseId,
  revisionId,
  workspaceId,
});

const changesMaps = answers<OfflineMapActionResult>();

export const mapChannels = {
  mapsGetStatus: channel('maps:getStatus', 'viewer', nothing, answers<OfflineMapStatus>()),
  mapsSetEnabled: channel('maps:setEnabled', 'admin', (enabled: boolean) => ({ enabled }), changesMaps),
  mapsImport: channel('maps:import', 'admin', nothing, changesMaps),
  mapsCancelImport: channel('maps:cancelImport', 'admin', nothing, answers<{ ok: boolean }>()),
  mapsRecover: channel('maps:recover', 'admin', nothing, changesMaps),
  mapsRemove: channel('maps:remove', 'admin', nothing, changesMaps),
  mapsViewNotices: channel('maps:viewNotices', 'viewer', nothing, changesMaps),

  caseMapWorkspacesCreate: channel(
    'caseMapWorkspaces:create',
    'investigator',
    (caseId: number, name: string) => ({ caseId, name }),
  ),
  caseMapWorkspacesRename: channel(
    'caseMapWorkspaces:rename',
    'investigator',
    (caseId: number, workspaceId: string, name: string) => ({ caseId, workspaceId, name }),
  ),
  caseMapWorkspacesRemove: channel(
    'caseMapWorkspaces:remove',
    'investigator',
    (caseId: number, workspaceId: string) => ({ caseId, workspaceId }),
  ),
  caseMapItemsList: channel('caseMapItems:list', 'viewer', ofMap),
  caseMapItemAdd: channel('caseMapItems:add', 'investigator', toCase),
  caseMapItemUpdate: channel(
    'caseMapItems:update',
    'investigator',
    (caseId: number, itemId: number, patch: object) => ({ caseId, itemId, patch }),
  ),
  caseMapItemRemove: channel(
    'caseMapItems:remove',
    'investigator',
    (caseId: number, itemId: number, actor?: string, workspaceId: string | null = null) => ({
      caseId,
      itemId,
      actor,
      workspaceId,
    }),
  ),
  caseMapStateSet: channel('caseMapState:set', 'investigator', toCase),

  caseMapPlansGetDisplay: channel('caseMapPlans:getDisplay', 'viewer', ofPlanRevision),
  caseMapPlansImport: channel('caseMapPlans:import', 'investigator', toCase),
  caseMapPlansRevise: channel(
    'caseMapPlans:revise',
    'investigator',
    (caseId: number, revisionId: string, patch: object, workspaceId: string | null = null) => ({
      caseId,
      revisionId,
      patch,
      workspaceId,
    }),
  ),
  caseMapPlansActivate: channel('caseMapPlans:activate', 'investigator', ofPlanRevision),
  caseMapPlansDeactivate: channel('caseMapPlans:deactivate', 'investigator', ofMap),
  caseMapPlansSetView: channel(
    'caseMapPlans:setView',
    'investigator',
    (caseId: number, enabled: boolean, workspaceId: string | null = null) => ({
      caseId,
      enabled,
      workspaceId,
    }),
  ),
  incidentMapExportPdf: channel('incidentMap:exportPdf', 'investigator', ofMap),

  globalHeatMapItems: channel('globalHeatMap:items', 'viewer', nothing),
  globalHeatMapExportPdf: channel('globalHeatMap:exportPdf', 'investigator', asGiven<HeatMapPdf>),
} as const;
