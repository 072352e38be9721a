import type { ArtifactPathIdentity } from '../artifact-path-identity.ts';
import type { FileIdentityRecord, FileStamp } from './file-identity.ts';

/** A file that a job will copy. The copy is called a candidate until it is published under `destPath`. */
export interface CapturePlanEntry {
  readonly srcPath: string;
  readonly destPath: string;
  readonly candidatePath: string;
}

/** A candidate that is created but still empty. With this record the host can remove it even if the worker dies. */
export interface CaptureCandidate {
  readonly candidatePath: string;
  readonly candidateIdentity: FileIdentityRecord;
  readonly destPath: string;
}

/** A verified candidate, ready to publish. */
export interface CaptureDescriptor {
  readonly candidatePath: string;
  /** As found after the readback. */
  readonly candidateIdentity: FileIdentityRecord;
  /** As found before the copy, and unchanged since. */
  readonly sourceIdentity: FileIdentityRecord;
  /** The final name as it was before the copy: free, or the file to replace. */
  readonly destinationIdentity: FileIdentityRecord;
  readonly srcPath: string;
  readonly destPath: string;
  /** SHA-256 of the bytes, confirmed by the readback. */
  readonly hash: string;
  readonly sizeBytes: number;
  /** Whether publication may replace the file recorded at the final name. */
  readonly overwrite: boolean;
}

/** A published file. The last two members are non-enumerable (`withHidden`). */
export interface PublishedCapture {
  readonly destPath: string;
  readonly hash: string;
  readonly sizeBytes: number;
  readonly publishedIdentity: PublishedIdentity;
  /** File ids change on rename (FAT, exFAT), so only a hash can prove that this is the same file. */
  readonly unstableFileIds: boolean;
}

export interface PublishedIdentity extends ArtifactPathIdentity {
  /** Taken after the last rename, which changes the file's ctime. */
  readonly contentStamp: FileStamp;
}

/** A replaced output under its backup name. The caller that set `retainPrevious` must remove it. */
export interface PreviousOutput {
  readonly path: string;
  readonly identity: FileIdentityRecord;
}
