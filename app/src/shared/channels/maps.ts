import type { AddedRecord } from '../cases/case-changes.ts';
import type {
  GlobalHeatMapItem,
  MapItem,
  MapItemPatch,
  MapPlanPlacement,
  MapPlanState,
  MapWorkspace,
  NewMapItem,
  ShownMapState,
} from '../cases/map-records.ts';
import type { MergeOutcome } from '../cases/note-merge.ts';
import type { GlobalHeatFilters } from '../maps/heat-filter.ts';
import type { OfflineMapActionResult, OfflineMapStatus } from '../maps/offline-map-results.ts';
import type { MapView } from '../maps/projection.ts';
import type { SeenMap } from '../maps/seen-map.ts';
import type { MutationResult } from '../mutation-result.ts';
import type { GeneratedExport } from '../outputs/saved-output.ts';
import { answers, asGiven, channel, nothing } from './define.ts';
import type { Refusal } from './outcome.ts';

export interface ChangedMapWorkspace extends MutationResult {
  readonly workspace: MapWorkspace;
}

export interface RemovedMapWorkspace extends MutationResult {
  readonly removedWorkspaceId: string;
  readonly removedItemCount: number;
  /** The one to show next. */
  readonly workspace: MapWorkspace;
}

/** Locks a map as the page shows it, or unlocks it. */
export interface MapLockRequest {
  readonly workspaceId: string | null;
  readonly locked: boolean;
  /** The view and the size of its canvas; only read for a lock. */
  readonly lat?: number;
  readonly lng?: number;
  readonly zoom?: number;
  readonly width?: number;
  readonly height?: number;
  /** What the user has decided to lock: nothing else is. */
  readonly expected?: SeenMap;
}

/** With the texts as they are stored now: the note may include another user's words. */
export type ChangedMapItem = MutationResult & MergeOutcome & Pick<MapItem, 'note' | 'linkedEntityLabel'>;

export interface ChangedMapState extends MutationResult {
  readonly mapState: ShownMapState;
}

export interface ChangedMapPlan extends MutationResult {
  readonly mapState: MapPlanState;
}

/** The answer when the user closes the dialog that asks for a plan. */
export interface CanceledPlanImport {
  readonly ok: false;
  readonly canceled: true;
}

/** A building plan's image, proven just now. */
export interface MapPlanDisplay {
  readonly ok: true;
  readonly revisionId: string;
  /** An address that the page may show as an image. */
  readonly url: string;
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly mime: string;
}

/** The PDF of a locked map. */
export type SavedMapNotes = GeneratedExport & {
  readonly mapItemCount: number;
  /** Set for a picture of an earlier version, in which no place can be found. */
  readonly closeUpsUnavailable?: true;
};

/** What the heat map shows, for its PDF. The host reads the points itself. */
interface HeatMapPdf {
  readonly view: MapView;
  readonly filters: GlobalHeatFilters & {
    /** In pixels. */
    readonly radius: number;
    /** In percent. */
    readonly intensity: number;
    readonly showPins: boolean;
    readonly showLabels: boolean;
  };
  readonly exportMeta: {
    /** How the page names what it shows. */
    readonly label: string;
    /** Of the page's map, in pixels. */
    readonly width: number;
    readonly height: number;
    /** Null when more than half the world is in sight. */
    readonly visibleBounds: {
      readonly north: number;
      readonly south: number;
      readonly west: number;
      readonly east: number;
      readonly paddingPx: number;
    } | null;
  };
  /** Comes back with every progress event. */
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
    answers<ChangedMapWorkspace>(),
  ),
  caseMapWorkspacesRename: channel(
    'caseMapWorkspaces:rename',
    'investigator',
    (caseId: number, workspaceId: string, name: string, expectedName?: string) => ({
      caseId,
      workspaceId,
      name,
      expectedName,
    }),
    answers<ChangedMapWorkspace>(),
  ),
  caseMapWorkspacesRemove: channel(
    'caseMapWorkspaces:remove',
    'investigator',
    (caseId: number, workspaceId: string, expected?: SeenMap) => ({ caseId, workspaceId, expected }),
    answers<RemovedMapWorkspace>(),
  ),
  caseMapItemsList: channel('caseMapItems:list', 'viewer', ofMap, answers<readonly MapItem[]>()),
  caseMapItemAdd: channel(
    'caseMapItems:add',
    'investigator',
    (caseId: number, payload: NewMapItem) => ({ caseId, payload }),
    answers<AddedRecord>(),
  ),
  caseMapItemUpdate: channel(
    'caseMapItems:update',
    'investigator',
    (caseId: number, itemId: number, patch: MapItemPatch) => ({ caseId, itemId, patch }),
    answers<ChangedMapItem>(),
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
    answers<MutationResult>(),
  ),
  caseMapStateSet: channel(
    'caseMapState:set',
    'investigator',
    (caseId: number, payload: MapLockRequest) => ({ caseId, payload }),
    answers<ChangedMapState>(),
  ),

  caseMapPlansGetDisplay: channel(
    'caseMapPlans:getDisplay',
    'viewer',
    ofPlanRevision,
    answers<MapPlanDisplay>(),
  ),
  caseMapPlansImport: channel(
    'caseMapPlans:import',
    'investigator',
    (caseId: number, payload: MapPlanPlacement & { readonly workspaceId?: string | null }) => ({
      caseId,
      payload,
    }),
    answers<ChangedMapState | CanceledPlanImport>(),
  ),
  caseMapPlansRevise: channel(
    'caseMapPlans:revise',
    'investigator',
    (
      caseId: number,
      revisionId: string,
      /** Members that it lacks stay as they are. */
      patch: Partial<MapPlanPlacement>,
      workspaceId: string | null = null,
    ) => ({ caseId, revisionId, patch, workspaceId }),
    answers<ChangedMapState>(),
  ),
  caseMapPlansActivate: channel(
    'caseMapPlans:activate',
    'investigator',
    ofPlanRevision,
    answers<ChangedMapPlan>(),
  ),
  caseMapPlansDeactivate: channel(
    'caseMapPlans:deactivate',
    'investigator',
    ofMap,
    answers<ChangedMapPlan>(),
  ),
  caseMapPlansSetView: channel(
    'caseMapPlans:setView',
    'investigator',
    (caseId: number, enabled: boolean, workspaceId: string | null = null) => ({
      caseId,
      enabled,
      workspaceId,
    }),
    answers<ChangedMapPlan>(),
  ),
  incidentMapExportPdf: channel(
    'incidentMap:exportPdf',
    'investigator',
    ofMap,
    answers<
      SavedMapNotes | Refusal | { readonly ok: false; readonly canceled: true; readonly reason: 'cancelled' }
    >(),
  ),

  globalHeatMapItems: channel(
    'globalHeatMap:items',
    'viewer',
    nothing,
    answers<readonly GlobalHeatMapItem[]>(),
  ),
  globalHeatMapExportPdf: channel(
    'globalHeatMap:exportPdf',
    'investigator',
    asGiven<HeatMapPdf>,
    answers<GeneratedExport | Refusal | { readonly ok: false; readonly reason: 'cancelled' }>(),
  ),
} as const;
