/** The one record of what the host found when it checked an original against its SHA-256 baseline. */
import { normalizeSha256 } from '../values/hash.ts';
import {
  type BaselineStatus,
  type Comparison,
  type CustodyRoleObservation,
  compareWithBaseline,
  findingOf,
  type ReadOutcome,
} from './custody-observation.ts';

export interface RecordedBaseline {
  /** As recorded, which may be anything. */
  readonly hash?: unknown;
  readonly origin?: string | null;
  /** Every hash that the item's history records for this original. */
  readonly recordedHashes?: readonly unknown[];
  /**
   * What the caller already knows to be wrong with the history. It outranks an invalid hash, but
   * not two different valid ones.
   */
  readonly issue?: 'unavailable' | 'conflicting' | null;
}

export interface IntegrityResult {
  readonly version: 1;
  readonly operationId: string | null;
  readonly identity: {
    readonly caseId: number | null;
    readonly itemId: number | string | null;
    readonly revisionId: number | string | null;
    /** Which original of the item this is. */
    readonly role: string | null;
    /** The recorded path. */
    readonly sourceLocator: string | null;
    /** Why the host treats the file as its own. */
    readonly ownership: string | null;
  };
  readonly baseline: {
    /**
     * Kept as stored, even if invalid, so that a refused baseline can still be seen. Compare with
     * `hash` instead.
     */
    readonly recordedHash: unknown;
    /** Null unless the status is `valid`. */
    readonly hash: string | null;
    readonly origin: string | null;
    readonly status: BaselineStatus;
    readonly reasonCode: string;
  };
  /**
   * `excluded` makes the comparison `not_checked` and keeps the hash out of the custody event,
   * even if the file was read.
   */
  readonly selection: { readonly kind: 'required' | 'optional' | 'excluded'; readonly reason: string | null };
  readonly read: {
    readonly outcome: ReadOutcome;
    /** Null unless the outcome is `read`. */
    readonly hash: string | null;
    /**
     * Null for a size that isn't a whole number from 0 up, and for an original that doesn't exist.
     */
    readonly size: number | null;
    readonly startedAt: string | null;
    readonly completedAt: string | null;
    readonly reasonCode: string;
  };
  readonly comparison: Comparison;
  /** A preview made from the bytes that were read. */
  readonly derivative: {
    readonly outcome: 'created' | 'unsupported' | 'decoder_failed' | 'not_requested';
    readonly reasonCode: string | null;
  };
  readonly publication: {
    readonly outcome: 'staged' | 'published' | 'receipt_recorded' | 'partial_failure' | 'not_requested';
    readonly auditOutcome: 'recorded' | 'failed' | 'not_requested';
    readonly reasonCode: string | null;
  };
}

/** Members that are left out or null take their defaults. */
type Given<Members> = { readonly [Name in keyof Members]?: Members[Name] | null | undefined };

/**
 * There is no member for the comparison: createIntegrityResult works it out, so a caller can't
 * claim a match.
 */
export interface IntegrityFacts {
  readonly operationId?: string | null;
  readonly identity?: Given<IntegrityResult['identity']>;
  readonly baseline?: RecordedBaseline;
  readonly selection?: Given<IntegrityResult['selection']>;
  readonly read?: Given<IntegrityResult['read']>;
  readonly derivative?: Given<IntegrityResult['derivative']>;
  readonly publication?: Given<IntegrityResult['publication']>;
  /** False when the item has no original for this role. */
  readonly applicable?: boolean;
}

/** Throws a TypeError for facts that contradict each other: that is a fault of the caller, not of the file. */
export function createIntegrityResult(facts: IntegrityFacts = {}): IntegrityResult {
  const { identity = {}, selection = {}, derivative = {}, publication = {} } = facts;
  // Must look at the facts as given. readDescriptor would turn an invalid hash into null, and the
  // contradiction would no longer show.
  const contradiction = contradictionIn(facts);
  if (contradiction) throw new TypeError(contradiction);
  const baseline = baselineDescriptor(facts.baseline ?? {});
  // Its hash and the baseline's are both normalised by now, so plain equality will do below. Two
  // nulls are equal as well, which is why the outcome and the status go to compareWithBaseline
  // along with it.
  const read = readDescriptor(facts.read ?? {});
  return {
    version: 1,
    operationId: facts.operationId ?? null,
    identity: {
      caseId: identity.caseId ?? null,
      itemId: identity.itemId ?? null,
      revisionId: identity.revisionId ?? null,
      role: identity.role ?? null,
      sourceLocator: identity.sourceLocator ?? null,
      ownership: identity.ownership ?? null,
    },
    baseline,
    selection: { kind: selection.kind ?? 'required', reason: selection.reason ?? null },
    read,
    comparison:
      selection.kind === 'excluded'
        ? 'not_checked'
        : compareWithBaseline(read.outcome, baseline.status, read.hash === baseline.hash),
    derivative: { outcome: derivative.outcome ?? 'not_requested', reasonCode: derivative.reasonCode ?? null },
    publication: {
      outcome: publication.outcome ?? 'not_requested',
      auditOutcome: publication.auditOutcome ?? 'not_requested',
      reasonCode: publication.reasonCode ?? null,
    },
  };
}

/**
 * Returns the first contradiction, or null. `applicable: false` and the outcome `not_applicable`
 * must come together and without a source path; either one alone is refused.
 */
function contradictionIn({ identity = {}, read = {}, applicable = true }: IntegrityFacts): string | null {
  if (!applicable) {
    if (identity.sourceLocator) return 'A located source cannot be declared not applicable.';
    return read.outcome === 'not_applicable'
      ? null
      : 'A source-free not-applicable descriptor cannot contain a file read.';
  }
  if (read.outcome === 'not_applicable')
    return 'Not-applicable reads require an explicit source-free descriptor.';
  // Other outcomes, such as `missing`, need neither a hash nor a known source.
  if (read.outcome !== 'read') return null;
  if (!identity.role || !identity.sourceLocator)
    return 'A completed integrity read requires an identified source and role.';
  return normalizeSha256(read.hash) ? null : 'A completed integrity read requires a valid observed SHA-256.';
}

function readDescriptor(read: Given<IntegrityResult['read']>): IntegrityResult['read'] {
  const outcome = read.outcome ?? 'not_checked';
  // -1 stands for no size and fails the test below, while an empty file keeps its 0.
  const size = read.size ?? -1;
  // A hash given with another outcome is dropped: `missing` with a hash yields null and, by
  // default, the reason `read_missing`.
  return {
    outcome,
    hash: outcome === 'read' ? normalizeSha256(read.hash) : null,
    size: outcome !== 'not_applicable' && Number.isSafeInteger(size) && size >= 0 ? size : null,
    startedAt: read.startedAt ?? null,
    completedAt: read.completedAt ?? null,
    reasonCode: read.reasonCode ?? `read_${outcome}`,
  };
}

function baselineDescriptor(recorded: RecordedBaseline): IntegrityResult['baseline'] {
  const status = baselineStatusOf(recorded);
  // Matters only for the status `unavailable`, which has two causes: the caller couldn't get the
  // history, or the history has a hash that the record itself lacks.
  const whyUnavailable = recorded.issue === 'unavailable' ? 'history_unavailable' : 'reconciliation_required';
  return {
    recordedHash: recorded.hash ?? null,
    hash: status === 'valid' ? normalizeSha256(recorded.hash) : null,
    origin: recorded.origin || (status === 'valid' ? 'recorded_origin_unknown' : null),
    status,
    reasonCode: `baseline_${status === 'unavailable' ? whyUnavailable : status}`,
  };
}

function baselineStatusOf({ hash, recordedHashes = [], issue }: RecordedBaseline): BaselineStatus {
  // Null and '' mean that nothing was recorded. Any other value has to be a valid hash.
  const isPresent = (value: unknown) => value != null && value !== '';
  // Normalising first lets spellings of one hash count as one: upper case with a trailing space
  // equals the plain form. Invalid values become null and share one entry.
  const hashes = new Set([hash, ...recordedHashes].filter(isPresent).map(normalizeSha256));
  // Tells whether an invalid value was there and also takes it out, so that the sizes below count
  // valid hashes only.
  const hasInvalid = hashes.delete(null);
  // Comes before the issue, since two different valid hashes are a conflict whatever the caller
  // reports: hash A with B in the history is `conflicting` even if the issue is `unavailable`.
  if (hashes.size > 1) return 'conflicting';
  if (issue) return issue;
  if (hasInvalid) return 'invalid';
  // Invalid values have returned by now, so a hash that is present is valid and agrees with the
  // history.
  if (isPresent(hash)) return 'valid';
  // A hash left at this point comes from the history alone. It isn't adopted as the baseline.
  return hashes.size ? 'unavailable' : 'absent';
}

export function custodyObservationFromResult({
  identity,
  baseline,
  read,
  comparison,
}: IntegrityResult): CustodyRoleObservation {
  // The default code only repeats the outcome, so one made of role and finding replaces it. A code
  // that the caller chose is kept.
  const hasOwnReason = read.reasonCode && read.reasonCode !== `read_${read.outcome}`;
  const finding = findingOf({ readOutcome: read.outcome, comparison });
  return {
    role: identity.role,
    baselineHash: baseline.hash,
    baselineOrigin: baseline.hash ? baseline.origin : null,
    observedHash: read.hash,
    startedAt: read.startedAt,
    completedAt: read.completedAt,
    readOutcome: read.outcome,
    comparison,
    reasonCode: hasOwnReason ? read.reasonCode : `${identity.role}_${finding}`,
    ...(read.size !== null && { observedSize: read.size }),
  };
}

/** The hash that a custody event records: that of a primary file which was read. */
export const custodyScalarFromResult = ({ identity, selection, read }: IntegrityResult): string | null =>
  identity.role === 'primary' && selection.kind !== 'excluded' ? read.hash : null;

export interface PhotoPreview {
  readonly status: 'match' | 'mismatch' | 'no_baseline' | 'missing' | 'unrenderable';
  /** '' unless the photo matched its baseline. */
  readonly dataUri: string;
  /** Not enumerable, since it holds a private path. */
  readonly integrityResult: IntegrityResult;
}

/**
 * Hands on the image only for the status `match`, whatever the caller passed in.
 */
export function photoPreviewFromResult(result: IntegrityResult, dataUri = ''): PhotoPreview {
  const status = previewStatusOf(result, dataUri);
  const preview = { status, dataUri: status === 'match' ? dataUri : '', integrityResult: result };
  // The property exists already, so its value stays and only the two attributes change. JSON and
  // spreading then leave it out, while code that names it can still read it.
  return Object.defineProperty(preview, 'integrityResult', { enumerable: false, writable: false });
}

const FAILED_READS: readonly ReadOutcome[] = ['unreadable', 'changed_during_read', 'timed_out', 'cancelled'];

function previewStatusOf(
  { read, comparison, baseline, derivative }: IntegrityResult,
  dataUri: string,
): PhotoPreview['status'] {
  // The order decides what is reported when several things are wrong. Failed reads come first,
  // since without the bytes neither the comparison nor the baseline says anything about the photo.
  if (read.outcome === 'missing') return 'missing';
  if (FAILED_READS.includes(read.outcome)) return 'unrenderable';
  if (comparison === 'mismatch') return 'mismatch';
  if (baseline.status !== 'valid') return 'no_baseline';
  // Both are needed: a preview that was made, and data that is an image. A PDF is refused even if
  // its bytes matched.
  const hasImage = derivative.outcome === 'created' && dataUri.startsWith('data:image/');
  return comparison === 'match' && hasImage ? 'match' : 'unrenderable';
}
