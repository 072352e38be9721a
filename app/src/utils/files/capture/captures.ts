import type { ArtifactPathIdentity } from '../artifact-path-identity.ts';
import type { FileIdentityRecord, FileStamp } from './file-identity.ts';

/** One file that a job will copy, and the hidden name under which the copy waits for its publication. */
export interface CapturePlanEntry {
  readonly srcPath: string;
  readonly destPath: string;
  readonly candidatePath: string;
}

/** A file that a job has just created and not yet written to. The host can remove it, whatever happens next. */
export interface CaptureCandidate {
  readonly candidatePath: string;
  readonly candidateIdentity: FileIdentityRecord;
  readonly destPath: string;
}

/** A verified copy that waits, hidden, for its publication. */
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

/** What stands at a final name after publication. The last two members are hidden (`withHidden`). */
export interface PublishedCapture {
  readonly destPath: string;
  readonly hash: string;
  readonly sizeBytes: number;
  readonly publishedIdentity: PublishedIdentity;
  /** The volume renumbers files as they move (FAT, exFAT): only a hash proves the bytes. */
  readonly unstableFileIds: boolean;
}

export interface PublishedIdentity extends ArtifactPathIdentity {
  /** Taken after the last change of name: that moves the status-change time. */
  readonly contentStamp: FileStamp;
}

/** A replaced output under its backup name. Whoever asked to retain it owns it now. */
export interface PreviousOutput {
  readonly path: string;
  readonly identity: FileIdentityRecord;
}
