/** Checks the originals of a standalone report. Images go first, in batches, so that staging holds few copies. */
import { statSync } from 'node:fs';
import { QelError } from '../../../shared/errors.ts';
import type { ArtifactId, ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { forEachBounded } from '../../../utils/bounded-work.ts';
import { markFailure } from '../../../utils/files/index.ts';
import type { ExportGuard } from '../../outputs/export-guard.ts';
import type {
  ExportOriginalCapture,
  ExportOriginalDescriptor,
} from '../../outputs/originals/capture-types.ts';
import { captureExportOriginals } from '../../outputs/originals/export-original-snapshots.ts';
import type {
  InventoryEntry,
  ReportOriginalInventory,
} from '../../outputs/originals/report-original-inventory.ts';
import {
  prepareReportOriginalPreviews,
  reportPreviewCopy,
} from '../../outputs/originals/report-original-previews.ts';

export interface CheckedOriginals {
  readonly previews: ReadonlyMap<ArtifactId, string>;
  readonly checks: readonly ReportOriginalCheck[];
}

const NOT_SAVED =
  'The case report was not saved. QEL will remove its temporary files later; you can try again now.';

const MAX_BATCH_FILES = 32;
const MAX_BATCH_BYTES = 256 * 1024 * 1024;
/** A batch is checked in parts, two at a time: while one is copied or hashed again, the other is converted. */
const PART_FILES = 8;
const PARALLEL_PARTS = 2;
const POLICY = 'warning_report';
const isImage = reportPreviewCopy(POLICY);

/** Keeps the order. An item larger than a whole batch forms a batch alone. */
export function formBatches<Item>(
  items: readonly Item[],
  sizeOf: (item: Item) => number,
  maxFiles = MAX_BATCH_FILES,
): Item[][] {
  const batches: Item[][] = [];
  let bytes = 0;
  for (const item of items) {
    const [last, size] = [batches.at(-1), sizeOf(item)];
    const fits = last && last.length < maxFiles && bytes + size <= MAX_BATCH_BYTES;
    if (fits) last.push(item);
    else batches.push([item]);
    bytes = fits ? bytes + size : size;
  }
  return batches;
}

function sourceSize({ sourcePath }: ExportOriginalDescriptor): number {
  try {
    return sourcePath ? statSync(sourcePath).size : 0;
  } catch {
    return 0; // The capture reports an original that can't be read.
  }
}

const capture = (
  guard: ExportGuard,
  descriptors: readonly ExportOriginalDescriptor[],
  estimatedOutputBytes: number,
) =>
  captureExportOriginals({
    ...guard,
    descriptors,
    estimatedOutputBytes,
    privateCopy: isImage,
    captureFailurePolicy: 'inventory_source_failures',
  });

async function prepare(
  guard: ExportGuard,
  entries: readonly InventoryEntry[],
  captures: ExportOriginalCapture,
) {
  const inventory = { entries, assertCurrent: guard.assertCurrent };
  const prepared = await prepareReportOriginalPreviews({ inventory, captures, policy: POLICY });
  captures.assertCurrent();
  return prepared;
}

/** The guard must include the inventory's check. */
export async function checkImages(
  guard: ExportGuard,
  inventory: ReportOriginalInventory,
): Promise<CheckedOriginals> {
  const previews = new Map<ArtifactId, string>();
  const checks: ReportOriginalCheck[] = [];
  async function check(part: readonly ExportOriginalDescriptor[]): Promise<void> {
    const ids = new Set(part.map(({ artifactId }) => artifactId));
    const entries = inventory.entries.filter(({ artifactId }) => ids.has(artifactId));
    const copies = await capture(guard, part, 0);
    const prepared = await prepare(guard, entries, copies).catch(async (error: unknown) => {
      const { cleanupIncomplete } = await copies.dispose();
      throw cleanupIncomplete ? markFailure(error, { cleanupIncomplete }) : error;
    });
    if ((await copies.dispose()).cleanupIncomplete) {
      throw new QelError('QEL_EXPORT_NOT_SAVED', NOT_SAVED, { cleanupIncomplete: true });
    }
    for (const [artifactId, dataUri] of prepared.previews) previews.set(artifactId, dataUri);
    checks.push(...prepared.checks);
  }
  for (const batch of formBatches(inventory.descriptors.filter(isImage), sourceSize)) {
    const parts = formBatches(batch, () => 0, PART_FILES);
    await forEachBounded(parts, check, { concurrency: PARALLEL_PARTS });
  }
  return { previews, checks };
}

/** Hashes the originals that aren't images where they are stored. The caller disposes of the capture. */
export function captureOthers(
  guard: ExportGuard,
  { descriptors }: ReportOriginalInventory,
  outputBytes: number,
) {
  const others = descriptors.filter((descriptor) => !isImage(descriptor));
  return capture(guard, others, outputBytes);
}

/** Adds the checks of all other entries to those of the images, in inventory order. */
export async function completeChecks(
  guard: ExportGuard,
  { entries }: ReportOriginalInventory,
  images: CheckedOriginals,
  others: ExportOriginalCapture,
): Promise<CheckedOriginals> {
  const byId = new Map(images.checks.map((check) => [check.artifactId, check]));
  const remaining = entries.filter(({ artifactId }) => !byId.has(artifactId));
  for (const check of (await prepare(guard, remaining, others)).checks) byId.set(check.artifactId, check);
  const checks = entries.map(({ artifactId }) => {
    const check = byId.get(artifactId);
    if (!check) throw new Error('A report original has no single capture result.');
    return check;
  });
  return { previews: images.previews, checks };
}
