/** A custody report exists only when every original of its item has just been read and has matched its baseline. */
import type { EvidenceKey } from '../../../db/evidence/evidence-lookups.ts';
import type { EvidenceRow } from '../../../db/evidence/evidence-statements.ts';
import { QelError } from '../../../shared/errors.ts';
import { evidenceArtifactId, type ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { isSha256, normalizeSha256 } from '../../../shared/values/hash.ts';
import { markFailure } from '../../../utils/files/index.ts';
import type { ExportGuard } from '../../outputs/export-guard.ts';
import { captureExportOriginals } from '../../outputs/originals/export-original-snapshots.ts';
import {
  buildReportOriginalInventory,
  type InventoryEntry,
  type ReportOriginalInventory,
} from '../../outputs/originals/report-original-inventory.ts';
import {
  prepareReportOriginalPreviews,
  type ReportOriginalPreviews,
  reportPreviewCopy,
} from '../../outputs/originals/report-original-previews.ts';

/**
 * These columns decide which originals an item must have and, for the two files, which stored hash
 * their baseline has to equal. The photo has a path here but no hash, so isProven judges it by its
 * check and its preview instead.
 */
export type OriginalColumns = Pick<
  EvidenceRow,
  | 'item_type'
  | 'path'
  | 'sha256_hash'
  | 'attachment_path'
  | 'attachment_name'
  | 'attachment_hash'
  | 'image_path'
>;

export interface CheckedItem extends EvidenceKey {
  readonly evRow: OriginalColumns;
  /** Only this item's entries. */
  readonly originalInventory: Pick<ReportOriginalInventory, 'entries'>;
  readonly originalPreviews: ReportOriginalPreviews;
}

/**
 * The same value picks the copy mode, prepares the previews and is compared again in
 * strictOriginalChecks, so previews prepared under another policy are refused.
 */
const POLICY = 'strict_coc';

/** The caller must dispose of the returned captures. Only the photo is copied; the others are hashed in place. */
export async function captureCustodyReportOriginals(
  guard: ExportGuard,
  { caseId, evidenceId }: EvidenceKey,
  estimatedOutputBytes: number,
) {
  const inventory = await buildReportOriginalInventory({
    db: guard.db,
    caseId,
    dataRoot: guard.dataDir,
    assertOwner: guard.assertCurrent,
    selection: { evidenceIds: [evidenceId], entities: [] },
  });
  // assertCurrent stands after the spread so that the inventory's own check replaces the guard's.
  // With the order reversed, the guard's would win.
  const captures = await captureExportOriginals({
    ...guard,
    assertCurrent: inventory.assertCurrent,
    descriptors: inventory.descriptors,
    privateCopy: reportPreviewCopy(POLICY),
    estimatedOutputBytes,
  });
  try {
    const originalPreviews = await prepareReportOriginalPreviews({ inventory, captures, policy: POLICY });
    return { inventory, captures, originalPreviews };
  } catch (error) {
    // The caller receives the captures only through the return above, so a failure here must
    // dispose of them. The first error stays the one thrown, and is marked only if the cleanup was
    // incomplete.
    const { cleanupIncomplete } = await captures.dispose();
    throw cleanupIncomplete ? markFailure(error, { cleanupIncomplete }) : error;
  }
}

/** Returns the item's checks. Throws unless they prove a match of everything that the row and the inventory name. */
export function strictOriginalChecks(item: CheckedItem): readonly ReportOriginalCheck[] {
  const { entries } = item.originalInventory;
  const { policy, checks } = item.originalPreviews;
  // Duplicate roles collapse in the set: two photo entries give a size of 1 against 2 entries, and
  // the report is refused.
  const roles = new Set<string>(entries.map(({ role }) => role));
  // Equal counts rule out a surplus check, and the applicable roles rule out a missing entry: a
  // row with a path and an image_path is refused if the inventory holds the primary alone. A
  // physical item that names no file passes with zero entries and zero checks.
  const isComplete =
    policy === POLICY &&
    checks.length === entries.length &&
    roles.size === entries.length &&
    applicableRoles(item.evRow).every((role) => roles.has(role)) &&
    entries.every((entry) => isProven(item, entry));
  if (isComplete) return checks;
  throw new QelError(
    'QEL_REPORT_INTEGRITY_REFUSED',
    'The custody report requires matching originals for every applicable file and photo.',
  );
}

/**
 * An item that isn't physical needs its primary even when its path is empty. Any one of the three
 * attachment columns demands the attachment, so a name left without a path still has to be proven.
 */
const applicableRoles = (row: OriginalColumns): string[] => [
  ...(row.item_type !== 'physical' || row.path ? ['primary'] : []),
  ...(row.attachment_path || row.attachment_name || row.attachment_hash ? ['attachment'] : []),
  ...(row.image_path ? ['photo'] : []),
];

function isProven(
  { caseId, evidenceId, evRow, originalPreviews }: CheckedItem,
  entry: InventoryEntry,
): boolean {
  const { artifactId, role, baseline } = entry;
  const check = originalPreviews.checks.find((one) => one.artifactId === artifactId);
  const isOwnOriginal =
    entry.caseId === caseId &&
    entry.evidenceId === evidenceId &&
    artifactId === evidenceArtifactId(evidenceId, role) &&
    entry.classification === 'original' &&
    baseline.status === 'valid';
  if (!isOwnOriginal || !check || !isMatchOf(entry, check)) return false;
  if (role === 'photo') {
    // A photo without a preview yields undefined, which becomes false, so a matching hash alone
    // doesn't prove a photo.
    const hasPreview = originalPreviews.previews.get(artifactId)?.startsWith('data:image/') ?? false;
    return check.derivativeOutcome === 'created' && hasPreview;
  }
  // The row and the baseline are separate records of the same hash, and a difference between them
  // refuses the item even when the file matches its baseline.
  return normalizeSha256(role === 'primary' ? evRow.sha256_hash : evRow.attachment_hash) === baseline.hash;
}

/**
 * Both hashes are compared with the baseline again, so the word "match" in a check isn't enough. A
 * size of 0 passes. A missing time parses as NaN, for which <= is false, so it fails, while equal
 * times pass.
 */
const isMatchOf = (
  { caseId, revisionId, role, baseline }: InventoryEntry,
  check: ReportOriginalCheck,
): boolean =>
  check.caseId === caseId &&
  check.revisionId === revisionId &&
  check.role === role &&
  check.readOutcome === 'read' &&
  check.comparison === 'match' &&
  check.baselineStatus === 'valid' &&
  isSha256(check.observedHash) &&
  check.observedHash === baseline.hash &&
  check.baselineHash === baseline.hash &&
  check.baselineOrigin === baseline.origin &&
  Number.isSafeInteger(check.observedSize) &&
  Number(check.observedSize) >= 0 &&
  Date.parse(check.startedAt ?? '') <= Date.parse(check.completedAt ?? '');
