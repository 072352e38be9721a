import { dirname, resolve } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from '../artifact-path-identity.ts';
import { freeBytes } from '../free-bytes.ts';
import { atEitherEnd } from '../jobs/failure-side.ts';
import { candidatePathFor, ensureDirectory, isSamePath } from './candidates.ts';
import { type FileIdentityRecord, identitiesOfNow } from './file-identity.ts';
import { assertPresentFile, type PresentFile } from './hash-opened.ts';

export interface CaptureRequest {
  readonly srcPath: string;
  readonly destPath: string;
  /** The file's position in its job; part of the candidate's name. */
  readonly index: number;
  readonly overwrite?: boolean | undefined;
  /** An empty file that the caller has already created at the destination. */
  readonly destinationReservation?: ArtifactPathIdentity | undefined;
}

/** A checked copy request: the source exists, and the destination is free or may be replaced. */
export interface PlannedCapture {
  readonly request: CaptureRequest;
  readonly srcPath: string;
  readonly destPath: string;
  readonly candidatePath: string;
  readonly source: PresentFile;
  readonly destination: FileIdentityRecord;
  readonly overwrite: boolean;
}

/** Checks the requests and creates the destination folders. Writes no file. */
export function planCaptures(requests: readonly CaptureRequest[], captureId: string): PlannedCapture[] {
  const before = identitiesOfNow();
  const sources = requests.map((request) =>
    atEitherEnd(request, () => {
      const [srcPath, destPath] = [resolve(request.srcPath), resolve(request.destPath)];
      if (isSamePath(srcPath, destPath)) {
        throw new QelError('FILE_JOB_SOURCE_DESTINATION', 'The destination cannot replace the source.');
      }
      const source = before.inspect(srcPath, { allowHardLinks: true });
      assertPresentFile(source);
      return { request, srcPath, destPath, source };
    }),
  );
  const folders = new Set<string>();
  for (const { request, destPath } of sources) {
    const folder = dirname(destPath);
    if (!folders.has(folder)) atEitherEnd(request, () => ensureDirectory(folder));
    folders.add(folder);
  }
  const now = identitiesOfNow();
  const plans = sources.map((plan) => {
    const destination = now.inspect(plan.destPath);
    return {
      ...plan,
      destination,
      overwrite: mayReplace(destination, plan.request),
      candidatePath: candidatePathFor(plan.destPath, captureId, plan.request.index),
    };
  });
  assertRoom(plans);
  return plans;
}

/** Returns whether publication may replace a file. Throws if the destination exists and may not be replaced. */
function mayReplace(
  { identity, stamp }: FileIdentityRecord,
  { overwrite = false, destinationReservation }: CaptureRequest,
): boolean {
  if (destinationReservation) {
    assertArtifactPathIdentity(destinationReservation, identity.targetPath);
    if (stamp?.size !== '0') throw destinationExists('The destination reservation is no longer empty.');
    return true;
  }
  if (stamp && (!overwrite || isExistingDirectoryIdentity(identity))) {
    throw destinationExists('The destination already exists. Its original bytes were preserved.');
  }
  return overwrite;
}

const destinationExists = (message: string) => new QelError('FILE_JOB_DESTINATION_EXISTS', message);

/** Refuses a copy that won't fit, if the volume reports its free space. */
function assertRoom(plans: readonly PlannedCapture[]): void {
  const needed = new Map<string, bigint>();
  for (const { candidatePath, source } of plans) {
    const folder = dirname(candidatePath);
    needed.set(folder, (needed.get(folder) ?? 0n) + BigInt(source.stamp.size));
  }
  for (const [folder, bytes] of needed) {
    const free = freeBytes(folder);
    if (free !== null && free < bytes) {
      throw new QelError('ENOSPC', 'There is insufficient free space for the file capture.');
    }
  }
}
