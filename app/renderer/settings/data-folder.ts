import type { WorkspacePaths } from '../../src/shared/channels/workspace.ts';

/** The path of something in the shared data folder, as the system writes it; '' while that folder is unknown. */
export function pathInDataFolder(paths: WorkspacePaths | null, ...names: readonly string[]): string {
  const dataDir = paths?.dataDir.replace(/[\\/]+$/, '');
  if (!dataDir) return '';
  const path = [dataDir, ...names].join('/');
  return /^[a-z]:[\\/]/i.test(path) ? path.replaceAll('/', '\\') : path;
}

/**
 * For the question before a purge or a reset, which delete nothing there: where a restore keeps the workspace that it has
 * replaced, and a whole sentence about the files of damaged or missing databases, if there are any.
 */
export function describeKeptCopies(paths: WorkspacePaths | null): string {
  const snapshots = pathInDataFolder(paths, 'db_snapshot', 'db_restore') || 'the data folder';
  const damaged = paths?.corruptDbDir;
  return `${snapshots}.${damaged ? ` Texts from damaged or missing databases stay in ${damaged}.` : ''}`;
}
