/** A report shows an original only after it matched its baseline, and only from the private copy that was hashed. */
import {
  createPdfImageDataUri,
  supportsPdfImageSource,
} from '../../../media/pdf-image-derivative-service.ts';
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import {
  type ArtifactId,
  type ExportOriginalCheck,
  qualifiesForPackage,
  type ReportOriginalCheck,
} from '../../../shared/outputs/original-check.ts';
import { forEachBounded } from '../../../utils/bounded-work.ts';
import { flagsOf, isFileJobAuthorityRefusal, throwIfAborted } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { ExportOriginalCapture, ExportOriginalDescriptor } from './capture-types.ts';
import { faultOf, listRefused } from './original-checks.ts';
import {
  type InventoryEntry,
  isCaptured,
  type ReportOriginalInventory,
} from './report-original-inventory.ts';

/**
 * `warning_report` lists every check and goes ahead. `strict_coc` needs a match of every original.
 * `qualified_package` also takes an original without a baseline.
 */
export type ReportPolicy = 'warning_report' | 'strict_coc' | 'qualified_package';

export interface PreviewRequest {
  /** The inventory, or the part of it that `captures` holds. */
  readonly inventory: Pick<ReportOriginalInventory, 'entries' | 'assertCurrent'>;
  readonly captures: Pick<ExportOriginalCapture, 'results' | 'use' | 'operation'>;
  readonly policy: ReportPolicy;
  readonly convert?: typeof createPdfImageDataUri;
  /** Called after each picture. */
  readonly onRendered?: (done: number, total: number) => void;
}

export interface ReportOriginalPreviews {
  readonly policy: ReportPolicy;
  /** Data URIs of the originals that were rendered. */
  readonly previews: ReadonlyMap<ArtifactId, string>;
  /** One for each entry, in inventory order. */
  readonly checks: readonly ReportOriginalCheck[];
}

const PARALLEL_CONVERSIONS = 4;

const isMatch = ({ readOutcome, comparison }: ExportOriginalCheck): boolean =>
  readOutcome === 'read' && comparison === 'match';

const ADMITS: Readonly<Record<ReportPolicy, (check: ExportOriginalCheck) => boolean>> = {
  warning_report: () => true,
  strict_coc: isMatch,
  qualified_package: qualifiesForPackage,
};

const isRendered = (policy: ReportPolicy, role: string, path: string | null): boolean =>
  role === 'photo' || (policy !== 'strict_coc' && role === 'primary' && supportsPdfImageSource(path ?? ''));

/** A package may hold seized files that no program can show, but not a reference photo that shows nothing. */
const needsPicture = (policy: ReportPolicy, role: string): boolean =>
  policy === 'strict_coc' || (policy === 'qualified_package' && role === 'photo');

/** The capture's `privateCopy`: only the originals that the report renders are copied. */
export const reportPreviewCopy =
  (policy: ReportPolicy) =>
  ({ role, sourcePath }: ExportOriginalDescriptor): boolean =>
    isRendered(policy, role, sourcePath);

/** The qualifications that a report's receipt takes from the origins of its baselines. */
export function baselineOriginQualifications(checks: readonly ExportOriginalCheck[]): string[] {
  const origins = new Set(checks.map(({ baselineOrigin }) => baselineOrigin));
  return [
    ...(origins.has('recorded_origin_unknown') ? ['baseline_origin_unknown'] : []),
    ...(origins.has('first_observed') ? ['baseline_first_observed'] : []),
  ];
}

/** Applies the policy and converts the matching images. The caller still owns the capture. */
export async function prepareReportOriginalPreviews(
  request: PreviewRequest,
): Promise<ReportOriginalPreviews> {
  const { inventory, captures, policy, convert = createPdfImageDataUri, onRendered } = request;
  inventory.assertCurrent();
  const found = joinChecks(request);
  const previews = new Map<ArtifactId, string>();
  const undecodable = new Set<ArtifactId>();
  const checks = () =>
    found.map((check): ReportOriginalCheck => {
      const failed = undecodable.has(check.artifactId) ? 'decoder_failed' : 'not_requested';
      return { ...check, derivativeOutcome: previews.has(check.artifactId) ? 'created' : failed };
    });
  if (!found.every(ADMITS[policy])) throw integrityRefusal(policy, checks());

  async function render(
    {
      artifactId,
      role,
      privatePath,
    }: Pick<ExportOriginalCheck, 'artifactId' | 'role'> & { readonly privatePath: string },
    signal: AbortSignal | undefined,
  ) {
    const assertWanted = () => {
      inventory.assertCurrent();
      throwIfAborted(signal, 'The export was canceled.');
    };
    assertWanted();
    try {
      const dataUri = await convert(privatePath, {
        ...(signal && { signal }),
        tempRoot: captures.operation.directory,
        wholeOnly: !needsPicture(policy, role),
      });
      if (!dataUri.startsWith('data:image/')) throw new Error('Image conversion returned no usable preview.');
      previews.set(artifactId, dataUri);
    } catch (error) {
      const { cleanupIncomplete, workerDrainIncomplete } = flagsOf(error);
      if (cleanupIncomplete || workerDrainIncomplete || isFileJobAuthorityRefusal(error)) throw error;
      assertWanted();
      // A missing or blocked program says nothing about the originals.
      if (policy !== 'warning_report' && codeOf(error).startsWith('FFMPEG_')) throw error;
      logFor('outputs').warn('A photo could not be converted for a report.', {
        artifactId,
        error: messageOf(error),
      });
      undecodable.add(artifactId);
    }
    assertWanted();
  }

  const selections = found
    .filter(isMatch)
    .map(({ artifactId }) => ({ artifactId, policy: 'strict_match' as const }));
  await captures.use({ selections }, async ({ snapshots, signal }) => {
    const pictures = snapshots.flatMap(({ artifactId, privatePath, result: { role } }) =>
      privatePath && isRendered(policy, role, privatePath) ? { artifactId, role, privatePath } : [],
    );
    let done = 0;
    async function renderNext(picture: (typeof pictures)[number]): Promise<void> {
      await render(picture, signal);
      done += 1;
      onRendered?.(done, pictures.length);
    }
    await forEachBounded(pictures, renderNext, { concurrency: PARALLEL_CONVERSIONS });
  });
  inventory.assertCurrent();
  if (found.some(({ artifactId, role }) => undecodable.has(artifactId) && needsPicture(policy, role))) {
    throw integrityRefusal(policy, checks());
  }
  return Object.freeze({ policy, previews, checks: checks() });
}

/** One check for each entry. A TypeError means that the capture was not made from this inventory. */
function joinChecks({ inventory: { entries }, captures }: PreviewRequest): ExportOriginalCheck[] {
  if (new Set(entries.map(({ artifactId }) => artifactId)).size < entries.length) {
    throw new TypeError('Report original identities must be unique.');
  }
  if (captures.results.length > entries.filter(isCaptured).length) {
    throw new TypeError('The captured original scope differs from the report inventory.');
  }
  const results = new Map(captures.results.map((result) => [result.artifactId, result]));
  return entries.map((entry) => {
    if (!isCaptured(entry)) return unreadCheck(entry);
    const result = results.get(entry.artifactId);
    if (!result) throw new TypeError('An applicable report original has no capture result.');
    if (
      result.caseId !== entry.caseId ||
      result.revisionId !== entry.revisionId ||
      result.role !== entry.role
    ) {
      throw new TypeError('The original capture belongs to a different case or revision.');
    }
    return result;
  });
}

/** The check of an original outside managed storage, or of a party that only has a thumbnail. */
function unreadCheck(entry: InventoryEntry): ExportOriginalCheck {
  const { artifactId, caseId, revisionId, role, displayName, unmanagedReason } = entry;
  const baseline = unmanagedReason
    ? entry.baseline
    : ({ hash: null, origin: null, status: 'unavailable' } as const);
  return {
    artifactId,
    caseId,
    revisionId,
    role,
    displayName,
    baselineHash: baseline.hash,
    baselineOrigin: baseline.origin,
    baselineStatus: baseline.status,
    observedHash: null,
    observedSize: null,
    readOutcome: 'not_checked',
    comparison: 'not_checked',
    reasonCode: unmanagedReason ?? 'legacy_thumbnail_only',
    startedAt: null,
    completedAt: null,
  };
}

function integrityRefusal(policy: ReportPolicy, integrityChecks: readonly ReportOriginalCheck[]): QelError {
  const refusal =
    policy === 'qualified_package'
      ? 'The package report requires readable originals with matching or explicitly qualified baselines. Review the listed integrity results.'
      : 'The custody report requires matching originals for every attached file and photo. Review the listed integrity results.';
  const refused = integrityChecks.flatMap((check) => {
    if (!ADMITS[policy](check)) return { ...check, fault: faultOf(check) };
    const lacksPicture = check.derivativeOutcome === 'decoder_failed' && needsPicture(policy, check.role);
    return lacksPicture ? { ...check, fault: 'It could not be converted to a picture.' } : [];
  });
  return new QelError('QEL_REPORT_INTEGRITY_REFUSED', `${refusal} ${listRefused(refused)}`, {
    integrityChecks,
  });
}
