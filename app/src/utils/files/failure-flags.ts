import { withHidden } from '../hidden.ts';

/** What a failed file operation left behind. An error without these flags left nothing. */
export interface FailureFlags {
  /** Which end of a copy failed: Windows gives one code for a missing source and a destination it can't create. */
  readonly side?: 'source' | 'destination';
  /** Which of the job's files could not be read. */
  readonly sourceIndex?: number;
  readonly destPathLength?: number;
  /** Files may remain: the owner of the staging operation must retain it. */
  readonly cleanupIncomplete?: true;
  /** A worker may still hold or write files. */
  readonly workerDrainIncomplete?: true;
  /** The output may be the only complete copy: don't remove it. */
  readonly retainOutputs?: true;
  /** An output may exist under its final name. */
  readonly filesystemCommitted?: true;
  /** The registration is in the database. */
  readonly databaseCommitted?: true;
  /** The registration is committed, but the journal doesn't record that yet. */
  readonly receiptPending?: true;
  /** The registration may or may not have committed: keep the file, and don't report a rollback. */
  readonly registrationOutcomeUnknown?: true;
}

const FLAGS: ReadonlySet<string> = new Set<keyof FailureFlags>([
  'side',
  'sourceIndex',
  'destPathLength',
  'cleanupIncomplete',
  'workerDrainIncomplete',
  'retainOutputs',
  'filesystemCommitted',
  'databaseCommitted',
  'receiptPending',
  'registrationOutcomeUnknown',
]);

/** How far a failed publication got. Holds private paths, so it is non-enumerable on the error. */
export interface PublicationOutcome {
  /** Whether every output was in place; after that point a failure removes none. */
  readonly committed: boolean;
  /** Final names that still hold outputs of this publication. */
  readonly publishedPaths: readonly string[];
  /** Every final name that was written to. */
  readonly attemptedPaths: readonly string[];
  readonly cleanupIncomplete: boolean;
  readonly remainingCandidates: readonly string[];
}

/** Adds flags to a thrown value, and returns it as an error. */
export function markFailure(thrown: unknown, flags: FailureFlags): Error & FailureFlags {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown), { cause: thrown });
  return Object.assign(error, flags);
}

/** Returns only the flags, for copying them to another error. */
export function flagsOf(error: unknown): FailureFlags {
  if (!(error instanceof Error)) return {};
  return Object.fromEntries(Object.entries(error).filter(([name]) => FLAGS.has(name)));
}

export const markPublication = <Failure extends Error>(error: Failure, publication: PublicationOutcome) =>
  withHidden(error, { publication });

export const publicationOf = (error: unknown): PublicationOutcome | undefined =>
  error instanceof Error ? (error as { publication?: PublicationOutcome }).publication : undefined;
