import { toCase } from './common-payloads.ts';
import { asGiven, channel, nothing } from './define.ts';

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

export const mapChannels = {
  mapsGetStatus: channel('maps:getStatus', 'viewer', nothing),
  mapsSetEnabled: channel('maps:setEnabled', 'admin', (enabled: boolean) => ({ enabled })),
  mapsImport: channel('maps:import', 'admin', nothing),
  mapsCancelImport: channel('maps:cancelImport', 'admin', nothing),
  mapsRecover: channel('maps:recover', 'admin', nothing),
  mapsRemove: channel('maps:remove', 'admin', nothing),
  mapsViewNotices: channel('maps:viewNotices', 'viewer', nothing),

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
