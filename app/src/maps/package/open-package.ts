/*
 * Opens a package archive and indexes its entries, without verifying signatures or hashes. The
 * size of the opened file is tested first, then the directory is listed and indexed by name, and
 * last the manifest entry is read and parsed as JSON. On success the descriptor stays open for the
 * caller, who reads the file contents through it; if a step after opening fails, it is closed
 * here.
 */
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { codeOf } from '../../shared/errors.ts';
import { type ArchiveEntry, readArchiveDirectory } from '../../utils/files/index.ts';
import { offlineMapError } from '../offline-map-error.ts';
import { assertPlainPath } from '../plain-path.ts';
import { MANIFEST_FILE, MAX_CONTENT_BYTES, MAX_FILES, MAX_MANIFEST_BYTES } from './manifest.ts';

const MAX_PACKAGE_BYTES = MAX_CONTENT_BYTES + 8 * 1024 ** 2;

/** A package file that is open for reading. */
export interface OpenMapPackage {
  readonly archive: number;
  readonly entries: ReadonlyMap<string, ArchiveEntry>;
  /** The content of its manifest file, not checked yet. */
  readonly envelope: unknown;
}

export function openPackage(file: string): OpenMapPackage {
  // Opening a named pipe would wait for ever.
  if (assertPlainPath(file)?.isFile() === false) throw offlineMapError('map_package_format');
  const archive = openSync(file, 'r');
  try {
    if (fstatSync(archive).size > MAX_PACKAGE_BYTES) throw offlineMapError('map_package_format');
    const entries = indexEntries(listEntries(archive));
    return { archive, entries, envelope: readEnvelope(archive, entries.get(MANIFEST_FILE)) };
  } catch (error) {
    closeSync(archive);
    throw error;
  }
}

function listEntries(archive: number): readonly ArchiveEntry[] {
  try {
    return readArchiveDirectory(archive);
  } catch (cause) {
    // Errors that have a code, such as those of the file system, pass unchanged; the rest count as
    // a wrong format.
    if (codeOf(cause)) throw cause;
    throw offlineMapError('map_package_format', { cause }); // No ZIP, or only a part of one.
  }
}

function indexEntries(listed: readonly ArchiveEntry[]): ReadonlyMap<string, ArchiveEntry> {
  const entries = new Map(listed.map((entry) => [entry.name, entry]));
  // Entries must be stored without compression, because later reads take their bytes straight from
  // dataOffset.
  const isStored = ({ isFolder, isEncrypted, method, size, compressedSize }: ArchiveEntry) =>
    !isFolder && !isEncrypted && method === 0 && size === compressedSize;
  // A repeated name collapses in the map and leaves it smaller than the list. The one entry above
  // MAX_FILES is the manifest.
  if (listed.length > MAX_FILES + 1 || entries.size < listed.length || !listed.every(isStored)) {
    throw offlineMapError('map_archive_inventory');
  }
  return entries;
}

function readEnvelope(archive: number, entry: ArchiveEntry | undefined): unknown {
  // Tested before the buffer is allocated, as the size comes from the archive.
  if (!entry || entry.size > MAX_MANIFEST_BYTES) throw offlineMapError('map_archive_manifest');
  const bytes = Buffer.alloc(entry.size);
  readSync(archive, bytes, 0, bytes.length, entry.dataOffset);
  try {
    return JSON.parse(bytes.toString());
  } catch (cause) {
    throw offlineMapError('map_archive_manifest', { cause });
  }
}
