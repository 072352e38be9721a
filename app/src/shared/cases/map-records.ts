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
  readonly type: string;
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
  readonly createdBy: string;
  readonly createdAt: string;
  readonly updatedAt: string;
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

export interface MapPlanRevision {
  readonly id: string;
  readonly planId: string;
  readonly caseId: number;
  readonly workspaceId: string;
  readonly revisionNumber: number;
  readonly predecessorId: string | null;
  readonly name: string;
  readonly sourceOriginalName: string;
  readonly sourceRelativePath: string;
  readonly sourceSha256: string;
  readonly sourceSizeBytes: number;
  readonly sourceMime: string;
  readonly sourceWidthPx: number;
  readonly sourceHeightPx: number;
  readonly centerLat: number;
  readonly centerLng: number;
  readonly edgeLat: number;
  readonly edgeLng: number;
  readonly opacity: number;
  readonly minZoom: number;
  readonly maxZoom: number;
  readonly viewMode: string;
  readonly actor: string;
  readonly createdAt: string;
}
