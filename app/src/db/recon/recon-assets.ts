import { win32 } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** A log or a video of any reconstruction, as its row names the file. */
export interface ReconAssetRow {
  readonly assetType: 'source' | 'clip';
  readonly rowId: number;
  readonly sessionId: number;
  readonly caseId: number;
  readonly caseNo: string | null;
  readonly filePath: string;
  /** Blank in some older rows, whose path still ends in it. */
  readonly originalName: string;
  readonly fileSize: number;
  /** As it is stored; blank in some older rows. */
  readonly fileHash: string;
}

/** A file of a backup that has just been put in its place. */
export interface RestoredReconAsset
  extends Pick<ReconAssetRow, 'assetType' | 'rowId' | 'sessionId' | 'caseId'> {
  readonly path: string;
  readonly fileSize: number;
  readonly sha256: string;
  /** `backup-capture`: the row had no hash when it was backed up, so the file's first hash is the backup's. */
  readonly hashOrigin: 'stored' | 'backup-capture';
}

export interface ReconAssets {
  /** Points the rows of a restored database to their files. Throws unless each row is the one that was backed up. */
  rewriteReconPathsForRestore(assets: readonly RestoredReconAsset[]): void;
}

const TABLES = { source: 'recon_sources', clip: 'recon_clips' } as const;

const selectAssets = (assetType: ReconAssetRow['assetType']) => `
  SELECT '${assetType}' AS assetType, asset.id AS rowId, session.id AS sessionId, session.case_id AS caseId, case_no AS caseNo,
    coalesce(asset.file_path, '') AS filePath, coalesce(asset.file_size, 0) AS fileSize,
    coalesce(asset.file_hash, '') AS fileHash, coalesce(asset.original_name, '') AS originalName
  FROM ${TABLES[assetType]} asset JOIN recon_sessions session ON session.id = asset.session_id
  LEFT JOIN cases ON cases.id = session.case_id`;

/** First all logs, then all videos. The connection may be read-only. */
export const listReconAssetRows = (db: Database): ReconAssetRow[] =>
  (['source', 'clip'] as const).flatMap((type) =>
    db.prepare<[], ReconAssetRow>(`${selectAssets(type)} ORDER BY asset.id`).all(),
  );

export function createReconAssets({ db, unaudited, addLog }: CaseUnit): ReconAssets {
  const find = (type: ReconAssetRow['assetType']) =>
    db.prepare<[id: number], ReconAssetRow>(`${selectAssets(type)} WHERE asset.id = ?`);
  const repoint = (type: ReconAssetRow['assetType']) =>
    db.prepare(`
      UPDATE ${TABLES[type]} SET file_path = :path, original_name = nullif(:originalName, '') WHERE id = :rowId`);

  return {
    rewriteReconPathsForRestore(assets) {
      const finders = { source: find('source'), clip: find('clip') };
      const writers = { source: repoint('source'), clip: repoint('clip') };
      unaudited('Only the path changes: the record keeps its original and its hash.', () => {
        for (const asset of assets) {
          const { assetType, rowId, path } = asset;
          const row = finders[assetType].get(rowId);
          if (!row || !isBackedUpAs(row, asset)) {
            throw new Error(
              `Timeline Reconstruction ${assetType} ${rowId} does not match the restored database.`,
            );
          }
          writers[assetType].run({
            path,
            rowId,
            originalName: row.originalName.trim() || recordedName(row, asset),
          });
          if (asset.hashOrigin === 'backup-capture') noteMissingBaseline(asset);
        }
      });
    },
  };

  function noteMissingBaseline({
    assetType,
    rowId,
    sessionId,
    caseId,
    sha256,
    hashOrigin,
  }: RestoredReconAsset) {
    addLog({
      level: 'Audit',
      category: 'Timeline Reconstruction',
      caseId,
      message: 'Timeline Reconstruction restored from verified backup capture; baseline remains unrecorded',
      meta: { assetType, rowId, sessionId, sha256, hashOrigin, baselineStatus: 'unrecorded' },
    });
  }
}

/** Whether the file in a backup is the row's own. */
export function isBackedUpAs(row: ReconAssetRow, asset: Omit<RestoredReconAsset, 'path'>): boolean {
  const { sessionId, caseId, fileSize, fileHash } = row;
  const hasItsHash =
    asset.hashOrigin === 'stored' ? normalizeSha256(fileHash) === asset.sha256 : !fileHash.trim();
  return (
    hasItsHash && sessionId === asset.sessionId && caseId === asset.caseId && fileSize === asset.fileSize
  );
}

/** Older rows tell the selected file's name only by their path; after a restore, that is just the hash. */
function recordedName({ filePath }: ReconAssetRow, { sha256 }: RestoredReconAsset): string {
  const { base, name } = win32.parse(filePath);
  return name.toLowerCase() === sha256 ? '' : base;
}
