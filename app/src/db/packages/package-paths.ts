import { assertNoForeignCaseArtifactOverlap } from '../cases/purge/artifact-references.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface PackagePaths {
  /** Whether a package record has exactly this `file_path`. */
  isPackagePath(path: string): boolean;
  /** Throws if another case uses one of these paths, or something inside or above it. */
  assertNoForeignCaseArtifactOverlap(caseId: number, paths: readonly string[]): void;
}

export function createPackagePaths({ db }: CaseUnit): PackagePaths {
  const find = db.prepare<[path: string]>('SELECT 1 FROM packages WHERE file_path = ? LIMIT 1');
  return Object.freeze({
    isPackagePath: (path) => find.get(path) !== undefined,
    assertNoForeignCaseArtifactOverlap: (caseId, paths) =>
      assertNoForeignCaseArtifactOverlap(db, caseId, paths),
  } satisfies PackagePaths);
}
