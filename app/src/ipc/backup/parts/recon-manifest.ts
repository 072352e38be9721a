/**
 * `recon/recon_assets.json` of a backup: which file of `recon/assets` belongs to which row. A file is named by its hash,
 * so rows with the same bytes share it.
 */
import { existsSync, readFileSync } from 'node:fs';
import { basename, extname, join } from 'node:path';
import type { ReconAssetRow, RestoredReconAsset } from '../../../db/recon/recon-assets.ts';
import { unsupportedReconType } from '../../../media/recon-file-types.ts';
import { messageOf } from '../../../shared/errors.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { isId, readRecord, readText } from '../../../shared/values/read.ts';

export const RECON_BACKUP_DIR = 'recon';
export const RECON_MANIFEST_FILE = 'recon_assets.json';
export const RECON_BACKUP_FORMAT_VERSION = 3;

/**
 * One row's entry in the manifest. The asset type and row id together identify it, while several
 * records may name the same assetPath.
 */
export interface ReconBackupRecord
  extends Pick<ReconAssetRow, 'assetType' | 'rowId' | 'sessionId' | 'caseId' | 'fileSize'> {
  readonly originalName: string;
  /** `assets/<sha256><extension>` */
  readonly assetPath: string;
  /**
   * Must equal the hash in the name of assetPath, or the record is refused.
   */
  readonly sha256: string;
  /**
   * "stored" if the row had a usable hash, "backup-capture" if the hash was computed from the file
   * during the backup.
   */
  readonly hashOrigin: RestoredReconAsset['hashOrigin'];
  /** Its type is none that a reconstruction takes in today. It is carried as it is. */
  readonly opaque: boolean;
  /**
   * Present only if opaque is true.
   */
  readonly opaqueReason?: string;
}

/** The extension that a file keeps beside its hash. */
export function safeAssetExtension(path: string): string {
  // "lobby.MOV" gives ".mov". A name without an extension, or with one that has other characters
  // or more than 12 of them, gives ".bin", so the result fits the pattern that assetPath must
  // match.
  const extension = extname(path).toLowerCase();
  return /^\.[a-z0-9]{1,12}$/.test(extension) ? extension : '.bin';
}

const fault = (what: string) => new Error(`Timeline Reconstruction backup ${what}`);

/** Reads the manifest of an extracted backup, and trusts nothing in it. */
export function readReconBackupManifest(reconDir: string): readonly ReconBackupRecord[] {
  const path = join(reconDir, RECON_MANIFEST_FILE);
  if (!existsSync(path)) throw fault('manifest is missing.');
  let manifest: Readonly<Record<string, unknown>>;
  // A failed read, a syntax error and a refusal by readRecord all end in the same kind of message.
  try {
    manifest = readRecord(JSON.parse(readFileSync(path, 'utf8')));
  } catch (error) {
    throw fault(`manifest is invalid: ${messageOf(error)}`);
  }
  const format = Number(manifest.formatVersion);
  if (![1, 2, RECON_BACKUP_FORMAT_VERSION].includes(format) || !Array.isArray(manifest.records)) {
    throw fault('manifest uses an unsupported format.');
  }
  // A missing count becomes NaN, which equals no length, so it is refused even for an empty list.
  if (Number(manifest.recordCount) !== manifest.records.length) {
    throw fault('manifest record count does not match its contents.');
  }
  // Each record is validated by itself first, so the comparisons below work on proven ids and
  // normalized paths.
  const records = manifest.records.map((record) => readRecordOf(format, readRecord(record)));
  const keys = new Set<string>();
  for (const record of records) {
    // A clip and a source may have the same row id, because the key includes the type: "clip:1"
    // and "source:1" differ.
    if (keys.has(keyOf(record))) throw fault(`contains duplicate record ${keyOf(record)}.`);
    keys.add(keyOf(record));
  }
  // Counts distinct paths, not records: four records of which two share a file must state 3.
  if (Number(manifest.uniqueAssetCount) !== new Set(records.map(({ assetPath }) => assetPath)).size) {
    throw fault('unique asset count does not match its contents.');
  }
  // Format 1 has no opaque records, so there is nothing to compare. In later formats, a missing
  // count means 0.
  if (
    format > 1 &&
    Number(manifest.opaqueRecordCount ?? 0) !== records.filter(({ opaque }) => opaque).length
  ) {
    throw fault('opaque asset count does not match its contents.');
  }
  return records;
}

const keyOf = ({ assetType, rowId }: Pick<ReconBackupRecord, 'assetType' | 'rowId'>): string =>
  `${assetType}:${rowId}`;

function readRecordOf(format: number, given: Readonly<Record<string, unknown>>): ReconBackupRecord {
  const { assetType, rowId, sessionId, caseId } = given;
  if (assetType !== 'clip' && assetType !== 'source') throw fault('manifest contains an invalid asset type.');
  // The cast below relies on this loop and on the type check above it. The ids must pass as they
  // are: the text "1" is refused.
  for (const [label, id] of Object.entries({ record: rowId, session: sessionId, case: caseId })) {
    if (!isId(id)) throw new Error(`Timeline Reconstruction ${assetType} ${label} id is invalid.`);
  }
  const ids = { assetType, rowId, sessionId, caseId } as Pick<
    ReconBackupRecord,
    'assetType' | 'rowId' | 'sessionId' | 'caseId'
  >;
  const key = keyOf(ids);
  const sha256 = normalizeSha256(given.sha256);
  if (!sha256) throw fault(`${key} has an invalid SHA-256.`);
  // Separators and a leading "./" are normalized before the match. The pattern then allows just
  // one name directly below assets, with a lowercase hash, so no "..", subfolder or absolute path
  // gets through.
  const assetPath = readText(given.assetPath).replaceAll('\\', '/').replace(/^\.\//, '');
  if (!/^assets\/[0-9a-f]{64}\.[a-z0-9]{1,12}$/.test(assetPath)) {
    throw fault(`contains an unsafe asset path: ${given.assetPath}`);
  }
  // Only the last segment is kept, whichever separator the name was written with. An empty name
  // becomes "asset".
  const originalName = basename(readText(given.originalName).replaceAll('\\', '/')) || 'asset';
  // Formats 1 and 2 are read as "stored", whatever the record says.
  const hashOrigin = format < 3 ? 'stored' : given.hashOrigin;
  if (hashOrigin !== 'stored' && hashOrigin !== 'backup-capture')
    throw fault(`${key} has an invalid hash origin.`);

  const opaque = format > 1 && given.opaque === true;
  // Both names are judged. An opaque record must be refused under both of them, and any other
  // record must be accepted under both.
  const refusals = [originalName, assetPath].map((path) => unsupportedReconType(assetType, path));
  if (opaque && refusals.includes(null)) throw fault(`${key} incorrectly marks a supported asset as opaque.`);
  const refusal = refusals.find((one) => one !== null);
  if (!opaque && refusal) throw new Error(refusal);
  // The original name goes through the same reduction as the stored one: "a.MOV" fits a path in
  // ".mov", and a name without an extension fits ".bin".
  if (safeAssetExtension(originalName) !== extname(assetPath)) {
    throw fault(`${key} source and stored asset extensions do not match.`);
  }
  if (!assetPath.startsWith(`assets/${sha256}`)) throw fault(`${key} asset name does not match its SHA-256.`);
  // Zero is a valid size. Fractions, negative numbers and text that is no number are refused.
  const fileSize = Number(given.fileSize);
  if (!Number.isSafeInteger(fileSize) || fileSize < 0) {
    throw new Error(`Timeline Reconstruction ${key} file size is invalid.`);
  }
  return {
    ...ids,
    originalName,
    assetPath,
    fileSize,
    sha256,
    hashOrigin,
    opaque,
    ...(opaque && {
      opaqueReason: readText(given.opaqueReason) || 'Unsupported legacy reconstruction asset.',
    }),
  };
}
