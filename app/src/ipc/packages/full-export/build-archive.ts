/**
 * Packs a sealed payload, and proves that the ZIP holds exactly that payload. The archive is hashed while its entries
 * and their CRCs are verified. Its identity stamp, checked before and after, shows that all read the same bytes.
 */
import { lstatSync } from 'node:fs';
import { dirname } from 'node:path';
import { codeOf } from '../../../shared/errors.ts';
import type { CheckedPackage, VerificationProgress } from '../../../shared/packages/verification.ts';
import {
  acquireFileReadLease,
  assertFileIdentity,
  hashFileWithWorker,
  inspectFileIdentity,
  runFileJob,
  supportsHardLinks,
} from '../../../utils/files/index.ts';
import { allEnded } from '../../../utils/flow.ts';
import {
  FOLDER_MISMATCH,
  inventoryFolderEntries,
  verifyFolderEntriesAgainstExpected,
} from '../../outputs/entries/verify-folder-entries.ts';
import { verifyZipEntriesAgainstExpected } from '../../outputs/entries/verify-zip-entries.ts';
import type { VerifiedZip } from '../../outputs/zips/build-selected-zip.ts';
import { createEncryptedExportArchive } from '../encrypted-export-archive.ts';
import { assertZipPackageContentsVerified } from '../export-manifest.ts';
import { hashRequiredExportArtifact } from '../required-artifacts.ts';
import { verifyZipPackageContents } from '../verify-package-zip.ts';
import { type CapturedExport, type SealedPayload, type StageTimes, timeStage } from './export-state.ts';
import type { ExportStagingWorkspace } from './staging-workspace.ts';
import type { DrainWatch } from './worker-drain.ts';

export interface ArchiveRequest extends CapturedExport, SealedPayload, ExportStagingWorkspace, DrainWatch {
  /** '' for a plain ZIP. */
  readonly password: string;
  readonly times: StageTimes;
}

export interface PackageArchive {
  readonly zip: VerifiedZip;
  readonly archiveMethod: string;
  /** Null for a package without a manifest. */
  readonly verification: CheckedPackage | null;
}

const MIB = 1024 * 1024;
const PROGRESS_INTERVAL_MS = 100;

export async function buildArchive(request: ArchiveRequest): Promise<PackageArchive> {
  const { archivePath: builtPath, guard, job, times, emitProgress, watch } = request;
  await inventoryFolderEntries(request.payloadDir, request.expectedEntries);
  emitProgress('Creating ZIP archive');
  const { archiveMethod } = await timeStage(times, 'archiveStageElapsedMs', () => pack(request));

  const stats = lstatSync(builtPath, { throwIfNoEntry: false });
  if (!stats?.isFile() || !stats.size) {
    throw new Error(`Export archive was not created successfully at ${builtPath}.`);
  }
  emitProgress('ZIP archive created. Computing package SHA-256');
  // The lease holds no handle, so it needs no release.
  const lease = await acquireFileReadLease([builtPath]);
  const builtIdentity = inspectFileIdentity(builtPath);
  function assertUnchanged(): void {
    lease.assertHeld();
    assertFileIdentity(builtIdentity);
    guard.assertCurrent();
  }
  async function hashArchive(): Promise<string> {
    assertUnchanged();
    const hash = await hashRequiredExportArtifact(builtPath, 'Export ZIP package', (path) =>
      watch(hashFileWithWorker(path, job)),
    );
    assertUnchanged();
    return hash;
  }

  // If several fail, the verification's error is thrown: it says more.
  const [verification, sha256] = await allEnded([
    timeStage(times, 'archiveVerificationElapsedMs', () =>
      verifyEntries(request).catch(async (error) => {
        // A sound archive proves the payload too. So the payload is hashed only to tell which of the two is at fault.
        if (!request.failureFor(error)) await verifyPackagePayloadFiles(request);
        throw error;
      }),
    ),
    timeStage(times, 'archiveHashElapsedMs', hashArchive),
    // An AES entry has no CRC: the verification checks its authentication code instead.
    !request.password && watch(runFileJob('checkArchiveCrcs', { zipPath: builtPath }, job)),
  ]);
  assertUnchanged();
  // FAT's timestamps are too coarse to show every write, so there the archive is hashed again.
  if (!supportsHardLinks(dirname(builtPath)) && (await hashArchive()) !== sha256) {
    throw new Error('The package ZIP changed while it was verified. The export was stopped.');
  }
  return { zip: { builtPath, builtIdentity, sha256, sizeBytes: stats.size }, archiveMethod, verification };
}

async function verifyPackagePayloadFiles(request: ArchiveRequest): Promise<void> {
  const { payloadDir, expectedEntries, guard, job, watch } = request;
  await verifyFolderEntriesAgainstExpected(payloadDir, expectedEntries, {
    assertCurrent: guard.assertCurrent,
    hashFile: (filePath) => watch(runFileJob('hashFile', { filePath }, job)),
  }).catch((cause) => {
    if (codeOf(cause) !== FOLDER_MISMATCH) throw cause;
    throw new Error('A package output no longer matches its producer or captured original.', { cause });
  });
}

function pack(request: ArchiveRequest): Promise<{ readonly archiveMethod: string }> {
  const { password, guard, job, emitProgress } = request;
  const paths = { sourceDir: request.payloadDir, destZipPath: request.archivePath };
  if (!password)
    return runFileJob(
      'zipDirectory',
      { ...paths, compressionPolicy: 'mixed-media', callerChecksCrcs: true },
      job,
    );
  return createEncryptedExportArchive({
    ...paths,
    password,
    signal: guard.signal,
    onProgress: ({ bytesProcessed: transferred, totalBytes }) =>
      emitProgress('Encrypting ZIP package', { transferred, totalBytes }),
  });
}

/** Compares the entries with the archive's own manifest and with what the export built. One read serves both. */
async function verifyEntries(request: ArchiveRequest): Promise<CheckedPackage | null> {
  const { archivePath, expectedEntries, password } = request;
  const { signal, assertCurrent } = request.guard;
  const verification = request.requested.manifest ? await verifyAgainstManifest(request) : null;
  const knownDigests = new Map(
    verification?.results.map(({ relativePath, actualHash, actualSizeBytes }) => [
      relativePath,
      { hash: String(actualHash), sizeBytes: Number(actualSizeBytes) },
    ]),
  );
  const options = { password, signal, assertCurrent, knownDigests };
  await verifyZipEntriesAgainstExpected(archivePath, expectedEntries, options);
  return verification;
}

async function verifyAgainstManifest({ archivePath, password, guard, emitProgress }: ArchiveRequest) {
  let lastReport = 0;
  function onProgress({ bytesProcessed, totalBytes }: VerificationProgress): void {
    if (bytesProcessed < totalBytes && performance.now() - lastReport < PROGRESS_INTERVAL_MS) return;
    lastReport = performance.now();
    emitProgress(`Verifying ZIP integrity (${megabytes(bytesProcessed)} MB of ${megabytes(totalBytes)} MB)`);
  }
  emitProgress('Verifying ZIP integrity');
  const result = await verifyZipPackageContents(archivePath, { password, signal: guard.signal, onProgress });
  guard.assertCurrent(); // The verifier reports a cancel as a failed verification.
  return assertZipPackageContentsVerified(result) as CheckedPackage;
}

const megabytes = (bytes: number): string => (bytes / MIB).toFixed(bytes < 10 * MIB ? 1 : 0);
