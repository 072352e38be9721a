/** Turns the checks of a standalone report into the builder's inputs and the counts of its audit row. */
import type { EvidenceItem } from '../../../shared/cases/evidence-item.ts';
import { getEvidenceItemType } from '../../../shared/evidence/item-types.ts';
import { evidenceArtifactId, type ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import type { ExportPlan, PlannedFile } from '../../../shared/packages/export-plan.ts';
import type { CaseReportCounts } from '../../../shared/reports/case-report-answer.ts';
import { safeName } from '../../../shared/safe-name.ts';
import {
  buildEvidenceCocAttachmentName,
  buildEvidenceCocAttachmentRelativePath,
} from '../../outputs/entries/evidence-package-paths.ts';
import type { InventoryEntry } from '../../outputs/originals/report-original-inventory.ts';
import type { CheckedOriginals } from './check-originals.ts';
import { hasMismatchFlag } from './integrity-sections.ts';
import type { EvidencePhotoPreview, ReportFileEntry } from './report-types.ts';

/**
 * Derived from the function, so a field added to its result reaches the users of this type without
 * a second declaration.
 */
export type ReportFindings = ReturnType<typeof summarizeChecks>;

/**
 * Uses `||`, so an empty name is passed over like an absent one. Item 7 with neither name becomes
 * "Evidence-7".
 */
const storedNameOf = (item: EvidenceItem): string =>
  item.storedName || item.originalName || `Evidence-${item.id}`;

/**
 * A matching hash is not enough: a check whose picture could not be decoded fails as well.
 */
const hasFailed = ({ comparison, derivativeOutcome }: ReportOriginalCheck): boolean =>
  comparison !== 'match' || derivativeOutcome === 'decoder_failed';

/**
 * Folds every result other than a definite match or mismatch into the third status that a
 * `ReportFileEntry` allows.
 */
const integrityStatusOf = ({ comparison }: ReportOriginalCheck) =>
  comparison === 'match' || comparison === 'mismatch' ? comparison : 'unverified';

/**
 * The order of the tests decides. A created preview settles the status before the comparison is
 * looked at, and a missing file is reported as missing rather than as a mismatch. At the end, a
 * valid baseline without a preview gives "unrenderable", and any other baseline status gives
 * "no_baseline".
 */
function previewStatusOf(check: ReportOriginalCheck): EvidencePhotoPreview['status'] {
  if (check.derivativeOutcome === 'created') return 'match';
  if (check.derivativeOutcome === 'decoder_failed') return 'unrenderable';
  if (check.readOutcome === 'missing') return 'missing';
  if (check.comparison === 'mismatch') return 'mismatch';
  return check.baselineStatus === 'valid' ? 'unrenderable' : 'no_baseline';
}

/**
 * Joins its inputs by two keys: checks and previews by artifact id, planned files by evidence id,
 * with `entries` leading from the first to the second. Throws if a file has no check for its
 * primary artifact, so no file is listed with an assumed state.
 */
export function summarizeChecks(
  files: readonly EvidenceItem[],
  plan: ExportPlan,
  entries: readonly InventoryEntry[],
  { checks, previews }: CheckedOriginals,
) {
  const checkOf = new Map(checks.map((check) => [check.artifactId, check]));
  const evidenceIdOf = new Map<unknown, number | undefined>(
    entries.map((one) => [one.artifactId, one.evidenceId]),
  );
  const planned = new Map(plan.files.map((file) => [file.evidenceId, file]));
  function primaryCheck({ id }: EvidenceItem): ReportOriginalCheck {
    const check = checkOf.get(evidenceArtifactId(id, 'primary'));
    if (!check) throw new Error('A report file has no authoritative capture result.');
    return check;
  }

  const fileEntries = files.map((item) => {
    const check = primaryCheck(item);
    return describeFile(item, check, planned.get(item.id), previews.get(check.artifactId));
  });
  const missingEvidence = files
    .filter((item) => primaryCheck(item).readOutcome === 'missing')
    .map((item) => ({ evidenceId: item.id, storedName: storedNameOf(item) }));
  const evidencePhotos = new Map<number, EvidencePhotoPreview>();
  for (const check of checks) {
    // Holds `false` for other roles and `undefined` for a photo without an evidence item; both are
    // skipped below. A photo without a preview is still entered, with an empty `dataUri` and a
    // status that tells why.
    const evidenceId = check.role === 'photo' && evidenceIdOf.get(check.artifactId);
    const dataUri = previews.get(check.artifactId) ?? '';
    if (evidenceId) evidencePhotos.set(evidenceId, { dataUri, status: previewStatusOf(check) });
  }
  // A photo counts whenever its check failed, but another artifact only if its decoder failed. A
  // primary file with a mismatched hash is therefore no preview failure by that alone.
  const previewFailures = checks
    .filter(
      (check) => hasFailed(check) && (check.role === 'photo' || check.derivativeOutcome === 'decoder_failed'),
    )
    .map((check) => {
      const evidenceId = evidenceIdOf.get(check.artifactId);
      return {
        ...(evidenceId ? { evidenceId } : { artifactId: check.artifactId }),
        status: previewStatusOf(check),
      };
    });
  // The set compares check objects by identity, and `primaryCheck` returns the very objects of
  // `checks`. A file that both mismatches and carries the flag thus counts once; a second file
  // that only carries the flag makes it two. Copying the checks on the way would break this.
  const mismatched = new Set([
    ...checks.filter(({ comparison }) => comparison === 'mismatch'),
    ...files.filter(hasMismatchFlag).map(primaryCheck),
  ]);
  // Missing originals are left out, as missing primary files have a count of their own. Checks of
  // every role are included, so this number can exceed `fileCount`.
  const unverified = checks.filter(
    (check) => check.readOutcome !== 'missing' && integrityStatusOf(check) === 'unverified',
  );
  const counts: CaseReportCounts = {
    fileCount: files.length,
    missingEvidenceCount: missingEvidence.length,
    previewFailureCount: previewFailures.length,
    integrityMismatchCount: mismatched.size,
    unverifiedEvidenceCount: unverified.length,
  };
  // A picture that no program can show says nothing about its integrity.
  const hasWarnings = mismatched.size > 0 || checks.some(({ comparison }) => comparison !== 'match');
  return { checks, fileEntries, missingEvidence, evidencePhotos, previewFailures, counts, hasWarnings };
}

/**
 * An item of type "evidence_file" takes its name and path from the custody builders, and the plan
 * is not consulted. Other items use the plan, or a safe form of the stored name if they are not in
 * it.
 */
function describeFile(
  item: EvidenceItem,
  check: ReportOriginalCheck,
  planned: PlannedFile | undefined,
  thumbnailDataUri = '',
): ReportFileEntry {
  const name = storedNameOf(item);
  const isInCustody = getEvidenceItemType(item) === 'evidence_file';
  // Observed values win over recorded ones. With `??`, an observed size of 0 is kept even if the
  // item records 512 bytes.
  return {
    evidenceId: item.id,
    filename: isInCustody
      ? buildEvidenceCocAttachmentName(item, name)
      : (planned?.outputName ?? safeName(name)),
    relativePath: isInCustody
      ? buildEvidenceCocAttachmentRelativePath(item, name)
      : (planned?.relativePath ?? `evidence/${safeName(name)}`),
    sizeBytes: check.observedSize ?? item.sizeBytes,
    sha256: check.observedHash ?? '',
    baselineSha256: check.baselineHash ?? '',
    integrityStatus: integrityStatusOf(check),
    docType: item.docType,
    mimeType: item.mimeType,
    importedAt: item.createdAt ?? '',
    flags: item.flags,
    thumbnailDataUri,
  };
}
