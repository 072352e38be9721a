import { randomUUID, subtle } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { GeneratedExport } from '../../shared/outputs/saved-output.ts';
import { markFailure, toSafeFailure } from '../../utils/files/index.ts';
import {
  type ApprovedDestination,
  assertExportDestinationOutsideManagedRoot,
} from './export-destination-policy.ts';
import type { ExportGuard } from './export-guard.ts';
import { publishExportOutput } from './export-output-publication.ts';
import type { ExportOriginalCapture } from './originals/capture-types.ts';
import { captureExportOriginals } from './originals/export-original-snapshots.ts';
import {
  answerFromReceipt,
  type ExportAudit,
  type SavedOutputWording,
  saveThenDispose,
} from './saved-output-answer.ts';

export interface GeneratedExportRequest extends ApprovedDestination {
  /** Add the document's own staleness check with `guard.withCheck`. */
  readonly guard: ExportGuard;
  readonly buffer: Uint8Array;
  /** Names the document in journal and receipt, such as `audit_timeline_pdf`. */
  readonly kind: string;
  readonly caseId?: number | null;
  /** Usually made with `auditExport`. */
  readonly audit: ExportAudit;
  /** The originals that the document shows. The caller disposes of them, with `saveThenDispose`. */
  readonly captures?: ExportOriginalCapture;
}

export const GENERATED_EXPORT_WORDING: SavedOutputWording = {
  unverified:
    'The file was saved, but it could not be verified after saving. Do not rely on it. Export it again.',
  notRecorded: 'The file was saved, but it was not recorded in case history.',
  incomplete: 'The file was saved. Verification, audit or temporary-file cleanup is incomplete.',
  cleanup: 'The file was saved. Temporary-file cleanup is incomplete.',
  notSaved: 'The file was not saved. QEL will remove its temporary files later; you can try again now.',
};

/** Saves a PDF or CSV that the host holds as bytes. Throws only if nothing was saved. */
export async function publishGeneratedExport(request: GeneratedExportRequest): Promise<GeneratedExport> {
  const { filePath, buffer, captures } = request;
  const { dataDir, evidenceRoot } = request.guard;
  const guard = request.guard.withCheck(() => {
    for (const root of [dataDir, evidenceRoot]) assertExportDestinationOutsideManagedRoot(filePath, root);
  });
  await guard.revalidate();
  if (captures) return stageAndPublish({ ...request, guard }, captures);
  const estimatedOutputBytes = 2 * buffer.length;
  const staging = await captureExportOriginals({ ...guard, descriptors: [], estimatedOutputBytes });
  return saveThenDispose(staging, GENERATED_EXPORT_WORDING, () =>
    stageAndPublish({ ...request, guard }, staging),
  );
}

async function stageAndPublish(
  { buffer, filePath, destinationApproval, kind, caseId = null, audit, ...request }: GeneratedExportRequest,
  { operation, assertCurrent }: ExportOriginalCapture,
): Promise<GeneratedExport> {
  const guard = request.guard.withCheck(assertCurrent);
  const staged = await stageOutputBytes(guard, join(operation.directory, `${randomUUID()}.output`), buffer);
  const receipt = await publishExportOutput({
    ...guard,
    operation,
    output: { ...staged, id: kind, finalPath: filePath },
    destinationApproval,
    context: { kind, workspaceId: guard.dataDir, caseId },
    includedScope: [kind],
    qualifications: ['output_bytes_checked'],
    audit: (record) => audit(guard.assertCurrent(), record),
  });
  return {
    ...answerFromReceipt(receipt, GENERATED_EXPORT_WORDING),
    savedTo: receipt.path,
    filePath: receipt.path,
    completionAuditRecorded: receipt.auditOutcome === 'recorded',
  };
}

/** Hashes the bytes and writes them to a new file in the staging folder. */
export async function stageOutputBytes(guard: ExportGuard, privatePath: string, buffer: Uint8Array) {
  // `subtle` hashes off the host's thread; a PDF with photos can be hundreds of megabytes.
  const sha256 = Buffer.from(await subtle.digest('SHA-256', buffer)).toString('hex');
  guard.assertCurrent();
  await writeFile(privatePath, buffer, { flag: 'wx' }).catch((error: unknown) => {
    throw toSafeFailure(markFailure(error, { side: 'destination' }));
  });
  return { privatePath, sha256, sizeBytes: buffer.length };
}
