/** Locked maps on a timeline. A clip keeps the map that it was made from, also when the workspace is unlocked or locked anew. */
import { readFile } from 'node:fs/promises';
import type { QelDb } from '../../db/qel-db.ts';
import type { MapArtifact, MapItem, MapWorkspace } from '../../shared/cases/map-records.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import type { SceneBuildingPlan } from '../../shared/maps/incident-map-scene.ts';
import { buildMotionTracks, getSceneDurationMs } from '../../shared/maps/motion.ts';
import type {
  ReconMapArtifactCandidate,
  ReconMapClipAdded,
  ReconMapClipScene,
} from '../../shared/recon/recon-answers.ts';
import type { ReconMapClip } from '../../shared/recon/recon-records.ts';
import { isId, isRecord, readList } from '../../shared/values/read.ts';
import type { Shell } from '../../shell/shell.ts';
import { makeImageThumbnail } from '../maps/decode-image.ts';
import {
  assertRetainedGeometrySupported,
  type VerifiedMapSnapshot,
  verifyMapSnapshotArtifact,
} from '../maps/lock/map-snapshot.ts';
import { verifyMapPlanArtifact } from '../maps/plan-source.ts';
import type { ReconAuthority } from './recon-originals.ts';

type Scene = Readonly<Record<string, unknown>>;

const MAX_THUMBNAIL_WIDTH = 260;
const UNNAMED = 'Incident Map';

/**
 * Used for the active plan of a workspace and for the plan inside a locked scene. Any view mode
 * other than interior counts as an overlay.
 */
export const sceneTypeOf = (plan: Pick<SceneBuildingPlan, 'viewMode'> | null): string => {
  if (!plan) return 'Geographic map';
  return plan.viewMode === 'interior' ? 'Interior plan' : 'Geographic overlay';
};

/**
 * Checks only that the plan is a record. The cast promises more than that, so callers must allow
 * for absent fields, as readPlan does with revisionId.
 */
const planOf = ({ buildingPlan }: Scene): SceneBuildingPlan | null =>
  isRecord(buildingPlan) ? (buildingPlan as unknown as SceneBuildingPlan) : null;

/** What a locked map plays. Without a moving marker, its length is 0. */
function summarizeScene(scene: Scene) {
  // Entries that aren't records are dropped before the tracks are built, since the scene comes
  // from storage without a checked type.
  const tracks = buildMotionTracks(readList(scene.items).filter(isRecord) as unknown as MapItem[]);
  const durationMs = getSceneDurationMs(tracks);
  return {
    movingMarkerCount: tracks.length,
    durationMs: isId(durationMs) ? durationMs : 0,
    sceneType: sceneTypeOf(planOf(scene)),
  };
}

/**
 * Stricter than the check of the picture alone: a map whose geometry can't be supported is refused
 * too. Listing, adding and playing go through here, so that they agree on what is playable.
 */
async function verifyPlayableMap(dataDir: string, artifact: MapArtifact): Promise<VerifiedMapSnapshot> {
  const snapshot = await verifyMapSnapshotArtifact(dataDir, artifact);
  assertRetainedGeometrySupported(snapshot);
  return snapshot;
}

/** Every map workspace of the session's case, and why its map can't join the timeline, if so. */
export async function listReconMapArtifactCandidates(
  db: QelDb,
  dataDir: string,
  sessionId: number,
  shell: Pick<Shell, 'openPicturePage'>,
): Promise<ReconMapArtifactCandidate[]> {
  const caseId = db.getReconSession(sessionId)?.caseId;
  if (!caseId) throw new Error('Reconstruction session not found.');

  async function describe({ id, name }: MapWorkspace): Promise<ReconMapArtifactCandidate> {
    // TypeScript doesn't carry the check of caseId above into a function declaration, hence the
    // cast.
    const { locked, currentArtifact: artifact, activePlan } = db.getMapState(caseId as number, id);
    // Starts as a refused entry. Each return below lays more over it: the summary replaces the
    // marker count, the length and the scene type, which until then is that of the active plan,
    // not of the locked map.
    const candidate = {
      workspaceId: id,
      workspaceName: name,
      locked,
      mapArtifactId: artifact?.id ?? null,
      lockedAt: artifact?.createdAt ?? null,
      thumbnailDataUri: '',
      movingMarkerCount: 0,
      durationMs: 0,
      sceneType: sceneTypeOf(activePlan),
      enabled: false,
      reason: '',
    };
    if (!locked || !artifact) {
      return { ...candidate, reason: 'Lock this Incident Map workspace before adding it.' };
    }
    const { scene } = artifact;
    if (!isRecord(scene)) return { ...candidate, reason: 'The retained Incident Map scene is invalid.' };
    const summary = summarizeScene(scene);
    // Asked before the picture is verified, so a map without motion costs no reading of files.
    if (!summary.durationMs) {
      const reason = 'Add a moving marker and lock the workspace first.';
      return { ...candidate, ...summary, reason };
    }
    try {
      // An error in here disables this one entry. If it escaped, Promise.all below would reject
      // and the page would get no list at all.
      const { filePath } = await verifyPlayableMap(dataDir, artifact);
      const thumbnailDataUri = await makeImageThumbnail(shell, await readFile(filePath), MAX_THUMBNAIL_WIDTH);
      return { ...candidate, ...summary, thumbnailDataUri, enabled: true };
    } catch (error) {
      // Only unsupported geometry is explained in its own words. Other failures share one general
      // text, while adding the same map throws the original error.
      const reason =
        codeOf(error) === 'QEL_MAP_GEOMETRY_UNSUPPORTED'
          ? messageOf(error)
          : 'The retained Incident Map artifact failed verification.';
      return { ...candidate, ...summary, reason };
    }
  }
  return Promise.all(db.listMapWorkspaces(caseId).map(describe));
}

/** Returns the map with its length and its name, or throws the reason why it can't join a timeline of the case. */
function loadEligibleMapArtifact(db: QelDb, caseId: number, mapArtifactId: string) {
  const artifact = db.getMapArtifact(mapArtifactId);
  if (!artifact) throw new Error('Incident Map artifact not found.');
  if (artifact.caseId !== caseId) {
    throw new Error('Incident Map artifact must belong to the same case as the reconstruction session.');
  }
  // Being locked isn't enough, the map must also be the current one. If a workspace is locked as
  // A, unlocked and locked again as B, A is refused here, though clips made from A earlier can
  // still be played.
  const { locked, currentArtifact } = db.getMapState(caseId, artifact.workspaceId);
  if (!locked || currentArtifact?.id !== artifact.id) {
    throw new Error('Lock this Incident Map workspace before adding its current artifact to Timeline Recon.');
  }
  const { durationMs } = summarizeScene(sceneOf(artifact));
  if (!durationMs) throw new Error('Incident Map artifact does not contain playable motion.');
  // The name is copied into the clip as its label. A name of nothing but spaces gives way to the
  // general one.
  const label = db.requireMapWorkspace(caseId, artifact.workspaceId).name.trim() || UNNAMED;
  return { artifact, durationMs, label };
}

/**
 * Unlike the list of candidates, which turns a broken scene into a reason, the callers of this
 * function can't go on without one.
 */
function sceneOf({ scene }: MapArtifact): Scene {
  if (!isRecord(scene)) throw new Error('Incident Map artifact scene is invalid.');
  return scene;
}

/** Adds a locked map to the session, without a place on the timeline yet. */
export async function addReconMapClip(
  { db, dataDir, caseId, revalidate, assertCurrent }: ReconAuthority,
  sessionId: number,
  mapArtifactId: string,
): Promise<ReconMapClipAdded> {
  // The first load refuses an unsuitable map before the slower verification, and gives it the
  // artifact to verify.
  await verifyPlayableMap(dataDir, loadEligibleMapArtifact(db, caseId, mapArtifactId).artifact);
  await revalidate();
  // The workspace may have been unlocked meanwhile.
  const { durationMs, label } = loadEligibleMapArtifact(db, caseId, mapArtifactId);
  // Nothing is awaited between the second load and this line, so the workspace can't change in
  // this process in between. Length and label come from that second load, and assertCurrent has
  // the last word before the row is written.
  const id = db.addReconMapClip(sessionId, { mapArtifactId, durationMs, label }, assertCurrent().actor);
  return { ok: true, id, clips: db.listReconMapClips(sessionId) };
}

/**
 * Finds the map by the id that the clip keeps and doesn't ask whether its workspace is locked,
 * which is why a clip outlives an unlock. The case is compared again. A missing session gives
 * undefined, matches no case and ends in the same error.
 */
function loadReconMapClipArtifact(db: QelDb, { sessionId, mapArtifactId }: ReconMapClip): MapArtifact {
  const artifact = db.getMapArtifact(mapArtifactId);
  if (!artifact || artifact.caseId !== db.getReconSession(sessionId)?.caseId) {
    throw new Error('Timeline Recon map clip not found.');
  }
  // Called only for its error: a clip whose scene isn't a record stops here, before any file is
  // verified.
  sceneOf(artifact);
  return artifact;
}

/** What the page needs to play a map clip, checked against what was locked. */
export async function readReconMapClipScene(
  db: QelDb,
  dataDir: string,
  mapClipId: number,
): Promise<ReconMapClipScene> {
  const clip = db.getReconMapClip(mapClipId);
  if (!clip) throw new Error('Timeline Recon map clip not found.');
  const artifact = loadReconMapClipArtifact(db, clip);
  // The hash that goes to the page is the one that the verification returned.
  const { sha256 } = await verifyPlayableMap(dataDir, artifact);
  return {
    mapClipId,
    mapArtifactId: artifact.id,
    mapArtifactSha256: sha256,
    scene: artifact.scene,
    planDataUri: await readPlan(db, dataDir, artifact),
  };
}

/**
 * What the locked scene and the stored revision must both say about the plan's source file.
 */
const PLAN_FACTS = [
  'sourceSha256',
  'sourceMime',
  'sourceSizeBytes',
  'sourceWidthPx',
  'sourceHeightPx',
] as const;

async function readPlan(db: QelDb, dataDir: string, artifact: MapArtifact): Promise<string> {
  const plan = planOf(sceneOf(artifact));
  // A map without a plan, or whose plan names no revision, is no error. The page gets an empty
  // text instead of a picture.
  if (!plan?.revisionId) return '';
  const { caseId, workspaceId } = artifact;
  const revision = db.listMapPlanRevisions(caseId, workspaceId).find(({ id }) => id === plan.revisionId);
  if (!revision) throw new Error('The retained Incident Map building plan is unavailable.');
  // The revision is found by its id alone, so its facts are compared with those in the locked
  // scene. Only then is its file verified and read, which ties the bytes sent to the plan that was
  // locked.
  if (PLAN_FACTS.some((fact) => plan[fact] !== revision[fact])) {
    throw new Error('The retained Incident Map building plan metadata does not match its source revision.');
  }
  const { mime, bytes } = await verifyMapPlanArtifact(dataDir, revision);
  return `data:${mime};base64,${bytes.toString('base64')}`;
}

/** A map clip with its map, whose picture has just been checked. */
export interface VerifiedReconMapClip extends ReconMapClip {
  readonly workspaceName: string;
  readonly artifact: MapArtifact;
  readonly snapshot: VerifiedMapSnapshot;
}

/** All map clips of a session, for outputs. Throws if the picture of any has changed. */
export function collectVerifiedReconMapClips(
  db: QelDb,
  dataDir: string,
  sessionId: number,
): Promise<VerifiedReconMapClip[]> {
  return Promise.all(
    db.listReconMapClips(sessionId).map(async (clip) => {
      // One clip that fails rejects the whole collection, so an output is never built from the
      // remaining ones.
      const artifact = loadReconMapClipArtifact(db, clip);
      const workspace = db.listMapWorkspaces(artifact.caseId).find(({ id }) => id === artifact.workspaceId);
      // Checks the picture only. Whether the geometry can be played matters for adding and
      // playing, not here.
      const snapshot = await verifyMapSnapshotArtifact(dataDir, artifact);
      // The present name of the workspace comes first, so a renamed one appears under its new
      // name. The label from the time of adding serves if the workspace isn't found or has no
      // name.
      return { ...clip, workspaceName: workspace?.name || clip.label || UNNAMED, artifact, snapshot };
    }),
  );
}
