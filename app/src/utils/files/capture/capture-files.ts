import { closeSync, fstatSync, fsync, openSync } from 'node:fs';
import { promisify } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { allEnded } from '../../flow.ts';
import { markFailure } from '../failure-flags.ts';
import { atEitherEnd, recordFailureSide } from '../jobs/failure-side.ts';
import type { CaptureCandidate, CaptureDescriptor } from './captures.ts';
import {
  type FileIdentities,
  type FileIdentityRecord,
  type FileStamp,
  identitiesOfNow,
  identityChanged,
  isSameFile,
  isSameStamp,
  stampOf,
} from './file-identity.ts';
import { type HashedFile, hashOpened, type PresentFile } from './hash-opened.ts';
import { type CaptureRequest, type PlannedCapture, planCaptures } from './plan-captures.ts';
import { hashToEnd } from './read-to-end.ts';

export interface CaptureWatch {
  throwIfCancelled(): void;
  /** Called before the first byte is written. The listener must remove the candidates if the job fails. */
  onCandidates(candidates: readonly CaptureCandidate[]): void;
  onCopied(request: CaptureRequest, bytes: number): void;
  onReadBack(request: CaptureRequest, bytesSoFar: number): void;
  /** Leaves out the flush and the readback. */
  readonly callerReadsBack?: true | undefined;
}

/** A plan and its candidate, open for writing. */
interface Copy extends PlannedCapture {
  readonly to: number;
}

/** The hash and size computed during the copy, for a readback to confirm. */
interface WrittenCopy extends PlannedCapture {
  readonly hash: string;
  readonly sizeBytes: number;
}

const flush = promisify(fsync);

/**
 * Copies files to hidden candidates and hashes them on the way. The returned function waits for the flush, reads the
 * copies back and checks that sources and destinations are unchanged. Start the next batch before calling it, so that
 * copying overlaps with flushing.
 */
export async function copyToCandidates(
  requests: readonly CaptureRequest[],
  captureId: string,
  watch: CaptureWatch,
): Promise<() => Promise<CaptureDescriptor[]>> {
  watch.throwIfCancelled();
  const copies: Copy[] = [];
  const written: WrittenCopy[] = [];
  try {
    createCandidates(planCaptures(requests, captureId), copies, watch);
    for (const copy of copies) written.push(await copyBytes(copy, watch));
  } catch (error) {
    closeAll(copies);
    throw error;
  }
  const flushes = watch.callerReadsBack ? [] : copies.map(({ to }) => flush(to));
  const flushed = allEnded(flushes).finally(() => closeAll(copies));
  flushed.catch(() => {}); // The returned function reports this failure, unless the job has already failed.
  return async () => {
    await flushed;
    const saved = watch.callerReadsBack ? null : await readBack(written, watch);
    watch.throwIfCancelled();
    return describe(written, saved);
  };
}

const closeAll = (copies: readonly Copy[]): void => {
  for (const { to } of copies) closeSync(to);
};

function createCandidates(plans: readonly PlannedCapture[], copies: Copy[], watch: CaptureWatch): void {
  const now = identitiesOfNow();
  const candidates: CaptureCandidate[] = [];
  try {
    for (const plan of plans) {
      const { candidatePath, destPath } = plan;
      copies.push({ ...plan, to: atEitherEnd(plan, () => openSync(candidatePath, 'wx')) });
      candidates.push({ candidatePath, destPath, candidateIdentity: inspectNew(candidatePath, now) });
    }
  } finally {
    watch.onCandidates(candidates);
  }
}

/** A new file whose identity can't be read can't be removed safely, so the error says that it remains. */
export function inspectNew(path: string, now: FileIdentities): FileIdentityRecord {
  try {
    return now.inspect(path);
  } catch (error) {
    throw markFailure(error, { cleanupIncomplete: true });
  }
}

async function copyBytes({ to, ...plan }: Copy, watch: CaptureWatch): Promise<WrittenCopy> {
  const { request, source, srcPath } = plan;
  const onChunk = (bytes: number) => watch.onCopied(request, bytes);
  try {
    const from = openSync(srcPath, 'r');
    try {
      const size = Number(source.stamp.size);
      if (!isSameFile(source.stamp, stampOfOpen(from))) {
        throw identityChanged('The source changed while it was opened.');
      }
      const { hash, sizeBytes } = await hashToEnd(from, size, { ...watch, onChunk }, to);
      if (sizeBytes !== size) throw identityChanged(SOURCE_CHANGED);
      if (isSameStamp(source.stamp, stampOfOpen(from))) return { ...plan, hash, sizeBytes };
      return { ...plan, hash, sizeBytes, source: await readAgain(plan, hash, watch) };
    } finally {
      closeSync(from);
    }
  } catch (error) {
    throw recordFailureSide(error, request);
  }
}

const SOURCE_CHANGED = 'The source changed while it was captured.';

const stampOfOpen = (file: number): FileStamp => stampOf(fstatSync(file, { bigint: true }));

/**
 * A cloud folder may download a file on its first read, which moves the time of its last change. A source of which only
 * that has changed is read once more and must have the same bytes. Returns its record with the new time.
 */
async function readAgain(
  { source, srcPath }: PlannedCapture,
  copiedHash: string,
  { throwIfCancelled }: CaptureWatch,
): Promise<PresentFile> {
  identitiesOfNow().assert({ ...source, stamp: null }); // A file that was deleted has changed, too.
  const { hash, identity } = await hashOpened(srcPath, { throwIfCancelled });
  if (hash !== copiedHash || !isSameFile(source.stamp, identity.stamp)) throw identityChanged(SOURCE_CHANGED);
  return { ...source, stamp: identity.stamp };
}

/** Hashes each candidate again. */
async function readBack(copies: readonly WrittenCopy[], watch: CaptureWatch): Promise<HashedFile[]> {
  const now = identitiesOfNow();
  const found: HashedFile[] = [];
  for (const { request, candidatePath, hash, sizeBytes } of copies) {
    let readBytes = 0;
    const onChunk = (bytes: number) => {
      readBytes += bytes;
      watch.onReadBack(request, readBytes);
    };
    const saved = await hashOpened(candidatePath, { ...watch, onChunk }, () => now);
    if (saved.hash !== hash || saved.sizeBytes !== sizeBytes) {
      throw new QelError(
        'FILE_JOB_READBACK_MISMATCH',
        'The captured file failed its independent readback check.',
      );
    }
    found.push(saved);
  }
  return found;
}

/** Rechecks the identities of source, destination and candidate. */
function describe(copies: readonly WrittenCopy[], saved: readonly HashedFile[] | null): CaptureDescriptor[] {
  const atEnd = identitiesOfNow();
  return copies.map((copy, index) => {
    atEnd.assert(copy.source);
    atEnd.assert(copy.destination);
    const candidateIdentity = atEnd.inspect(copy.candidatePath);
    if (saved && !isSameStamp(candidateIdentity.stamp, saved[index]?.identity.stamp ?? null)) {
      throw identityChanged('The captured file changed after readback.');
    }
    const { candidatePath, srcPath, destPath, hash, sizeBytes, overwrite } = copy;
    return {
      candidatePath,
      candidateIdentity,
      sourceIdentity: copy.source,
      destinationIdentity: copy.destination,
      srcPath,
      destPath,
      hash,
      sizeBytes,
      overwrite,
    };
  });
}
