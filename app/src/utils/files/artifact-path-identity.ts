import { type BigIntStats, lstatSync, readdirSync, realpathSync } from 'node:fs';
import { dirname, format, isAbsolute, join, normalize, parse } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { QelError } from '../../shared/errors.ts';
import { targetPathKey } from './paths.ts';

/** Device and file id as decimal strings, since JSON would round 64-bit numbers. */
interface VolumeEntry {
  readonly dev: string;
  readonly ino: string;
}

export interface PathComponentIdentity extends VolumeEntry {
  readonly path: string;
  readonly directory: boolean;
}

/**
 * The files and folders along a path at one moment. Stored in journals, and compared before each step that relies on
 * it.
 */
export interface ArtifactPathIdentity {
  readonly targetPath: string;
  /** From the first folder below the volume root down to the target, or to the last that exists. */
  readonly parents: readonly PathComponentIdentity[];
  /** Everything beneath the target, by relative path; empty unless the capture was recursive. */
  readonly children: readonly PathComponentIdentity[];
  readonly exists: boolean;
  /** Only in the identity of a volume root. */
  readonly volumeRoot?: VolumeEntry;
}

export interface CaptureOptions {
  /** For an output folder, which may be a drive's root. Never set it for something that will be deleted. */
  readonly allowVolumeRoot?: boolean;
  /** To read a file or remove a name of it. Never to write: that also changes the file under its other names. */
  readonly allowHardLinks?: boolean;
  readonly recursive?: boolean;
  /** The parent folder's identity and the target's stats, just read: saves work for many files in one folder. */
  readonly found?: { readonly folder: ArtifactPathIdentity; readonly stats: BigIntStats | undefined };
}

export interface AssertOptions extends CaptureOptions {
  /** For resuming a deletion: children may be missing, but none may be new or changed. */
  readonly allowMissingChildren?: boolean;
}

type Refusal =
  | 'unsafe_artifact_root'
  | 'unsafe_artifact_type'
  | 'unsafe_reparse_point'
  | 'unsafe_artifact_parent'
  | 'ambiguous_hard_link'
  | 'unsafe_canonical_path'
  | 'artifact_identity_changed';

/** A path was left untouched because its identity or ownership could not be verified. */
export class CasePurgeArtifactError extends QelError {
  override readonly name = 'CasePurgeArtifactError';
  readonly details: Readonly<Record<string, unknown>>;

  constructor(message: string, details: Readonly<Record<string, unknown>> = {}, cause?: unknown) {
    super('QEL_CASE_PURGE_ARTIFACT_FAILED', message, { cause });
    this.details = details;
  }
}

/** Reads every component of a path. Refuses links, devices and non-canonical paths. */
export function captureArtifactPathIdentity(
  path: string,
  options: CaptureOptions = {},
): ArtifactPathIdentity {
  const targetPath = withoutTrailingSeparator(path);
  if (!isAbsolute(targetPath)) throw refusal('unsafe_artifact_root', targetPath);
  if (targetPath === dirname(targetPath)) return captureVolumeRoot(targetPath, options);

  const { found } = options;
  if (found?.folder.exists && !isExistingDirectoryIdentity(found.folder)) {
    throw refusal('unsafe_artifact_parent', found.folder.targetPath);
  }
  const parents = [...(found?.folder.parents ?? [])];
  for (const component of found ? [targetPath] : componentsOf(targetPath)) {
    const stats = found ? found.stats : lstatSync(component, { bigint: true, throwIfNoEntry: false });
    if (!stats) return { targetPath, parents, children: [], exists: false };
    if (component !== targetPath && !stats.isDirectory() && !stats.isSymbolicLink()) {
      throw refusal('unsafe_artifact_parent', component);
    }
    assertPlainEntry(component, stats, options);
    parents.push(identityOf(component, stats));
  }
  // Not `realpathSync.native`: it resolves a mapped drive to its share, so every path there would be refused.
  if (!found && targetPathKey(realpathSync(targetPath)) !== targetPathKey(targetPath)) {
    throw refusal('unsafe_canonical_path', targetPath);
  }
  const hasChildren = options.recursive && parents.at(-1)?.directory;
  return { targetPath, parents, children: hasChildren ? readTree(targetPath, options) : [], exists: true };
}

/**
 * Throws if the path no longer leads to the recorded item; otherwise returns the current identity. Pass the new path
 * to check an item that was renamed within its folder.
 */
export function assertArtifactPathIdentity(
  identity: ArtifactPathIdentity,
  path: string = identity.targetPath,
  options: AssertOptions = {},
): ArtifactPathIdentity {
  const current = captureArtifactPathIdentity(path, options);
  const isSame =
    current.exists === identity.exists &&
    isDeepStrictEqual(current.parents, parentsAt(current.targetPath, identity)) &&
    isDeepStrictEqual(current.volumeRoot, identity.volumeRoot) &&
    (!options.recursive || hasKnownChildren(current, identity, options));
  if (!isSame) throw refusal('artifact_identity_changed', path);
  return current;
}

export const isExistingDirectoryIdentity = ({ exists, volumeRoot, parents }: ArtifactPathIdentity): boolean =>
  exists && (volumeRoot !== undefined || parents.at(-1)?.directory === true);

const refusal = (reason: Refusal, failedPath: string): CasePurgeArtifactError =>
  new CasePurgeArtifactError(
    'Artifact cleanup stopped because its ownership or filesystem identity could not be verified.',
    { reason, failedPath },
  );

const withoutTrailingSeparator = (path: string): string => format(parse(normalize(path)));

const componentsOf = (path: string): string[] =>
  path === dirname(path) ? [] : [...componentsOf(dirname(path)), path];

function captureVolumeRoot(root: string, options: CaptureOptions): ArtifactPathIdentity {
  if (!options.allowVolumeRoot || options.recursive) throw refusal('unsafe_artifact_root', root);
  const stats = lstatSync(root, { bigint: true });
  if (!stats.isDirectory()) throw refusal('unsafe_artifact_type', root);
  const { dev, ino } = identityOf(root, stats);
  return { targetPath: root, parents: [], children: [], exists: true, volumeRoot: { dev, ino } };
}

function assertPlainEntry(path: string, stats: BigIntStats, { allowHardLinks }: CaptureOptions): void {
  if (stats.isDirectory()) return;
  if (stats.isSymbolicLink()) throw refusal('unsafe_reparse_point', path);
  if (!stats.isFile()) throw refusal('unsafe_artifact_type', path);
  if (stats.nlink > 1n && !allowHardLinks) throw refusal('ambiguous_hard_link', path);
}

const identityOf = (path: string, stats: BigIntStats): PathComponentIdentity => ({
  path,
  dev: String(stats.dev),
  ino: String(stats.ino),
  directory: stats.isDirectory(),
});

function readTree(target: string, options: CaptureOptions): PathComponentIdentity[] {
  const children: PathComponentIdentity[] = [];
  const folders = [''];
  for (const folder of folders) {
    for (const name of readdirSync(join(target, folder))) {
      const path = join(folder, name);
      const stats = lstatSync(join(target, path), { bigint: true });
      assertPlainEntry(join(target, path), stats, options);
      children.push(identityOf(path, stats));
      if (stats.isDirectory()) folders.push(path);
    }
  }
  return children.sort((one, other) => one.path.localeCompare(other.path));
}

/** The recorded components as expected at this path. Returns null if a missing item is looked for under another path. */
function parentsAt(path: string, identity: ArtifactPathIdentity): readonly PathComponentIdentity[] | null {
  if (targetPathKey(path) === targetPathKey(identity.targetPath)) return identity.parents;
  const item = identity.parents.at(-1);
  return identity.exists && item ? [...identity.parents.slice(0, -1), { ...item, path }] : null;
}

/** Compares by path, not by list position: another user's locale may sort the list differently. */
function hasKnownChildren(
  current: ArtifactPathIdentity,
  identity: ArtifactPathIdentity,
  { allowMissingChildren }: AssertOptions,
): boolean {
  const known = new Map(identity.children.map((child) => [child.path, child]));
  return (
    (allowMissingChildren || current.children.length === known.size) &&
    current.children.every((child) => isDeepStrictEqual(child, known.get(child.path)))
  );
}
