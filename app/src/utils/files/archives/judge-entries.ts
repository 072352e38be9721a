import nodePath, { type PlatformPath } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import { isStorableName } from '../../storage/managed-names.ts';
import { ARCHIVE_LIMITS } from './archive-limits.ts';
import type { ArchiveEntry } from './read-directory.ts';
import { METHOD } from './zip-format.ts';

/** The fields that decide whether an entry may be unpacked. Files are checked by the same rules before packing. */
export type Packable = Pick<ArchiveEntry, 'name' | 'isFolder' | 'size' | 'compressedSize'> &
  Partial<Pick<ArchiveEntry, 'isEncrypted' | 'isLink' | 'method'>>;

interface Judged<Entry> {
  /** `path` is relative to the destination folder, with forward slashes. */
  readonly entries: readonly (Entry & { readonly path: string })[];
  readonly expandedBytes: number;
  readonly compressedBytes: number;
}

/** Stands in for "/" in sort keys. NUL sorts first, so a folder's contents follow directly after the folder. */
const KEY_SEPARATOR = '\0';

/** Refuses an archive that could write elsewhere, write one file twice or fill the disk, before anything is written. */
export function judgeEntries<Entry extends Packable>(
  listed: readonly Entry[],
  rules: PlatformPath = nodePath,
): Judged<Entry> {
  if (!listed.length) throw new QelError('FILE_JOB_ARCHIVE_EMPTY', 'Archive did not contain any entries.');
  const kinds = new Map<string, 'file' | 'folder'>();
  let [expandedBytes, compressedBytes] = [0, 0];
  const entries = listed.map((entry) => {
    const path = pathOf(entry.name, rules);
    const key = path.toLowerCase().replaceAll('/', KEY_SEPARATOR);
    if (kinds.has(key)) throw new Error(`Archive contained a duplicate entry path: ${path}`);
    kinds.set(key, entry.isFolder ? 'folder' : 'file');
    const fault = faultOf(entry);
    if (fault) throw new Error(`${fault}: ${path}`);
    expandedBytes += entry.size;
    compressedBytes += entry.compressedSize;
    return { ...entry, path };
  });

  const keys = [...kinds.keys()].sort();
  for (const [index, key] of keys.entries()) {
    if (kinds.get(key) === 'file' && keys[index + 1]?.startsWith(key + KEY_SEPARATOR)) {
      throw new Error(`Archive contained a file in place of a folder: ${key.replaceAll(KEY_SEPARATOR, '/')}`);
    }
  }
  if (expandedBytes > ARCHIVE_LIMITS.expandedBytes) {
    throw new Error('Archive expanded size exceeds the configured safety limit.');
  }
  return { entries, expandedBytes, compressedBytes };
}

function faultOf({
  isEncrypted,
  isLink,
  method = METHOD.stored,
  size,
  compressedSize,
}: Packable): string | null {
  if (isEncrypted) return 'QEL database backups cannot contain encrypted entries';
  if (isLink) return 'Archive contained a symbolic-link or reparse entry';
  if (method !== METHOD.stored && method !== METHOD.deflated)
    return 'Archive entry uses an unsupported compression method';
  if (size && !compressedSize) {
    return 'Archive entry declared zero compressed bytes for non-empty content';
  }
  if (size > ARCHIVE_LIMITS.entryBytes) return 'Archive entry exceeds the allowed expanded size';
  if (size > compressedSize * ARCHIVE_LIMITS.compressionRatio) {
    return 'Archive entry compression ratio exceeds the configured safety limit';
  }
  return null;
}

/** Returns the entry's relative path. Refuses names that leave the destination or that Windows can't store. */
function pathOf(name: string, rules: PlatformPath): string {
  const raw = name.replaceAll('\\', '/');
  const path = raw.replace(/^\/+|\/+$/g, '');
  if (!path.trim()) {
    throw new QelError('FILE_JOB_ARCHIVE_INVALID_ENTRY', 'Archive contained an empty entry name.');
  }
  if (raw.startsWith('/') || /^[a-z]:/i.test(path)) {
    throw pathTraversal('Archive entry used an absolute path', raw);
  }
  const parts = path.split('/');
  if (parts.some((part) => ['', '.', '..'].includes(part)) || path.includes(KEY_SEPARATOR)) {
    throw pathTraversal('Archive entry used an unsafe path', raw);
  }
  if (path.startsWith('..')) {
    throw pathTraversal('Archive entry resolved outside the extraction root', path);
  }
  if (rules.sep === '\\' && !parts.every(isStorableName)) {
    throw pathTraversal('Archive entry has a name that Windows cannot store', path);
  }
  return path;
}

const pathTraversal = (fault: string, name: string) =>
  new QelError('FILE_JOB_ARCHIVE_PATH_TRAVERSAL', `${fault}: ${name}`);
