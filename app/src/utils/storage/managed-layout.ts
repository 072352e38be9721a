/*
 * Builds the paths under which the storage keeps its files, and tells whether a path lies in a
 * reserved area. Evidence hangs below an evidence root, by case number or by physical item; the
 * other areas hang below the data folder, by numeric case ID. The builders only compute paths and
 * create no folders. An identity that fails its check throws a QelError whose code names the area,
 * before any path is returned. Functions that take `rules` can judge Windows paths on another
 * system, and they hand the same rules on to each step.
 */
import nodePath, { basename, extname, join, type PlatformPath } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { readId } from '../../shared/values/read.ts';
import { isInside } from '../files/paths.ts';
import {
  CASE_IDENTITY_INVALID,
  managedFolderKey,
  normalizeManagedCaseIdentity,
  sanitizeSegment,
} from './managed-names.ts';

/** The folders of the data folder that hold anything but evidence. */
export const MANAGED_DATA_FOLDER_NAMES = [
  'statements',
  'recon-assets',
  'map-snapshots',
  'map-plans',
  'exports',
  'db_snapshot',
  '.case-purge-journal',
  '.evidence-import-journal',
  '.evidence-remove-journal',
  '.evidence-rename-journal',
  '.recon-remove-journal',
  '.qel-coordination',
  '_corrupt_db',
  'branding',
] as const;

/**
 * Recorded paths contain these two names, so changing one would leave files already stored without
 * an owner.
 */
const PHYSICAL_FOLDER = '_physical';
export const ENTITY_PHOTO_FOLDER = '_entity-photos';
/** What the storage keeps for itself within an evidence root and within a case folder. */
export const EVIDENCE_LAYOUT_FOLDER_NAMES: readonly string[] = [PHYSICAL_FOLDER, ENTITY_PHOTO_FOLDER];

/** Whether the path is one of the data folder's fixed folders or lies in one. */
export function isInManagedDataFolder(
  dataRoot: string,
  path: string,
  rules: PlatformPath = nodePath,
): boolean {
  if (!isInside(dataRoot, path, rules)) return false;
  // For C:\D\evidence\exports below C:\D this gives "evidence", so a folder deeper down that
  // shares a reserved name doesn't count.
  const [first = ''] = rules.relative(dataRoot, path).split(rules.sep);
  // On Windows "EXPORTS. " and "exports:x" both become "exports". Compared as spelled, they would
  // pass for folders that are not reserved.
  const key = managedFolderKey(first, rules);
  return MANAGED_DATA_FOLDER_NAMES.some((name) => name === key);
}

/** The folder of a case's primary evidence. */
export function buildManagedCaseDirectory(
  evidenceRoot: string,
  caseNo: string,
  rules: PlatformPath = nodePath,
): string {
  const folder = rules.join(evidenceRoot, normalizeManagedCaseIdentity(caseNo).segment);
  // A number such as "..x" is a valid name by itself, but this check refuses it. Callers see the
  // same code as for an invalid number, so they handle both alike.
  if (!isInside(evidenceRoot, folder, rules)) {
    throw new QelError(CASE_IDENTITY_INVALID, 'Case storage path escapes the managed root.');
  }
  return folder;
}

/**
 * Lies inside the case folder, so an invalid case number throws here as well.
 */
export const buildCaseEntityPhotoDirectory = (
  evidenceRoot: string,
  caseNo: string,
  rules: PlatformPath = nodePath,
): string => rules.join(buildManagedCaseDirectory(evidenceRoot, caseNo, rules), ENTITY_PHOTO_FOLDER);

/** The folder of a physical item's photos and attachments. */
export const getPhysicalEvidenceDir = (
  evidenceRoot: string,
  evidenceId: number,
  rules: PlatformPath = nodePath,
): string => rules.join(evidenceRoot, PHYSICAL_FOLDER, `ev-${evidenceId}`);

/**
 * Compares with the folder of this one item: a file in ev-7 gives false for item 8.
 */
export const isManagedPhysicalEvidencePath = (
  evidenceRoot: string,
  evidenceId: number,
  filePath: string,
): boolean => isInside(getPhysicalEvidenceDir(evidenceRoot, evidenceId), filePath);

/** A new file for a physical item. Its name follows the fallback, its kind the source, where both are given. */
export function buildPhysicalEvidencePath(
  evidenceRoot: string,
  evidenceId: number,
  kind: 'image' | 'attachment',
  sourcePath: string,
  fallbackName = '',
): string {
  const [stem, usualExtension] = kind === 'image' ? ['photo', 'jpg'] : ['attachment', 'bin'];
  // The source decides the extension even if the fallback has another: "/x/IMG.JPEG" with "Front
  // door.png" ends in ".jpeg". slice drops the dot, so a name without an extension, or with a bare
  // dot at its end, leaves "" and gets the usual one below.
  const extension = extname(sourcePath || fallbackName).slice(1);
  const { name } = nodePath.parse(basename(fallbackName || sourcePath));
  // The time in milliseconds keeps apart files of one name that come in at different moments. If
  // nothing usable is left of the name, the stem takes its place, as in "photo_5_photo.jpg".
  const fileName = `${stem}_${Date.now()}_${sanitizeSegment(name, stem)}`;
  // Cleaned apart from the name, since an extension can carry forbidden characters too:
  // "txt:hidden" becomes "txt_hidden" and can't open a stream on Windows.
  const safeExtension = sanitizeSegment(extension.toLowerCase(), usualExtension);
  return join(getPhysicalEvidenceDir(evidenceRoot, evidenceId), `${fileName}.${safeExtension}`);
}

/**
 * Makes the builder for one area. The type of `area` admits only names from the list above, so a
 * case folder can't be built in an area that isInManagedDataFolder doesn't know.
 */
const caseFolderIn =
  (area: (typeof MANAGED_DATA_FOLDER_NAMES)[number], code: string, subject: string) =>
  (dataRoot: string, caseId: number): string => {
    // Zero, negative numbers, fractions and NaN give no ID, so no folder such as "case-NaN" can
    // arise.
    const id = readId(caseId);
    if (!id) throw new QelError(code, `A valid case ID is required for managed ${subject} storage.`);
    return join(dataRoot, area, `case-${id}`);
  };

/**
 * Shared by the case folder and the folders below it, so a caller gets one code whichever part of
 * the identity is invalid.
 */
const STATEMENT_IDENTITY_INVALID = 'QEL_STATEMENT_STORAGE_IDENTITY_INVALID';
const PLAN_IDENTITY_INVALID = 'QEL_MAP_PLAN_STORAGE_IDENTITY_INVALID';

export const buildManagedReconCaseDirectory = caseFolderIn(
  'recon-assets',
  'QEL_RECON_STORAGE_IDENTITY_INVALID',
  'Recon',
);
export const buildManagedStatementCaseDirectory = caseFolderIn(
  'statements',
  STATEMENT_IDENTITY_INVALID,
  'Statement',
);
export const buildManagedMapSnapshotCaseDirectory = caseFolderIn(
  'map-snapshots',
  'QEL_MAP_SNAPSHOT_STORAGE_IDENTITY_INVALID',
  'Incident Map snapshot',
);
export const buildManagedMapPlanCaseDirectory = caseFolderIn(
  'map-plans',
  PLAN_IDENTITY_INVALID,
  'building-plan',
);

/**
 * The statement and revision numbers are checked first, the case ID only while the path is joined.
 */
export function buildManagedStatementRevisionDirectory(
  dataRoot: string,
  caseId: number,
  statementNumber: number,
  revisionNumber: number,
): string {
  const statement = readId(statementNumber);
  const revision = readId(revisionNumber);
  if (!statement || !revision) {
    throw new QelError(
      STATEMENT_IDENTITY_INVALID,
      'Valid Statement and revision numbers are required for managed storage.',
    );
  }
  // The padding sets a least width and never cuts: 7 and 3 give STM-007/R03, 1234 and 100 give
  // STM-1234/R100. So different numbers never share a folder.
  return join(
    buildManagedStatementCaseDirectory(dataRoot, caseId),
    `STM-${String(statement).padStart(3, '0')}`,
    `R${String(revision).padStart(2, '0')}`,
  );
}

/** The folder of one building plan's source images. */
export function buildManagedMapPlanDirectory(dataRoot: string, caseId: number, planId: string): string {
  const id = planId.trim();
  // One letter or digit, then up to 79 letters, digits or hyphens. Without dots and separators the
  // ID can't lead to another folder. It is tested after trimming, and the trimmed form names the
  // folder.
  if (!/^[a-z0-9][a-z0-9-]{0,79}$/i.test(id)) {
    throw new QelError(PLAN_IDENTITY_INVALID, 'A valid building-plan ID is required for managed storage.');
  }
  return join(buildManagedMapPlanCaseDirectory(dataRoot, caseId), id);
}
