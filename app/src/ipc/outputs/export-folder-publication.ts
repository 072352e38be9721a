/**
 * Publishes a built package folder under a free name, by one rename. The journal's phases, what holds after each, and
 * what recovery does if the process ends there:
 *
 *   declared    the name is reserved; the folder is in its build folder, which recovery removes
 *   prepared    every file has matched; removed while still in the build folder, otherwise kept and reported
 *   published   the folder has its final name, perhaps without an audit row; kept and reported
 *   registered  every file has matched again at its final place, and the row is written; recovery removes the journal
 *   complete    the same, and the lock file is gone
 *
 * After the rename, a failure ends in a receipt instead of an exception. A published folder is never removed.
 */
import { randomUUID } from 'node:crypto';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { codeOf } from '../../shared/errors.ts';
import type { FolderPublicationReceipt, VerificationOutcome } from '../../shared/outputs/saved-output.ts';
import { isoNow } from '../../shared/values/time.ts';
import { checkEachInChunks } from '../../utils/bounded-work.ts';
import {
  type ArtifactPathIdentity,
  acquireFileReadLease,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  createIntegrityPublicationJournal,
  describePackageEntryInventory,
  type ExpectedEntry,
  flagsOf,
  flushNames,
  isDescendantPath,
  isExistingDirectoryIdentity,
  isNameTaken,
  isSamePath,
  markFailure,
  type PackageEntryInventory,
  renamePathSync,
  supportsHardLinks,
  toSafeFailure,
} from '../../utils/files/index.ts';
import { withHidden } from '../../utils/hidden.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { VerificationOptions } from './entries/expected-entries.ts';
import {
  FOLDER_MISMATCH,
  inventoryFolderEntries,
  verifyFolderEntriesAgainstExpected,
} from './entries/verify-folder-entries.ts';
import { bindPublicationChecks } from './export-guard.ts';
import { invalidFolderPublication, reservationChanged, reservePackageName } from './name-reservation.ts';
import {
  type AuditReceipt,
  areLabels,
  isIdentifier,
  type PublicationRequest,
} from './publication-request.ts';

/** A verified folder, as its audit row stores it. */
export type FolderRecord = Omit<
  FolderPublicationReceipt,
  'intendedInventorySha256' | 'auditOutcome' | keyof typeof INCOMPLETE | 'workerDrainIncomplete'
> & { readonly inventorySha256: string };

export interface FolderPublicationRequest
  extends Omit<PublicationRequest, 'output' | 'destinationApproval' | 'audit'>,
    Pick<VerificationOptions, 'hashFile'> {
  /** Inside a build folder that is registered with `operation`. The caller removes that folder afterwards. */
  readonly stagedPath: string;
  readonly desiredPath: string;
  readonly expectedEntries: readonly ExpectedEntry[];
  /** Writes the audit row in one synchronous transaction. Called only after the saved files have matched. */
  readonly audit: (record: FolderRecord) => AuditReceipt;
}

/** `publishedIdentity` is non-enumerable, so it reaches neither the page nor an audit row. */
export type PublishedFolder = FolderPublicationReceipt & {
  readonly publishedIdentity: ArtifactPathIdentity | undefined;
};

const ENTRY_ID = 'folder';
const INCOMPLETE = {
  partial: true,
  cleanupIncomplete: true,
  warning: 'The package folder was saved, but verification, audit, or cleanup did not complete.',
} as const;

const log = logFor('outputs');

/** Throws only if nothing was published. */
export async function publishExportFolder(request: FolderPublicationRequest): Promise<PublishedFolder> {
  const publication = beginPublication(request);
  let hasStableIds: boolean;
  try {
    hasStableIds = await moveIntoPlace(publication);
  } catch (failure) {
    throw abandon(publication, failure);
  }
  return verifyAndRecord(publication, hasStableIds);
}

type Publication = ReturnType<typeof beginPublication>;

/** Synchronous, so that two exports of this process can't reserve the same name. */
function beginPublication(request: FolderPublicationRequest) {
  const { operation, includedScope, qualifications, stagedPath, desiredPath } = request;
  const contains = (folder: string, path: string) =>
    isSamePath(folder, path) || isDescendantPath(folder, path);
  const isValid =
    [stagedPath, desiredPath].every((path) => isAbsolute(path) && !path.includes('\0')) &&
    ![desiredPath, operation.directory].some((path) => contains(stagedPath, path)) &&
    !contains(desiredPath, stagedPath) &&
    !contains(operation.directory, desiredPath) &&
    [includedScope, qualifications].every(areLabels);
  if (!isValid) throw invalidFolderPublication();
  const inventory = describePackageEntryInventory(request.expectedEntries);
  const staged = captureArtifactPathIdentity(stagedPath);
  const parent = captureArtifactPathIdentity(dirname(resolve(desiredPath)), { allowVolumeRoot: true });
  if (![staged, parent].every(isExistingDirectoryIdentity)) throw invalidFolderPublication();
  const checks = bindPublicationChecks(request, 'Folder export was canceled.');
  checks.assertMayContinue();
  const journal = createIntegrityPublicationJournal(operation);
  const startedAt = isoNow();
  const reservation = reservePackageName(resolve(desiredPath), 'folder');
  return { request, inventory, staged, journal, startedAt, reservation, ...checks };
}

/** Ends with the rename. Returns whether the volume keeps a folder's id when it is renamed. */
async function moveIntoPlace(publication: Publication): Promise<boolean> {
  const { request, inventory, staged, journal, reservation, refresh, assertMayContinue } = publication;
  const { finalPath, destination } = reservation;
  const candidatePath = staged.targetPath;
  function assertReady(): void {
    assertMayContinue();
    reservation.assertHeld();
    if (isNameTaken(finalPath)) throw reservationChanged();
    assertArtifactPathIdentity(staged);
  }

  const entry = { id: ENTRY_ID, entryType: 'directory', candidatePath, finalPath } as const;
  journal.declare({
    ...request.context,
    entries: [{ ...entry, expectedDestinationIdentity: destination.identity }],
  });
  await refresh();
  assertReady();
  await verifyFolderEntriesAgainstExpected(candidatePath, inventory.entries, {
    signal: request.signal,
    hashFile: request.hashFile,
    assertCurrent: assertMayContinue,
    beforeFinalCheck: refresh,
  });
  // No await from here on: the folder that is renamed must be the one that was just walked.
  assertReady();
  journal.prepare([{ id: ENTRY_ID, candidateIdentity: staged, ...inventory }]);
  const hasStableIds = supportsHardLinks(dirname(finalPath));
  renamePathSync(candidatePath, finalPath, { verify: assertReady });
  return hasStableIds;
}

/** Returns the error to throw for a publication that never renamed its folder. */
function abandon({ request, journal, reservation }: Publication, failure: unknown): Error {
  const { cleanupIncomplete, workerDrainIncomplete } = flagsOf(failure);
  const cleanups = [journal.abandon, reservation.release].map(attempt);
  const mustRetain = cleanups.includes(false) || cleanupIncomplete || workerDrainIncomplete;
  if (mustRetain) request.operation.retain();
  return toSafeFailure(markFailure(failure, mustRetain ? { cleanupIncomplete: true } : {}));
}

function attempt(cleanup: () => void): boolean {
  try {
    cleanup();
    return true;
  } catch (error) {
    log.warn('A folder publication could not be cleaned up.', { code: codeOf(error) });
    return false;
  }
}

async function verifyAndRecord(publication: Publication, hasStableIds: boolean): Promise<PublishedFolder> {
  const { request, inventory, journal, reservation, startedAt, assertMayContinue } = publication;
  const { operation, includedScope, qualifications } = request;
  const { inventorySha256, inventoryDigestScheme, entryCount: fileCount, sizeBytes } = inventory;
  const [path, outputId] = [reservation.finalPath, randomUUID()];
  let outcome: VerificationOutcome = 'unavailable';
  let published: ArtifactPathIdentity | undefined;
  let assertUnchanged: (() => Promise<void>) | undefined;
  let completedAt: string | undefined;
  let isRecorded = false;
  let leftovers: Partial<FolderPublicationReceipt> = {};

  const describe = (): Omit<FolderRecord, 'inventorySha256'> => ({
    artifactCreated: true,
    artifactType: 'folder',
    path,
    outputId,
    operationId: operation.id,
    verificationOutcome: outcome,
    ...(outcome === 'match' && { inventorySha256 }),
    inventoryDigestScheme,
    fileCount,
    sizeBytes,
    checkedInterval: { startedAt, completedAt: completedAt ?? isoNow() },
    includedScope,
    qualifications,
  });

  try {
    flushNames([path]);
    published = captureArtifactPathIdentity(path);
    journal.markPublished([{ id: ENTRY_ID, finalIdentity: published, unstableFileIds: !hasStableIds }]);
    assertUnchanged = await verifyPublished(published, inventory, request);
    outcome = 'match';
    completedAt = isoNow();

    await publication.refresh();
    assertMayContinue();
    await assertUnchanged();
    // No await from here on: the audit row must describe the folder that was just walked.
    assertMayContinue();
    const { receiptId } = request.audit(Object.freeze({ ...describe(), inventorySha256 }));
    if (!isIdentifier(receiptId)) throw invalidFolderPublication();
    isRecorded = true;
    journal.markRegistered({ receiptId, receiptHash: inventorySha256 });
    assertMayContinue();
    assertArtifactPathIdentity(published);
    reservation.release();
    journal.markComplete();
  } catch (failure) {
    operation.retain();
    log.warn('A folder was published, but its publication did not complete.', { code: codeOf(failure) });
    if (codeOf(failure) === FOLDER_MISMATCH) outcome = 'mismatch';
    await assertUnchanged?.().catch(() => {
      outcome = 'changed_after_check';
    });
    attempt(reservation.release);
    const { workerDrainIncomplete } = flagsOf(failure);
    leftovers = { ...INCOMPLETE, ...(workerDrainIncomplete && { workerDrainIncomplete }) };
  }

  const auditOutcome = isRecorded ? 'recorded' : 'unconfirmed';
  const receipt: FolderPublicationReceipt = {
    ...describe(),
    intendedInventorySha256: inventorySha256,
    auditOutcome,
    ...leftovers,
  };
  return Object.freeze(withHidden(receipt, { publishedIdentity: published }));
}

/**
 * Hashes every file at its final place, and returns a check that nothing has changed since. Runs without the request's
 * signal: after a late cancel, the user still learns whether the saved folder is sound.
 */
async function verifyPublished(
  folder: ArtifactPathIdentity,
  { entries }: PackageEntryInventory,
  { hashFile }: FolderPublicationRequest,
): Promise<() => Promise<void>> {
  const { targetPath } = folder;
  const assertCurrent = () => assertArtifactPathIdentity(folder);
  const paths = entries.map(({ relativePath }) => join(targetPath, relativePath));
  // The lease holds no handle, so it needs no release.
  const lease = await acquireFileReadLease(paths);
  await verifyFolderEntriesAgainstExpected(targetPath, entries, { hashFile, assertCurrent });
  return async () => {
    await inventoryFolderEntries(targetPath, entries);
    await checkEachInChunks(paths, (path) => lease.assertHeld(path));
    assertCurrent();
  };
}
