/** Reads one original for an export, and tells a failure of the source from a failure of our own side. */
import { closeSync, openSync } from 'node:fs';
import { extname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codeOf, QelError } from '../../../shared/errors.ts';
import {
  assertFileIdentity,
  BLOCKED_FILE,
  type FileIdentityRecord,
  type FileJobOptions,
  flagsOf,
  inspectFileIdentity,
  isExistingDirectoryIdentity,
  isFileUnchanged,
  isNameTaken,
  markFailure,
  runFileJob,
  runLeasedFileCapture,
} from '../../../utils/files/index.ts';

export type SourceFailure = 'missing' | 'unreadable' | 'changed_during_read';

export interface OriginalRead {
  readonly hash: string;
  readonly sizeBytes: number;
  /** The private copy; null for an original that was hashed in place. */
  readonly copy: FileIdentityRecord | null;
}

export interface ReadOptions {
  readonly job: FileJobOptions;
  /** Whether a failure of the source becomes its outcome instead of an error. */
  readonly recordsFailures: boolean;
  /** Checks cancellation and authority, whose refusals outrank a failure of the source. */
  assertOwner(): void;
}

const ANY_LINK_COUNT = { allowHardLinks: true };
/** A damaged disk reports `EIO`. */
const DENIED = ['EACCES', 'EPERM', 'EBUSY', 'EIO', BLOCKED_FILE];
const CHANGED = ['ENOENT', 'FILE_JOB_IDENTITY_CHANGED', 'FILE_READ_LEASE_LOST'];

const invalidCapture = (message: string) => new QelError('EXPORT_ORIGINAL_CAPTURE_INVALID', message);

/** Returns the source's identity, or why it need not be read. */
export function inspectSource(
  sourcePath: string | null,
  recordsFailures: boolean,
): FileIdentityRecord | SourceFailure {
  const source = sourcePath ? inspectFileIdentity(sourcePath, ANY_LINK_COUNT) : null;
  if (!source?.identity.exists) return 'missing';
  if (isExistingDirectoryIdentity(source.identity)) {
    throw new QelError('FILE_JOB_SOURCE_INVALID', 'An export original is not a regular file.');
  }
  const failure = recordsFailures && failureToOpen(source);
  if (!failure) return source;
  if (codeOf(failure) === 'ENOENT') return outcomeOfChange(source);
  if (!DENIED.includes(codeOf(failure))) throw failure;
  assertFileIdentity(source);
  return 'unreadable';
}

export async function hashInPlace(
  source: FileIdentityRecord,
  { job, recordsFailures, assertOwner }: ReadOptions,
): Promise<OriginalRead | SourceFailure> {
  try {
    assertFileIdentity(source);
    const { hash, sizeBytes } = await runFileJob('hashFile', { filePath: source.identity.targetPath }, job);
    assertFileIdentity(source);
    return { hash, sizeBytes, copy: null };
  } catch (error) {
    if (flagsOf(error).workerDrainIncomplete) throw error;
    assertOwner();
    if (recordsFailures && CHANGED.includes(codeOf(error))) return outcomeOfChange(source);
    if (recordsFailures && DENIED.includes(codeOf(error))) return outcomeOfDenial(source);
    throw error;
  }
}

export async function copyPrivately(
  source: FileIdentityRecord,
  { directory, index }: { readonly directory: string; readonly index: number },
  { job, recordsFailures, assertOwner }: ReadOptions,
): Promise<OriginalRead | SourceFailure> {
  const srcPath = source.identity.targetPath;
  const destPath = join(directory, `original-${index}${extname(srcPath).slice(0, 16)}`);
  if (isNameTaken(destPath)) throw invalidCapture('The private capture leaf already exists.');
  const ownPaths = [destPath];
  const onCapturePlan: FileJobOptions['onCapturePlan'] = ({ captures }) => {
    assertOwner();
    ownPaths.push(...captures.map(({ candidatePath }) => candidatePath));
    assertFileIdentity(source);
  };
  try {
    const copied = await runLeasedFileCapture({ srcPath, destPath }, { ...job, onCapturePlan });
    const published = copied.publishedFiles[0]?.publishedIdentity;
    if (!published) throw invalidCapture('The worker did not return its owned private capture.');
    const { contentStamp: stamp, ...identity } = published;
    return {
      hash: copied.hash,
      sizeBytes: copied.sizeBytes,
      copy: { identity, stamp, allowHardLinks: false },
    };
  } catch (error) {
    const { cleanupIncomplete, workerDrainIncomplete } = flagsOf(error);
    if (cleanupIncomplete || workerDrainIncomplete || ownPaths.some(isNameTaken)) {
      throw markFailure(error, { cleanupIncomplete: true });
    }
    assertOwner();
    if (!recordsFailures) throw error;
    if (!isFileUnchanged(source)) return outcomeOfChange(source);
    // If nothing says which side has failed and the source opens, the denial came from the staging folder.
    const isOfSource = flagsOf(error).side === 'source' || DENIED.includes(codeOf(failureToOpen(source)));
    if (DENIED.includes(codeOf(error)) && isOfSource) return 'unreadable';
    throw error;
  }
}

function failureToOpen({ identity }: FileIdentityRecord): unknown {
  try {
    closeSync(openSync(identity.targetPath, 'r'));
    return null;
  } catch (error) {
    return error;
  }
}

const outcomeOfDenial = (source: FileIdentityRecord): SourceFailure =>
  isFileUnchanged(source) ? 'unreadable' : outcomeOfChange(source);

/** Throws if a folder above the source was swapped: the path may then lead to someone else's file. */
function outcomeOfChange({ identity: before }: FileIdentityRecord): SourceFailure {
  const now = inspectFileIdentity(before.targetPath, ANY_LINK_COUNT).identity;
  const folders = now.exists ? now.parents.slice(0, -1) : now.parents;
  if (isExistingDirectoryIdentity(now) || !isDeepStrictEqual(folders, before.parents.slice(0, -1))) {
    throw new QelError('FILE_JOB_SOURCE_INVALID', 'The original ownership or canonical parent changed.');
  }
  return now.exists ? 'changed_during_read' : 'missing';
}
