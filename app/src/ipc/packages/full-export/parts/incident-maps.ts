/*
 * Packs each locked map in two stages: first its files, then a PDF of its notes. Every file that
 * is copied or written leaves an entry in the shared list of map entries. The reconstructions
 * search that list by artifact ID to refer to pictures already packed, so this part has to run
 * before them. The PDF is printed from a temporary copy of the locked picture, whose hash is
 * compared with the one recorded for the lock before the PDF is written.
 */
import { join } from 'node:path';
import type { MapArtifact, MapPlanRevision } from '../../../../shared/cases/map-records.ts';
import { withAlignment } from '../../../../shared/maps/building-plan.ts';
import { inspectRetainedGeometry } from '../../../../shared/maps/retained-geometry.ts';
import type { MapEntry, MapSnapshotEntry } from '../../../../shared/packages/manifest.ts';
import { isRecord } from '../../../../shared/values/read.ts';
import { hashFileWithWorker, removeFile } from '../../../../utils/files/index.ts';
import { logFor } from '../../../../utils/rolling-log.ts';
import { readPngDimensions } from '../../../maps/lock/map-snapshot.ts';
import { printMapNotes } from '../../../maps/notes/map-notes.ts';
import { type ExportedMap, sourceOfPlan, sourceOfSnapshot } from '../../../maps/package/exported-maps.ts';
import {
  buildIncidentMapPackageNames,
  CALIBRATIONS,
  type MapPackageNames,
} from '../../../maps/package/map-names.ts';
import { failDocument } from '../documents.ts';
import type { PackageBuild, PackagePart } from '../export-state.ts';

/** Every locked map: its picture and what that shows, the pictures of earlier locks, the building plans, and the notes. */
export const incidentMaps: PackagePart = {
  originalsToCopy: ({ retained }) => retained.files.maps.map(({ sourcePath }) => sourcePath),

  async add(build) {
    // No request flag is read here: the list of retained maps alone decides, and an empty one
    // makes this part do nothing.
    const { maps } = build.retained.records.maps;
    for (const [index, map] of maps.entries()) {
      const names = buildIncidentMapPackageNames(map);
      const { name } = map.mapWorkspace;
      const place = `${index + 1} of ${maps.length}`;
      build.emitProgress(`Verifying Incident Map ${place}`);
      // The files and the PDF have handlers of their own, so that a failure names the stage it
      // came from. The PDF isn't begun if the files have failed.
      await addFiles(build, map, names).catch(
        failDocument(`Incident Map ${name}`, 'Map snapshot export failed.'),
      );
      build.emitProgress(`Rendering Incident Map report ${place}`);
      await addNotes(build, map, names).catch(
        failDocument(`Incident Map PDF ${name}`, 'Map notes PDF export failed.'),
      );
    }
  },
};

const labelOf = ({ mapWorkspace }: ExportedMap) => `Retained Incident Map snapshot for ${mapWorkspace.name}`;

const workspaceOf = ({ mapWorkspace: { id, name } }: ExportedMap) => ({
  workspaceId: id,
  workspaceName: name,
});

/**
 * Adds everything for one map but the PDF. An entry is pushed only once its file has been copied
 * or written, so the list doesn't name a file whose copying failed.
 */
async function addFiles(build: PackageBuild, map: ExportedMap, names: MapPackageNames): Promise<void> {
  const { payload, contents, guard } = build;
  const workspace = workspaceOf(map);
  const add = (entry: MapEntry) => contents.mapEntries.push(entry);
  const copy = async (source: string, directory: string, name: string, label: string) =>
    (await payload.copyOriginal({ source, relativePath: payload.claimFile(directory, name), label })).entry;
  const write = (directory: string, name: string, record: object, label: string) =>
    payload.write(payload.claimFile(directory, name), `${JSON.stringify(record, null, 2)}\n`, label);
  // The artifact ID is what ties a packed picture or scene to its lock: the reconstructions look
  // for it among the map entries. Entries for building plans are made without this helper, as they
  // belong to the workspace and not to one lock.
  const lockOf = (type: MapSnapshotEntry['type'], { id: artifactId, lockSequence }: MapArtifact) => ({
    ...workspace,
    type,
    artifactId,
    lockSequence,
  });

  const { current, mapState } = map;
  const image = await copy(sourceOfSnapshot(guard.dataDir, current), names.folder, names.image, labelOf(map));
  add({ ...lockOf('incident_map_image', current), ...image });
  const scene = await write(names.folder, names.scene, sceneRecord(map), 'Incident Map scene');
  add({ ...lockOf('incident_map_scene', current), ...scene });

  for (const { artifact, directory, name } of names.history) {
    // The lock number is padded to four digits, so lock 7 is labelled 0007, while a longer number
    // such as 12345 stays whole.
    const label = `Retained Incident Map snapshot ${String(artifact.lockSequence).padStart(4, '0')}`;
    const file = await copy(sourceOfSnapshot(guard.dataDir, artifact), directory, name, label);
    add({ ...lockOf('incident_map_history_image', artifact), ...file });
  }

  for (const { plan, directory, name } of names.plans) {
    const { planId, sourceMime, sourceWidthPx, sourceHeightPx } = plan;
    const label = `Building plan source ${plan.name}`;
    const file = await copy(sourceOfPlan(guard.dataDir, plan), directory, name, label);
    const facts = { planId, sourceMime, sourceWidthPx, sourceHeightPx };
    add({ ...workspace, type: 'incident_map_plan_source', ...file, ...facts });
  }
  // Without plan revisions there is nothing to calibrate and the function ends here. A step that
  // concerns every map has to stand above this line.
  if (!mapState.planRevisions.length) return;
  const calibrations = await write(
    `${names.folder}/Building Plans`,
    CALIBRATIONS,
    calibrationRecord(map),
    'Building plan calibrations',
  );
  add({ ...workspace, type: 'incident_map_plan_calibration', ...calibrations });
}

/**
 * Gives the scene as it was locked, with the hash of its picture, so that a reader of the JSON can
 * tell which picture it describes. A scene that isn't a record stops the map's export; by then the
 * current picture has already been copied.
 */
function sceneRecord({ mapWorkspace: { id, name }, current }: ExportedMap): object {
  const { scene, lockSequence, pngSha256, createdAt } = current;
  if (!isRecord(scene)) {
    throw new Error(
      'Retained Incident Map scene metadata is unavailable. Relock the workspace before exporting.',
    );
  }
  return {
    formatVersion: 1,
    workspace: { id, name },
    retainedArtifact: { id: current.id, lockSequence, pngSha256, createdAt },
    scene,
  };
}

/**
 * Covers every revision, not just the active one, each with the alignment that the map state gives
 * it. The active ID is null if no plan is active.
 */
const calibrationRecord = ({ mapWorkspace: { id, name }, mapState }: ExportedMap): object => ({
  formatVersion: 1,
  workspace: { id, name },
  activeRevisionId: mapState.activePlan?.id ?? null,
  planViewEnabled: mapState.planViewEnabled,
  revisions: mapState.planRevisions.map((one) => withoutPlace(withAlignment(one, mapState))),
});

/**
 * Takes out the fields that say where the plan is kept in the workspace. All the others pass
 * through, so a field added to the revision later will reach the package unless it is named here
 * too.
 */
const withoutPlace = ({ caseId, workspaceId, sourceRelativePath, ...revision }: MapPlanRevision) => revision;

/**
 * Prints the notes from a temporary picture and claims a place in the package only when the
 * picture has proved unchanged.
 */
async function addNotes(build: PackageBuild, map: ExportedMap, names: MapPackageNames): Promise<void> {
  const { payload, contents, originals, printer, classificationLabel, job, guard } = build;
  const { current } = map;
  // The browser can't load a picture from a long path, as one below the destination may be on Windows.
  const picturePath = join(originals.captures.operation.directory, `incident-map-${map.number}.png`);
  // The copying is inside the try as well, so a copy that breaks off halfway is also cleared away
  // by the finally block.
  try {
    await payload.copyFileAndHash(sourceOfSnapshot(guard.dataDir, current), picturePath);
    // The dimensions are read from the copy that gets printed, so geometry and picture belong
    // together.
    const displayGeometry = inspectRetainedGeometry(current.scene, await readPngDimensions(picturePath));
    // Geometry that isn't supported doesn't fail the export. It is logged with its reason, and the
    // PDF is still printed, without the close-ups.
    if (!displayGeometry.supported) {
      const { reason } = displayGeometry;
      const details = { ...workspaceOf(map), artifactId: current.id, reason };
      logFor('packages').warn('Incident Map PDF close-ups omitted: unsupported capture geometry.', details);
    }
    const pdf = await printMapNotes(printer, {
      sheet: map,
      picturePath,
      displayGeometry,
      classificationLabel,
      generatedAt: build.readAt,
    });
    // The check comes after printing on purpose: a picture that was changed before or during the
    // printing would be in the PDF already. A hash taken only beforehand would miss a change made
    // in between. On a mismatch the PDF is thrown away before a path is claimed or an entry added.
    if ((await hashFileWithWorker(picturePath, job)) !== current.pngSha256) {
      throw new Error(`${labelOf(map)} changed while it was printed.`);
    }
    const path = payload.claimFile(names.folder, names.pdf);
    const entry = await payload.write(path, pdf, `Incident Map PDF for ${map.mapWorkspace.name}`);
    contents.mapEntries.push({ ...workspaceOf(map), type: 'incident_map_pdf', ...entry });
  } finally {
    await removeFile(picturePath);
  }
}
