/*
 * Walks a source tree synchronously and returns paths relative to its root, which the caller can
 * join to both a source and a destination. The exclusion test is built once and asked about each
 * entry before its kind is judged, so an excluded folder is never entered.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import type { FileJobs } from './job-types.ts';
import type { WorkerJob } from './worker-job.ts';

type Excluded = Omit<FileJobs['copyDirectory']['payload'], 'srcDir' | 'destDir'>;

interface Tree {
  /** Relative paths, each folder before its contents. */
  readonly folders: string[];
  readonly files: string[];
}

export const invalidSource = (message: string) => new QelError('FILE_JOB_SOURCE_INVALID', message);

/** Lists a tree depth first and refuses links and devices in it, unless they are excluded. */
export function listTree(root: string, excluded: Excluded, { throwIfCancelled }: WorkerJob): Tree {
  const isExcluded = exclusionOf(excluded);
  const tree: Tree = { folders: [], files: [] };

  function list(folder: string): void {
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      throwIfCancelled();
      const path = join(folder, entry.name);
      if (isExcluded(path, entry.name, entry.isDirectory())) continue;
      // The entry describes the link, not its target, so the walk can neither leave the root nor
      // run in a circle.
      if (entry.isSymbolicLink()) throw invalidSource('The source directory contains a reparse point.');
      if (entry.isDirectory()) {
        tree.folders.push(path);
        list(path);
      } else if (entry.isFile()) {
        tree.files.push(path);
      } else {
        throw invalidSource('The source directory contains an unsafe file type.');
      }
    }
  }
  list('');
  return tree;
}

function exclusionOf({ excludeNames, excludeSuffixes, excludeRelativePaths }: Excluded) {
  const names = new Set(valuesOf(excludeNames));
  const suffixes = valuesOf(excludeSuffixes);
  const paths = new Set(valuesOf(excludeRelativePaths).map(withSlashes));
  // Names match at every depth, folders included. Suffixes match files only: '-wal' drops
  // 'qel.sqlite-wal' but keeps a folder 'empty-wal'.
  return (path: string, name: string, isFolder: boolean): boolean =>
    paths.has(withSlashes(path)) ||
    names.has(name) ||
    (!isFolder && suffixes.some((suffix) => name.endsWith(suffix)));
}

/** A blank suffix would exclude every file. */
const valuesOf = (list: readonly string[] = []): string[] => list.map((one) => one.trim()).filter(Boolean);

/**
 * Gives both sides of the comparison one form: '.\case\tmp' becomes './case/tmp', then 'case/tmp'.
 * A leading '../' stays.
 */
const withSlashes = (path: string): string => path.replaceAll('\\', '/').replace(/^(\.?\/)+/, '');
