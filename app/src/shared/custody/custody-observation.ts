import { isSha256 } from '../values/hash.ts';
import { readList, readRecord } from '../values/read.ts';

export const CUSTODY_ROLES = ['primary', 'attachment', 'photo'] as const;
const BASELINE_STATUSES = ['valid', 'absent', 'invalid', 'conflicting', 'unavailable'] as const;
const BASELINE_ORIGINS = ['verified_intake', 'first_observed', 'recorded_origin_unknown'] as const;
const READ_OUTCOMES = [
  'read',
  'missing',
  'unreadable',
  'changed_during_read',
  'timed_out',
  'not_applicable',
  'not_checked',
] as const;

export type CustodyRole = (typeof CUSTODY_ROLES)[number];
export type BaselineStatus = (typeof BASELINE_STATUSES)[number];
/** A cancelled read refuses a whole custody check, so no stored observation has that outcome. */
export type ReadOutcome = (typeof READ_OUTCOMES)[number] | 'cancelled';
export type Comparison =
  | 'match'
  | 'mismatch'
  | 'baseline_absent'
  | 'baseline_invalid'
  | 'baseline_conflicting'
  | 'not_checked'
  | 'not_applicable';

/** What a check found for one original of an item. */
export interface CustodyRoleObservation {
  readonly role: string | null;
  readonly baselineHash: string | null;
  readonly baselineOrigin: string | null;
  readonly observedHash: string | null;
  readonly startedAt: string | null;
  readonly completedAt: string | null;
  readonly readOutcome: ReadOutcome;
  readonly comparison: Comparison;
  readonly reasonCode: string;
  readonly observedSize?: number;
}

/** The check of all originals of an item, stored with a custody event. */
export interface CustodyObservation {
  readonly version: 2;
  readonly scope: 'current_originals';
  readonly startedAt: string;
  readonly completedAt: string;
  /** One for each of `CUSTODY_ROLES`, in that order. */
  readonly observations: readonly (CustodyRoleObservation & { readonly baselineStatus: BaselineStatus })[];
  readonly requiresException: boolean;
}

/** The older record, which covers the primary file only. */
export interface CustodyObservationV1 {
  readonly version: 1;
  readonly operationId: string;
  readonly scope: 'primary_only';
  readonly observations: readonly [CustodyRoleObservation];
  readonly uncheckedRoles: readonly CustodyRole[];
}

/** How a read compares with the baseline. The hashes are in lower case. */
export function compareWithBaseline(
  readOutcome: ReadOutcome,
  baselineStatus: BaselineStatus,
  hashesAreEqual: boolean,
): Comparison {
  if (readOutcome === 'not_applicable') return 'not_applicable';
  if (readOutcome !== 'read' || baselineStatus === 'unavailable') return 'not_checked';
  if (baselineStatus !== 'valid') return `baseline_${baselineStatus}`;
  return hashesAreEqual ? 'match' : 'mismatch';
}

/** Whether a custody event with this comparison can only be recorded with a stated exception. */
export const needsException = (comparison: unknown): boolean =>
  comparison !== 'match' && comparison !== 'not_applicable';

const isOneOf = <Value>(values: readonly Value[], value: unknown): value is Value =>
  values.includes(value as Value);

const isTime = (value: unknown): boolean =>
  typeof value === 'string' && value.length <= 40 && !Number.isNaN(Date.parse(value));

/** The strict check of a version 2 record: exactly the known members, all consistent with each other. */
export function isCustodyMultiObservation(value: unknown): value is CustodyObservation {
  const { version, scope, startedAt, completedAt, observations, requiresException, ...others } =
    readRecord(value);
  const entries = readList(observations);
  return (
    version === 2 &&
    scope === 'current_originals' &&
    isTime(startedAt) &&
    isTime(completedAt) &&
    Object.keys(others).length === 0 &&
    entries.length === CUSTODY_ROLES.length &&
    CUSTODY_ROLES.every((role, index) => isRoleObservation(entries[index], role)) &&
    requiresException === entries.some((entry) => needsException(readRecord(entry).comparison))
  );
}

function isRoleObservation(value: unknown, expectedRole: CustodyRole): boolean {
  const entry = readRecord(value);
  const { role, baselineHash, baselineOrigin, observedHash, startedAt, completedAt, ...rest } = entry;
  const { readOutcome, comparison, reasonCode, observedSize, baselineStatus, ...others } = rest;
  return (
    role === expectedRole &&
    Object.keys(others).length === 0 &&
    isTime(startedAt) &&
    isTime(completedAt) &&
    typeof reasonCode === 'string' &&
    /^[a-z_]{1,96}$/.test(reasonCode) &&
    (!('observedSize' in entry) || (Number.isSafeInteger(observedSize) && Number(observedSize) >= 0)) &&
    isOneOf(BASELINE_STATUSES, baselineStatus) &&
    (baselineStatus === 'valid'
      ? isSha256(baselineHash) && isOneOf(BASELINE_ORIGINS, baselineOrigin)
      : baselineHash === null && baselineOrigin === null) &&
    isOneOf(READ_OUTCOMES, readOutcome) &&
    (readOutcome === 'read' ? isSha256(observedHash) : observedHash === null) &&
    comparison === compareWithBaseline(readOutcome, baselineStatus, observedHash === baselineHash)
  );
}

/** Version 1 records are recognised by their heading alone. */
export function isCustodyPrimaryObservation(value: unknown): value is CustodyObservationV1 {
  const { version, scope } = readRecord(value);
  return version === 1 && scope === 'primary_only';
}

const SHARED_PHRASES = {
  match: 'matched the recorded baseline',
  mismatch: 'differed from the recorded baseline',
  baseline_absent: 'read; no baseline recorded',
  baseline_invalid: 'read; recorded baseline invalid',
  missing: 'missing',
  unreadable: 'unreadable',
  not_checked: 'not checked',
};
const PRIMARY_PHRASES = new Map<unknown, string>(
  Object.entries({ ...SHARED_PHRASES, not_applicable: 'not applicable; no primary file' }),
);
const MULTI_PHRASES = new Map<unknown, string>(
  Object.entries({
    ...SHARED_PHRASES,
    baseline_conflicting: 'read; recorded baselines conflict',
    baseline_unavailable: 'read; baseline authority unavailable',
    timed_out: 'timed out',
    changed_during_read: 'changed during the check',
    not_applicable: 'not applicable; no current original',
  }),
);

/** In the order of `CUSTODY_ROLES`. */
export const ROLE_NAMES = ['Primary original', 'Attached original', 'Photo original'] as const;
export const PRIMARY_ONLY_SCOPE = 'Scope: primary only; attachment and photo originals not checked.';

/** The comparison of a completed read, else how the read ended. */
export const findingOf = (entry: { readonly readOutcome?: unknown; readonly comparison?: unknown }): string =>
  String(entry.readOutcome === 'read' ? entry.comparison : entry.readOutcome);

type RoleEntry = CustodyObservation['observations'][number];

/** The originals whose present baseline isn't the one that this check compared with, or that came after it. */
export const newerOriginals = (
  integrity: unknown,
  baselines: { readonly [Role in CustodyRole]?: string | null },
): readonly CustodyRole[] =>
  isCustodyMultiObservation(integrity)
    ? integrity.observations.flatMap(({ role, baselineHash, readOutcome }) => {
        const original = CUSTODY_ROLES.find((one) => one === role);
        const present = original && baselines[original];
        const isNewer = baselineHash ? baselineHash !== present : readOutcome === 'not_applicable';
        return original && present && isNewer ? original : [];
      })
    : [];

/** The words for what a version 2 check found for one original, and which one that was if it has been replaced. */
export function rolePhrase(entry: RoleEntry, newer: readonly CustodyRole[] = []): string {
  if (!newer.some((role) => role === entry.role)) return findingPhrase(entry);
  if (!entry.baselineHash) return 'not applicable; attached later';
  const kind = entry.role === 'photo' ? 'photo' : 'file';
  return `an earlier ${kind}, since replaced (SHA-256 ${entry.baselineHash.slice(0, 8)}…), ${findingPhrase(entry)}`;
}

function findingPhrase(entry: RoleEntry): string {
  const lacksAuthority = entry.readOutcome === 'read' && entry.baselineStatus === 'unavailable';
  return MULTI_PHRASES.get(lacksAuthority ? 'baseline_unavailable' : findingOf(entry)) ?? 'check unavailable';
}

/** The words for what a version 1 check found. */
export const primaryPhrase = (entry: Readonly<Record<string, unknown>>): string =>
  PRIMARY_PHRASES.get(findingOf(entry)) ?? 'check unavailable';

export type FormatTime = (time: string) => string;
export const timeAsStored: FormatTime = (time) => time || 'time unavailable';

/** The sentences that describe an observation of either version; '' for any other value. */
export function describeCustodyObservation(
  integrity: unknown,
  formatTime = timeAsStored,
  newer: readonly CustodyRole[] = [],
): string {
  if (isCustodyMultiObservation(integrity)) {
    const sentences = integrity.observations.map((entry, index) => {
      const interval = `${formatTime(entry.startedAt ?? '')} to ${formatTime(entry.completedAt ?? '')}`;
      return `${ROLE_NAMES[index]}: ${rolePhrase(entry, newer)}. Checked ${interval}.`;
    });
    return sentences.join(' ');
  }
  if (!isCustodyPrimaryObservation(integrity)) return '';
  const entry = readRecord(readList(integrity.observations)[0]);
  if (entry.role !== 'primary') return '';
  const time = formatTime(typeof entry.completedAt === 'string' ? entry.completedAt : '');
  return `Primary file: ${primaryPhrase(entry)}. Checked ${time}. ${PRIMARY_ONLY_SCOPE}`;
}
