/** What can be told about the selected files before any of them is copied. */
import { open, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import type { BlockedImport } from '../../../shared/evidence/import-result.ts';
import { parseMaxFileSizeToBytes, type StorageSettings } from '../../../shared/settings/storage-settings.ts';
import { NOT_A_FILE, type PickedPath } from '../../../utils/files/index.ts';
import { reasonOf } from './import-failure.ts';

/**
 * A file keeps its `selectionIndex` when others are sorted out: if the second of three is blocked,
 * the allowed ones have 1 and 3.
 */
export interface SelectedFile {
  readonly path: PickedPath;
  readonly originalName: string;
  /** The position in the user's selection, from 1. */
  readonly selectionIndex: number;
}

/** A file that can't be read, and why. */
export interface UnavailableFile extends SelectedFile {
  /**
   * Shown to the user as it stands, in the list of files left out.
   */
  readonly reason: string;
}

export interface ImportRules {
  /** Infinity for no limit. */
  readonly maxFileSizeBytes: number;
  /**
   * The setting's own text, for messages; comparisons use the number of bytes.
   */
  readonly maxFileSizeLabel: string;
}

/**
 * Keys are in lower case with their dot, because `detectMime` looks up what `extname` returns
 * after lowering it.
 */
const MIME_TYPES: Readonly<Record<string, string>> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.avi': 'video/x-msvideo',
  '.mkv': 'video/x-matroska',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.ogg': 'audio/ogg',
  '.flac': 'audio/flac',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
  '.json': 'application/json',
  '.csv': 'text/csv',
  '.zip': 'application/zip',
  '.7z': 'application/x-7z-compressed',
};

/** By extension only; '' for an unknown one. */
export const detectMime = (path: string): string => MIME_TYPES[extname(path).toLowerCase()] ?? '';

export const resolveImportRules = ({ maxFileSize }: StorageSettings): ImportRules => ({
  maxFileSizeBytes: parseMaxFileSizeToBytes(maxFileSize),
  maxFileSizeLabel: maxFileSize,
});

/** Returns the blocked entry for a file over the limit. */
export const blockedBySize = (
  { originalName }: SelectedFile,
  sizeBytes: number,
  { maxFileSizeBytes }: ImportRules,
): BlockedImport | undefined =>
  sizeBytes > maxFileSizeBytes ? { originalName, sizeBytes, maxAllowedBytes: maxFileSizeBytes } : undefined;

/** Sorts the selection, keeping its order. */
export async function collectBlockedImports(paths: readonly PickedPath[], rules: ImportRules) {
  // Every path ends in exactly one of these three lists.
  const allowed: SelectedFile[] = [];
  const blocked: BlockedImport[] = [];
  const unavailable: UnavailableFile[] = [];
  for (const [index, path] of paths.entries()) {
    const file = { path, originalName: basename(path), selectionIndex: index + 1 };
    // The `try` lies inside the loop, so that one unreadable file doesn't keep the rest from being
    // examined.
    try {
      // A file of exactly the limit is allowed, and with a limit of Infinity none is too large.
      // The size is that of this moment; the file can still change before it is copied.
      const oversized = blockedBySize(file, (await readableStats(path)).size, rules);
      if (oversized) blocked.push(oversized);
      else allowed.push(file);
    } catch (error) {
      unavailable.push({ ...file, reason: reasonOf(error) });
    }
  }
  return { allowed, blocked, unavailable };
}

async function readableStats(path: string) {
  const stats = await stat(path);
  // Tested before the file is opened, since opening a named pipe, for example, could wait for a
  // writer without end.
  if (!stats.isFile()) throw new QelError(NOT_A_FILE, 'A folder or a device was selected.');
  // `stat` succeeds without the right to read the content, so only opening the file shows that it
  // can be read. The handle is closed at once.
  await (await open(path)).close();
  return stats;
}
