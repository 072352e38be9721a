/*
 * Turns a folder into one password-protected ZIP without ever showing a partial file under the
 * final name. The request is checked first, a worker job then writes a candidate file, and only a
 * rename gives it the requested name. The destination and the signal are checked both before the
 * job and at the rename, because either can change while the worker runs. Worker events are
 * translated on the way to the caller's progress callback.
 */
import { dirname, resolve } from 'node:path';
import type { FileJobProgressEvent } from '../../shared/channels/events.ts';
import { validateExportPackagePassword } from '../../shared/packages/export-password.ts';
import {
  flushFolder,
  isNameTaken,
  removeFileSync,
  renamePathSync,
  runFileJob,
  throwIfCancelled,
} from '../../utils/files/index.ts';

export interface EncryptionProgress {
  /** The entry being written, or ''. */
  readonly currentFile: string;
  readonly completedFiles: number;
  readonly totalFiles: number;
  readonly bytesProcessed: number;
  readonly totalBytes: number;
}

export interface EncryptedArchiveRequest {
  readonly sourceDir: string;
  readonly destZipPath: string;
  readonly password: string;
  readonly signal?: AbortSignal | undefined;
  readonly onProgress?: (progress: EncryptionProgress) => void;
}

/** Packs a folder as a WinZip AES ZIP, in a worker. The archive is complete under its name, or absent. */
export async function createEncryptedExportArchive(request: EncryptedArchiveRequest) {
  const { sourceDir, signal, onProgress } = request;
  const { enabled, password } = validateExportPackagePassword(request.password);
  if (!enabled) throw new Error('An export package password is required for encrypted ZIP creation.');
  // Made absolute once, so that the checks, the job and the rename all use the same path.
  const destZipPath = resolve(request.destZipPath.trim());
  if (!/\.zip$/i.test(destZipPath)) throw new Error('Encrypted export destination must be a .zip file.');
  function assertMayWrite(): void {
    if (isNameTaken(destZipPath))
      throw new Error(`Encrypted export destination already exists: ${destZipPath}`);
    throwIfCancelled(signal);
  }
  assertMayWrite();

  const { candidatePath, fileCount, sizeBytes } = await runFileJob(
    'encryptDirectory',
    { sourceDir, destZipPath, password },
    { signal, broadcast: false, onProgress: (event) => onProgress?.(progressOf(event)) },
  );
  try {
    // `assertMayWrite` runs again here, so a file that appeared during the job is kept and a late
    // cancel still counts.
    renamePathSync(candidatePath, destZipPath, { verify: assertMayWrite });
  } catch (error) {
    // The job has ended by now, so nothing else would remove its candidate.
    removeFileSync(candidatePath);
    throw error;
  }
  flushFolder(dirname(destZipPath));
  const method = { encrypted: true, encryption: 'AES-256', archiveMethod: 'qel-zip-aes256-store' } as const;
  return { ...method, fileCount, sizeBytes };
}

/**
 * `Number` turns an absent count into NaN and not 0, so the job's events must carry all four
 * counts.
 */
const progressOf = (event: FileJobProgressEvent): EncryptionProgress => ({
  currentFile: String(event.currentPath ?? ''),
  completedFiles: Number(event.fileIndex),
  totalFiles: Number(event.fileCount),
  bytesProcessed: Number(event.transferred),
  totalBytes: Number(event.totalBytes),
});
