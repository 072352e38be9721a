import type { StoppingFile } from '../../../shared/backup/readiness.ts';
import type { FileJobProgressEvent } from '../../../shared/channels/events.ts';
import type { ZipReader } from '../archives/zip-reader.ts';
import type { ArtifactPathIdentity } from '../artifact-path-identity.ts';
import type { CaptureDescriptor, CapturePlanEntry, PublishedCapture } from '../capture/captures.ts';
import type { FileIdentityRecord, FileStamp } from '../capture/file-identity.ts';

export interface CopyRequest {
  readonly srcPath: string;
  readonly destPath: string;
  /** Whether an existing destination may be replaced. */
  readonly overwrite?: boolean;
}

export interface CopiedFile {
  readonly destPath: string;
  /** SHA-256, confirmed by reading the copy back, unless the caller does. */
  readonly hash: string;
  readonly sizeBytes: number;
}

interface CopiedFiles {
  readonly copiedCount: number;
  readonly totalBytes: number;
}

/** Has either a hash or an error. */
export interface ZipEntryHash {
  readonly name: string;
  readonly hash: string | null;
  readonly error: { readonly code: string; readonly message: string } | null;
  readonly bytesRead: number;
  readonly elapsedMs: number;
}

/** A file that is packed from where it lies. The packing hashes what it reads. */
export interface FileToPack {
  /** Its path in the archive, with "/". */
  readonly path: string;
  readonly source: string;
  readonly sizeBytes: number;
  /** The hash that it must have, or null if none is recorded. */
  readonly sha256: string | null;
  /** The messages when its size or hash differs, and when it can't be read. */
  readonly changed: string;
  readonly unreadable: string;
  /** With it, such a file doesn't end the job at once: the others are still read, and the result names all that fail. */
  readonly original?: Omit<StoppingFile, 'problem'>;
  /** Leaves the file out if it has been removed since it was listed. */
  readonly mayBeGone?: true;
}

/** A file of a packed archive. */
export interface PackedFile extends Pick<FileToPack, 'path' | 'sizeBytes'> {
  readonly sha256: string;
}

/** What `zipFiles` reads from its list. */
export interface PackingList {
  /** Folders that the archive names even if they are empty. */
  readonly folders: readonly string[];
  readonly files: readonly FileToPack[];
  /** Originals that are known to be missing or changed. With any, the others are only checked. */
  readonly stopping: readonly StoppingFile[];
  /** Where to look for files that have lost their names since they were listed (`vacated-names.ts`). */
  readonly vacated: string;
  /** A JSON file that the archive ends with. `inventory`, the list of all files before it, is added to its members. */
  readonly metadata: { readonly path: string; readonly members: object };
}

/** The payload and result of each kind of worker job. */
export interface FileJobs {
  copyFileAndHash: {
    payload: CopyRequest & {
      /** An empty file that the caller has already created at the destination; the copy may replace it. */
      readonly destinationReservation?: ArtifactPathIdentity | undefined;
    };
    result: CopiedFile;
  };
  copyFilesAndHash: {
    payload: {
      readonly files: readonly CopyRequest[];
      /** Neither flushes the copies nor reads them back. The caller must compare with these hashes what it makes of them. */
      readonly callerReadsBack?: true | undefined;
    };
    result: CopiedFiles & { readonly results: readonly CopiedFile[] };
  };
  /** Like `copyDirectory`, copies straight to the destinations without hashing: the caller verifies the result. */
  copyFiles: {
    payload: { readonly files: readonly CopyRequest[] };
    result: CopiedFiles;
  };
  copyDirectory: {
    payload: {
      readonly srcDir: string;
      readonly destDir: string;
      readonly excludeNames?: readonly string[];
      readonly excludeSuffixes?: readonly string[];
      readonly excludeRelativePaths?: readonly string[];
      /** Gives the files second names instead of copying them, where the volume can: for files that nobody writes to. */
      readonly mayLink?: boolean;
    };
    result: CopiedFiles & { readonly directoryCount: number; readonly destDir: string };
  };
  hashFile: {
    payload: { readonly filePath: string };
    /** The stamp binds the hash to the file that was read. */
    result: { readonly hash: string; readonly sizeBytes: number; readonly stamp: FileStamp };
  };
  /** One job for many small files. */
  hashFiles: {
    payload: { readonly filePaths: readonly string[] };
    /** In the order of the paths. */
    result: { readonly hashes: readonly string[] };
  };
  /** Hashes all of `reader.entries` through the host's descriptor, which must stay open until the job has ended. */
  hashZipEntries: {
    payload: { readonly reader: ZipReader; readonly password: string | undefined };
    result: { readonly hashes: readonly ZipEntryHash[] };
  };
  captureReceivedBytes: {
    payload: { readonly bytes: Uint8Array; readonly destPath: string };
    result: CopiedFile & { readonly preparedIdentity: FileIdentityRecord };
  };
  zipDirectory: {
    payload: {
      readonly sourceDir: string;
      readonly destZipPath: string;
      /** `mixed-media` stores without compression: video and pictures don't shrink. */
      readonly compressionPolicy?: 'mixed-media' | undefined;
      /** Skips reading the entries back. The caller must run `checkArchiveCrcs` before it uses the archive. */
      readonly callerChecksCrcs?: true;
    };
    result: {
      readonly destZipPath: string;
      readonly archiveMethod: 'qel-zip' | 'qel-zip-store';
    };
  };
  /**
   * Writes an archive without compression, each file under a path of its own choice. The lists of files pass through
   * JSON files, since they may be too long for the host's thread. The caller verifies and flushes the archive.
   */
  zipFiles: {
    payload: {
      readonly listPath: string;
      readonly archivePath: string;
      readonly inventoryPath: string;
      /** Gets the originals that have failed, one JSON line each, also after a cancel. With any, the archive is useless. */
      readonly stoppingPath: string;
    };
    result: { readonly fileCount: number; readonly sizeBytes: number };
  };
  /**
   * Reads the archive back and compares it with the inventory that `zipFiles` has written. Several such jobs, each
   * with its `share` of `shares`, read it side by side.
   */
  verifyZippedFiles: {
    payload: {
      readonly archivePath: string;
      readonly inventoryPath: string;
      readonly share: number;
      readonly shares: number;
    };
    result: { readonly verifiedCount: number };
  };
  checkArchiveCrcs: {
    payload: { readonly zipPath: string };
    result: { readonly entryCount: number };
  };
  /** Like `zipDirectory`, with WinZip AES. The archive stays under its hidden name, and the caller verifies it. */
  encryptDirectory: {
    payload: { readonly sourceDir: string; readonly destZipPath: string; readonly password: string };
    result: { readonly candidatePath: string; readonly fileCount: number; readonly sizeBytes: number };
  };
  extractArchive: {
    payload: {
      readonly zipPath: string;
      readonly destDir: string;
      /** Where to write the SHA-256 of each file, as JSON pairs of path and hash. */
      readonly hashesPath?: string;
      /** Extracts only one of `of` parts of about the same size, so that several jobs can share an archive. */
      readonly share?: { readonly index: number; readonly of: number };
    };
    result: {
      readonly destDir: string;
      readonly entryCount: number;
      readonly expandedBytes: number;
      readonly compressedBytes: number;
    };
  };
}

export type FileJobType = keyof FileJobs;

/** Work on the host thread that has a job's cancel, time limit and progress events. */
export type FileOperationType =
  | 'evidenceIntake'
  | 'custodyPhotoIntake'
  | 'custodyFileIntake'
  | 'entityPhotoIntake'
  | 'fullCaseExport'
  | 'selectedEvidenceExport'
  | 'compressedFilesExport'
  | 'pdfPrint';

export interface TimeLimitOptions {
  /** Overrides the job type's default limit. */
  readonly timeoutMs?: number | undefined;
  /** Whether each progress report restarts the limit. */
  readonly resetTimeoutOnProgress?: boolean | undefined;
  /** For work that waits for a person. */
  readonly noOverallDeadline?: boolean | undefined;
}

interface ProgressOptions {
  /** The page's own id for the work; included in every event. */
  readonly operationId?: string | undefined;
  readonly onProgress?: ((event: FileJobProgressEvent) => void) | undefined;
}

export interface FileJobOptions extends TimeLimitOptions, ProgressOptions {
  /** Whether progress events are sent to the windows. Defaults to true. */
  readonly broadcast?: boolean;
  readonly signal?: AbortSignal | undefined;
  /** Awaited before the worker starts: the place to declare a journal, before the first byte. */
  readonly onCapturePlan?: (plan: CapturePlan) => void | Promise<void>;
  /** Awaited after the worker has finished, before anything is published. */
  readonly beforePublish?: () => void | Promise<void>;
  /**
   * Replaces the default publication; called synchronously after the last authority check. If it returns an empty list
   * without publishing, the caller owns the candidates.
   */
  readonly publishCapturedFiles?: (captures: readonly CaptureDescriptor[]) => readonly PublishedCapture[];
}

export interface CapturePlan {
  readonly jobId: string;
  readonly captureId: string;
  readonly captures: readonly CapturePlanEntry[];
}

/** `publishedFiles` is non-enumerable. */
export type FileJobResult<Type extends FileJobType> = FileJobs[Type]['result'] & {
  readonly jobId: string;
} & { readonly publishedFiles: readonly PublishedCapture[] };

export interface FileOperationOptions extends TimeLimitOptions, ProgressOptions {}

export interface FileOperation {
  readonly jobId: string;
  /** Aborted with the failure to report: a cancel or a time limit. */
  readonly signal: AbortSignal;
  reportProgress(report: Partial<FileJobProgressEvent>): void;
}
