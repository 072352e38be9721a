import nodePath, { type PlatformPath } from 'node:path';
import { codeOf } from '../../shared/errors.ts';
import { readId } from '../../shared/values/read.ts';
import { isDescendantPath, isInside, targetPathKey } from '../files/paths.ts';
import { getSharedDataDir } from '../workspace/shared-data-path.ts';
import {
  buildCaseEntityPhotoDirectory,
  buildManagedCaseDirectory,
  buildManagedReconCaseDirectory,
  EVIDENCE_LAYOUT_FOLDER_NAMES,
  getPhysicalEvidenceDir,
  isInManagedDataFolder,
} from './managed-layout.ts';
import { CASE_IDENTITY_INVALID, managedFolderKey, normalizeManagedCaseIdentity } from './managed-names.ts';
import { isBlockedExternalRoot, validateCanonicalManagedPath } from './managed-path-checks.ts';

/** A case's claim to a file. */
export interface EvidencePathClaim {
  /** Exactly as recorded: normalising would hide a "..". */
  readonly filePath: string | null;
  readonly caseNo: string;
  readonly role: 'primary' | 'custody' | 'entity';
  /** Needed for custody media. */
  readonly evidenceId?: number;
  readonly managedStorageBase?: string;
}

export type ManagedEvidenceOwnership =
  | {
      readonly ok: true;
      /** The evidence root that was in force when the file came in. */
      readonly impliedRoot: string;
      readonly ownerDirectory: string;
    }
  | {
      readonly ok: false;
      readonly reason: 'outside_managed_storage' | 'unexpected_folder' | 'unsafe_path';
      readonly detail?: string;
    };

/** Whether the recorded file lies where the storage keeps this case's files, under any evidence root. */
export function classifyManagedEvidencePath(claim: EvidencePathClaim): ManagedEvidenceOwnership {
  const ownership = classifyByFolders(claim);
  if (!ownership.ok) return ownership;
  const { filePath, managedStorageBase = getSharedDataDir() } = claim;
  const onDisk = validateCanonicalManagedPath(managedStorageBase, readPath(filePath));
  return onDisk.ok ? ownership : { ok: false, reason: 'unsafe_path', detail: onDisk.reason };
}

/**
 * Throws unless an item's file lies where the storage keeps its case's files. Every Windows user can write to the
 * database, so a row could name a file that only this one may read. `what` ends the sentence "QEL cannot …".
 */
export function assertManagedOriginal(
  { path, case_no }: { readonly path?: string | null; readonly case_no: string | null },
  managedStorageBase: string,
  { subject, what }: { readonly subject: string; readonly what: string },
): void {
  const claim = { filePath: path ?? null, caseNo: case_no ?? '', managedStorageBase };
  if (classifyManagedEvidencePath({ ...claim, role: 'primary' }).ok) return;
  throw new Error(
    `${subject} is not in managed evidence storage, so QEL cannot ${what}. Review its recorded location.`,
  );
}

/**
 * Whether a log or video of a reconstruction lies in the folder of its case, or in the evidence root. If its record has no
 * hash, nothing proves a file elsewhere, which may be private to this Windows user.
 */
export const isManagedReconFile = (
  filePath: string,
  {
    caseId,
    dataDir,
    evidenceRoot,
  }: { readonly caseId: number; readonly dataDir: string; readonly evidenceRoot: string },
): boolean =>
  [buildManagedReconCaseDirectory(dataDir, caseId), evidenceRoot].some((folder) =>
    isInside(folder, filePath),
  ) && validateCanonicalManagedPath(dataDir, filePath).ok;

/** The same check on the path's text alone. */
export function classifyByFolders(
  { filePath, caseNo, role, evidenceId = 0, managedStorageBase = getSharedDataDir() }: EvidencePathClaim,
  rules: PlatformPath = nodePath,
): ManagedEvidenceOwnership {
  if (role === 'custody' && !readId(evidenceId)) {
    throw new TypeError('Custody media ownership requires a positive evidence ID.');
  }
  const recorded = readPath(filePath);
  if (!isSafePath(recorded, rules)) return { ok: false, reason: 'unsafe_path' };
  const base = rules.resolve(managedStorageBase);
  const path = rules.resolve(recorded);
  if (!isInside(base, path, rules)) return { ok: false, reason: 'outside_managed_storage' };

  const inCaseFolder = (root: string) => buildManagedCaseDirectory(root, caseNo, rules);
  const inItemFolder = (root: string) => getPhysicalEvidenceDir(root, evidenceId, rules);
  const inPhotoFolder = (root: string) => buildCaseEntityPhotoDirectory(root, caseNo, rules);
  const ownersIn = {
    primary: [inCaseFolder],
    custody: [inItemFolder, inCaseFolder],
    entity: [inPhotoFolder],
  };
  const isOwnedBy = (owner: string) =>
    role === 'entity'
      ? isDescendantPath(owner, path, rules)
      : targetPathKey(owner, rules) === targetPathKey(rules.dirname(path), rules);

  try {
    // Such a case would own the custody media of every item, or the entity photos of other cases.
    if (isLayoutFolder(normalizeManagedCaseIdentity(caseNo).segment, rules)) {
      return { ok: false, reason: 'unexpected_folder' };
    }
    const roots = possibleRootsOf(path, base, rules);
    for (const ownerIn of ownersIn[role]) {
      for (const impliedRoot of roots) {
        const owner = ownerIn(impliedRoot);
        // Returns the folder as the record spells it, which may differ in letter case.
        if (isOwnedBy(owner)) return { ok: true, impliedRoot, ownerDirectory: path.slice(0, owner.length) };
      }
    }
  } catch (error) {
    if (codeOf(error) !== CASE_IDENTITY_INVALID) throw error;
  }
  return { ok: false, reason: 'unexpected_folder' };
}

const readPath = (filePath: string | null): string => filePath?.trim() ?? '';

function isSafePath(path: string, rules: PlatformPath): boolean {
  const isDevicePath = rules.sep === '\\' && /^[\\/]{2}[?.][\\/]/.test(path);
  return (
    rules.isAbsolute(path) && !isDevicePath && !path.includes('\0') && !path.split(/[\\/]/).includes('..')
  );
}

const isLayoutFolder = (name: string, rules: PlatformPath): boolean =>
  EVIDENCE_LAYOUT_FOLDER_NAMES.includes(managedFolderKey(name, rules));

/** The folders above the file that can be or have been an evidence root, the nearest first. */
function possibleRootsOf(path: string, base: string, rules: PlatformPath): string[] {
  const roots: string[] = [];
  for (let root = rules.dirname(path); isInside(base, root, rules); root = rules.dirname(root)) {
    const isWithinLayout = rules
      .relative(base, root)
      .split(rules.sep)
      .some((name) => isLayoutFolder(name, rules));
    if (!isWithinLayout && !isInManagedDataFolder(base, root, rules) && !isBlockedExternalRoot(root, rules)) {
      roots.push(root);
    }
  }
  return roots;
}
