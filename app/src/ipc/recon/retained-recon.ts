/*
 * Lists the originals of a case's reconstructions for a package, and gives the number of their
 * latest change. listFiles goes through the sessions and turns logs and videos into files by way
 * of locate, which decides whether an original may be taken from where it lies. One original that
 * is refused makes the whole listing fail, so a package can't silently lack it. If the area isn't
 * wanted, the records are null and the list is empty.
 */
import { resolve } from 'node:path';
import type { QelDb } from '../../db/qel-db.ts';
import type { ReconAssetType } from '../../media/recon-file-types.ts';
import type { ReconClip, ReconSource } from '../../shared/recon/recon-records.ts';
import { isInside } from '../../utils/files/index.ts';
import {
  buildManagedReconCaseDirectory,
  isInManagedDataFolder,
} from '../../utils/storage/managed-storage.ts';
import { retainedSnapshot } from '../maps/package/exported-maps.ts';
import type { RetainedArea, RetainedFile } from '../outputs/originals/package-retained-originals.ts';
import { assertLocalReconPath, assertProvable } from './recon-originals.ts';

type Asset = ReconSource | ReconClip;

interface Scope {
  readonly db: QelDb;
  readonly caseId: number;
  readonly dataRoot: string;
  readonly evidenceRoot: string;
}

/** The logs, videos and locked maps of all reconstructions of a case, as a package holds them. */
export function retainRecon(
  { db, caseId, dataRoot, evidenceRoot }: Scope,
  isWanted: boolean,
): RetainedArea<number | null> {
  const caseFolder = buildManagedReconCaseDirectory(dataRoot, caseId);

  function locate(type: ReconAssetType, asset: Asset): string {
    const path = asset.filePath;
    if (!path.trim()) {
      throw new Error('A requested Timeline Reconstruction original has no recorded path.');
    }
    // The order of the checks matters. A file in the folder of this case is accepted at once, one
    // elsewhere in the managed data is refused even if it has a hash, and only what lies outside
    // both goes on to the proof below.
    const sourcePath = resolve(path);
    if (isInside(caseFolder, sourcePath)) return sourcePath;
    if (isInManagedDataFolder(dataRoot, sourcePath)) {
      throw new Error(
        'The Timeline Reconstruction original is in a QEL folder that does not belong to its case.',
      );
    }
    // Outside the case folder, a recorded hash or a place that counts as managed must vouch for
    // the file before its path is checked.
    assertProvable(asset, { caseId, dataDir: dataRoot, evidenceRoot });
    return resolve(assertLocalReconPath(type, path)); // Earlier versions left originals where they were.
  }

  const toFiles = (type: ReconAssetType, assets: readonly Asset[]) =>
    assets.map(
      (asset): RetainedFile => ({
        artifactId: `recon_${type}:${asset.id}`,
        role: `recon_${type}`,
        sourcePath: locate(type, asset),
        hash: asset.fileHash || null,
        originalName: asset.originalName ?? '',
      }),
    );

  const listMaps = (sessionId: number) =>
    db.listReconMapClips(sessionId).flatMap(({ mapArtifactId }) => {
      // A clip whose map artifact no longer exists adds no file and raises no error.
      const artifact = db.getMapArtifact(mapArtifactId);
      return artifact ? [retainedSnapshot(dataRoot, artifact)] : [];
    });

  return {
    // The package reads the reconstructions later, and compares this number then: their events are too many to be kept.
    readRecords: () => (isWanted ? db.getLatestReconChangeId(caseId) : null),
    listFiles: () =>
      (isWanted ? db.listReconSessions(caseId) : []).flatMap(({ id }) => [
        ...toFiles('source', db.listReconSources(id)),
        ...toFiles('clip', db.listReconClips(id)),
        ...listMaps(id),
      ]),
  };
}
