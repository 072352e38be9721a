/*
 * Gives every map clip the package paths of its locked picture and scene, and writes those files
 * only if the package lacks them. A clip is looked up first among the maps handled earlier in this
 * export, then among the entries of the maps' own part, and only then are files added to the
 * session's folder. The maps' part must therefore have run before.
 */
import type { ReconEntry } from '../../../../shared/packages/manifest.ts';
import { toStorableName } from '../../../../utils/storage/managed-names.ts';
import { fitPackageEntryName, packageReserve } from '../../../outputs/entries/package-names.ts';
import type { VerifiedReconMapClip } from '../../../recon/map-clips.ts';
import type { PackagedMapFiles } from '../../../recon/session-metadata.ts';
import type { PackageBuild } from '../export-state.ts';

const FOLDER = 'Map Clips';
const SCENE_END = '_Scene';
const SCENE_SUFFIX = `${SCENE_END}.json`;

/**
 * The ending is added after the name has been made storable, so it stays exactly as the code below
 * expects it. Artifact 'A1' in workspace 'Yard' gives 'A1_Yard_Scene.json'.
 */
const sceneNameOf = ({ mapArtifactId, workspaceName }: VerifiedReconMapClip): string =>
  toStorableName(`${mapArtifactId}_${workspaceName}`, 'Incident_Map_Artifact') + SCENE_SUFFIX;

/** The room that the deepest of these files needs in the session's folder. */
export const mapClipReserve = (clip: VerifiedReconMapClip): number =>
  packageReserve(FOLDER, { file: sceneNameOf(clip) });

/**
 * Puts each locked map into the package once, however many clips and sessions show it. What the maps' own part of the
 * package holds already isn't copied again; of earlier locks, that is the picture alone.
 */
export function createMapClipFiles(build: PackageBuild) {
  const { payload, contents } = build;
  // Lives as long as the function returned below. All sessions have to share that one function, or
  // each would pack its maps again.
  const packaged = new Map<string, PackagedMapFiles>();

  function findInMaps(artifactId: string): Partial<PackagedMapFiles> {
    const found: { imagePath?: string; scenePath?: string } = {};
    // Entries without an artifact ID, such as building plans, are passed over. Whatever isn't a
    // scene counts as the picture, and so the picture of an earlier lock is found as well.
    for (const entry of contents.mapEntries) {
      if (!('artifactId' in entry) || entry.artifactId !== artifactId) continue;
      found[entry.type === 'incident_map_scene' ? 'scenePath' : 'imagePath'] = entry.relativePath;
    }
    return found;
  }

  async function add(clip: VerifiedReconMapClip, sessionFolder: string): Promise<PackagedMapFiles> {
    const { artifact, snapshot, workspaceName } = clip;
    const { id: artifactId, workspaceId, createdAt: lockedAt, scene } = artifact;
    const label = `Timeline Reconstruction map artifact ${artifactId}`;
    const directory = `${sessionFolder}/${FOLDER}`;
    // The scene's name is the longer of the two, so it is the one fitted to the room. The
    // picture's name is made from the result: 'A1_Yard_Scene.json' becomes 'A1_Yard.png'. Keeping
    // the end matters, because the replacement finds nothing if '_Scene' has been cut off.
    const sceneName = fitPackageEntryName({ directory, name: sceneNameOf(clip), keepEnd: SCENE_END });
    const record = (type: ReconEntry['type'], entry: Omit<ReconEntry, 'type'>) =>
      contents.reconEntries.push({ type, artifactId, ...entry });

    // Picture and scene are looked at separately. For an earlier lock the picture is found but no
    // scene, so just the scene is written here and the clip refers to files in two folders.
    let { imagePath, scenePath } = findInMaps(artifactId);
    if (!imagePath) {
      imagePath = payload.claimFile(directory, sceneName.replace(SCENE_SUFFIX, '.png'));
      const copy = { source: snapshot.filePath, relativePath: imagePath, label };
      const { entry, integrity } = await payload.copyOriginal(copy);
      record('recon_map_artifact_image', { ...entry, integrity });
    }
    if (!scenePath) {
      scenePath = payload.claimFile(directory, sceneName);
      const content = {
        formatVersion: 1,
        artifactId,
        workspaceId,
        workspaceName,
        pngSha256: snapshot.sha256,
        lockedAt,
        scene,
      };
      const text = `${JSON.stringify(content, null, 2)}\n`;
      record('recon_map_artifact_scene', await payload.write(scenePath, text, `${label} scene`));
    }
    return { imagePath, scenePath };
  }

  return async (clip: VerifiedReconMapClip, sessionFolder: string): Promise<PackagedMapFiles> => {
    // The result is stored only after the files are done, so calls have to be awaited one after
    // another. Two at once for the same map would both find nothing and both add it.
    const files = packaged.get(clip.mapArtifactId) ?? (await add(clip, sessionFolder));
    packaged.set(clip.mapArtifactId, files);
    return files;
  };
}
