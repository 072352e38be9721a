/*
 * Turns the end of an export into the answer that its caller gets. A cancelled destination gives
 * an answer built from the request alone, while a saved package combines the receipt, the
 * manifest's counts and, for a ZIP, the archive's hash and size. The receipt decides how far the
 * package may be relied on. A warning that arises after the publication is laid over the finished
 * answer and leaves `ok` as it was. Nothing here touches the disk or the database.
 */
import { basename } from 'node:path';
import { entityRef, mutationResult } from '../../../shared/mutation-result.ts';
import { withCleanupWarning } from '../../../shared/outputs/saved-output.ts';
import type { CancelledPackage, PackageReceipt, SavedPackage } from '../../../shared/packages/full-export.ts';
import { isReferencePhoto } from '../../../shared/packages/manifest-rules.ts';
import { REFRESH_HINTS } from '../../../shared/refresh-hints.ts';
import { answerFromReceipt } from '../../outputs/saved-output-answer.ts';
import { buildFullExportResultContract } from '../export-result-contract.ts';
import type { PackageArchive } from './build-archive.ts';
import type { PreparedExport, SealedPayload } from './export-state.ts';

/**
 * Every sentence starts by saying that the package was saved, because these are used once it is at
 * its destination. The failure tests compare warnings with them by key.
 */
export const SAVED_PACKAGE_MESSAGES = {
  unverified:
    'The package was saved, but it could not be verified after saving. Do not rely on it. Export the package again.',
  notRecorded: 'The package was saved, but it was not recorded in case history.',
  incomplete: 'The package was saved, but completion checks are incomplete.',
  cleanup: 'The package was saved. Cleanup is pending; the saved output is retained.',
  stopped: 'The package was saved before the operation stopped. Check its saved receipt.',
};

/**
 * Spread after the mutation result, so that its `ok: false` wins over a field of the same name.
 * `as const` keeps the literal types.
 */
export const CANCELLED = { ok: false, canceled: true, reason: 'cancelled' } as const;

export const answerCancelledDestination = ({ requested }: PreparedExport): CancelledPackage => ({
  ...mutationResult({ refreshHints: REFRESH_HINTS.export }),
  ...CANCELLED,
  exportResult: buildFullExportResultContract({
    requestedSections: requested,
    compressed: requested.compressedPackage,
    failureReason: 'cancelled',
  }),
});

/**
 * `archive` may be undefined. The hash is then null, and the size comes from the receipt, or is 0
 * if that has none.
 */
export function answerSavedPackage(
  { bundle, requested, encrypted, manifest }: PreparedExport & SealedPayload,
  receipt: PackageReceipt,
  archive: PackageArchive | undefined,
): SavedPackage {
  const saved = answerFromReceipt(receipt, SAVED_PACKAGE_MESSAGES);
  const { path: zipPath } = receipt;
  // A hash is given only when the saved copy was verified as a match. Otherwise `||` turns false
  // or undefined into null, and the contract's `compressedPackage` section becomes null with it,
  // even if an archive was built.
  const zipHash = (receipt.verificationOutcome === 'match' && archive?.zip.sha256) || null;
  const isRecorded = receipt.auditOutcome === 'recorded';
  const created = [entityRef('exportPackage', null, { caseId: bundle.case.id, zipPath })];
  // `reason` and `canceled` are taken out so that the generic result can't put them into the
  // answer; the reason has to come from the receipt, through `saved`.
  const { reason, canceled, ...mutation } = mutationResult({ created, refreshHints: REFRESH_HINTS.export });
  return {
    ...mutation,
    ...saved,
    completionAuditRecorded: isRecorded,
    packageRegistered: isRecorded,
    zipPath,
    zipHash,
    fileCount: manifest.files.length,
    evidenceFileCount: manifest.files.filter((file) => !isReferencePhoto(file)).length,
    physicalFileCount: manifest.physicalFiles.length,
    reconFileCount: manifest.reconFiles.length,
    statementFileCount: manifest.statementFiles.length,
    includeManifest: requested.manifest,
    mapExported: manifest.incidentMapWorkspaces.included.length > 0,
    incidentMapWorkspaces: manifest.incidentMapWorkspaces,
    encrypted,
    exportResult: buildFullExportResultContract({
      requestedSections: requested,
      // A requested part that fails ends the export, so every other section is complete.
      completedSections: {
        ...requested,
        incidentMap: manifest.incidentMapWorkspaces.included.length > 0,
        compressedPackage: zipHash,
      },
      packagePath: zipPath,
      packageName: basename(zipPath),
      packageSizeBytes: archive?.zip.sizeBytes ?? receipt.sizeBytes ?? 0,
      compressed: requested.compressedPackage,
      encrypted,
      manifest,
      zipHash,
      zipVerification: archive?.verification,
      failureReason: saved.reason,
    }),
  };
}

/** What happens after the publication doesn't change `ok`: the package is as sound as its receipt says. */
export const withLateWarning = (saved: SavedPackage, warning: string): SavedPackage => ({
  ...withCleanupWarning(saved, warning),
  ok: saved.ok,
});
