/** Checks a package that Kestrune exported: its files against its manifest, and the ZIP against the hash recorded then. */
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { RecordedPackage } from '../../db/packages/package-records.ts';
import type { QelDb } from '../../db/qel-db.ts';
import { messageOf } from '../../shared/errors.ts';
import type {
  PackageFileResult,
  RecordedFileResult,
  RecordedPackageFailure,
  RecordedPackageVerification,
} from '../../shared/packages/verification.ts';
import { hashFileWithWorker } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { isForeignShare } from '../../utils/storage/managed-storage.ts';
import { verifyZipPackageContents } from './verify-package-zip.ts';

interface Request {
  readonly db: Pick<QelDb, 'getRecordedPackage' | 'getCaseNo'>;
  readonly packageId: number;
  readonly password: string;
  readonly signal: AbortSignal;
  /** Called whenever either pass has advanced. */
  readonly onProgress: () => void;
}

const FOLDER_PACKAGE =
  'This package was exported as a folder, not a ZIP. In-app verification checks ZIP packages. To verify this folder, open verify_integrity.html in the package folder and choose Verify Extracted Folder, or run sha256sum -c Manifest/manifest.txt from the package folder. Packages exported without a manifest cannot be verified.';

const PACKAGE_ON_SHARE =
  'This package is on a network share, which QEL does not open by itself. Use Verify ZIP and select the file there.';

/** A problem with the package is an answer, never an exception. */
export async function verifyExportPackage(
  request: Request,
): Promise<RecordedPackageVerification | RecordedPackageFailure> {
  const { db, packageId, password, signal, onProgress } = request;
  const recorded = db.getRecordedPackage(packageId);
  if (!recorded) return { ok: false, reason: 'Package not found' };
  const { caseId, filePath: zipPath, packageHash: storedZipHash } = recorded;
  const caseNo = db.getCaseNo(caseId) || `Case #${caseId}`;
  // Must come before stat, which would already make the system contact the share.
  if (isForeignShare(zipPath)) return { ok: false, reason: PACKAGE_ON_SHARE };
  // Whatever keeps stat from answering, a missing file or a denied access, leads to the same
  // reason.
  const stats = await stat(zipPath).catch(() => null);
  if (!stats) return { ok: false, reason: 'Export package file is missing or unavailable.' };
  // Known from here on and part of the folder answer and of all later ones. The failures above
  // return without these fields.
  const facts = {
    packageId,
    packageName: recorded.name,
    exportedAt: recorded.createdAt,
    exportedBy: recorded.actor,
    zipPath,
  };
  // Has to be settled before the ZIP check, which could say only that the path isn't a ZIP and not
  // how to verify a folder.
  if (stats.isDirectory()) return { ok: false, code: 'folder_package', reason: FOLDER_PACKAGE, ...facts };

  const contents = await verifyZipPackageContents(zipPath, { password, signal, onProgress });
  // A second pass over the whole file, so it is spared when the contents already failed. The hash
  // is then null, and so is zipMatch, which means "not compared" rather than "different".
  const currentZipHash = contents.ok ? await hashAgain(recorded, request) : null;
  const zipMatch = currentZipHash === null ? null : currentZipHash === storedZipHash;
  // Existence is looked up again, since the file may have vanished during the two passes.
  const zipFacts = { ...facts, storedZipHash, currentZipHash, zipMatch, zipExists: existsSync(zipPath) };
  if (!contents.ok) return { ...contents, ...zipFacts };
  const { summary, fileManagerFiles } = contents;
  // Verified takes both proofs. With 10 of 10 files intact but no recorded hash, zipMatch is null
  // and integrityVerified is false.
  return {
    ok: true,
    ...zipFacts,
    packageVersion: recorded.version,
    purpose: recorded.purpose,
    encrypted: contents.encrypted ?? false,
    caseId,
    caseNo,
    perFile: contents.results.map(toRecordedFile),
    summary,
    fileManagerFiles,
    integrityVerified: summary.intact === summary.total && zipMatch === true,
  };
}

/** Returns null without a recorded hash, or if the ZIP can't be hashed. The verdict then is "not verified". */
async function hashAgain(
  { filePath, packageHash }: RecordedPackage,
  { signal, onProgress }: Request,
): Promise<string | null> {
  if (!packageHash) return null;
  // A rejected hashing must not discard the file results already gained, so it is logged and ends
  // as null.
  return hashFileWithWorker(filePath, { signal, onProgress, broadcast: false }).catch((error) => {
    logFor('packages').warn('A recorded package could not be hashed.', { error: messageOf(error) });
    return null;
  });
}

/**
 * For a file that was read, sizeBytes is the size found in the ZIP. For one that is missing or has
 * no declared hash, it is the size from the manifest, and currentHash is null.
 */
const toRecordedFile = (file: PackageFileResult): RecordedFileResult => ({
  filename: file.filename || file.relativePath,
  storedName: file.relativePath,
  originalName: file.originalName,
  expectedHash: file.sha256 || null,
  currentHash: file.actualHash,
  match: file.match,
  reason: file.reason,
  sizeBytes: file.sizeBytes,
  itemType: file.type,
});
