/** The entry module of `utils/files`: code outside `utils` imports from here. Add a line for what it needs. */

// The identity of a path and of a file
export * from './artifact-path-identity.ts';
// Jobs in worker threads, and the request that they work for
export * from './cancellation.ts';
// Verified copies and their publication
export * from './capture/candidates.ts';
export type * from './capture/captures.ts';
export * from './capture/destination-names.ts';
export * from './capture/file-identity.ts';
export * from './capture/leased-capture.ts';
export * from './capture/publish-captured-files.ts';
// Paths, names and folders
export * from './disk-full.ts';
export * from './durable-json.ts';
export * from './failure-flags.ts';
export * from './file-job-authority.ts';
export * from './folders.ts';
export * from './free-bytes.ts';
export * from './hash-file-path.ts';
export type { IntakeKind } from './intake/intake-kinds.ts';
// Taking originals in
export * from './intake/intake-operation.ts';
export type * from './intake/intake-types.ts';
export * from './intake/register-verified-files.ts';
export * from './intake/take-in-original.ts';
export { cancelFileJob, hasActiveFileJobs, onFileJobEvent } from './jobs/active-jobs.ts';
export * from './jobs/background-copies.ts';
export * from './jobs/file-jobs.ts';
export type * from './jobs/job-types.ts';
export * from './paths.ts';
export * from './read-lease.ts';
export * from './rename-remove.ts';
export * from './set-aside.ts';
// Private staging, its journal and its recovery
export * from './staging/integrity-staging.ts';
export * from './staging/publication-journal.ts';
export * from './staging/published-folder.ts';
export { inspectIntegrityPublicationJournal } from './staging/read-journal.ts';
export * from './staging/staging-recovery.ts';
export type * from './staging/staging-types.ts';
export * from './unique-path.ts';
