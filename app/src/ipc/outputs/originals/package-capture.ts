/** Presents a package's payload copies and its in-place originals to the reports as one capture. */
import { QelError } from '../../../shared/errors.ts';
import type { ArtifactId, ExportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { type FileIdentityRecord, identitiesOfNow } from '../../../utils/files/index.ts';
import type { ExportOriginalCapture, ExportOriginalDescriptor, SnapshotRequest } from './capture-types.ts';
import { isAdmitted, policyRefusal } from './original-checks.ts';
import { isCaptured, type ReportOriginalInventory } from './report-original-inventory.ts';

/** An original whose copy in the payload was accepted. */
export interface PayloadOriginal {
  readonly check: ExportOriginalCheck;
  readonly copy: FileIdentityRecord;
}

/**
 * `results` and `resultsFor` throw while an original still waits for its copy. `assertCurrent` doesn't look at payload
 * copies: they move when a folder package is published, and the package hashes them again before that.
 */
export interface PackageCapture extends ExportOriginalCapture {
  resultsFor(ids: readonly ArtifactId[]): ExportOriginalCheck[];
}

export const packageOriginalsChanged = (): QelError =>
  new QelError('PACKAGE_ORIGINAL_CHANGED', 'Package originals changed. Reload and try again.');

/** Only for a check whose original was read. */
export const snapshotOf = (result: ExportOriginalCheck, privatePath: string) => ({
  artifactId: result.artifactId,
  privatePath,
  hash: String(result.observedHash),
  sizeBytes: Number(result.observedSize),
  result,
});

/** `copied` is filled by the owner as the copies are made. */
export function createPackageCapture(
  inPlace: ExportOriginalCapture,
  descriptors: readonly ExportOriginalDescriptor[],
  copied: ReadonlyMap<ArtifactId, PayloadOriginal>,
): PackageCapture {
  const inPlaceChecks = new Map(inPlace.results.map((check) => [check.artifactId, check]));

  const resultsFor = (ids: readonly ArtifactId[]) =>
    ids.map((id) => {
      const check = inPlaceChecks.get(id) ?? copied.get(id)?.check;
      if (check) return check;
      throw new QelError('PACKAGE_ORIGINAL_PENDING', 'A package original was not copied before its report.');
    });

  function selectPayload({ artifactId, policy }: SnapshotRequest['selections'][number]): PayloadOriginal {
    const original = copied.get(artifactId);
    if (!original || policy === 'review_copy' || !isAdmitted(original.check, policy)) throw policyRefusal();
    return original;
  }

  return Object.freeze({
    operation: inPlace.operation,
    assertCurrent: inPlace.assertCurrent,
    dispose: inPlace.dispose,
    resultsFor,
    get results() {
      return resultsFor(descriptors.map(({ artifactId }) => artifactId));
    },
    async use({ selections }, consumer) {
      const payload = selections
        .filter(({ artifactId }) => !inPlaceChecks.has(artifactId))
        .map(selectPayload);
      const others = selections.filter(({ artifactId }) => inPlaceChecks.has(artifactId));
      function assertCopies(): void {
        const now = identitiesOfNow();
        for (const { copy } of payload) now.assert(copy);
      }
      return inPlace.use({ selections: others }, async (context) => {
        assertCopies();
        const copies = payload.map(({ check, copy }) => snapshotOf(check, copy.identity.targetPath));
        const result = await consumer({ ...context, snapshots: [...context.snapshots, ...copies] });
        assertCopies();
        return result;
      });
    },
  } satisfies PackageCapture);
}

/** The part of a package's capture that one report may see. It has no disposal of its own. */
export function scopedPackageCaptures(
  captures: PackageCapture,
  { entries }: Pick<ReportOriginalInventory, 'entries'>,
): Omit<ExportOriginalCapture, 'dispose'> {
  const ids: ArtifactId[] = entries.filter(isCaptured).map(({ artifactId }) => artifactId);
  const scope = new Set(ids);
  return {
    operation: captures.operation,
    assertCurrent: captures.assertCurrent,
    results: captures.resultsFor(ids),
    async use(request, consumer) {
      if (!request.selections.every(({ artifactId }) => scope.has(artifactId)))
        throw packageOriginalsChanged();
      return captures.use(request, consumer);
    },
  };
}
