import { lstatSync, readdirSync } from 'node:fs';
import { dirname, join, normalize, parse, resolve } from 'node:path';
import type { LeftFile } from '../../../shared/cases/left-file.ts';
import {
  type ArtifactPathIdentity,
  CasePurgeArtifactError,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
  isInside,
  isNameTaken,
  type ProvenPackages,
  stampPackage,
  targetPathKey,
} from '../../../utils/files/index.ts';
import {
  classifyManagedEvidencePath,
  type EvidencePathClaim,
} from '../../../utils/storage/managed-evidence-ownership.ts';
import { getPhysicalEvidenceDir, isInManagedDataFolder } from '../../../utils/storage/managed-layout.ts';
import { isBlockedExternalRoot, isForeignShare } from '../../../utils/storage/managed-path-checks.ts';
import { foldersAbove } from './artifact-references.ts';
import { hasStableFileIds } from './stable-file-ids.ts';

interface Artifact {
  readonly kind: 'file' | 'dir';
  /** Names it in messages and reports. */
  readonly label: string;
  readonly targetPath: string;
}

/** A file or folder that is removed with its case. */
export interface PurgeArtifact extends Artifact {
  /** With everything beneath it. */
  readonly identity: ArtifactPathIdentity;
}

const NOTES = {
  outside_managed_storage: 'not removed, outside managed storage',
  unexpected_folder: "not removed, not in this case's managed storage folder",
  unsafe_path: 'not removed, its location could not be verified safely',
  changed_package: 'not removed, no longer the package as it was exported',
  unproven_package: 'not removed, since nothing proves that it still is the package as it was exported',
  network_share: 'not removed, on a network share, which QEL does not open by itself',
  missing_folder: 'not removed, since its drive or folder was not there',
  missing_package: 'not removed, since it was not on the drive that is there now',
} as const;

type PreservationReason = keyof typeof NOTES;

/** A file that the case names but that is kept, because it lies outside the case's storage. */
export interface PreservedArtifact extends Artifact, LeftFile {
  readonly reason: PreservationReason;
}

export interface CasePurgeArtifactManifest {
  readonly entries: readonly PurgeArtifact[];
  readonly preserved: readonly PreservedArtifact[];
}

/** Every path that a case's records name. */
export interface CaseArtifacts {
  readonly evidenceRows: readonly {
    readonly id: number;
    readonly path: string | null;
    readonly image_path: string | null;
    readonly attachment_path: string | null;
  }[];
  readonly packages: readonly {
    readonly file_path: string;
    readonly size_bytes: number | null;
    readonly actor?: string | null;
  }[];
  readonly entityPhotoPaths: readonly string[];
  /** Folders that only this case uses; they are removed whole. */
  readonly folders: readonly { readonly label: string; readonly path: string }[];
}

/** Where the storage keeps the case's files. */
export interface PurgeOwnershipContext {
  readonly caseNo: string;
  /** Former evidence roots lie in it, too: a change of the root moves no files. */
  readonly dataRoot: string;
  readonly evidenceRoot: string;
  readonly provenPackages: ProvenPackages;
}

interface Candidate extends Artifact, Pick<LeftFile, 'exportedBy'> {
  readonly refusal?: PreservationReason | undefined;
}

/** Lists what a purge removes and what it leaves. Refuses when anything to be removed holds a link. */
export function buildCasePurgeArtifactManifest(
  { evidenceRows, packages, entityPhotoPaths, folders }: CaseArtifacts,
  context: PurgeOwnershipContext,
): CasePurgeArtifactManifest {
  const { caseNo, dataRoot } = context;

  /** Checks the path as recorded: normalising would hide a "..". */
  function claim(
    label: string,
    filePath: string | null,
    as: Pick<EvidencePathClaim, 'role' | 'evidenceId'>,
  ): Candidate[] {
    if (!filePath?.trim()) return [];
    const ownership = classifyManagedEvidencePath({ ...as, filePath, caseNo, managedStorageBase: dataRoot });
    const refusal = ownership.ok ? undefined : ownership.reason;
    return [{ kind: 'file', label, targetPath: normalize(filePath.trim()), refusal }];
  }

  const candidates: Candidate[] = [
    ...evidenceRows.flatMap(({ id, path, image_path, attachment_path }) => {
      const media = [image_path, attachment_path].flatMap((file) =>
        claim(`evidence media ${id}`, file, { role: 'custody', evidenceId: id }),
      );
      const primary = claim(`evidence file ${id}`, path, { role: 'primary' });
      return [...primary, ...media, ...mediaFoldersOf(id, media)];
    }),
    ...packages.map((recorded) => exportedPackage(recorded, context)),
    ...entityPhotoPaths.flatMap((path) => claim('entity reference photo', path, { role: 'entity' })),
    ...folders.map(({ label, path }): Candidate => ({ kind: 'dir', label, targetPath: normalize(path) })),
  ];

  const removable = new Map<string, PurgeArtifact>();
  for (const { refusal, label, targetPath } of candidates) {
    const key = targetPathKey(targetPath);
    if (refusal || removable.has(key)) continue;
    const identity = captureArtifactPathIdentity(targetPath, { recursive: true });
    // A package is recorded alike whether it is a file or a folder.
    const kind = isExistingDirectoryIdentity(identity) ? 'dir' : 'file';
    if (identity.exists) removable.set(key, { kind, label, targetPath, identity });
  }
  const goesWithFolder = (key: string) => foldersAbove(key).some((folder) => removable.has(folder));

  const preserved = new Map<string, PreservedArtifact>();
  for (const { refusal, ...artifact } of candidates) {
    const key = targetPathKey(artifact.targetPath);
    if (!refusal || preserved.has(key) || removable.has(key) || goesWithFolder(key)) continue;
    preserved.set(key, { ...artifact, reason: refusal, note: NOTES[refusal] });
  }

  return {
    entries: [...removable].filter(([key]) => !goesWithFolder(key)).map(([, artifact]) => artifact),
    preserved: [...preserved.values()],
  };
}

/** An item's media folder is removed whole, unless a file recorded in it fails the ownership check. */
function mediaFoldersOf(evidenceId: number, media: readonly Candidate[]): Candidate[] {
  return media
    .map(({ targetPath }) => dirname(targetPath))
    .filter((folder) => isManagedEvidenceMediaDirectory(evidenceId, folder))
    .map((folder) => {
      const isInFolder = ({ targetPath }: Candidate) =>
        targetPathKey(dirname(targetPath)) === targetPathKey(folder);
      const refusal = media.find((file) => isInFolder(file) && file.refusal)?.refusal;
      return { kind: 'dir', label: `evidence media directory ${evidenceId}`, targetPath: folder, refusal };
    });
}

/** Checks only the folder's name; its files are checked one by one. */
export const isManagedEvidenceMediaDirectory = (evidenceId: number, folder: string): boolean =>
  getPhysicalEvidenceDir(dirname(dirname(folder)), evidenceId).toLowerCase() === folder.toLowerCase();

/**
 * A package is removed wherever it was saved, but not what the user has put in its place since. A record that points
 * into the workspace's own folders stops the purge.
 */
function exportedPackage(
  { file_path, size_bytes, actor }: CaseArtifacts['packages'][number],
  context: PurgeOwnershipContext,
): Candidate {
  const { dataRoot, evidenceRoot } = context;
  const targetPath = normalize(file_path.trim());
  const artifact = {
    kind: 'file',
    label: 'export package',
    targetPath,
    ...(actor && { exportedBy: actor }),
  } as const;
  if (isForeignShare(file_path, dataRoot)) return { ...artifact, refusal: 'network_share' };
  const key = targetPathKey(resolve(targetPath));
  const holdsWorkspace = [dataRoot, evidenceRoot].some(
    (root) => targetPathKey(resolve(root)) === key || isInside(targetPath, root),
  );
  // The other managed folders hold files of all cases, which the reference index doesn't cover.
  const isManaged =
    isInManagedDataFolder(dataRoot, targetPath) && !isInside(join(dataRoot, 'exports'), targetPath);
  if (holdsWorkspace || isManaged || isBlockedExternalRoot(targetPath)) {
    throw new CasePurgeArtifactError(
      'Artifact cleanup stopped because its ownership or filesystem identity could not be verified.',
      { reason: 'unsafe_export_registration', failedPath: targetPath },
    );
  }
  return { ...artifact, refusal: findRefusal(targetPath, size_bytes, context) };
}

/** Why what is at a package's recorded path stays there, if it does. */
function findRefusal(
  targetPath: string,
  recordedSize: number | null,
  { dataRoot, provenPackages }: PurgeOwnershipContext,
): PreservationReason | undefined {
  const isInWorkspace = isInside(join(dataRoot, 'exports'), targetPath);
  if (!mayExist(targetPath)) {
    if (isInWorkspace) return undefined;
    // A package that was deleted by hand usually leaves its folder; a stick that isn't plugged in leaves nothing.
    const { dir, root } = parse(targetPath);
    if (!mayExist(dir)) return 'missing_folder';
    // The top of a drive is there, too, when another stick has its letter.
    return dir === root ? 'missing_package' : undefined;
  }
  if (isInWorkspace) {
    // Earlier versions saved packages there. Nothing in the workspace is private to one user.
    return !recordedSize || sizeOf(targetPath) === recordedSize ? undefined : 'changed_package';
  }
  // A purge renames before it deletes. Where a rename changes the file's id, it could not recognise the package again.
  if (!hasStableFileIds(dirname(targetPath))) return 'unsafe_path';
  const provenStamp = provenPackages.get(targetPathKey(targetPath));
  if (!provenStamp) return 'unproven_package';
  return stampPackage(targetPath) === provenStamp ? undefined : 'changed_package';
}

/** Another Windows user's package may be where this one can't look. */
function mayExist(path: string): boolean {
  try {
    return isNameTaken(path);
  } catch {
    return true;
  }
}

/** The size of a file, or of all files in a folder. */
function sizeOf(path: string): number {
  const stats = lstatSync(path);
  if (!stats.isDirectory()) return stats.size;
  return readdirSync(path).reduce((total, name) => total + sizeOf(join(path, name)), 0);
}

/** The share of the audit metadata that the list of preserved files may take. */
const PRESERVED_ARTIFACT_AUDIT_BYTES = 32 * 1024;

/** As many preserved files as fit into the audit row, and how many there were. */
export function boundedPreservedArtifacts(preserved: readonly PreservedArtifact[]): object {
  let bytes = 2; // The brackets of the list.
  const excess = preserved.findIndex((artifact) => {
    bytes += Buffer.byteLength(JSON.stringify(artifact)) + 1;
    return bytes > PRESERVED_ARTIFACT_AUDIT_BYTES;
  });
  return {
    preservedArtifactCount: preserved.length,
    preservedArtifacts: excess < 0 ? preserved : preserved.slice(0, excess),
    ...(excess < 0 ? {} : { preservedArtifactsNotListed: preserved.length - excess }),
  };
}
