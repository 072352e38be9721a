import type { CustodyObservation, CustodyObservationV1 } from './custody-observation.ts';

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
}
