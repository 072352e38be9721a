import type { MapIconSize, MapItemType, MapLinkType } from '../maps/map-items.ts';

/** A map sheet of a case. */
export interface MapWorkspace {
  readonly id: string;
  readonly caseId: number;
  readonly name: string;
  readonly sortOrder: number;
  readonly createdBy: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly locked: boolean;
}

export interface MapPoint {
  readonly lat: number;
  readonly lng: number;
}

/** One drawn thing. Which of the positions, sizes and links it has depends on its type. */
export interface MapItem extends MapPoint {
  readonly id: number;
  readonly type: MapItemType;
  readonly label: string;
  readonly iconKey: string;
  readonly iconSize: string;
  readonly note: string;
  readonly color: string;
  readonly lat2: number | null;
  readonly lng2: number | null;
  readonly radiusM: number | null;
  readonly placeId: number | null;
  readonly category: string;
  readonly weight: number | null;
  readonly sourceRef: string;
  readonly pathPoints: readonly MapPoint[];
  readonly fovAngleDeg: number | null;
  readonly motionPathId: number | null;
  readonly motionSpeed: string;
  readonly motionDelayMs: number;
  readonly linkedEntityType: string;
  readonly linkedEntityId: string;
  readonly linkedEntityLabel: string;
  /**
   * Whether there was a map under the item when it was drawn or moved last: only then do its coordinates say where it is.
   * Null for one from before this was recorded. Ask `isPlacedOnMap`.
   */
  readonly drawnOnMap: boolean | null;
  readonly createdBy: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** A pin can stand for a record of its case. The host adds the label. */
export interface MapLink {
  readonly type: MapLinkType;
  readonly id: string | number;
}

/** A new item as the page sends it. A text field that is left out is empty, any other is none. */
export interface NewMapItem {
  /** Defaults to the case's first workspace. */
  readonly workspaceId?: string | null;
  /** Defaults to `pin`. */
  readonly type?: MapItemType;
  readonly label?: string;
  readonly iconKey?: string;
  /** Of a pin only. */
  readonly iconSize?: MapIconSize;
  readonly note?: string;
  readonly color?: string;
  /** A path takes both of its ends from its points. */
  readonly lat?: number;
  readonly lng?: number;
  readonly lat2?: number | null;
  readonly lng2?: number | null;
  readonly radiusM?: number | null;
  readonly placeId?: number | null;
  readonly category?: string;
  /** In the heat map, instead of the marker's own. */
  readonly weight?: number | null;
  readonly sourceRef?: string;
  readonly pathPoints?: readonly MapPoint[];
  readonly fovAngleDeg?: number;
  /** The path that a pin follows, its pace, and how long it waits. */
  readonly motionPathId?: number | null;
  readonly motionSpeed?: string;
  readonly motionDelayMs?: number;
  readonly linkedEntity?: MapLink | null;
  /** To be told with every new place. */
  readonly drawnOnMap?: boolean | null;
}

export type MapItemPlace = Pick<MapItem, 'lat' | 'lng' | 'lat2' | 'lng2' | 'radiusM'>;

/** Fields that the patch lacks stay as they are. */
export interface MapItemPatch extends NewMapItem {
  /** The note as it was when its user began, so that another user's words are merged in. */
  readonly expectedNote?: string | undefined;
  /** The label as it was then: another user's new one is not replaced. */
  readonly expectedLabel?: string | undefined;
  /** Where the item was then: it stays where another user has put it since. */
  readonly expectedPlace?: MapItemPlace;
}

/** The retained snapshot of a locked map. */
export interface MapArtifact {
  readonly id: string;
  readonly caseId: number;
  readonly workspaceId: string;
  readonly lockSequence: number;
  readonly predecessorId: string | null;
  readonly sceneJson: string;
  /** What `sceneJson` says, or null when it can't be read. */
  readonly scene: unknown;
  readonly pngRelativePath: string;
  readonly pngSha256: string;
  readonly pngSizeBytes: number;
  readonly actor: string;
  readonly createdAt: string;
}

/** How a building plan lies on the map. */
export interface MapPlanPlacement {
  readonly name: string;
  readonly centerLat: number;
  readonly centerLng: number;
  /** The point under the middle of the plan's right side. With the centre it gives size and rotation. */
  readonly edgeLat: number;
  readonly edgeLng: number;
  /** From 0.05 to 1. */
  readonly opacity: number;
  /** The plan is drawn from this zoom to `maxZoom`. */
  readonly minZoom: number;
  readonly maxZoom: number;
  /** `geographic` (over the map) or `interior` (without the map). */
  readonly viewMode: string;
  /**
   * Whether somebody has moved the plan to its place while there was a map under it. Missing or null for one from before
   * this was recorded. Ask `isAlignedOnMap`.
   */
  readonly alignedOnMap?: boolean | null;
}

/** One version of a building plan. It never changes: every edit is a new revision. */
export interface MapPlanRevision extends MapPlanPlacement {
  readonly id: string;
  readonly planId: string;
  readonly caseId: number;
  readonly workspaceId: string;
  readonly revisionNumber: number;
  readonly predecessorId: string | null;
  readonly sourceOriginalName: string;
  readonly sourceRelativePath: string;
  readonly sourceSha256: string;
  readonly sourceSizeBytes: number;
  readonly sourceMime: string;
  readonly sourceWidthPx: number;
  readonly sourceHeightPx: number;
  readonly actor: string;
  readonly createdAt: string;
}

export interface MapPlanState {
  readonly workspaceId: string;
  readonly activePlan: MapPlanRevision | null;
  /** Plan by plan, each from its first revision to its latest. */
  readonly planRevisions: readonly MapPlanRevision[];
  /** Never true without an active plan. */
  readonly planViewEnabled: boolean;
}

/** The state of a map workspace, apart from its items. */
export interface MapState extends MapPlanState {
  readonly locked: boolean;
  /** The view in which the map was locked last. */
  readonly lat: number | null;
  readonly lng: number | null;
  readonly zoom: number | null;
  readonly width: number | null;
  readonly height: number | null;
  /** The snapshot of a locked map. */
  readonly currentArtifact: MapArtifact | null;
  /** Whether there was no map data under the last lock; null for a map that was never locked. */
  readonly lockedWithoutMap: boolean | null;
  readonly heatmapEnabled: boolean;
  readonly heatmapRadius: number | null;
  readonly heatmapBlur: number | null;
  readonly heatmapOpacity: number | null;
  readonly heatmapGradient: readonly unknown[];
  readonly updatedAt: string;
}

/** A map's state for the page, which has the items: the snapshot's scene would repeat all of them, twice. */
export interface ShownMapState extends Omit<MapState, 'currentArtifact'> {
  readonly currentArtifact: Omit<MapArtifact, 'scene' | 'sceneJson'> | null;
}

/** A map item of any case, as the heat map and the reports need it. Missing texts are ''. */
export interface GlobalHeatMapItem extends MapPoint {
  readonly id: number;
  readonly type: string;
  readonly label: string;
  readonly iconKey: string;
  readonly iconSize: string;
  /** Null for the marker's own. */
  readonly weight: number | null;
  /** Of its map, as `MapState` has it, with 1 for true. */
  readonly lockedWithoutMap: 0 | 1 | null;
  /** As `MapItem` has it, with 1 for true. */
  readonly drawnOnMap: 0 | 1 | null;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly caseId: number;
  readonly caseNo: string;
  readonly caseTitle: string;
  readonly caseType: string;
  readonly casePriority: string;
  readonly incidentStartAt: string;
  readonly incidentEndAt: string;
  readonly reportedAt: string;
  readonly openedAt: string;
}
