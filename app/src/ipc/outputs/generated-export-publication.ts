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

interface ExportRequest extends ApprovedDestination {
  /** Add the document's own staleness check with `guard.withCheck`. */
  readonly guard: ExportGuard;
  /** Names the document in journal and receipt, such as `audit_timeline_pdf`. */
  readonly kind: string;
  readonly caseId?: number | null;
  /** Usually made with `auditExport`. */
  readonly audit: ExportAudit;
  /** The originals that the document shows. The caller disposes of them, with `saveThenDispose`. */
  readonly captures?: ExportOriginalCapture;
}

export interface GeneratedExportRequest extends ExportRequest {
  readonly buffer: Uint8Array;
}

interface WrittenExportRequest extends ExportRequest {
  /** Writes the document to this new file. */
  readonly write: (guard: ExportGuard, privatePath: string) => ReturnType<typeof stageOutputBytes>;
  readonly estimatedOutputBytes: number;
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
export const publishGeneratedExport = ({
  buffer,
  ...request
}: GeneratedExportRequest): Promise<GeneratedExport> =>
  publishWrittenExport({
    ...request,
    estimatedOutputBytes: 2 * buffer.length,
    write: (guard, privatePath) => stageOutputBytes(guard, privatePath, buffer),
  });

/** The same for a document that is too long for the host's memory. */
export async function publishWrittenExport(request: WrittenExportRequest): Promise<GeneratedExport> {
  const { filePath, captures, estimatedOutputBytes } = request;
  const { dataDir, evidenceRoot } = request.guard;
  const guard = request.guard.withCheck(() => {
    for (const root of [dataDir, evidenceRoot]) assertExportDestinationOutsideManagedRoot(filePath, root);
  });
  await guard.revalidate();
  if (captures) return stageAndPublish({ ...request, guard }, captures);
  const staging = await captureExportOriginals({ ...guard, descriptors: [], estimatedOutputBytes });
  return saveThenDispose(staging, GENERATED_EXPORT_WORDING, () =>
    stageAndPublish({ ...request, guard }, staging),
  );
}

async function stageAndPublish(
  { write, filePath, destinationApproval, kind, caseId = null, audit, ...request }: WrittenExportRequest,
  { operation, assertCurrent }: ExportOriginalCapture,
): Promise<GeneratedExport> {
  const guard = request.guard.withCheck(assertCurrent);
  const staged = await write(guard, join(operation.directory, `${randomUUID()}.output`));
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
  await writeFile(privatePath, buffer, { flag: 'wx' }).catch(throwUnwritten);
  return { privatePath, sha256, sizeBytes: buffer.length };
}

/** For a document that could not be written to the staging folder. */
export function throwUnwritten(cause: unknown): never {
  throw toSafeFailure(markFailure(cause, { side: 'destination' }));
}
