import type { MapItem, MapPlanRevision } from '../cases/map-records.ts';
import { isRecord } from '../values/read.ts';
import type { LockedMapView } from './locked-view.ts';

/**
 * What a locked map's picture shows, stored with the picture. The notes PDF, export packages and reconstructions rely
 * on it for as long as the case lives, so a field never changes its meaning: a new one gets a new version.
 */
export interface IncidentMapScene {
  readonly version: 3;
  readonly captureGeometryVersion: 2;
  readonly captureGeometry: CaptureGeometry;
  readonly case: { readonly caseNo: string; readonly title: string; readonly classificationCode: string };
  readonly lockedView: LockedMapView;
  readonly generatedAt: string;
  readonly coordinateReferenceSystem: 'EPSG:3857';
  /** Where the basemap's data came from. */
  readonly source: {
    readonly providerId: string;
    readonly transport: string;
    readonly mapSetId: string;
    readonly datasetId: string;
    readonly attributionText: string;
    readonly copyrightUrl: string;
  };
  /** The software that drew the basemap. */
  readonly style: {
    readonly id: string;
    readonly theme: string;
    readonly runtimeSourceFile: string;
    readonly runtimeSourceSha256: string;
    readonly protomapsBasemapsVersion: string;
    readonly rendererVersion: string;
    readonly pmtilesVersion: string;
  };
  readonly buildingPlan: SceneBuildingPlan | null;
  readonly items: readonly MapItem[];
}

/** Reads a stored scene. Null for one of a version that doesn't tell what its picture shows. */
export const readStoredScene = (scene: unknown): IncidentMapScene | null =>
  isRecord(scene) && scene.version === 3 && Array.isArray(scene.items)
    ? (scene as unknown as IncidentMapScene)
    : null;

/** The element that holds the scene in the document of its picture. */
export const LOCKED_MAP_DATA_ID = 'qel-locked-map';

/** In layout pixels: the frame in which the map was laid out, and the part of it, from its top left, in the picture. */
export interface CaptureGeometry {
  readonly frameWidth: number;
  readonly frameHeight: number;
  readonly captureWidth: number;
  readonly captureHeight: number;
}

export interface SceneBuildingPlan
  extends Omit<MapPlanRevision, 'id' | 'caseId' | 'workspaceId' | 'predecessorId' | 'sourceRelativePath'> {
  readonly revisionId: string;
}

/** A building plan as its map shows it, whether that is locked or not. */
export type ShownPlan = Omit<SceneBuildingPlan, 'revisionId'>;

export const captureGeometry = ({ width, height }: LockedMapView): CaptureGeometry => ({
  frameWidth: width,
  frameHeight: height,
  captureWidth: width,
  captureHeight: height,
});
