/** Checks every original against its baseline before an output may use it. Never publishes, never sets a baseline. */

import { exportCapacityError, MAX_EXPORT_ORIGINALS } from '../../../shared/outputs/export-capacity.ts';
import type { ArtifactId, ExportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { checkEachInChunks } from '../../../utils/bounded-work.ts';
import {
  acquireFileReadLease,
  assertFileIdentity,
  assertFileJobAuthority,
  canceled,
  type FileIdentityRecord,
  flagsOf,
  getFileJobAuthority,
  getIntegrityStaging,
  type IntegrityStaging,
  markFailure,
  revalidateFileJobAuthority,
  toSafeFailure,
} from '../../../utils/files/index.ts';
import { runSynchronousCheck } from '../export-guard.ts';
import type {
  CaptureOptions,
  ExportOriginalCapture,
  ExportOriginalDescriptor,
  OriginalSnapshot,
} from './capture-types.ts';
import { disposeOfOperation, openCapture } from './open-capture.ts';
import { describeOriginalRead, normalizeDescriptor } from './original-checks.ts';
import { copyPrivately, hashInPlace, inspectSource, type SourceFailure } from './read-original.ts';

const STAGING_OVERHEAD_BYTES = 16 * 1024 * 1024;

interface InspectedOriginal {
  readonly descriptor: ExportOriginalDescriptor;
  /**
   * A string is the recorded outcome of a failed inspection; such an original takes no staging
   * space and is not read.
   */
  readonly source: FileIdentityRecord | SourceFailure;
  readonly isCopied: boolean;
  readonly startedAt: string;
}

/** A capture that fails disposes of its own staging folder. */
export async function captureExportOriginals(
  options: CaptureOptions,
  staging: Pick<IntegrityStaging, 'begin'> = getIntegrityStaging(),
): Promise<ExportOriginalCapture> {
  const { signal, operationId, privateCopy = () => true } = options;
  const descriptors = acceptDescriptors(options.descriptors);
  const recordsFailures = options.captureFailurePolicy === 'inventory_source_failures';
  const authority = getFileJobAuthority();
  const job = { signal, operationId, broadcast: false };

  function assertOwner(): void {
    if (signal?.aborted) throw canceled('The export capture was canceled.');
    assertFileJobAuthority(authority);
    runSynchronousCheck(options.assertCurrent);
  }
  // The synchronous checks come last, so that a cancellation or a lost owner during the two awaits
  // is still noticed.
  async function refresh(): Promise<void> {
    await revalidateFileJobAuthority(authority);
    await options.revalidate();
    assertOwner();
  }

  await refresh();
  const originals: InspectedOriginal[] = [];
  // Every source is inspected before staging begins, because the space estimate needs all the
  // sizes. The start time is taken before the inspection, so the reported period includes it.
  await checkEachInChunks(descriptors, (descriptor) =>
    originals.push({
      descriptor,
      startedAt: isoNow(),
      source: inspectSource(descriptor.sourcePath, recordsFailures),
      isCopied: privateCopy(descriptor),
    }),
  );
  const estimatedBytes = stagingBytes(originals) + options.estimatedOutputBytes;
  if (!Number.isSafeInteger(estimatedBytes)) throw new RangeError('Export staging estimate overflowed.');
  // A failure up to here leaves no folder to remove. Code that can throw belongs inside the try
  // below, or the folder would not be disposed of.
  const operation = await staging.begin({ estimatedBytes, signal });

  function read({ source, isCopied }: InspectedOriginal, index: number) {
    if (typeof source === 'string') return source;
    const how = { job, recordsFailures, assertOwner };
    return isCopied
      ? copyPrivately(source, { directory: operation.directory, index }, how)
      : hashInPlace(source, how);
  }

  try {
    const results: ExportOriginalCheck[] = [];
    const snapshots = new Map<ArtifactId, OriginalSnapshot>();
    const copies: FileIdentityRecord[] = [];
    // Originals are read one after another, so at most one copy is under way, which is what the
    // space estimate assumes. Ownership is checked again before each, since earlier reads may have
    // taken long.
    for (const [index, original] of originals.entries()) {
      await refresh();
      const { descriptor, startedAt } = original;
      const found = await read(original, index);
      const times = { startedAt, completedAt: isoNow() };
      if (typeof found === 'string') {
        // The failure appears in the results but gets no snapshot, so a later selection of this
        // original is refused with its fault.
        results.push(describeOriginalRead(descriptor, { outcome: found, ...times }, operation.id));
        continue;
      }
      const { hash, sizeBytes, copy } = found;
      const facts = { outcome: 'read', hash, size: sizeBytes, ...times } as const;
      const result = describeOriginalRead(descriptor, facts, operation.id);
      const { artifactId } = descriptor;
      results.push(result);
      // An original that was hashed in place has a null private path: a consumer gets its hash and
      // size, but no copy to read.
      snapshots.set(artifactId, {
        artifactId,
        privatePath: copy?.identity.targetPath ?? null,
        hash,
        sizeBytes,
        result,
      });
      if (copy) copies.push(copy);
    }
    const paths = copies.map(({ identity }) => identity.targetPath);
    // One lease covers all copies, so it can be taken only after the last one is written. With
    // nothing copied there is no lease.
    const lease = paths.length ? await acquireFileReadLease(paths) : null;
    await refresh();
    // From here on the lease vouches for the copies; this covers the time before it.
    for (const copy of copies) assertFileIdentity(copy);
    return openCapture({ operation, results, snapshots, lease, job, assertOwner, refresh });
  } catch (error) {
    // These flags say that a cleanup failed or that a worker may still be running, so the folder
    // is kept and not deleted under it.
    const flags = flagsOf(error);
    const mustRetain = !!(flags.cleanupIncomplete || flags.workerDrainIncomplete);
    // A failed cleanup is returned and not thrown, so the error passed on still stems from the
    // original failure, marked if the folder stayed behind.
    const { cleanupIncomplete } = await disposeOfOperation(operation, mustRetain);
    throw toSafeFailure(markFailure(error, cleanupIncomplete ? { cleanupIncomplete } : {}));
  }
}

function acceptDescriptors(given: readonly ExportOriginalDescriptor[]): ExportOriginalDescriptor[] {
  if (given.length > MAX_EXPORT_ORIGINALS) throw exportCapacityError(given.length, MAX_EXPORT_ORIGINALS);
  // Snapshots are keyed by this identity, so a duplicate would replace an earlier one. The count
  // is checked first, so an oversized list is refused for its size even if it also repeats
  // identities.
  if (new Set(given.map(({ artifactId }) => artifactId)).size < given.length) {
    throw new TypeError('Export artifact identities must be unique.');
  }
  return given.map(normalizeDescriptor);
}

/** The largest copy counts twice, for the candidate of the copy under way. */
function stagingBytes(originals: readonly InspectedOriginal[]): number {
  // Copies of 6 and 1 bytes give a total of 7 and a largest of 6, so 13 bytes plus the overhead.
  // Originals that are hashed in place or failed inspection count as 0.
  let [total, largest] = [0, 0];
  for (const { source, isCopied } of originals) {
    const size = isCopied && typeof source !== 'string' ? Number(source.stamp?.size) : 0;
    total += size;
    largest = Math.max(largest, size);
  }
  return total + largest + STAGING_OVERHEAD_BYTES;
}
