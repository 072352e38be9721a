/**
 * Recipients extract a package below folders of their own, and Windows can't read paths of more than 260
 * characters. So every name made from source data is fitted to keep its path within the package short.
 * Lengths are UTF-16 code units, as Windows counts them.
 */
import { createHash } from 'node:crypto';
import { posix } from 'node:path';
import { withoutTrailingDots } from '../../../shared/safe-name.ts';

export const MAX_PACKAGE_RELATIVE_PATH_LENGTH = 150;
const MIN_PACKAGE_NAME_LENGTH = 64;
/** Smaller than the minimum for files, so that folders shorten first. */
const MIN_PACKAGE_FOLDER_NAME_LENGTH = 24;
const MAX_KEPT_EXTENSION_LENGTH = 24;
const MAX_KEPT_NAME_END_LENGTH = 28;
const MIN_STEM_LENGTH = 8;

interface PackageName {
  /** The folder that holds the name, from the package root. */
  readonly directory?: string;
  /** Never shortened. */
  readonly prefix?: string;
  readonly name: string;
}

export interface PackageEntryName extends PackageName {
  /** Such as "_1", to tell the name from another in its folder. */
  readonly uniqueSuffix?: string;
  /** An end of the stem that must survive whole. */
  readonly keepEnd?: string;
}

export interface PackageFolderName extends PackageName {
  /** The room that the deepest path inside the folder needs; see `packageReserve`. */
  readonly reserve?: number;
  readonly minLength?: number;
}

export function fitPackageEntryName(entry: PackageEntryName): string {
  const budget = Math.max(roomIn(entry.directory), MIN_PACKAGE_NAME_LENGTH);
  return fit(entry, budget, posix.extname(entry.name));
}

export function fitPackageFolderName(folder: PackageFolderName): string {
  const { directory, reserve = 0, minLength = MIN_PACKAGE_FOLDER_NAME_LENGTH } = folder;
  return fit(folder, Math.max(roomIn(directory) - (reserve > 0 ? reserve + 1 : 0), minLength), '');
}

/** The room that a path needs. A `file` or `folder` segment will be fitted itself, so it counts at most its minimum. */
export function packageReserve(
  ...segments: readonly (string | { readonly file: string } | { readonly folder: string })[]
): number {
  const shortest = segments.map((segment) => {
    if (typeof segment === 'string') return segment;
    return 'file' in segment
      ? segment.file.slice(0, MIN_PACKAGE_NAME_LENGTH)
      : segment.folder.slice(0, MIN_PACKAGE_FOLDER_NAME_LENGTH);
  });
  return shortest.join('/').length;
}

/** Two paths with one key would be the same file on some recipient's system. */
export const packagePathKey = (path: string): string => path.normalize('NFC').toLowerCase();

function roomIn(directory = ''): number {
  const { length } = directory.replace(/\/+$/, '');
  return MAX_PACKAGE_RELATIVE_PATH_LENGTH - (length ? length + 1 : 0);
}

/** A shortened name carries a digest of the whole name, so that different long names stay different. */
const markOf = (name: string): string => `_${createHash('sha256').update(name).digest('hex').slice(0, 8)}`;

/** Cuts a name that is too long in UTF-8 bytes, which is how Linux counts. */
export function fitNameBytes(name: string, maxBytes: number): string {
  if (Buffer.byteLength(name) <= maxBytes) return name;
  const mark = markOf(name);
  // `encodeInto` stops before a character that doesn't fit whole.
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(maxBytes - mark.length));
  return withoutTrailingDots(name.slice(0, read)) + mark;
}

function fit(entry: PackageEntryName, budget: number, extension: string): string {
  const { prefix = '', name, uniqueSuffix = '', keepEnd = '' } = entry;
  const fullName = prefix + name;
  if (!uniqueSuffix && fullName.length <= budget) return fullName;

  const mark = markOf(fullName);
  const free = budget - prefix.length - mark.length - uniqueSuffix.length;
  const keepsExtension =
    extension.length <= MAX_KEPT_EXTENSION_LENGTH && free - extension.length >= MIN_STEM_LENGTH;
  const keptExtension = keepsExtension ? extension : '';
  const stem = name.slice(0, name.length - keptExtension.length);
  const room = Math.max(free - keptExtension.length, 0);
  const end = stem.length > room ? endToKeep(stem, room, keepEnd) : '';
  const start = stem
    .slice(0, room - end.length)
    .replace(/[\ud800-\udbff]$/, '')
    .replace(/[. ]+$/, '');
  return prefix + start + mark + end + uniqueSuffix + keptExtension;
}

/** Names made from a template differ at their end, in a date or a number. */
function endToKeep(stem: string, room: number, keepEnd: string): string {
  const tail = stem.slice(stem.length - Math.min(MAX_KEPT_NAME_END_LENGTH, Math.floor(room / 2)));
  const end = /[_-].*/s.exec(tail)?.[0] ?? '';
  return stem.endsWith(keepEnd) && !end.endsWith(keepEnd) && keepEnd.length <= room ? keepEnd : end;
}
