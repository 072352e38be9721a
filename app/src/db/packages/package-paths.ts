import type { CaseUnit } from '../unit-of-work.ts';

export interface PackagePaths {
  /** Whether a package record has exactly this `file_path`. */
  isPackagePath(path: string): boolean;
}

export function createPackagePaths({ db }: CaseUnit): PackagePaths {
  const find = db.prepare<[path: string]>('SELECT 1 FROM packages WHERE file_path = ? LIMIT 1');
  return Object.freeze({ isPackagePath: (path: string) => find.get(path) !== undefined });
}
