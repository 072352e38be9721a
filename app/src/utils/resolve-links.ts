import { existsSync, realpathSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/**
 * Returns an absolute path with the links on it resolved; it need not exist. Managed paths may hold no link, so
 * the folders above them are resolved once, at the start.
 */
export function resolveLinks(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  const parent = dirname(path);
  return parent === path ? path : join(resolveLinks(parent), basename(path));
}
