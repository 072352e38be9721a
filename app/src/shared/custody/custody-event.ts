import type { CustodyObservation, CustodyObservationV1, CustodyRole } from './custody-observation.ts';

/** One step in an item's chain of custody. */
export interface CustodyEvent {
  readonly id: number;
  readonly evidenceId: number;
  readonly eventType: string;
  readonly subType: string | null;
  readonly actor: string;
  readonly toCustodian: string | null;
  readonly toLocation: string | null;
  readonly resultingState: string;
  /** As stored. Only `integrity` has been confirmed against the audit log. */
  readonly details: unknown;
  readonly integrity: CustodyObservation | CustodyObservationV1 | null;
  readonly notes: string | null;
  readonly verifiedHash: string | null;
  readonly createdAt: string;
  /** The originals that were attached after the event, of which its check says nothing. */
  readonly newerOriginals?: readonly CustodyRole[];
}

/** Each event type and the state that it leaves the item in. Any type may follow any state. */
export const CUSTODY_EVENT_STATES = Object.freeze({
  received: 'in_custody',
  transfer: 'checked_out',
  move: 'in_custody',
  examination: 'in_lab',
  imaging: 'in_lab',
  extraction: 'in_lab',
  released: 'released',
  disposed: 'disposed',
  cannot_locate: 'missing',
  located: 'in_custody',
});

export type CustodyEventType = keyof typeof CUSTODY_EVENT_STATES;

/** What the user states about an event. The host adds the actor, the state and the check. */
export interface CustodyFacts {
  readonly eventType: string;
  readonly subType?: string | null;
  readonly toCustodian?: string | null;
  readonly toLocation?: string | null;
  readonly notes?: string | null;
  /** Each event type permits its own keys. */
  readonly details?: Readonly<Record<string, string | null>> | null;
  /** ISO 8601, with a "T" between date and time. */
  readonly occurredAt?: string | null;
}

/** Events after which an item is no longer at its place. They record another one only if their user names it. */
export const LEAVES_PLACE: readonly string[] = ['transfer', 'released', 'disposed', 'cannot_locate'];

export const MAX_EXCEPTION_REASON_LENGTH = 2000;

/** Why an event was recorded although its check did not pass, and who acknowledged that. */
export interface CustodyIntegrityException {
  readonly reason: string;
  readonly acknowledged: true;
  readonly actor: string;
  readonly userId: number;
  readonly recordedAt: string;
}

export interface CustodyStateEntry
  extends Pick<CustodyEvent, 'resultingState' | 'toCustodian' | 'toLocation' | 'createdAt'> {
  /** Why the latest event was recorded although its check did not pass. */
  readonly exceptionReason: string | null;
}

/** The latest event of each item of a case, by evidence id. Items without events have no entry. */
export type CustodyStateMap = Readonly<Record<number, CustodyStateEntry>>;
