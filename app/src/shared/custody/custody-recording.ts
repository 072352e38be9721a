/** The answers of the three channels that record a custody event. */
import type { MutationResult } from '../mutation-result.ts';
import type { CustodyObservation } from './custody-observation.ts';

/** One original's result, as far as the page may see it. */
export interface CustodyCheckResult
  extends Omit<CustodyObservation['observations'][number], 'baselineOrigin' | 'observedSize'> {
  readonly displayName: string;
}

export interface CustodyPrepareResult {
  /** Works once, from the same window, for five minutes. */
  readonly operationToken: string;
  readonly requiresException: boolean;
  /** Primary, attachment, photo. */
  readonly results: readonly CustodyCheckResult[];
  readonly checkedInterval: Pick<CustodyObservation, 'startedAt' | 'completedAt'>;
  readonly summary: string;
}

export interface CustodyCommitResult extends MutationResult {
  readonly custodyEventId: number;
  readonly integrity: CustodyObservation;
  readonly integrityWarning: string | null;
  readonly cleanupIncomplete?: true;
}

export interface CustodyCancelResult {
  readonly ok: true;
  readonly canceled: boolean;
  /** The commit was already running and has recorded the event. */
  readonly committed?: true;
  readonly custodyEventId?: number;
  readonly cleanupIncomplete?: boolean;
}
