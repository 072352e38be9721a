import type { WorkspacePaths } from '../../src/shared/channels/workspace.ts';

/** The path of something in the shared data folder, as the system writes it; '' while that folder is unknown. */
export function pathInDataFolder(paths: WorkspacePaths | null, ...names: readonly string[]): string {
  const dataDir = paths?.dataDir.replace(/[\\/]+$/, '');
  if (!dataDir) return '';
  const path = [dataDir, ...names].join('/');
  return /^[a-z]:[\\/]/i.test(path) ? path.replaceAll('/', '\\') : path;
}

/** Where a restore keeps the workspace that it has replaced. Neither a purge nor a reset deletes anything there. */
export const safetySnapshotsIn = (paths: WorkspacePaths | null): string =>
  pathInDataFolder(paths, 'db_snapshot', 'db_restore') || 'the data folder';
