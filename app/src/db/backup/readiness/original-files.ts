/** Where originals lie, without reading them. */
import { lstatSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { localPathOf, validateCanonicalManagedPath } from '../../../utils/storage/managed-storage.ts';
import type { BackupEvidenceItem } from './inventory-types.ts';

export interface LocatedFile extends Pick<BackupEvidenceItem, 'filePath' | 'file'> {
  /** Only of a present file. */
  readonly sizeBytes?: number;
}

/** Follows links. Anything but a regular file is unreadable. */
export function locate(recordedPath: string): LocatedFile {
  const filePath = localPathOf(recordedPath);
  if (!filePath) return { filePath, file: 'missing' };
  try {
    const stats = statSync(filePath, { throwIfNoEntry: false });
    if (!stats) return { filePath, file: 'missing' };
    return stats.isFile()
      ? { filePath, file: 'present', sizeBytes: stats.size }
      : { filePath, file: 'unreadable' };
  } catch {
    return { filePath, file: 'unreadable' };
  }
}

/** Whether the file really lies below the base, with no link on the way. */
export type PlaceCheck = (base: string, filePath: string) => boolean;

/**
 * The check of `validateCanonicalManagedPath` for very many files: what their paths have in common is checked once.
 * Make a new one for each inventory.
 */
export function createPlaceCheck(): PlaceCheck {
  const folders = new Map<string, boolean>();
  function isSafe(folder: string, check: () => boolean): boolean {
    const known = folders.get(folder) ?? check();
    folders.set(folder, known);
    return known;
  }
  function isNoLink(path: string): boolean {
    try {
      return !lstatSync(path).isSymbolicLink();
    } catch {
      return false; // What can't be looked at may be anything.
    }
  }

  return (base, filePath) => {
    const folder = dirname(filePath);
    const parent = dirname(folder);
    return (
      isSafe(`${base}\0${parent}`, () => validateCanonicalManagedPath(base, parent).ok) &&
      isSafe(folder, () => isNoLink(folder)) &&
      isNoLink(filePath)
    );
  };
}
