/*
 * Builds the record of what a locked map shows: the case, the view, the source of the map, the
 * style, the plan and the items. The style's versions and hash come from the build's provenance
 * file, which is read synchronously for the first scene and then kept in the module for later
 * ones.
 */
import { readFileSync } from 'node:fs';
import type { MapPlanRevision } from '../../../shared/cases/map-records.ts';
import { shownPlanOf, withAlignment } from '../../../shared/maps/building-plan.ts';
import {
  captureGeometry,
  type IncidentMapScene,
  type SceneBuildingPlan,
} from '../../../shared/maps/incident-map-scene.ts';
import type { LockedMapView } from '../../../shared/maps/locked-view.ts';
import { MAP_VECTOR_PROVIDER, selectMapDataset } from '../../../shared/maps/provider-policy.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { builtFile } from '../../../utils/build-folder.ts';
import type { MapSheet } from '../map-sheet.ts';

/** Written by the build beside the map runtime. */
interface Provenance {
  readonly packages: readonly { readonly name: string; readonly version: string }[];
  readonly files: readonly { readonly name: string; readonly sha256: string }[];
}

const STYLE_FILE = 'protomaps-style-layers.js';

/**
 * Shared by all scenes of the process. If reading or parsing throws, it stays undefined and the
 * next call tries again.
 */
let style: IncidentMapScene['style'] | undefined;

function readStyle(): IncidentMapScene['style'] {
  const path = builtFile('renderer', 'map-runtime', 'provenance.json');
  const { packages, files }: Provenance = JSON.parse(readFileSync(path, 'utf8'));
  // A package that isn't listed gives an empty version instead of an error.
  const versionOf = (wanted: string) => packages.find(({ name }) => name === wanted)?.version ?? '';
  return {
    id: 'protomaps-light',
    theme: 'light',
    runtimeSourceFile: STYLE_FILE,
    runtimeSourceSha256: files.find(({ name }) => name === STYLE_FILE)?.sha256.toLowerCase() ?? '',
    protomapsBasemapsVersion: versionOf('@protomaps/basemaps'),
    rendererVersion: versionOf('maplibre-gl'),
    pmtilesVersion: versionOf('pmtiles'),
  };
}

/** Records what a workspace shows in this view, and which basemap will be drawn under it. */
export function buildLockedMapExportPayload(
  { case: given, mapItems, mapState }: MapSheet,
  lockedView: LockedMapView,
): IncidentMapScene {
  style ??= readStyle();
  const { caseNo, title, classificationCode } = given;
  const { id: providerId, transport, mapSetId, attributionText, copyrightUrl } = MAP_VECTOR_PROVIDER;
  // Without a shown plan, the empty value goes into the scene as it is.
  const plan = shownPlanOf(mapState);
  return {
    version: 3,
    captureGeometryVersion: 2,
    captureGeometry: captureGeometry(lockedView),
    case: { caseNo, title, classificationCode },
    lockedView,
    generatedAt: isoNow(),
    coordinateReferenceSystem: 'EPSG:3857',
    source: {
      providerId,
      transport,
      mapSetId,
      datasetId: selectMapDataset(lockedView).id,
      attributionText,
      copyrightUrl,
    },
    style,
    buildingPlan: plan && scenePlan(withAlignment(plan, mapState)),
    items: mapItems,
  };
}

/**
 * The id goes on as revisionId, while caseId, workspaceId, predecessorId and sourceRelativePath
 * stay out of the scene. The rest is copied whole, so a field added to MapPlanRevision lands in
 * the scenes too unless it is named here.
 */
const scenePlan = ({
  id: revisionId,
  caseId,
  workspaceId,
  predecessorId,
  sourceRelativePath,
  ...plan
}: MapPlanRevision): SceneBuildingPlan => ({ revisionId, ...plan });
