import { lstatSync, readdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { targetPathKey } from '../../../utils/files/index.ts';
import { localPathOf } from '../../../utils/storage/managed-path-checks.ts';
import { PATH_COLUMNS } from '../../path-columns.ts';

/** With this many references in one folder, listing the folder is faster than an lstat for each. */
const LIST_FOLDER_MIN_REFERENCES = 16;

/** What the records used on disk when the index was built. */
export interface ArtifactReferenceIndex {
  /** Throws if a path equals, contains or lies inside something that a record uses. Missing paths are ignored. */
  assertNoOverlap(paths: readonly string[]): void;
}

const RECORDED_PATHS = [
  ...PATH_COLUMNS.flatMap(({ table, columns, isRelative, caseId }) =>
    columns.map((column) => {
      const path = isRelative ? `:dataDir || '/' || nullif(replace(trim(${column}), '\\', '/'), '')` : column;
      return `SELECT ${path} FROM ${table} WHERE ${caseId} <> :caseId`;
    }),
  ),
  `SELECT json_extract(vehicles_json, vehicle.fullkey || '.photoOriginalPath')
    FROM cases JOIN json_each(nullif(trim(vehicles_json), '')) vehicle WHERE cases.id <> :caseId`,
].join(' UNION ');

/** Indexes what every case but this one uses; with 0, what any case uses. */
export function createArtifactReferenceIndex(db: Database, caseId: number): ArtifactReferenceIndex {
  const recorded = db.prepare<object, unknown>(RECORDED_PATHS).pluck();
  const paths = recorded
    .all({ caseId, dataDir: dirname(db.name) })
    .filter((path): path is string => typeof path === 'string' && !!localPathOf(path));

  /** Recorded paths, keyed by their real path and by each folder above it. */
  const used = new Map<string, string>();
  const holding = new Map<string, string>();
  for (const [realPath, path] of locate(paths)) {
    const key = targetPathKey(realPath);
    if (used.has(key)) continue;
    used.set(key, path);
    for (const folder of foldersAbove(key)) {
      if (holding.has(folder)) break; // Its ancestors are already indexed.
      holding.set(folder, path);
    }
  }

  function referenceAt(path: string): string | undefined {
    const realPath = realPathOf(resolve(path));
    if (realPath === null) return undefined;
    const key = targetPathKey(realPath);
    const folder = foldersAbove(key).find((above) => used.has(above));
    return used.get(key) ?? holding.get(key) ?? (folder && used.get(folder));
  }

  return {
    assertNoOverlap(candidates) {
      for (const failedPath of candidates) {
        const referencePath = referenceAt(failedPath);
        if (referencePath === undefined) continue;
        throw new QelError(
          'QEL_CASE_PURGE_SHARED_ARTIFACT',
          'Artifact deletion stopped because a file or folder is also used by another registered reference. Separate overlapping exports or references before retrying.',
          { details: { reason: 'shared_artifact', failedPath, referencePath } },
        );
      }
    },
  };
}

/** Refuses the deletion of what another case uses. */
export function assertNoForeignCaseArtifactOverlap(
  db: Database,
  caseId: number,
  candidatePaths: readonly string[],
): void {
  if (candidatePaths.every((path) => realPathOf(resolve(path)) === null)) return;
  createArtifactReferenceIndex(db, caseId).assertNoOverlap(candidatePaths);
}

/** Refuses the deletion of what any record still uses; the caller has cleared its own before. */
export const assertNoRemainingArtifactReference = (db: Database, candidatePaths: readonly string[]): void =>
  assertNoForeignCaseArtifactOverlap(db, 0, candidatePaths);

/** The folders that hold a path, the nearest first. */
export function foldersAbove(path: string): string[] {
  const folders: string[] = [];
  for (let folder = dirname(path); folder !== (folders.at(-1) ?? path); folder = dirname(folder)) {
    folders.push(folder);
  }
  return folders;
}

/** Yields each existing recorded path with its real path. */
function* locate(paths: readonly string[]): Generator<[realPath: string, path: string]> {
  const byFolder = new Map<string, string[]>();
  for (const path of paths) {
    const folder = dirname(resolve(path));
    const known = byFolder.get(folder);
    if (known) known.push(path);
    else byFolder.set(folder, [path]);
  }
  for (const [folder, recorded] of byFolder) {
    const realFolder = realPathOf(folder);
    if (realFolder === null) continue;
    const listed = recorded.length < LIST_FOLDER_MIN_REFERENCES ? undefined : linksByName(realFolder);
    for (const path of recorded) {
      const place = join(realFolder, basename(resolve(path)));
      // An unlisted name may still exist: file systems accept aliases, such as another letter case.
      const isLink = listed?.get(basename(place)) ?? isLinkAt(place);
      const realPath = isLink ? realPathOf(place) : place;
      if (isLink !== undefined && realPath !== null) yield [realPath, path];
    }
  }
}

/** Which entries of a folder are links; undefined for a folder that can't be listed. */
function linksByName(folder: string): ReadonlyMap<string, boolean> | undefined {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return new Map(entries.map((entry) => [entry.name, entry.isSymbolicLink()]));
  } catch {
    return undefined;
  }
}

/** Undefined if the path doesn't exist. */
function isLinkAt(path: string): boolean | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
  } catch {
    return false;
  }
}

/**
 * Null if the path doesn't exist. Of what can't be looked at, such as a colleague's private folder or a locked drive, only
 * the recorded path is known.
 */
function realPathOf(path: string): string | null {
  try {
    return realpathSync(path);
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes(codeOf(error)) ? null : path;
  }
}
