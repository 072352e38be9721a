/** The maps that a package holds: every locked one, with all that its case keeps of it. */
import { basename } from 'node:path';
import type { QelDb } from '../../../db/qel-db.ts';
import type { MapArtifact, MapPlanRevision } from '../../../shared/cases/map-records.ts';
import { type IncidentMapWorkspaces, NO_MAP_WORKSPACES } from '../../../shared/packages/manifest.ts';
import type { RetainedArea, RetainedFile } from '../../outputs/originals/package-retained-originals.ts';
import { resolveMapFile } from '../map-file-path.ts';
import { type MapSheet, readMapSheet } from '../map-sheet.ts';

export interface ExportedMap extends MapSheet {
  /** The place among all map workspaces of the case, from 1. */
  readonly number: number;
  /** The picture of the lock. */
  readonly current: MapArtifact;
  /** The pictures of earlier locks, oldest first. */
  readonly earlier: readonly MapArtifact[];
}

export interface ExportedMaps {
  readonly maps: readonly ExportedMap[];
  readonly summary: IncidentMapWorkspaces;
}

/** Without maps, a package names none: the names may say what its recipient isn't to know. */
export function collectIncidentMapWorkspaceExports(
  db: QelDb,
  caseId: number,
  isWanted: boolean,
): ExportedMaps {
  if (!isWanted) return { maps: [], summary: NO_MAP_WORKSPACES };
  const maps: ExportedMap[] = [];
  const included: IncidentMapWorkspaces['included'][number][] = [];
  const excluded: IncidentMapWorkspaces['excluded'][number][] = [];
  for (const [index, { id: workspaceId, name }] of db.listMapWorkspaces(caseId).entries()) {
    const sheet = readMapSheet(db, caseId, workspaceId);
    const { mapItems, mapState } = sheet;
    const [mapItemCount, planRevisionCount] = [mapItems.length, mapState.planRevisions.length];
    const described = { workspaceId, name, mapItemCount, planRevisionCount };
    const current = mapState.currentArtifact;
    if (!mapItemCount && !planRevisionCount) excluded.push({ ...described, reason: 'empty' });
    else if (!current) excluded.push({ ...described, reason: 'unlocked' });
    else {
      const earlier = db.listMapArtifacts(caseId, workspaceId).filter(({ id }) => id !== current.id);
      included.push(described);
      maps.push({ ...sheet, number: index + 1, current, earlier });
    }
  }
  return { maps, summary: { included, excluded } };
}

/** The first revision of each image. The revisions of a plan share one. */
export function uniquePlanSourceRevisions({ mapState }: MapSheet): readonly MapPlanRevision[] {
  const known = new Set<string>();
  return mapState.planRevisions.filter(({ sourceRelativePath }) => {
    const key = sourceRelativePath.toLowerCase();
    const isFirst = !known.has(key);
    known.add(key);
    return isFirst;
  });
}

interface Scope {
  readonly db: QelDb;
  readonly caseId: number;
  readonly dataRoot: string;
}

/** Returns where the original lies. */
export const sourceOfSnapshot = (dataRoot: string, { pngRelativePath }: MapArtifact): string =>
  resolveMapFile(dataRoot, 'map-snapshots', pngRelativePath);
export const sourceOfPlan = (dataRoot: string, { sourceRelativePath }: MapPlanRevision): string =>
  resolveMapFile(dataRoot, 'map-plans', sourceRelativePath);

/** The picture of a locked map, as a package retains it. */
export const retainedSnapshot = (dataRoot: string, artifact: MapArtifact): RetainedFile => ({
  artifactId: `map:${artifact.id}`,
  role: 'map_snapshot',
  sourcePath: sourceOfSnapshot(dataRoot, artifact),
  hash: artifact.pngSha256,
  originalName: basename(artifact.pngRelativePath),
});

export const retainMaps = (
  { db, caseId, dataRoot }: Scope,
  isWanted: boolean,
): RetainedArea<ExportedMaps> => ({
  readRecords: () => collectIncidentMapWorkspaceExports(db, caseId, isWanted),
  listFiles: ({ maps }) =>
    maps.flatMap((map) => [
      ...[map.current, ...map.earlier].map((artifact) => retainedSnapshot(dataRoot, artifact)),
      ...uniquePlanSourceRevisions(map).map((plan) => retainedPlan(dataRoot, plan)),
    ]),
  // A map keeps its pictures when it is unlocked or locked anew.
  listKept: () =>
    (isWanted ? db.listMapWorkspaces(caseId) : []).flatMap(({ id }) => [
      ...db.listMapArtifacts(caseId, id).map((artifact) => retainedSnapshot(dataRoot, artifact)),
      ...db.getMapState(caseId, id).planRevisions.map((plan) => retainedPlan(dataRoot, plan)),
    ]),
});

const retainedPlan = (dataRoot: string, plan: MapPlanRevision): RetainedFile => ({
  artifactId: `map-plan:${plan.id}`,
  role: 'map_plan',
  sourcePath: sourceOfPlan(dataRoot, plan),
  hash: plan.sourceSha256,
  originalName: plan.sourceOriginalName,
});
