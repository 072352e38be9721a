/**
 * Hashes the originals of an item where they lie and compares each with its baseline. What is wrong with a file is
 * that file's outcome. Only a cancel, a lost session, a worker that won't stop or a change of the item fails the check.
 */
import { isAbsolute } from 'node:path';
import { resolveCustodyBaseline } from '../../db/custody/custody-media-baselines.ts';
import type { EvidenceAccessRow } from '../../db/evidence/evidence-lookups.ts';
import type { QelDb } from '../../db/qel-db.ts';
import {
  CUSTODY_ROLES,
  type CustodyObservation,
  type CustodyRole,
  needsException,
  type ReadOutcome,
} from '../../shared/custody/custody-observation.ts';
import {
  createIntegrityResult,
  custodyObservationFromResult,
  type IntegrityResult,
} from '../../shared/custody/integrity-result.ts';
import { codeOf, QelError } from '../../shared/errors.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import {
  assertFileIdentity,
  BLOCKED_FILE,
  type FileIdentityRecord,
  type FileJobOptions,
  flagsOf,
  inspectFileIdentity,
  isExistingDirectoryIdentity,
  isFileJobAuthorityRefusal,
  isFileUnchanged,
  runFileJob,
  throwIfAborted,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { classifyManagedEvidencePath } from '../../utils/storage/managed-evidence-ownership.ts';
import { custodyAssociationIdentity } from '../outputs/originals/custody-integrity-observation.ts';

const log = logFor('custody');

/** How long a hash may make no progress. A large original may take any time in all. */
const STALL_TIMEOUT_MS = 120_000;
const CANCELED = 'Custody preparation was canceled.';

export interface CustodyCheckRequest {
  readonly db: QelDb;
  readonly evidenceRow: EvidenceAccessRow;
  /** Originals are read only beneath this folder, under whichever evidence root they came in. */
  readonly dataRoot: string;
  readonly operationId: string;
  readonly signal?: AbortSignal;
  /** When it passes, the original being read is recorded as timed out and the later ones as not checked. */
  readonly deadlineMs?: number;
}

export interface CheckedCustodyMedia {
  readonly observation: CustodyObservation;
  /** In the order of `CUSTODY_ROLES`. */
  readonly results: readonly IntegrityResult[];
  /** Throws if the item, its baselines or a file that was read or found missing has changed since. */
  assertCurrent(): void;
}

export type VerifyCustodyMedia = (request: CustodyCheckRequest) => Promise<CheckedCustodyMedia>;

export type HashOriginal = (
  filePath: string,
  options: FileJobOptions,
) => Promise<{ readonly hash: string; readonly sizeBytes: number }>;

interface Finding {
  readonly outcome: ReadOutcome;
  readonly reason?: 'outside_managed_storage' | 'unverified_location';
  readonly hash?: string;
  readonly size?: number;
}

/** An original before it is read. It has a `finding` already if there is nothing to read. */
type Original = { readonly role: CustodyRole; readonly source: string | null; readonly isOwned?: true } & (
  | { readonly finding: Finding; readonly file?: FileIdentityRecord }
  | { readonly finding?: undefined; readonly file: FileIdentityRecord }
);

export function createCustodyMediaVerifier({
  hashFile = (filePath, options) => runFileJob('hashFile', { filePath }, options),
}: {
  readonly hashFile?: HashOriginal;
} = {}): VerifyCustodyMedia {
  /** `stop` is the caller's signal together with the deadline. */
  async function hashInPlace(
    file: FileIdentityRecord,
    { operationId, signal }: CustodyCheckRequest,
    stop: AbortSignal,
  ): Promise<Finding> {
    try {
      stop.throwIfAborted();
      assertFileIdentity(file);
      const { hash, sizeBytes } = await hashFile(file.identity.targetPath, {
        signal: stop,
        operationId,
        broadcast: false,
        timeoutMs: STALL_TIMEOUT_MS,
        resetTimeoutOnProgress: true,
      });
      assertFileIdentity(file);
      const isDigest = normalizeSha256(hash) && Number.isSafeInteger(sizeBytes) && sizeBytes >= 0;
      return isDigest ? { outcome: 'read', hash, size: sizeBytes } : { outcome: 'not_checked' };
    } catch (error) {
      throwIfAborted(signal, CANCELED);
      if (flagsOf(error).workerDrainIncomplete || isFileJobAuthorityRefusal(error)) throw error;
      return { outcome: stop.aborted ? 'timed_out' : outcomeOfFailedRead(error) };
    }
  }

  return async (request) => {
    const { db, evidenceRow: row, dataRoot, operationId, signal, deadlineMs } = request;
    throwIfAborted(signal, CANCELED);
    if (!isAbsolute(dataRoot))
      throw new TypeError('Custody verification requires bounded main-owned identities.');
    const caseNo = db.getCaseNo(row.case_id);
    if (caseNo === null) throw sourceChanged();
    const association = custodyAssociationIdentity(row);
    const history = db.readCustodyBaselineHistory(row);
    const originals = CUSTODY_ROLES.map((role) => locate(role, row, caseNo, dataRoot));

    const startedAt = isoNow();
    const deadline = deadlineMs === undefined ? undefined : AbortSignal.timeout(deadlineMs);
    const stop = AbortSignal.any([signal, deadline].filter((one) => one !== undefined));
    const results: IntegrityResult[] = [];
    const observedFiles: FileIdentityRecord[] = [];
    for (const { role, source, isOwned, file, finding } of originals) {
      const readStartedAt = isoNow();
      const applicable = finding?.outcome !== 'not_applicable';
      const isSkipped = applicable && results.some(({ read }) => read.outcome === 'timed_out');
      const { reason, ...read } = isSkipped
        ? NOT_CHECKED
        : (finding ?? (await hashInPlace(file, request, stop)));
      // The other outcomes claim nothing about the bytes, so no later change can make them untrue.
      if (file && (read.outcome === 'read' || read.outcome === 'missing')) observedFiles.push(file);
      const ownership = isOwned && 'managed_custody_original';
      results.push(
        createIntegrityResult({
          operationId,
          identity: { caseId: row.case_id, itemId: row.id, role, sourceLocator: source, ownership },
          baseline: resolveCustodyBaseline(history, row, role, source),
          applicable,
          read: {
            ...read,
            reasonCode: reason && `${role}_${reason}`,
            startedAt: readStartedAt,
            completedAt: isoNow(),
          },
        }),
      );
    }

    function assertCurrent(): void {
      throwIfAborted(signal, CANCELED);
      const current = db.getCustodyEvidenceRow({ caseId: row.case_id, evidenceId: row.id });
      const isUnchanged =
        custodyAssociationIdentity(current) === association &&
        db.readCustodyBaselineHistory(row).identity === history.identity &&
        observedFiles.every(isFileUnchanged);
      if (!isUnchanged) throw sourceChanged();
    }

    const observation = observationOf(results, startedAt);
    assertCurrent();
    return { observation, results, assertCurrent };
  };
}

export const verifyCustodyMedia = createCustodyMediaVerifier();

const sourceChanged = (): QelError =>
  new QelError(
    'CUSTODY_SOURCE_CHANGED',
    'The custody original or its recorded authority changed. Prepare the event again.',
  );

const observationOf = (results: readonly IntegrityResult[], startedAt: string): CustodyObservation => ({
  version: 2,
  scope: 'current_originals',
  startedAt,
  completedAt: isoNow(),
  observations: results.map((result) => ({
    ...custodyObservationFromResult(result),
    baselineStatus: result.baseline.status,
  })),
  requiresException: results.some(({ comparison }) => needsException(comparison)),
});

export const PATH_COLUMNS = { primary: 'path', attachment: 'attachment_path', photo: 'image_path' } as const;
const NOT_CHECKED: Finding = { outcome: 'not_checked' };

/** A file that can't be shown to belong to the item is never opened. */
function locate(role: CustodyRole, row: EvidenceAccessRow, caseNo: string, dataRoot: string): Original {
  const source = readText(row[PATH_COLUMNS[role]]) || null;
  if (!source) {
    const isExpected = role === 'primary' && row.item_type !== 'physical';
    return { role, source, finding: { outcome: isExpected ? 'missing' : 'not_applicable' } };
  }
  const reason = whyNotOwned({
    filePath: source,
    caseNo,
    evidenceId: row.id,
    role: role === 'primary' ? 'primary' : 'custody',
    managedStorageBase: dataRoot,
  });
  if (reason) return { role, source, finding: { ...NOT_CHECKED, reason } };
  const owned = { role, source, isOwned: true } as const;
  try {
    const file = inspectFileIdentity(source, { allowHardLinks: true });
    if (!file.identity.exists) return { ...owned, file, finding: { outcome: 'missing' } };
    if (isExistingDirectoryIdentity(file.identity)) return { ...owned, finding: { outcome: 'unreadable' } };
    return { ...owned, file };
  } catch (error) {
    return { ...owned, finding: findingOfFailedInspection(error) };
  }
}

function whyNotOwned(claim: Parameters<typeof classifyManagedEvidencePath>[0]): Finding['reason'] {
  try {
    const ownership = classifyManagedEvidencePath(claim);
    if (ownership.ok) return undefined;
    if (ownership.reason === 'outside_managed_storage') return ownership.reason;
  } catch (error) {
    log.warn('The location of a custody original could not be checked.', error);
  }
  return 'unverified_location';
}

const GONE = ['ENOENT', 'ENOTDIR'];
const UNREADABLE = ['EACCES', 'EPERM', 'EBUSY', 'EIO', BLOCKED_FILE];
/** A link, a junction or a file where a folder should be. */
const UNSAFE_PATH = 'QEL_CASE_PURGE_ARTIFACT_FAILED';
const CHANGED = [...GONE, UNSAFE_PATH, 'FILE_JOB_IDENTITY_CHANGED', 'FILE_JOB_SOURCE_INVALID'];
const ABORTED = ['ABORT_ERR', 'FILE_JOB_CANCELED'];

function findingOfFailedInspection(error: unknown): Finding {
  const code = codeOf(error);
  if (GONE.includes(code)) return { outcome: 'missing' };
  if (UNREADABLE.includes(code)) return { outcome: 'unreadable' };
  if (code === UNSAFE_PATH) return { ...NOT_CHECKED, reason: 'unverified_location' };
  log.warn('A custody original could not be inspected.', error);
  return NOT_CHECKED;
}

/** Throws a cancel again: it says nothing about the file. */
function outcomeOfFailedRead(error: unknown): ReadOutcome {
  const code = error instanceof Error && error.name === 'AbortError' ? 'ABORT_ERR' : codeOf(error);
  if (ABORTED.includes(code)) throw error;
  if (CHANGED.includes(code)) return 'changed_during_read';
  if (UNREADABLE.includes(code)) return 'unreadable';
  if (code === 'FILE_JOB_TIMEOUT') return 'timed_out';
  log.warn('A custody original could not be hashed.', error);
  return 'not_checked';
}
