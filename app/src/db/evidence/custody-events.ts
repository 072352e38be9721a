/*
 * Records the custody events of evidence items and reads them back, with the state that each
 * leaves behind. An observation made during an event is stored twice: in the event's details and
 * in the metadata of the audit row that the caller writes. On reading, the two copies are
 * compared, and the event shows its observation only if they agree. Adding an event also updates
 * the item's own verification columns, so both writes and the audit row belong in one transaction.
 */
import {
  type CustodyEvent,
  type CustodyStateEntry,
  type CustodyStateMap,
  MAX_EXCEPTION_REASON_LENGTH,
} from '../../shared/custody/custody-event.ts';
import {
  findingOf,
  isCustodyMultiObservation,
  isCustodyPrimaryObservation,
} from '../../shared/custody/custody-observation.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { readJsonValue } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { CustodyEventRow } from './evidence-statements.ts';

/**
 * Any field may be left out. An empty string counts as left out, since the defaults are applied
 * with ||: event type 'received', actor 'Unknown', state 'in_custody' and the present time.
 */
export interface NewCustodyEvent {
  readonly eventType?: string;
  readonly subType?: string | null;
  readonly actor?: string;
  readonly toCustodian?: string | null;
  readonly toLocation?: string | null;
  readonly resultingState?: string;
  readonly details?: object | null;
  readonly notes?: string | null;
  readonly createdAt?: string;
  readonly verifiedHash?: string | null;
}

/** A chain is ordered by the events' ids, which only grow. Their times come from clocks that may be wrong. */
export interface CustodyEvents {
  /** Returns the event's id. The caller must write the audit row in the same transaction. */
  addCustodyEvent(evidenceId: number, event: NewCustodyEvent): number;
  /** In the order of their recording. */
  listCustodyEvents(evidenceId: number): CustodyEvent[];
  /**
   * The event with its observation confirmed as in listCustodyEvents, or null for an item without
   * events.
   */
  getLatestCustodyEvent(evidenceId: number): CustodyEvent | null;
  /** Null for an item without events. */
  getLatestCustodyEventId(evidenceId: number): number | null;
  /**
   * Keyed by evidence id. An item without events has no entry.
   */
  listCustodyStates(caseId: number): CustodyStateMap;
}

/** Why the event was recorded although its check did not pass; NULL for any other event. */
export const EXCEPTION_REASON =
  "CASE WHEN json_valid(details_json) THEN details_json ->> '$.integrityException.reason' END";

/** The metadata of a custody event's audit row. It repeats the event's observation and so confirms it. */
type Envelope = Readonly<Record<string, unknown>>;

export function createCustodyEvents(unit: CaseUnit): CustodyEvents {
  const { db, statements, assertEvidenceMutable, assertInTransaction } = unit;
  // The CASE keeps ->> away from malformed JSON, on which SQLite raises an error; a plain AND
  // would not guarantee that order. A row with broken metadata yields NULL and is passed over.
  // With eventId NULL the statement returns the rows for all events of the item, so a whole chain
  // needs one query.
  const auditMetadata = db
    .prepare<[{ evidenceId: number; eventId: number | null }], string>(`
      SELECT meta_json FROM logs
      WHERE case_id = (SELECT case_id FROM evidence WHERE id = :evidenceId)
        AND level = 'Audit' AND category = 'Custody' AND message LIKE 'Custody event [%] recorded:%'
        AND CASE WHEN json_valid(meta_json) THEN
          meta_json ->> 'observationSchema' IN ('custody_primary_v1', 'custody_multi_v2')
          AND meta_json ->> 'evidenceId' = :evidenceId
          AND (:eventId IS NULL OR meta_json ->> 'custodyEventId' = :eventId)
        END`)
    .pluck();
  const latestId = db
    .prepare<[evidenceId: number], number | null>(
      'SELECT max(id) FROM evidence_custody_events WHERE evidence_id = ?',
    )
    .pluck();
  // The latest event is the one with the highest id, not the latest time. The inner join leaves
  // out items that have no event.
  const latestInCase = db.prepare<[caseId: number], StateRow & Pick<CustodyStateEntry, 'exceptionReason'>>(`
    SELECT latest.evidence_id, latest.actor, latest.to_custodian, latest.to_location, latest.resulting_state,
      latest.created_at, ${EXCEPTION_REASON} AS exceptionReason
    FROM evidence JOIN evidence_custody_events AS latest ON latest.id = (
      SELECT max(id) FROM evidence_custody_events WHERE evidence_id = evidence.id)
    WHERE evidence.case_id = ?`);

  /** The envelopes by event id. An event with two envelopes that differ maps to null. */
  function readEnvelopes(evidenceId: number, eventId: number | null): Map<unknown, Envelope | null> {
    const envelopes = new Map<unknown, Envelope | null>();
    for (const json of auditMetadata.all({ evidenceId, eventId })) {
      const envelope = readRecord(readJsonValue(json));
      // The strict comparison also demands that the id is a number in the JSON, which the
      // comparison in SQL does not.
      if (envelope.evidenceId !== evidenceId || !holdsValidObservation(envelope)) continue;
      const known = envelopes.get(envelope.custodyEventId);
      // Once an event maps to null it stays there: null never equals an envelope, so for the rows
      // A, B, A the third can't restore the first. Undefined means that no envelope was seen yet.
      const agrees = known === undefined || isSameJson(known, envelope);
      envelopes.set(envelope.custodyEventId, agrees ? envelope : null);
    }
    return envelopes;
  }

  /** The event's check of a digital item's file is that file's last check, as every list of the case shows it. */
  function markCheckedFile(evidenceId: number, details: NewCustodyEvent['details']): void {
    const { integrity } = readRecord(details);
    // Only the first observation is about the item's own file here; the others do not touch its
    // verification columns.
    const primary = isCustodyMultiObservation(integrity) ? integrity.observations[0] : undefined;
    const result = primary && findingOf(primary);
    // Any other finding, or none, leaves the result of the previous check in place.
    if (result !== 'match' && result !== 'mismatch' && result !== 'missing') return;
    statements.stmtSetEvidenceVerification.run({
      id: evidenceId,
      verified_at: primary?.completedAt ?? null,
      last_verified_hash: primary?.observedHash ?? null,
      last_verify_result: result,
      updated_at: isoNow(),
    });
  }

  return {
    // The assertions come before the insert, so a refused event leaves no trace. Until the caller
    // has written the matching audit row, the event reads back with a null integrity.
    addCustodyEvent(evidenceId, event) {
      assertInTransaction();
      assertEvidenceMutable(evidenceId);
      const { lastInsertRowid } = statements.stmtInsertCustodyEvent.run({
        evidence_id: evidenceId,
        event_type: event.eventType || 'received',
        sub_type: event.subType || null,
        actor: event.actor || 'Unknown',
        to_custodian: event.toCustodian || null,
        to_location: event.toLocation || null,
        resulting_state: event.resultingState || 'in_custody',
        details_json: event.details ? JSON.stringify(event.details) : null,
        notes: event.notes || null,
        created_at: event.createdAt || isoNow(),
        verified_hash: event.verifiedHash || null,
      });
      markCheckedFile(evidenceId, event.details);
      return Number(lastInsertRowid);
    },

    listCustodyEvents(evidenceId) {
      const rows = statements.stmtListCustodyEvents.all(evidenceId);
      if (!rows.length) return [];
      // Null asks for the envelopes of the whole chain at once, which saves a query for each
      // event.
      const envelopes = readEnvelopes(evidenceId, null);
      return rows.map((row) => custodyEvent(row, envelopes.get(row.id)));
    },

    getLatestCustodyEvent(evidenceId) {
      const row = statements.stmtLatestCustodyEvent.get(evidenceId);
      return row ? custodyEvent(row, readEnvelopes(evidenceId, row.id).get(row.id)) : null;
    },

    getLatestCustodyEventId: (evidenceId) => latestId.get(evidenceId) ?? null,

    listCustodyStates: (caseId) =>
      Object.fromEntries(
        latestInCase
          .all(caseId)
          .map(({ exceptionReason, ...row }) => [row.evidence_id, { ...stateAfter(row), exceptionReason }]),
      ),
  };
}

type StateRow = Pick<
  CustodyEventRow,
  'evidence_id' | 'actor' | 'to_custodian' | 'to_location' | 'resulting_state' | 'created_at'
>;

/**
 * While an item is in custody and no custodian was named, the actor holds it: actor 'Ana' with
 * 'in_custody' gives 'Ana', with 'transferred' null.
 */
const stateAfter = (row: StateRow): Omit<CustodyStateEntry, 'exceptionReason'> => ({
  resultingState: row.resulting_state,
  toCustodian: row.to_custodian || (row.resulting_state === 'in_custody' ? row.actor : null),
  toLocation: row.to_location || null,
  createdAt: row.created_at,
});

/**
 * Undefined and null count as equal, so a field left out matches one stored as null. The order of
 * keys matters: both copies must be serialized from objects built in the same order.
 */
const isSameJson = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one ?? null) === JSON.stringify(other ?? null);

/**
 * Any schema but the multi one is checked as a primary observation. That is sound only because the
 * query lets no third schema through.
 */
const holdsValidObservation = ({ observationSchema, integrity }: Envelope): boolean =>
  observationSchema === 'custody_multi_v2'
    ? isCustodyMultiObservation(integrity)
    : isCustodyPrimaryObservation(integrity);

/**
 * The details are returned as stored, even when integrity is null because the audit row does not
 * confirm them.
 */
function custodyEvent(row: CustodyEventRow, envelope: Envelope | null | undefined): CustodyEvent {
  const details = readJsonValue(row.details_json);
  return {
    id: row.id,
    evidenceId: row.evidence_id,
    eventType: row.event_type,
    subType: row.sub_type || null,
    actor: row.actor,
    ...stateAfter(row),
    details,
    integrity: envelope ? confirmedObservation(row, readRecord(details), envelope) : null,
    notes: row.notes || null,
    verifiedHash: row.verified_hash || null,
  };
}

/** The event's observation, if the event's row and its audit row tell the same story. */
function confirmedObservation(
  row: CustodyEventRow,
  details: Readonly<Record<string, unknown>>,
  { eventType, integrity, integrityException }: Envelope,
): CustodyEvent['integrity'] {
  // The comparison uses the parsed details from the row, so a later change to either copy hides
  // the observation.
  if (eventType !== row.event_type || !isSameJson(integrity, details.integrity)) return null;
  // A primary observation is accepted at this point, without a look at any exception.
  if (isCustodyPrimaryObservation(integrity)) return integrity;
  if (!isCustodyMultiObservation(integrity) || !isSameJson(integrityException, details.integrityException)) {
    return null;
  }
  // The exception must be there exactly when the observation requires one. A needless exception
  // hides the observation just as a missing one does.
  const isExceptionInOrder = integrity.requiresException
    ? isAcknowledgedBy(integrityException, row.actor)
    : integrityException == null;
  return isExceptionInOrder ? integrity : null;
}

/**
 * The one who acknowledged must be the actor of the event, compared as exact strings. A reason of
 * blanks is refused, but the length limit counts the untrimmed text and includes the limit itself.
 */
function isAcknowledgedBy(exception: unknown, eventActor: string): boolean {
  const { acknowledged, reason, actor, userId, recordedAt } = readRecord(exception);
  return (
    acknowledged === true &&
    typeof reason === 'string' &&
    reason.trim() !== '' &&
    reason.length <= MAX_EXCEPTION_REASON_LENGTH &&
    actor === eventActor &&
    Number.isSafeInteger(userId) &&
    Number(userId) > 0 &&
    typeof recordedAt === 'string' &&
    !Number.isNaN(Date.parse(recordedAt))
  );
}
