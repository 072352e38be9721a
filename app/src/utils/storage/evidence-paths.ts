import { existsSync } from 'node:fs';
import { join, win32 } from 'node:path';
import { buildPhysicalEvidencePath, getPhysicalEvidenceDir } from './managed-layout.ts';
import { localPathOf } from './managed-path-checks.ts';

type MediaField = 'image_path' | 'attachment_path';

/** The recorded path, and only that: a file of the same name elsewhere is not the original. */
export const resolveEvidencePath = (row: { readonly path?: string | null }): string => localPathOf(row.path);

/** The recorded photo or attachment; if it is missing, the file of that name in the item's own media folder. */
export function resolvePhysicalMediaPath(
  evidenceRoot: string,
  row: { readonly id?: number } & { readonly [Field in MediaField]?: string | null },
  field: MediaField,
): string {
  const recorded = row[field]?.trim();
  const path = localPathOf(recorded);
  if (!row.id || !recorded || existsSync(path)) return path;
  // The path may have been recorded on Windows; its `basename` knows both separators.
  const moved = join(getPhysicalEvidenceDir(evidenceRoot, row.id), win32.basename(recorded));
  return existsSync(moved) ? moved : path;
}

export const getPhysicalEvidenceImageDest = (
  evidenceRoot: string,
  evidenceId: number,
  sourcePath: string,
): string => buildPhysicalEvidencePath(evidenceRoot, evidenceId, 'image', sourcePath);

export const getPhysicalEvidenceAttachmentDest = (
  evidenceRoot: string,
  evidenceId: number,
  sourcePath: string,
  fallbackName?: string,
): string => buildPhysicalEvidencePath(evidenceRoot, evidenceId, 'attachment', sourcePath, fallbackName);
