import { lstatSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import nodePath, { join, type PlatformPath, relative, resolve, sep, win32 } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import { isInside, targetPathKey } from '../files/paths.ts';
import { getSharedDataDir } from '../workspace/shared-data-path.ts';

/** The reason is a sentence for the user. */
export type ManagedPathValidation =
  { readonly ok: true; readonly resolvedPath: string } | { readonly ok: false; readonly reason: string };

const refuse = (reason: string): ManagedPathValidation => ({ ok: false, reason });

/**
 * Whether the path leads to another computer than the workspace's. Windows signs its user in at any share that a program
 * looks at, and every user can write to the database. So ask before the first look at a path that is recorded there.
 */
export function isForeignShare(path: string, dataRoot?: string): boolean {
  const given = path.trim();
  if (!/^[\\/](\?\?)?[\\/]/.test(given)) return false;
  const share = shareOf(dataRoot ?? findOwnRoot());
  return !/^\\\\\w/.test(share) || shareOf(given) !== share;
}

let ownRoot: string | undefined;

/** A worker takes long to find the workspace, and a database may name thousands of files on a share. */
function findOwnRoot(): string {
  ownRoot ??= getSharedDataDir();
  return ownRoot;
}

const shareOf = (path: string): string => targetPathKey(win32.parse(win32.normalize(path)).root, win32);

/** A recorded path that may be looked at, or ''. */
export function localPathOf(recorded: string | null | undefined, dataRoot?: string): string {
  const path = recorded?.trim() ?? '';
  return isForeignShare(path, dataRoot) ? '' : path;
}

/** Whether the path is one of the folders that hold more than one application's files. */
export function isBlockedExternalRoot(
  path: string,
  rules: PlatformPath = nodePath,
  home: string = homedir(),
): boolean {
  const drive = rules.parse(home).root || 'C:\\';
  const systemRoots = rules.sep === '\\' ? [drive, rules.join(drive, 'Users')] : ['/', '/Users', '/home'];
  const userRoots = ['', 'Desktop', 'Documents', 'Downloads'].map((name) => rules.join(home, name));
  const key = targetPathKey(rules.resolve(path), rules);
  return [...systemRoots, ...userRoots].some((root) => targetPathKey(root, rules) === key);
}

/** Whether the path really lies below the base, with no link on the way. It need not exist. */
export function validateCanonicalManagedPath(basePath: string, targetPath: string): ManagedPathValidation {
  const target = resolve(targetPath);
  try {
    const fault = faultOnTheWay(resolve(basePath), target);
    return fault ? refuse(fault) : { ok: true, resolvedPath: target };
  } catch (error) {
    return refuse(`The managed evidence path could not be verified: ${messageOf(error)}`);
  }
}

/** Whether evidence may be kept in this folder. */
export function validateManagedEvidenceRoot(
  path: string,
  dataRoot: string = getSharedDataDir(),
): ManagedPathValidation {
  if (!path.trim()) return refuse('Evidence root is required.');
  const root = resolve(path.trim());
  if (isBlockedExternalRoot(root)) {
    return refuse(
      'That location is too broad for managed evidence storage. Choose a folder inside the QEL managed data directory.',
    );
  }
  if (targetPathKey(root) === targetPathKey(dataRoot)) {
    return refuse(
      'The QEL data directory itself cannot be used as the evidence root. Choose a subfolder inside it.',
    );
  }
  if (!isInside(dataRoot, root)) {
    return refuse(`Custom evidence roots must live inside the QEL managed data directory: ${dataRoot}`);
  }
  return validateCanonicalManagedPath(dataRoot, root);
}

function faultOnTheWay(base: string, target: string): string | null {
  const folder = lstatSync(base, { throwIfNoEntry: false });
  if (folder?.isSymbolicLink()) return 'The QEL managed data directory cannot be a reparse point.';
  if (!folder?.isDirectory()) return 'The QEL managed data directory is unavailable.';

  let existing = base;
  for (const name of relative(base, target).split(sep)) {
    const next = join(existing, name);
    const entry = lstatSync(next, { throwIfNoEntry: false });
    if (!entry) break;
    if (entry.isSymbolicLink()) return 'Managed evidence paths cannot contain reparse points.';
    existing = next;
  }
  const canonical = join(realpathSync.native(existing), relative(existing, target));
  return isInside(realpathSync.native(base), canonical)
    ? null
    : `Custom evidence roots must resolve inside the QEL managed data directory: ${base}`;
}
