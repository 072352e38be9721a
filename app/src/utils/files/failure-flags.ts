import { withHidden } from '../hidden.ts';

/** What a failed file operation may have left or done. A failure without any of these left nothing behind. */
export interface FailureFlags {
  /** Which end of a copy failed: Windows gives one code for a missing source and a destination it can't create. */
  readonly side?: 'source' | 'destination';
  readonly destPathLength?: number;
  /** Something may remain: whoever owns a staging operation retains it. */
  readonly cleanupIncomplete?: true;
  /** A worker may still hold or write files. */
  readonly workerDrainIncomplete?: true;
  /** The output may be the only whole copy: nobody removes it. */
  readonly retainOutputs?: true;
  /** An output may stand at its final name. */
  readonly filesystemCommitted?: true;
  /** The registration is in the database. */
  readonly databaseCommitted?: true;
  /** It is in the database, but its journal doesn't say so yet. */
  readonly receiptPending?: true;
  /** Nobody can tell whether the registration committed: keep the bytes, and don't report a rollback. */
  readonly registrationOutcomeUnknown?: true;
}

const FLAGS: ReadonlySet<string> = new Set<keyof FailureFlags>([
  'side',
  'destPathLength',
  'cleanupIncomplete',
  'workerDrainIncomplete',
  'retainOutputs',
  'filesystemCommitted',
  'databaseCommitted',
  'receiptPending',
  'registrationOutcomeUnknown',
]);

/** How far a failed publication came. Holds private paths, so it is a hidden member of the error. */
export interface PublicationOutcome {
  /** Whether every output was in place; from then on a failure removes none. */
  readonly committed: boolean;
  /** Final names that still hold outputs of this publication. */
  readonly publishedPaths: readonly string[];
  /** Every final name that was written to. */
  readonly attemptedPaths: readonly string[];
  readonly cleanupIncomplete: boolean;
  readonly remainingCandidates: readonly string[];
}

/** Adds flags to whatever was thrown, and answers it as the error to throw on. */
export function markFailure(thrown: unknown, flags: FailureFlags): Error & FailureFlags {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown), { cause: thrown });
  return Object.assign(error, flags);
}

/** The flags alone, to hand them on to another error. */
export function flagsOf(error: unknown): FailureFlags {
  if (!(error instanceof Error)) return {};
  return Object.fromEntries(Object.entries(error).filter(([name]) => FLAGS.has(name)));
}

export const markPublication = <Failure extends Error>(error: Failure, publication: PublicationOutcome) =>
  withHidden(error, { publication });

export const publicationOf = (error: unknown): PublicationOutcome | undefined =>
  error instanceof Error ? (error as { publication?: PublicationOutcome }).publication : undefined;
