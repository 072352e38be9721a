/** Custody events as plain text, so that the page and the PDF use the same words. Callers escape what they show. */
import { readList, readRecord, readText } from '../values/read.ts';
import { type CustodyEvent, type CustodyStateEntry, LEAVES_PLACE } from './custody-event.ts';
import {
  CUSTODY_ROLES,
  type CustodyObservation,
  type CustodyRole,
  describeCustodyObservation,
  type FormatTime,
  isCustodyMultiObservation,
  PRIMARY_ONLY_SCOPE,
  primaryPhrase,
  ROLE_NAMES,
  rolePhrase,
  timeAsStored,
} from './custody-observation.ts';

/**
 * Plain string keys, since event types and states come from storage and may be missing from a
 * table; look them up through labelIn.
 */
type Labels = Readonly<Record<string, string>>;

export const EVENT_LABELS: Labels = Object.freeze({
  received: 'Received / Seized',
  transfer: 'Transfer',
  move: 'Moved / Storage',
  examination: 'Examination',
  imaging: 'Imaging',
  extraction: 'Extraction / Modification',
  released: 'Released',
  disposed: 'Disposed',
  cannot_locate: 'Cannot Locate',
  located: 'Located / Recovered',
});

/**
 * Membership here also decides `stateKey` in describeCustodyEvent: a state that is added gets a
 * key, and one that is removed falls back to null and its stored text.
 */
export const STATE_LABELS: Labels = Object.freeze({
  in_custody: 'In Custody',
  checked_out: 'Checked Out',
  in_lab: 'In Lab',
  in_court: 'In Court',
  on_hold: 'On Hold',
  pending_disposal: 'Pending Disposal',
  released: 'Released',
  returned: 'Returned',
  disposed: 'Disposed',
  missing: 'Missing',
});

export interface CustodyRow {
  readonly key: string;
  readonly label: string;
  /**
   * Not empty in the rows of a CustodyRecord, because factRows drops empty ones.
   */
  readonly value: string;
}

export interface IntegritySummary {
  /** `legacy`: a hash was stored, but no confirmed observation. */
  readonly tone: 'ok' | 'warning' | 'legacy' | 'none';
  readonly summary: string;
  readonly interval: string | null;
  /**
   * The wording of a confirmed observation. Null for the tones `legacy` and `none`, and
   * describeCustodyEvent then holds back the exception too.
   */
  readonly detail: string | null;
}

export interface CustodyRecord {
  readonly eventType: string;
  readonly eventLabel: string;
  /** Null for a state without a label. */
  readonly stateKey: string | null;
  readonly stateLabel: string;
  readonly recordedAt: string;
  readonly occurredAt: string | null;
  readonly actor: string;
  readonly rows: readonly CustodyRow[];
  readonly integrity: IntegritySummary;
  /**
   * Null unless there is a confirmed observation and a reason that isn't blank.
   */
  readonly exception: {
    readonly reason: string;
    readonly actor: string;
    readonly recordedAt: string | null;
  } | null;
  readonly notes: string | null;
}

/**
 * `from` and `to` are the stored `createdAt` texts, not formatted ones, so the caller has to
 * format them.
 */
export interface CustodyGap {
  readonly from: string;
  readonly to: string;
  readonly days: number;
  readonly fromId: number;
  readonly toId: number;
}

export interface CustodyChainSummary {
  readonly count: number;
  readonly gaps: readonly CustodyGap[];
  /**
   * How many events have the tone `warning`. Events with only a legacy hash, or with no check,
   * don't count.
   */
  readonly integrityReviewCount: number;
}

/**
 * Looks at own keys only. A stored type such as `constructor` would otherwise find what the table
 * inherits from Object, and the caller's fallback would not apply.
 */
const labelIn = (labels: Labels, key: string): string | undefined =>
  Object.hasOwn(labels, key) ? labels[key] : undefined;

/** A state without a label is shown as stored. */
export const custodyStateLabel = (state: string): string => labelIn(STATE_LABELS, state) ?? state;

export function describeCustodyEvent(
  event: CustodyEvent,
  { formatTime = timeAsStored }: { readonly formatTime?: FormatTime } = {},
): CustodyRecord {
  const eventType = event.eventType.trim();
  const details = readRecord(event.details);
  // Needed before the exception, which is shown only if this has a `detail`.
  const integrity = describeIntegrity(event, formatTime);
  // Text that is absent gives null without a call to formatTime, so a formatter needn't cope with
  // an empty time.
  const optionalTime = (time: unknown) => (readText(time) ? formatTime(readText(time)) : null);
  const exception = readRecord(details.integrityException);
  // Without a confirmed observation the exception has no audit row behind it, so it isn't shown.
  const reason = integrity.detail && typeof exception.reason === 'string' ? exception.reason.trim() : '';
  return {
    eventType,
    eventLabel: labelIn(EVENT_LABELS, eventType) ?? eventType.toUpperCase(),
    stateKey: Object.hasOwn(STATE_LABELS, event.resultingState) ? event.resultingState : null,
    stateLabel: custodyStateLabel(event.resultingState),
    recordedAt: formatTime(event.createdAt),
    occurredAt: optionalTime(details.occurredAt),
    actor: event.actor,
    rows: factRows(event),
    integrity,
    exception: reason
      ? {
          reason,
          actor: readText(exception.actor) || 'an unrecorded user',
          recordedAt: optionalTime(exception.recordedAt),
        }
      : null,
    notes: readText(event.notes) || null,
  };
}

/**
 * The same `purpose` fact under another label. Other event types call it "Purpose".
 */
const PURPOSE_LABELS: Labels = { move: 'Reason', extraction: 'Description' };
/** The event types that ask for a reference, and where each keeps it. */
const REFERENCE_KEYS: Labels = { transfer: 'reference', released: 'courtRef', disposed: 'authorization' };

/** In these states, who had the item last need not have it now. */
const isLost = (state: string): boolean => state === 'missing' || state === 'disposed';
/**
 * Shared by describeCustodyState and factRows, so that the current state and the event rows use
 * the same words.
 */
const LAST_RECORDED = 'last recorded';

/** Who has an item and where it is, as the latest event tells it. */
export function describeCustodyState({
  resultingState,
  toCustodian,
  toLocation,
}: Omit<CustodyStateEntry, 'exceptionReason'>) {
  // An empty value stays empty, so the suffix can't stand alone: `Safe 2` becomes `Safe 2 (last
  // recorded)`, and '' stays ''.
  const last = (value: string) => value && `${value} (${LAST_RECORDED})`;
  const [custodian, location] = [readText(toCustodian), readText(toLocation)];
  // Earlier versions kept the place of an item that had left it.
  const hasLeft = isLost(resultingState) || resultingState === 'released' || resultingState === 'checked_out';
  // `missing` and `disposed` mark both values. `released` and `checked_out` mark only the
  // location: the item has left its place, but the custodian named is still the one who took it.
  return {
    custodian: isLost(resultingState) ? last(custodian) : custodian,
    location: hasLeft ? last(location) : location,
  };
}

/** A value that two facts share is shown once, and its label names both. */
function factRows(event: CustodyEvent): CustodyRow[] {
  const details = readRecord(event.details);
  const fact = (key: string) => readText(details[key]);
  // Leaving out `value` takes the fact stored under the row's own key. Since undefined counts as
  // left out, a row that should vanish has to pass ''.
  const row = (key: string, label: string, value = fact(key)): CustodyRow => ({ key, label, value });
  const custodian = readText(event.toCustodian);
  const location = readText(event.toLocation);
  // Two empty values must not count as shared. With only `fromCustodian` stored, the row would
  // otherwise be labelled "Custody (released to)" although nobody was named.
  const repeats = (key: string, shown: string) => shown !== '' && fact(key) === shown;
  // Earlier versions stored one reference as all three.
  const ownReference = labelIn(REFERENCE_KEYS, event.eventType) ?? 'reference';
  // Blanks a fact that an earlier row already shows. With `releasedTo` and the custodian both
  // `Lab`, the custody row names both, and the row "Released to" comes out empty and is dropped.
  const unlessRepeated = (key: string, shown: string) => (repeats(key, shown) ? '' : fact(key));
  // The order here is the order shown, and the last filter drops rows without a value. A
  // `fromLocation` of `Shelf 4` with no new location reads `Shelf 4 → not recorded`; without that
  // filler, transition would return `Shelf 4` alone, as if the item were still there. Of the three
  // references, the event type's own is kept, and the others only where they differ from it. If
  // its own is empty, the others that have a value still show.
  return [
    row(
      'custody',
      repeats('releasedTo', custodian) ? 'Custody (released to)' : 'Custody',
      transition(fact('fromCustodian'), custodian, isLost(event.resultingState) ? LAST_RECORDED : undefined),
    ),
    row(
      'location',
      repeats('outputLocation', location) ? 'Location (recorded as output location)' : 'Location',
      transition(
        fact('fromLocation'),
        location || (fact('fromLocation') && 'not recorded'),
        LEAVES_PLACE.includes(event.eventType) ? LAST_RECORDED : undefined,
      ),
    ),
    row(
      'state',
      'State',
      transition(custodyStateLabel(fact('priorState')), custodyStateLabel(readText(event.resultingState))),
    ),
    row('officer', 'Officer'),
    row('condition', 'Condition'),
    row('purpose', labelIn(PURPOSE_LABELS, event.eventType.trim()) ?? 'Purpose'),
    row('tools', 'Tools', unlessRepeated('tools', fact('tool'))),
    row('tool', 'Tool'),
    row('version', 'Version'),
    row('outputLocation', 'Output location', unlessRepeated('outputLocation', location)),
    row('method', 'Method'),
    row('itemsRemoved', 'Items removed'),
    row('witnesses', 'Witnesses'),
    row('releasedTo', 'Released to', unlessRepeated('releasedTo', custodian)),
    ...[
      row('reference', 'Reference no.'),
      row('courtRef', 'Court / Auth ref'),
      row('authorization', 'Authorization ref'),
    ].filter(({ key, value }) => key === ownReference || value !== fact(ownReference)),
    row(
      'detailsLocation',
      event.eventType === 'cannot_locate' ? 'Last known location' : 'Recorded location',
      unlessRepeated('location', location),
    ),
  ].filter(({ value }) => value);
}

/** Isolate the text direction of both sides when showing this arrow, or two right-to-left names swap places. */
export const TRANSITION_ARROW = ' → ';

/** `same` says what it means that the value is still the same. */
function transition(previous: string, next: string, same = 'unchanged'): string {
  // With one side missing, the other stands without an arrow. With both missing the result is '',
  // which makes factRows drop the row.
  if (!previous || !next) return previous || next;
  // `Vault` to `Lab` reads `Vault → Lab`, and `Vault` to `Vault` reads `Vault (unchanged)` unless
  // the caller gives other words.
  return previous === next ? `${previous} (${same})` : `${previous}${TRANSITION_ARROW}${next}`;
}

/**
 * Three words read `a, b and c`, and one stands alone. An empty list gives '', by which
 * summarizeOriginals knows to add no sentence.
 */
const listWords = (words: readonly string[]): string =>
  words.length > 1 ? `${words.slice(0, -1).join(', ')} and ${words.at(-1)}` : (words[0] ?? '');

/**
 * Tries the fullest record first: an observation of several originals, then one whose first entry
 * is the primary file, then a bare hash or nothing. The order matters, since the second case reads
 * only that first entry and would pass over the other originals.
 */
function describeIntegrity(
  { integrity, verifiedHash, createdAt, newerOriginals }: CustodyEvent,
  formatTime: FormatTime,
): IntegritySummary {
  const detail = describeCustodyObservation(integrity, formatTime, newerOriginals);
  if (isCustodyMultiObservation(integrity))
    return { ...summarizeOriginals(integrity, formatTime, newerOriginals), detail };
  if (integrity && detail)
    return { ...summarizePrimary(readRecord(readList(integrity.observations)[0]), formatTime), detail };
  const summary = verifiedHash
    ? `Legacy observation: Single-file hash recorded ${formatTime(createdAt)}; checked role and baseline comparison unavailable.`
    : 'No integrity check recorded.';
  return { tone: verifiedHash ? 'legacy' : 'none', summary, interval: null, detail: null };
}

type Finding = Omit<IntegritySummary, 'detail'>;

function summarizeOriginals(
  observation: CustodyObservation,
  formatTime: FormatTime,
  newer: readonly CustodyRole[] = [],
): Finding {
  // The entries must be in the order of ROLE_NAMES and CUSTODY_ROLES, because names are looked up
  // by position and not by `entry.role`.
  const entries = observation.observations;
  const sentences = entries.flatMap((entry, index) => {
    if (entry.readOutcome === 'not_applicable') return [];
    const colon = newer.some((role) => role === entry.role) ? ':' : '';
    return `${ROLE_NAMES[index]}${colon} ${rolePhrase(entry, newer)}.`;
  });
  // Originals that the item doesn't have share one closing sentence, such as `Attachment and
  // photo: not applicable.`, instead of one each.
  const absent = listWords(
    CUSTODY_ROLES.filter((_, index) => entries[index]?.readOutcome === 'not_applicable'),
  );
  if (absent) sentences.push(`${absent.charAt(0).toUpperCase()}${absent.slice(1)}: not applicable.`);
  // Direction -1 finds the earliest time and 1 the latest, starting from the observation's own.
  // With starts of 09:00, 08:58 and 09:01, -1 takes 08:58 and then keeps it. An entry without a
  // time makes the difference NaN, which isn't above 0, so it replaces nothing.
  const extreme = (key: 'startedAt' | 'completedAt', direction: 1 | -1) =>
    [observation, ...entries]
      .map((timed) => timed[key] ?? '')
      .reduce((kept, time) => (direction * (Date.parse(time) - Date.parse(kept)) > 0 ? time : kept));
  return {
    tone: observation.requiresException ? 'warning' : 'ok',
    summary: sentences.join(' '),
    interval: intervalText(extreme('startedAt', -1), extreme('completedAt', 1), formatTime),
  };
}

function summarizePrimary(entry: Readonly<Record<string, unknown>>, formatTime: FormatTime): Finding {
  // A missing original is no cause for a warning when the item has none. If there is a file,
  // anything but `match` warns, an absent baseline included.
  const hasFile = entry.readOutcome !== 'not_applicable';
  const finding = hasFile ? `Primary file ${primaryPhrase(entry)}.` : 'Primary file: not applicable.';
  // If only one time is stored it serves as both ends, which reads as `Checked A`. With neither,
  // the interval is null.
  const [start, end] = [readText(entry.startedAt), readText(entry.completedAt)];
  return {
    tone: hasFile && entry.comparison !== 'match' ? 'warning' : 'ok',
    summary: `${finding} ${PRIMARY_ONLY_SCOPE}`,
    interval: start || end ? intervalText(start || end, end || start, formatTime) : null,
  };
}

/** "Checked A to B", or "Checked A" if both times read the same. */
export function intervalText(start: string, end: string, formatTime: FormatTime): string {
  // Compares the formatted texts, not the instants. With a formatter that stops at minutes,
  // 09:00:10 and 09:00:50 read as one time.
  const [from, to] = [formatTime(start), formatTime(end)];
  return from === to ? `Checked ${from}` : `Checked ${from} to ${to}`;
}

type TimedEvent = Pick<CustodyEvent, 'id' | 'createdAt'>;

/** Returns a new list, by time and then id. An event whose time can't be read comes last. */
export function sortCustodyEventsChronologically<Event extends TimedEvent>(
  events: readonly Event[],
): Event[] {
  // NaN in the subtraction would fall through to the ids and could leave the order inconsistent. A
  // number beyond any date puts such events last, and among themselves they go by id.
  const timeOf = ({ createdAt }: Event) => {
    const time = Date.parse(createdAt);
    return Number.isNaN(time) ? Number.MAX_SAFE_INTEGER : time;
  };
  // Copied first, because sort works in place and the caller's list is read-only.
  return [...events].sort((one, other) => timeOf(one) - timeOf(other) || one.id - other.id);
}

const DAY_MS = 24 * 60 * 60_000;

/** The stretches without any event that are longer than the threshold. By time: a wrong date must not hide a gap. */
export function detectCustodyGaps(events: readonly TimedEvent[], thresholdDays = 7): CustodyGap[] {
  return sortCustodyEventsChronologically(events).flatMap((to, index, sorted) => {
    // The first event has none before it and is compared with itself, which gives 0 days.
    const from = sorted[index - 1] ?? to;
    // NaN if either time can't be read. The test below is then false, so such an event opens no
    // gap.
    const days = (Date.parse(to.createdAt) - Date.parse(from.createdAt)) / DAY_MS;
    // The exact length is tested and only the reported one is rounded: at a threshold of 7, 7.4
    // days is a gap reported as 7, and exactly 7 days is none.
    return days > thresholdDays
      ? { from: from.createdAt, to: to.createdAt, days: Math.round(days), fromId: from.id, toId: to.id }
      : [];
  });
}

/**
 * Only the tone is used here, so the times can stay as stored.
 */
export const summarizeCustodyChain = (events: readonly CustodyEvent[]): CustodyChainSummary => ({
  count: events.length,
  gaps: detectCustodyGaps(events),
  integrityReviewCount: events.filter((event) => describeIntegrity(event, timeAsStored).tone === 'warning')
    .length,
});
