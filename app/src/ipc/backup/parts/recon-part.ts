/*
 * Turns the reconstruction rows of a database into files named by their hash plus a manifest, and
 * turns these back into files by case. While listing, findAsset picks one file for each row or
 * gives a reason why it can't, and rows with the same hash and extension share a packed file. For
 * a restore, checkExtracted compares the manifest with the database, the metadata and the unpacked
 * files, layOut says where each file goes, and adaptInstalled rewrites the paths in the rows. The
 * last two both use livePath, so a row points to where its file was laid.
 */
import { lstatSync, writeFileSync } from 'node:fs';
import { basename, extname, join, resolve } from 'node:path';
import { isBackedUpAs, listReconAssetRows, type ReconAssetRow } from '../../../db/recon/recon-assets.ts';
import { unsupportedReconType } from '../../../media/recon-file-types.ts';
import { BLOCKER_TEXTS, type StoppingFile } from '../../../shared/backup/readiness.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import {
  type FileToPack,
  findLeft,
  hashFilePath,
  isInside,
  isNameTaken,
  targetPathKey,
} from '../../../utils/files/index.ts';
import { isManagedReconFile } from '../../../utils/storage/managed-evidence-ownership.ts';
import {
  buildManagedReconCaseDirectory,
  isForeignShare,
  localPathOf,
} from '../../../utils/storage/managed-storage.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-folders.ts';
import type { BackupPart, LaidOutFile } from './backup-part.ts';
import { demandFolder } from './demanded-folder.ts';
import {
  RECON_BACKUP_DIR,
  RECON_BACKUP_FORMAT_VERSION,
  RECON_MANIFEST_FILE,
  type ReconBackupRecord,
  readReconBackupManifest,
  safeAssetExtension,
} from './recon-manifest.ts';

/**
 * The path inside the archive, always with a forward slash. The metadata must state exactly this
 * text, or the restore is refused.
 */
const MANIFEST = `${RECON_BACKUP_DIR}/${RECON_MANIFEST_FILE}`;
/**
 * The first format of the whole archive that has these files. It is counted apart from the format
 * of the manifest, although both numbers are 3.
 */
const FIRST_FORMAT = 3;

/** The logs and videos of all reconstructions. A restore puts them back by case, each under its hash. */
export const reconPart: BackupPart = {
  folder: RECON_BACKUP_DIR,

  async list({ db, staging, vacated, ...roots }) {
    const { assets, stopping } = findAssets(listReconAssetRows(db), roots, vacated);
    const files = new Map<string, FileToPack>();
    for (const { row, file, sha256, assetPath } of assets) {
      const known = files.get(assetPath);
      // The same path means the same hash and extension, so two recorded sizes can't both be
      // right. Rows of 500 and 600 bytes with one hash end the backup here.
      if (known && known.sizeBytes !== row.fileSize) {
        throw new Error(`Timeline Reconstruction ${nameOf(row)} conflicts with another stored asset.`);
      }
      // The first row's file is kept as the source for all rows that share the path.
      files.set(
        assetPath,
        known ?? {
          path: `${RECON_BACKUP_DIR}/${assetPath}`,
          source: file,
          sizeBytes: row.fileSize,
          sha256,
          changed: BLOCKER_TEXTS.changed_file,
          unreadable: BLOCKER_TEXTS.unreadable_file,
          original: describe(row),
        },
      );
    }
    const records = assets.map(toRecord);
    // Goes into both the manifest and the metadata, so that a restore can compare the two.
    const counts = {
      recordCount: records.length,
      uniqueAssetCount: files.size,
      recoveredRecordCount: assets.filter(({ row, file }) => !isSameFile(file, row.filePath)).length,
      opaqueRecordCount: records.filter(({ opaque }) => opaque).length,
    };
    // Stated only in the metadata, not in the manifest.
    const derivedHashRecordCount = records.filter(({ hashOrigin }) => hashOrigin === 'backup-capture').length;
    const header = { formatVersion: RECON_BACKUP_FORMAT_VERSION, createdAt: isoNow(), ...counts };
    return {
      folders: [`${RECON_BACKUP_DIR}/assets`],
      files: [writeManifest(staging, { ...header, records }), ...files.values()],
      stopping,
      meta: { recon: { manifest: MANIFEST, ...counts, derivedHashRecordCount } },
    };
  },

  async checkExtracted(backup) {
    if (backup.formatVersion < FIRST_FORMAT) return; // Such an archive has no files of reconstructions.
    const missing =
      'Backup metadata requires Timeline Reconstruction assets, but its Recon manifest is missing.';
    demandFolder(backup, RECON_BACKUP_DIR, { since: FIRST_FORMAT, missing });
    const stated = readRecord(backup.meta.recon);
    if (stated.manifest !== MANIFEST) throw new Error(missing);
    const reconDir = join(backup.folder, RECON_BACKUP_DIR);
    const records = readReconBackupManifest(reconDir);
    // Keyed by type and row id, as "clip 7", because the ids of clips and sources may overlap.
    const listed = new Map(records.map((record) => [nameOf(record), record]));
    // Each row of the archived database needs a record that matches it, so no row is restored
    // without its file.
    for (const row of listReconAssetRows(backup.db)) {
      const record = listed.get(nameOf(row));
      if (record && isBackedUpAs(row, record)) continue;
      throw new Error(
        `The backup lacks the file of Timeline Reconstruction ${nameOf(row)}. No live data was changed.`,
      );
    }
    const uniqueAssetCount = new Set(records.map(({ assetPath }) => assetPath)).size;
    // The reader has compared the manifest with its own counts. This compares it with the
    // metadata, which lies outside it.
    if (stated.recordCount !== records.length || stated.uniqueAssetCount !== uniqueAssetCount) {
      throw new Error('Timeline Reconstruction backup counts do not match backup metadata.');
    }
    // The hashes were computed before this check, so the files aren't read again here. Their keys
    // are archive paths with forward slashes.
    for (const record of records) {
      const found = lstatSync(join(reconDir, record.assetPath), { throwIfNoEntry: false });
      if (!found?.isFile()) throw new Error(`Timeline Reconstruction backup is missing ${record.assetPath}.`);
      const hash = backup.hashes.get(`${RECON_BACKUP_DIR}/${record.assetPath}`);
      if (found.size === record.fileSize && hash === record.sha256) continue;
      throw new Error(`Timeline Reconstruction ${nameOf(record)} failed restore integrity verification.`);
    }
  },

  layOut: ({ folder, formatVersion }, roots) =>
    formatVersion < FIRST_FORMAT ? [] : layOut(join(folder, RECON_BACKUP_DIR), roots),

  async adaptInstalled({ db, archive, ...roots }) {
    if (archive.formatVersion < FIRST_FORMAT) return;
    // Reads the manifest from the extracted folder, which must therefore still exist at this
    // point.
    const records = readReconBackupManifest(join(archive.folder, RECON_BACKUP_DIR));
    db.rewriteReconPathsForRestore(records.map((record) => ({ ...record, path: livePath(record, roots) })));
  },
};

/** Anyone can write to the database, so without a hash a row could name any private file. */
const UNPROVABLE =
  'No SHA-256 was recorded for the file, and it is not in the workspace, so nothing proves that it is the original.';
const REMEDY = 'If nothing else helps, remove it from the reconstruction, or import it again.';

/**
 * Serves as the key of a map as well as in messages, so both sides of a lookup must use it.
 */
const nameOf = ({ assetType, rowId }: Pick<ReconAssetRow, 'assetType' | 'rowId'>) => `${assetType} ${rowId}`;
const isSameFile = (one: string, other: string) =>
  targetPathKey(resolve(one)) === targetPathKey(resolve(other));

/** The file that a backup takes for a row. */
interface Asset {
  readonly row: ReconAssetRow;
  /**
   * The file that is read, which may lie elsewhere than row.filePath says.
   */
  readonly file: string;
  readonly sha256: string;
  readonly assetPath: string;
  readonly hashOrigin: ReconBackupRecord['hashOrigin'];
}

/**
 * Goes on after a row that fails, so that one attempt names every row that stops the backup.
 */
function findAssets(rows: readonly ReconAssetRow[], roots: WorkspaceRoots, vacated: string | null) {
  const stopping: StoppingFile[] = [];
  const assets: Asset[] = [];
  for (const row of rows) {
    const found = findAsset(row, roots, vacated);
    // A string is the reason for a refusal, anything else is the asset.
    if (typeof found !== 'string') {
      assets.push(found);
      continue;
    }
    // For these two reasons the record is at fault and not the file, so the place is blanked. The
    // spread must follow that of describe, which sets it.
    const isFileAtFault = ![BLOCKER_TEXTS.invalid_baseline, UNPROVABLE].includes(found);
    const problem = `${found} ${REMEDY}`;
    stopping.push({ ...describe(row), problem, ...(!isFileAtFault && { place: '' }) });
  }
  return { assets, stopping };
}

/** After a restore, the path ends in a hash. */
const fileNameOf = ({ originalName, filePath }: ReconAssetRow) => originalName.trim() || basename(filePath);

const describe = (row: ReconAssetRow): Omit<StoppingFile, 'problem'> => {
  const { caseNo, assetType, filePath } = row;
  const fileName = fileNameOf(row) || 'missing path';
  return { caseNo, label: `Timeline Reconstruction, ${assetType} ${fileName}`, place: localPathOf(filePath) };
};

/** Returns the reason why the row's file can't be backed up, if there is one. */
function findAsset(row: ReconAssetRow, roots: WorkspaceRoots, vacated: string | null): Asset | string {
  // Null if the row has no hash, or one that is no SHA-256. The code below tells these two apart
  // by whether the text is blank.
  const recorded = normalizeSha256(row.fileHash);
  // With a recorded hash, any candidate may be tried, since its bytes can be proven. Without one,
  // only a managed file of the row's own case counts.
  const candidates = candidatesFor(row, recorded, roots).filter(
    (file) => recorded || isManagedReconFile(file, { ...roots, caseId: row.caseId }),
  );
  // Reached when the filter has left nothing. A row without a path goes on instead, and ends as a
  // missing file.
  if (row.filePath && !candidates.length) {
    return row.fileHash.trim() ? BLOCKER_TEXTS.invalid_baseline : UNPROVABLE;
  }
  const faults: string[] = [];
  // Compares only type and size, which needs no reading. A candidate that fails still counts if
  // its recorded bytes lie among the vacated files.
  const files = candidates.filter((file) => {
    const fault = faultOf(file, row.fileSize);
    if (!fault || findLeft(vacated, file, recorded)) return true;
    faults.push(fault);
    return false;
  });
  const [first] = files;
  // With several faults, the one of the first candidate is reported.
  if (!first) return faults[0] ?? BLOCKER_TEXTS.missing_file;
  // A hash that is there but malformed isn't replaced by a computed one, which would hide that the
  // record is damaged.
  if (!recorded && row.fileHash.trim()) return BLOCKER_TEXTS.invalid_baseline;
  // A single file is proven as it is packed; of several, the one with the recorded bytes is taken.
  const file =
    (files.length > 1 && files.find((one) => isNameTaken(one) && hashFilePath(one) === recorded)) || first;
  // Without a recorded hash, the file as it is now becomes its own baseline, and hashOrigin says
  // so.
  const sha256 = recorded ?? hashFilePath(file);
  // The extension is part of the identity: the same bytes as .mov and as .mp4 are packed as two
  // assets.
  const assetPath = `assets/${sha256}${safeAssetExtension(file)}`;
  return { row, file, sha256, assetPath, hashOrigin: recorded ? 'stored' : 'backup-capture' };
}

/** Where the file may lie: as recorded, below today's evidence root, or where a restore has put it. */
function candidatesFor(
  { filePath, caseId }: ReconAssetRow,
  sha256: string | null,
  { dataDir, evidenceRoot }: WorkspaceRoots,
): readonly string[] {
  if (!filePath) return [];
  // Split at both separators, so that a path recorded on Windows can be read on another system.
  const segments = filePath.split(/[\\/]/);
  // Takes what follows the last "evidence" segment: "D:\Old\evidence\C-1\dock.mp4" leaves "C-1"
  // and "dock.mp4". Without such a segment the index is -1, so the whole path is left, and the
  // comparison of lengths below rejects it.
  const below = segments.slice(segments.findLastIndex((one) => one.toLowerCase() === 'evidence') + 1);
  const isBelow = below.length < segments.length && below.every((one) => one && one !== '.' && one !== '..');
  const moved = join(evidenceRoot, ...below);
  // Needs the hash, because a restore names the file by it.
  const restored = sha256 && join(managedFolder(dataDir, caseId), sha256 + safeAssetExtension(filePath));
  const candidates = [
    ...(isForeignShare(filePath, dataDir) ? [] : [resolve(filePath)]),
    ...(isBelow && isInside(evidenceRoot, moved) ? [moved] : []),
    ...(restored ? [restored] : []),
  ];
  // Paths with the same key are one file and must not count as several. A later entry overwrites
  // the value in a Map, so reversing the list first keeps the spelling of the earliest candidate.
  return [
    ...new Map(candidates.toReversed().map((path) => [targetPathKey(path), path])).values(),
  ].toReversed();
}

const managedFolder = buildManagedReconCaseDirectory;

/**
 * Returns the text of a problem, or null. A symbolic link isn't followed and counts as unreadable,
 * as a folder does.
 */
function faultOf(path: string, sizeBytes: number): string | null {
  try {
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) return BLOCKER_TEXTS.missing_file;
    if (!found.isFile()) return BLOCKER_TEXTS.unreadable_file;
    return found.size === sizeBytes ? null : BLOCKER_TEXTS.changed_file;
  } catch {
    // A place that can't be looked at, for lack of permission for example, becomes a reason for
    // this row and doesn't end the listing.
    return BLOCKER_TEXTS.unreadable_file;
  }
}

function toRecord({ row, sha256, assetPath, hashOrigin }: Asset): ReconBackupRecord {
  const { assetType, rowId, sessionId, caseId, filePath, fileSize } = row;
  // An unsupported type doesn't stop the backup. The reason is written into the record, and the
  // file is carried along.
  const opaqueReason = unsupportedReconType(assetType, filePath);
  return {
    assetType,
    rowId,
    sessionId,
    caseId,
    originalName: fileNameOf(row),
    assetPath,
    fileSize,
    sha256,
    hashOrigin,
    opaque: opaqueReason !== null,
    ...(opaqueReason !== null && { opaqueReason }),
  };
}

/** Returns it as a file to pack. */
function writeManifest(staging: string, manifest: object): FileToPack {
  const source = join(staging, RECON_MANIFEST_FILE);
  // The size is taken from this text in bytes, not characters, since names may hold letters such
  // as "é", which takes two bytes in UTF-8.
  const text = JSON.stringify(manifest, null, 2);
  writeFileSync(source, text);
  const changed = 'The Timeline Reconstruction manifest changed while it was packed.';
  return {
    path: MANIFEST,
    source,
    sizeBytes: Buffer.byteLength(text),
    sha256: null,
    changed,
    unreadable: changed,
  };
}

/** Where a restored file lies. */
const livePath = ({ caseId, sha256, assetPath }: ReconBackupRecord, { dataDir }: WorkspaceRoots): string =>
  join(managedFolder(dataDir, caseId), sha256 + extname(assetPath));

/** One copy for each case that uses a file. */
function layOut(reconDir: string, roots: WorkspaceRoots): readonly LaidOutFile[] {
  const files = readReconBackupManifest(reconDir).map(
    (record): LaidOutFile => ({
      source: join(reconDir, record.assetPath),
      destination: livePath(record, roots),
      sizeBytes: record.fileSize,
      sha256: record.sha256,
      mismatch: `Timeline Reconstruction ${nameOf(record)} failed managed restore verification.`,
    }),
  );
  // Records with the same destination collapse into one. If two rows of case 1 and one of case 2
  // share a file, two copies are laid out.
  return [...new Map(files.map((file) => [file.destination, file])).values()];
}
