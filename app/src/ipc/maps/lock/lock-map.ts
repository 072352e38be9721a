/*
 * Locks a map workspace: reads its sheet, draws it in a page, checks the picture and publishes it
 * together with the scene it shows. One guard, widened by a check that the case is still mutable
 * and the sheet unchanged, runs through all steps up to the recording. The picture is first
 * written to a staging folder, which is removed whether the lock succeeds or fails.
 */
import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { join, relative } from 'node:path';
import { captureHtmlSnapshot } from '../../../maps/capture-map.ts';
import { isMapFailure } from '../../../maps/map-page.ts';
import type { HostMaps } from '../../../maps/open-maps.ts';
import type { MapState } from '../../../shared/cases/map-records.ts';
import { messageOf, QelError } from '../../../shared/errors.ts';
import { planAtZoom, planOnScreen, shownPlanOf } from '../../../shared/maps/building-plan.ts';
import type { LockedMapView } from '../../../shared/maps/locked-view.ts';
import { createMapFrame } from '../../../shared/maps/map-frame.ts';
import { inspectRetainedGeometry } from '../../../shared/maps/retained-geometry.ts';
import { stableJson } from '../../../shared/values/stable-json.ts';
import { getIntegrityStaging, type PickedPath, takeInOriginal } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import {
  buildManagedMapSnapshotCaseDirectory,
  ensureManagedDirectory,
} from '../../../utils/storage/managed-storage.ts';
import type { ExportGuard } from '../../outputs/export-guard.ts';
import { type MapSheet, readSheetToLock, watchMapSheet } from '../map-sheet.ts';
import { verifyMapPlanArtifact } from '../plan-source.ts';
import { buildLockedMapHtml } from './locked-map-page.ts';
import { buildLockedMapExportPayload } from './locked-scene.ts';
import { readPngDimensions } from './map-snapshot.ts';

interface LockRequest {
  readonly caseId: number;
  readonly workspaceId: string;
  readonly view: LockedMapView;
  /** The `SeenMap` on which the user has decided. */
  readonly expected?: unknown;
}

type Maps = Pick<HostMaps, 'openMapPage'>;

const MAX_SNAPSHOT_BYTES = 64 * 1024 * 1024;
/** In device pixels. */
const MAX_CAPTURE_SIDE = 8192;
/**
 * The side alone is no sufficient limit: a square of 8192 would have 64 Mi pixels, far more than
 * the 24 Mi allowed here.
 */
const MAX_CAPTURE_PIXELS = 24 * 1024 * 1024;
const MAX_SCALE = 6;

/**
 * Locks a workspace with a picture of what it shows. The picture comes in like every original: copied, hashed, read back
 * and recorded with the lock in one step. Any change of the map in the meantime refuses the lock.
 */
export async function lockMap(
  guard: ExportGuard,
  { caseId, workspaceId, view, expected }: LockRequest,
  maps: Maps,
): Promise<MapState> {
  const { db, dataDir, signal } = guard;
  const { sheet, assertUnchanged } = watchMapSheet(db, caseId, workspaceId, {
    read: readSheetToLock,
    changed: mapChangedDuringLock,
  });
  // The widened guard must be used from here on. With the plain one, a change made while the
  // picture is drawn would go unnoticed.
  const unchanged = guard.withCheck(() => {
    db.assertCaseMutable(caseId);
    assertUnchanged();
  });
  unchanged.assertCurrent();
  // Without an expected state this comparison is skipped, and only changes made from now on refuse
  // the lock.
  if (expected) db.assertMapSeen(caseId, workspaceId, expected);
  if (!sheet.mapItems.length && !sheet.mapState.planRevisions.length) {
    throw new Error('Add a map item or building plan before locking this Incident Map workspace.');
  }
  const plan = shownPlanOf(sheet.mapState);
  // The plan's file is checked against its record, and the very bytes that were checked are handed
  // to the drawing.
  const planImage = plan && (await verifyMapPlanArtifact(dataDir, plan)).bytes;
  // Checking the plan has taken time, so the guard is asked again before the costly drawing
  // begins.
  await unchanged.revalidate();

  const scene = buildLockedMapExportPayload(sheet, view);
  // The same id names the file, the artifact's row and the receipt.
  const id = randomUUID();
  const staging = await getIntegrityStaging().begin({ estimatedBytes: MAX_SNAPSHOT_BYTES, signal });
  try {
    const { width, height } = view;
    // As an async function it turns errors thrown while the page is built into rejections, so they
    // too pass through explainFailure.
    const takePicture = async () =>
      captureHtmlSnapshot(maps.openMapPage, {
        html: buildLockedMapHtml(scene, sheet.mapWorkspace.name),
        planImage: planImage ?? undefined,
        width,
        height,
        scale: getPlanCaptureScale(sheet, view),
        path: join(staging.directory, 'snapshot.png'),
        signal,
      });
    const picture = await takePicture().catch(explainFailure);
    // The picture's real size is read from its header and held against the scene, since a picture
    // of another size would not fit the recorded geometry.
    const { supported, reason } = inspectRetainedGeometry(scene, await readPngDimensions(picture));
    if (!supported) throw new Error(reason);
    if (statSync(picture).size > MAX_SNAPSHOT_BYTES) {
      throw new QelError(
        'QEL_MAP_ARTIFACT_TOO_LARGE',
        'The new map image exceeds the supported publication size.',
      );
    }
    // The await matters: without it, finally would remove the staging folder while the picture is
    // still being copied from it.
    return await retain(picture);
  } finally {
    // A failed cleanup is only logged, so it neither undoes a finished lock nor hides the error
    // that ended it.
    await staging.cleanup().catch((error: unknown) => {
      logFor('maps').warn("A locked map's temporary picture could not be removed.", {
        error: messageOf(error),
      });
    });
  }

  async function retain(picture: PickedPath): Promise<MapState> {
    const folder = ensureManagedDirectory(buildManagedMapSnapshotCaseDirectory(dataDir, caseId));
    const sceneJson = stableJson(scene); // Takes longer than the transaction, in which nobody else can write.
    const outcome = await takeInOriginal({
      ...unchanged,
      kind: 'map-snapshot',
      caseId,
      source: { path: picture },
      finalPath: join(folder, `${id}.png`),
      // The scene's own time serves as the time of creation, so row and scene agree. The actor is
      // asked for at the moment of recording.
      register: ({ path, sha256, sizeBytes }) =>
        db.publishMapSnapshot(caseId, {
          artifact: {
            id,
            sceneJson,
            pngRelativePath: relative(dataDir, path).replaceAll('\\', '/'),
            pngSha256: sha256,
            pngSizeBytes: sizeBytes,
            createdAt: scene.generatedAt,
          },
          view,
          workspaceId: sheet.mapWorkspace.id,
          actor: unchanged.assertCurrent().actor,
        }),
      receiptId: () => `map-snapshot:${id}`,
    });
    if (outcome.status === 'registered') return outcome.result;
    throw outcome.error;
  }
}

/** Device pixels for each layout pixel: as many as a building plan has, so that its texts stay readable. */
export function getPlanCaptureScale({ mapState }: Pick<MapSheet, 'mapState'>, view: LockedMapView): number {
  const plan = planAtZoom(shownPlanOf(mapState), view.zoom);
  if (!plan) return 1;
  // The smallest limit wins. For a view of 1000 by 500 and a plan 4000 pixels wide that covers
  // 1500 on screen, the plan gives 2.67, the side 8.19 and the area 7.09; 2.67 rounds down to
  // 2.625.
  const scale = Math.min(
    plan.sourceWidthPx / planOnScreen(plan, createMapFrame(view, view)).width,
    MAX_SCALE,
    MAX_CAPTURE_SIDE / Math.max(view.width, view.height),
    Math.sqrt(MAX_CAPTURE_PIXELS / (view.width * view.height)),
  );
  // Rounding down keeps the limits, while the lower bound of 1 keeps a coarse plan from making the
  // rest of the map coarser than the layout.
  return Math.max(1, Math.floor(scale * 8) / 8); // In eighths, the picture can be taken in strips.
}

const mapChangedDuringLock = () =>
  new QelError(
    'QEL_MAP_LOCK_CONFLICT',
    'Incident Map changed before the retained snapshot could be published.',
  );

/** Without a usable basemap the user can still lock: on plain ground, once no map data is configured. */
function explainFailure(cause: unknown): never {
  // Other errors, such as a cancellation, go on unchanged, so callers still see their own code and
  // message.
  if (!isMapFailure(cause)) throw cause;
  throw new QelError(
    'QEL_MAP_RENDER_ERROR',
    'The map under the items could not be drawn, so the Incident Map was not locked. Check the connection to the map service or the installed offline map, and try again.',
    { cause },
  );
}
