/*
 * Brings a picked PNG or JPEG into managed storage and records it as a new building plan of a
 * workspace. The image is read once at its source, then copied by takeInOriginal, which calls back
 * to accept the copy and to register it. What the first reading found is what gets recorded, so
 * the copy has to hold the same bytes.
 */
import { randomUUID } from 'node:crypto';
import { join, parse, relative, resolve } from 'node:path';
import type { MapPlanPlacement } from '../../shared/cases/map-records.ts';
import type { Shell } from '../../shell/shell.ts';
import { type PickedPath, takeInOriginal } from '../../utils/files/index.ts';
import { resolveLinks } from '../../utils/resolve-links.ts';
import { buildManagedMapPlanDirectory, sanitizeSegment } from '../../utils/storage/managed-storage.ts';
import type { ExportGuard } from '../outputs/export-guard.ts';
import { assertImageDecodes } from './decode-image.ts';
import { readPlanImage } from './plan-image.ts';

interface PlanImport {
  readonly caseId: number;
  readonly workspaceId: string;
  readonly sourcePath: PickedPath;
  readonly placement: MapPlanPlacement;
}

/**
 * The stored file's extension follows the image's type, not the picked name: a JPEG picked as
 * .jpeg is kept as .jpg.
 */
const EXTENSIONS = { 'image/png': '.png', 'image/jpeg': '.jpg' } as const;
/** Leaves room for the folders above it: older programs on Windows can't open longer paths than 260 characters. */
const MAX_NAME_LENGTH = 40;

/** Takes an image in as a new plan of the workspace, and shows it there. */
export async function importMapPlan(
  { db, dataDir, signal, revalidate, assertCurrent }: ExportGuard,
  { caseId, workspaceId, sourcePath, placement }: PlanImport,
  shell: Pick<Shell, 'openPicturePage'>,
): Promise<void> {
  // The path must already be its own resolved form, so a file reached through a link is refused
  // before it is read.
  if (resolveLinks(sourcePath) !== resolve(sourcePath)) {
    throw new Error('Building-plan source cannot use a reparse point.');
  }
  const image = await readPlanImage(sourcePath);
  const planId = randomUUID();
  const { base, name } = parse(sourcePath);
  // Spreading the name cuts it between code points, so a character made of two UTF-16 units is not
  // split at the limit.
  const shortName = [...sanitizeSegment(name, 'building-plan')].slice(0, MAX_NAME_LENGTH).join('');
  const outcome = await takeInOriginal({
    kind: 'map-plan',
    db,
    dataDir,
    caseId,
    source: { path: sourcePath },
    finalPath: join(
      buildManagedMapPlanDirectory(dataDir, caseId, planId),
      `${randomUUID()}_${shortName}${EXTENSIONS[image.mime]}`,
    ),
    signal,
    revalidate,
    assertCurrent,
    // Type, width and height come from the first reading and would be wrong for other bytes.
    // Decoding comes last, since it needs a page of the shell; an image that fails there throws
    // instead of being declined.
    async accept({ candidatePath }) {
      const copy = await readPlanImage(candidatePath);
      if (!copy.bytes.equals(image.bytes)) return false;
      await assertImageDecodes(shell, copy.bytes);
      return true;
    },
    // The path is kept relative to the data folder and with forward slashes, and the actor is
    // asked for only now, at the moment of recording.
    register: ({ path, sha256, sizeBytes }) =>
      db.publishMapPlanRevision(caseId, {
        workspaceId,
        planId,
        placement,
        source: {
          sourceOriginalName: base,
          sourceRelativePath: relative(dataDir, path).replaceAll('\\', '/'),
          sourceSha256: sha256,
          sourceSizeBytes: sizeBytes,
          sourceMime: image.mime,
          sourceWidthPx: image.width,
          sourceHeightPx: image.height,
        },
        actor: assertCurrent().actor,
      }),
    receiptId: ({ id }) => `map-plan:${id}`,
  });
  // This is the answer to accept returning false.
  if (outcome.status === 'declined') {
    throw new Error('Building-plan source changed while it was copied into managed storage.');
  }
  if (outcome.status !== 'registered') throw outcome.error;
}
