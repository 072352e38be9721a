/**
 * The entry module of `utils/files`; the floors above `utils` import only from here.
 *
 * - `intake/`: `takeInOriginal`, the one way for an original into a case.
 * - `jobs/`: copying, hashing and archiving in worker threads, with progress and cancel.
 * - `archives/`: the ZIP writer and parser behind those jobs, and the reader that verifies packages.
 * - `capture/`: verified copies under hidden names (candidates), and their publication under final names.
 * - `staging/`: private folders with a journal, and the recovery that cleans up after a crash.
 * - The rest: paths and their identities, renames and removals, durable JSON, and the authority of a request.
 */

export { createBackgroundFlush } from './archives/background-flush.ts';
export { digestZipEntry } from './archives/hash-zip-entries.ts';
export { type ArchiveEntry, readArchiveDirectory } from './archives/read-directory.ts';
export * from './archives/winzip-aes.ts';
export * from './archives/zip-reader.ts';
export * from './artifact-path-identity.ts';
export * from './cancellation.ts';
export * from './capture/candidates.ts';
export type * from './capture/captures.ts';
export * from './capture/destination-names.ts';
export * from './capture/file-identity.ts';
export { hashOpened } from './capture/hash-opened.ts';
export * from './capture/leased-capture.ts';
export * from './capture/publish-captured-files.ts';
export * from './checked-path.ts';
export * from './delete-unused.ts';
export * from './durable-json.ts';
export * from './failure-flags.ts';
export * from './file-job-authority.ts';
export * from './folders.ts';
export * from './free-bytes.ts';
export * from './hash-file-path.ts';
export type { IntakeKind } from './intake/intake-kinds.ts';
export * from './intake/intake-operation.ts';
export { NOT_A_FILE } from './intake/intake-original.ts';
export type * from './intake/intake-types.ts';
export * from './intake/register-verified-files.ts';
export * from './intake/take-in-original.ts';
export { cancelFileJob, hasActiveFileJobs, lastFileWorkOf, onFileJobEvent } from './jobs/active-jobs.ts';
export * from './jobs/background-copies.ts';
export { writeFlushed } from './jobs/copy-list.ts';
export * from './jobs/file-jobs.ts';
export type * from './jobs/job-types.ts';
export * from './jobs/progress-tracker.ts';
export * from './jobs/safe-failure.ts';
export type { ProgressReport } from './jobs/worker-messages.ts';
export * from './paths.ts';
export * from './picked-path.ts';
export * from './protect-original.ts';
export * from './proven-packages.ts';
export * from './read-lease.ts';
export * from './rename-remove.ts';
export * from './session-work.ts';
export * from './set-aside.ts';
export * from './shared-reads.ts';
export { BUILD_FOLDER_MARKER } from './staging/build-folders.ts';
export * from './staging/entry-inventory.ts';
export * from './staging/integrity-staging.ts';
export * from './staging/publication-journal.ts';
export { inspectIntegrityPublicationJournal } from './staging/read-journal.ts';
export * from './staging/staging-recovery.ts';
export type * from './staging/staging-types.ts';
export * from './unique-path.ts';
export * from './vacated-names.ts';
