import { lstatSync, mkdirSync, readdirSync } from 'node:fs';
import { basename, dirname, join, parse } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { readRecord } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { type ArtifactPathIdentity, captureArtifactPathIdentity } from '../artifact-path-identity.ts';
import { isSamePath } from '../capture/candidates.ts';
import { writeJsonAtomically } from '../durable-json.ts';
import { markFailure } from '../failure-flags.ts';
import { isDescendantPath } from '../paths.ts';
import { readPlainFile } from './read-plain-file.ts';
import type { BuildFolder, PublicationJournalRecord, StagingOwnerRecord } from './staging-types.ts';

export const MAX_BUILD_FOLDERS = 4;
/** Marks a build folder as ours. Removed last, since the sweep never touches an unmarked folder that holds anything. */
export const BUILD_FOLDER_MARKER = '.qel-operation.json';
const MAX_MARKER_BYTES = 4096;
const BUILD_FOLDER_NAME = /^\..+\.partial-[\w-]+$/;

export const hasBuildFolderName = (path: string): boolean => BUILD_FOLDER_NAME.test(basename(path));

/** Drops the component paths, so that four long paths fit into an owner record. */
export const compactBuildFolder = ({ targetPath, parents }: ArtifactPathIdentity): BuildFolder => ({
  path: targetPath,
  identity: { chain: parents.map(({ dev, ino }) => [dev, ino]) },
});

export function identityOfBuildFolder({ path, identity }: BuildFolder): ArtifactPathIdentity {
  const components: string[] = [];
  for (let each = path; each !== dirname(each); each = dirname(each)) components.unshift(each);
  const parents = identity.chain.map(([dev, ino], index) => ({
    path: components[index] ?? '',
    dev,
    ino,
    directory: true,
  }));
  return { targetPath: path, parents, children: [], exists: true };
}

const markOf = ({ product, version, id, pid, processStartedAt }: StagingOwnerRecord) => ({
  product,
  version,
  operationId: id,
  pid,
  processStartedAt,
});

export function makeBuildFolder(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 });
  } catch (error) {
    throw markFailure(error, { side: 'destination' });
  }
}

export const markBuildFolder = (path: string, owner: StagingOwnerRecord): void =>
  writeJsonAtomically(join(path, BUILD_FOLDER_MARKER), { ...markOf(owner), createdAt: isoNow() });

/** `gone`: removed from a folder that is still there. `unreachable`: its drive or a folder above is missing. */
export type BuildFolderState = 'verified' | 'gone' | 'unreachable' | 'unverified';

/** Only a `verified` folder may be removed: this operation built in it, and it holds no output. */
export function judgeBuildFolder(
  folder: BuildFolder,
  owner: StagingOwnerRecord,
  journal: PublicationJournalRecord | null,
): BuildFolderState {
  try {
    return judge(folder, owner, journal);
  } catch {
    return isReadable(parse(folder.path).root) ? 'unverified' : 'unreachable';
  }
}

function judge(
  folder: BuildFolder,
  owner: StagingOwnerRecord,
  journal: PublicationJournalRecord | null,
): BuildFolderState {
  // Lacks the folder itself if a crash came right before or after its creation.
  const recorded = identityOfBuildFolder(folder).parents;
  const found = captureArtifactPathIdentity(folder.path);
  const known = Math.min(found.parents.length, recorded.length);
  if (!isDeepStrictEqual(found.parents.slice(0, known), recorded.slice(0, known))) return 'unverified';
  if (!found.exists) {
    const above = recorded.filter(({ path }) => path !== folder.path);
    return known === above.length ? 'gone' : 'unreachable';
  }
  // Empty after its creation, or after a removal that was interrupted; half a marker after a crash during the marking.
  if (readdirSync(folder.path).every(isHalfWrittenMarker)) return 'verified';
  const marker = readPlainFile(join(folder.path, BUILD_FOLDER_MARKER), MAX_MARKER_BYTES);
  const { createdAt, ...mark } = readRecord(marker && JSON.parse(marker.toString()));
  const holds = (path: string | null) =>
    path !== null && (isSamePath(folder.path, path) || isDescendantPath(folder.path, path));
  const holdsOutput = journal?.entries.some(
    ({ finalPath, previousPath }) => holds(finalPath) || holds(previousPath),
  );
  return createdAt && isDeepStrictEqual(mark, markOf(owner)) && !holdsOutput ? 'verified' : 'unverified';
}

const isHalfWrittenMarker = (name: string): boolean =>
  name.startsWith(`.${BUILD_FOLDER_MARKER}.`) && name.endsWith('.tmp');

function isReadable(path: string): boolean {
  try {
    return lstatSync(path).isDirectory();
  } catch {
    return false;
  }
}
