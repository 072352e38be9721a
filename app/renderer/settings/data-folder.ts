import type { WorkspacePaths } from '../../src/shared/channels/workspace.ts';

/** The path of something in the shared data folder, as the system writes it; '' while that folder is unknown. */
export function pathInDataFolder(paths: WorkspacePaths | null, ...names: readonly string[]): string {
  const dataDir = paths?.dataDir.replace(/[\\/]+$/, '');
  if (!dataDir) return '';
  const path = [dataDir, ...names].join('/');
  return /^[a-z]:[\\/]/i.test(path) ? path.replaceAll('/', '\\') : path;
}
