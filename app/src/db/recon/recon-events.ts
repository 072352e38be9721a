/*
 * Reads the events of a reconstruction's logs and stores an analyst's corrections to them. A
 * correction passes three stages in one transaction: it is reconciled with what other users
 * changed since the page was loaded, reduced to the fields that differ from the row, and written
 * with the log's own values kept beside it. The listing methods come from `createEventLists` and
 * share the same database and statements.
 */
import type { MergeOutcome } from '../../shared/cases/note-merge.ts';
import type { ReconEvent } from '../../shared/recon/recon-records.ts';
import { readList, readRecord, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { asSent, reconcileEdits } from '../concurrent-edits.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { createEventLists, type ReconEventLists } from './event-lists.ts';
import { keepLogValues } from './log-values.ts';
import {
  describeReconPatch,
  type PatchFields,
  readReconPatch,
  reconChanges,
  sentFlag,
  sentNumber,
} from './recon-changes.ts';
import { mapEvent } from './recon-rows.ts';
import { LISTED_EVENTS, type ListedEventRow, type ReconEventRow } from './recon-statements.ts';

export interface ReconEvents extends ReconEventLists {
  /** Returns undefined for an unknown event. */
  getReconEvent(eventId: number): ReconEvent | undefined;
  /**
   * An analyst's correction. One that changes nothing leaves no trace. `expected` holds the values being replaced: notes
   * of another user are merged in, and a field that both have changed is refused.
   */
  updateReconEvent(eventId: number, patch: unknown, actor: string): MergeOutcome;
  /** Marks anew which events stand at the same time. */
  recomputeReconConflicts(sessionId: number): void;
}

/**
 * These are the only fields a correction can reach; the parsed time and the raw payload of the log
 * aren't among them.
 */
const EVENT_FIELDS = {
  eventType: ['event_type', sentText],
  title: ['title', sentText],
  description: ['description', sentText],
  device: ['device', sentText],
  person: ['person', sentText],
  location: ['location', sentText],
  reviewNote: ['review_note', sentText],
  isExcluded: ['is_excluded', sentFlag],
  excludeReason: ['exclude_reason', sentText],
  manualOrderOverride: ['manual_order_override', sentNumber],
} satisfies PatchFields<ReconEventRow>;

export function createReconEvents(unit: CaseUnit): ReconEvents {
  const { db, statements, assertEventMutable, runImmediateTransaction, unaudited, changedMeanwhile } = unit;
  const { audit } = reconChanges(unit);
  // Two shapes of one event: this one has what `mapEvent` needs for the page, the next one has the
  // bare columns that the update writes back.
  const getListed = db.prepare<[id: number], ListedEventRow>(`${LISTED_EVENTS} WHERE event.id = ?`);
  const getEvent = db.prepare<[id: number], ReconEventRow>('SELECT * FROM recon_events WHERE id = ?');

  // Decides which edits may be stored. Without `expected` there is nothing to compare, so the
  // edits are taken as sent.
  function reconcile(caseId: number, row: ReconEventRow, patch: unknown) {
    const { expected, ...edits } = readRecord(patch);
    if (!expected) return asSent(edits);
    const values = Object.entries(EVENT_FIELDS).map(([name, [column]]) => [name, row[column]]);
    // The page compares a boolean and a number, but the columns may hold 0, 1 or null. Without
    // this, an unset flag would differ from the `false` that the page showed and look like another
    // user's change.
    const isExcluded = Boolean(row.is_excluded);
    const manualOrderOverride = row.manual_order_override ?? 0;
    return reconcileEdits({
      stored: { ...Object.fromEntries(values), isExcluded, manualOrderOverride },
      shown: readRecord(expected),
      edits,
      nameOf: () => 'This event',
      // The condition picks the audit rows that changed this field of this event, so that the
      // error can tell who did it.
      refusal: (conflicts) =>
        changedMeanwhile(
          caseId,
          conflicts,
          ({ meta }, field) => meta.eventId === row.id && readList(meta.changedFields).includes(field),
        ),
    });
  }

  return {
    ...createEventLists(db, statements),

    getReconEvent(eventId) {
      const row = getListed.get(eventId);
      return row && mapEvent(row);
    },

    updateReconEvent: (eventId, patch, actor) =>
      runImmediateTransaction(() => {
        const { case_id } = assertEventMutable(eventId);
        const row = getEvent.get(eventId) as ReconEventRow;
        const { edits, hasConflict } = reconcile(case_id, row, patch);
        const { changedFields: given, columns } = readReconPatch<ReconEventRow>(EVENT_FIELDS, edits);
        // Texts count null and '' as equal, so clearing an empty field is no change. Numbers are
        // compared strictly: a flag that is null and is now sent as false becomes 0, which is a
        // change.
        const changedFields = given.filter((name) => {
          const [column] = EVENT_FIELDS[name as keyof typeof EVENT_FIELDS];
          const isNumber = column === 'is_excluded' || column === 'manual_order_override';
          return isNumber ? row[column] !== columns[column] : (row[column] ?? '') !== (columns[column] ?? '');
        });
        // Leaves before the write, so `edited_at` and `edited_by` keep naming the last real
        // correction.
        if (!changedFields.length) return { hasConflict };
        const corrected = { ...row, ...columns, edited_at: isoNow(), edited_by: actor };
        // Needs the row from both before and after. Changing the device from “Door” to “Gate”
        // keeps “Door” as the log's value; changing it back to “Door” drops the entry again.
        const corrected_fields_json = keepLogValues(row, corrected);
        statements.stmtUpdateReconEvent.run({ ...corrected, corrected_fields_json });
        const { session_id: sessionId, source_id: sourceId } = row;
        // The event is named by the time as the log wrote it, which a clock offset doesn't alter.
        const event = row.original_ts ? `the event at ${row.original_ts}` : 'an event without a time';
        const changes = describeReconPatch(event, EVENT_FIELDS, row, columns);
        audit(case_id, actor, 'event updated', { sessionId, sourceId, eventId, changedFields, ...changes });
        return { hasConflict };
      }),

    recomputeReconConflicts: (sessionId) =>
      unaudited('The marks follow from what is stored already.', () => {
        statements.stmtMarkConflicts.run({ session_id: sessionId });
      }),
  };
}
