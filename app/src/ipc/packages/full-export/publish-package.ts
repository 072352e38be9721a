/** Gives a checked package its final name, and records it in the case once it has been read back there. */
import { basename } from 'node:path';
import { codeOf } from '../../../shared/errors.ts';
import type { PackageReceipt } from '../../../shared/packages/full-export.ts';
import { type ExportManifest, INTEGRITY_NOTICE_PATH } from '../../../shared/packages/manifest.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { markFailure } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { publishExportFolder } from '../../outputs/export-folder-publication.ts';
import { publishExportOutput } from '../../outputs/export-output-publication.ts';
import { reservePackageName } from '../../outputs/name-reservation.ts';
import type { AuditReceipt } from '../../outputs/publication-request.ts';
import type { VerifiedZip } from '../../outputs/zips/build-selected-zip.ts';
import { listSentFiles } from '../../outputs/zips/selected-evidence.ts';
import type { CapturedExport, PackageBuild, SealedPayload } from './export-state.ts';

export interface PackagePublication
  extends CapturedExport,
    SealedPayload,
    Pick<PackageBuild, 'acknowledgment'> {
  /** The name that the package should get, without an extension. */
  readonly packagePath: string;
  readonly payloadDir: string;
}

/** Publishes the ZIP, or without one the payload folder. Throws only if nothing was published. */
export async function publishPackage(
  publication: PackagePublication,
  zip: VerifiedZip | undefined,
): Promise<PackageReceipt> {
  const { guard, emitProgress, packagePath, payloadDir, expectedEntries } = publication;
  emitProgress('Finalizing export package');
  await guard.revalidate();
  if (zip) return publishZip(publication, zip);
  return publishExportFolder({
    ...commonRequest(publication),
    stagedPath: payloadDir,
    desiredPath: packagePath,
    expectedEntries,
  });
}

const commonRequest = (publication: PackagePublication) => ({
  ...publication.guard,
  operation: publication.originals.captures.operation,
  context: {
    kind: 'full_case_export',
    workspaceId: publication.guard.dataDir,
    caseId: publication.bundle.case.id,
  },
  includedScope: ['full_case_package'],
  qualifications: [
    ...(publication.originals.qualifications.length ? ['baseline_absent_acknowledged'] : []),
    ...(publication.legacyThumbnails.length ? ['legacy_derivatives'] : []),
  ],
  audit: (output: SavedRecord) => auditOutput(publication, output),
});

async function publishZip(publication: PackagePublication, zip: VerifiedZip): Promise<PackageReceipt> {
  const request = commonRequest(publication);
  const reservation = reservePackageName(`${publication.packagePath}.zip`, 'zip');
  /** Returns the flags for a lock file that stays behind. */
  function release(): { readonly cleanupIncomplete?: true } {
    try {
      reservation.release();
      return {};
    } catch (error) {
      logFor('packages').warn('The lock file of a package name could not be removed.', {
        code: codeOf(error),
      });
      request.operation.retain();
      return { cleanupIncomplete: true };
    }
  }

  const receipt = await publishExportOutput({
    ...request,
    ...publication.guard.withCheck(reservation.assertHeld),
    output: { id: 'full_case_zip', finalPath: reservation.finalPath, ...zip },
    destinationApproval: { identity: reservation.destination, replaceExisting: false },
  }).catch((error) => {
    throw markFailure(error, release());
  });
  return release().cleanupIncomplete ? { ...receipt, partial: true, cleanupIncomplete: true } : receipt;
}

/** A folder has no `sha256`. */
interface SavedRecord {
  readonly path: string;
  readonly sizeBytes: number;
  readonly sha256?: string;
}

/** Leaves out what was made for the package, such as reports. */
const namesOfOriginals = (manifest: ExportManifest): readonly string[] => [
  ...manifest.files.map(({ filename }) => filename),
  // Every item's photo has the same name.
  ...manifest.physicalFiles.map(({ type, filename, relativePath }) =>
    type === 'photo' ? `${filename} (${relativePath.split('/').at(-2)})` : filename,
  ),
  ...[...manifest.mapFiles, ...manifest.reconFiles]
    .filter(({ type }) => ['incident_map_plan_source', 'recon_source', 'recon_clip'].includes(type))
    .map(({ filename }) => filename),
  ...manifest.statementFiles.map(({ filename }) => filename),
];

function auditOutput(publication: PackagePublication, output: SavedRecord): AuditReceipt {
  const { guard, manifest, requested, originals, signoff } = publication;
  const { db } = guard;
  const [caseId, name] = [publication.bundle.case.id, basename(output.path)];
  const notice = manifest.auxiliaryFiles.find(({ type }) => type === 'integrity_notice');
  const meta = {
    outputReceipt: output,
    compressed: requested.compressedPackage,
    encrypted: publication.encrypted,
    includeManifest: requested.manifest,
    // A paper that is printed later tells what has left the workspace.
    summary: `Contents: ${manifest.sections.included.join(', ') || 'none'}.`,
    ...listSentFiles(namesOfOriginals(manifest)),
    physicalFileCount: manifest.physicalFiles.length,
    cocFileCount: manifest.cocFiles.length,
    originalInventoryReceipt: {
      relativePath: INTEGRITY_NOTICE_PATH,
      sha256: notice?.sha256,
      originalCount: originals.captures.results.length,
      qualifiedCount: originals.qualifications.length,
      acknowledged: publication.acknowledgment !== null,
    },
  };
  // Durable, because the journal that would report an unaudited package is removed next.
  return db.runDurableTransaction(() => {
    // Under the write lock, no one can change the case between this check and the rows.
    const { actor } = guard.assertCurrent();
    const id = db.createPackage(caseId, {
      name,
      filePath: output.path,
      evidenceIds: manifest.files.flatMap(({ evidenceId }) => evidenceId ?? []),
      sizeBytes: output.sizeBytes,
      packageHash: output.sha256 ?? null,
      actor,
      purpose: readText(readRecord(signoff).purpose) || manifest.sections.included.join(', '),
    });
    const message = `Export package created: ${name}`;
    db.addLog({ level: 'Audit', category: 'Export', caseId, actor, message, meta });
    return { receiptId: `package:${id}` };
  });
}
