/**
 * Records the present hash of an original as its baseline, where none was ever recorded. The original is judged before
 * it is hashed, and again in the transaction that writes, so that of two requests only the first succeeds.
 */
import { existsSync } from 'node:fs';
import { collectBackupEvidenceInventory } from '../../db/backup/readiness/inventory.ts';
import type {
  BackupEvidenceItem,
  OnlyEntity,
  OnlyEvidence,
} from '../../db/backup/readiness/inventory-types.ts';
import { isMediaRole, type MediaRole } from '../../db/custody/baseline-records.ts';
import { validEntityKey } from '../../db/custody/entity-photo-relocations.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type {
  FirstObservedRefusal,
  FirstObservedRequest,
  FirstObservedResult,
} from '../../shared/backup/readiness.ts';
import { isEntityPhotoType } from '../../shared/cases/entity-photo.ts';
import type { Untrusted } from '../../shared/channels/define.ts';
import { isId, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import {
  type FileIdentityRecord,
  inspectFileIdentity,
  isFileJobAuthorityRefusal,
  isFileUnchanged,
  isSameStamp,
  runFileJob,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Call } from '../access/call.ts';

const log = logFor('backup');

export const FIRST_OBSERVED_REFUSALS: Readonly<Record<FirstObservedRefusal, string>> = Object.freeze({
  reason_required: 'Enter a reason of up to 2,000 characters before recording a first-observed baseline.',
  not_eligible: 'This original cannot receive a first-observed baseline. Keep the original unchanged.',
  baseline_exists: 'This original already has a recorded SHA-256 baseline. Nothing was changed.',
  file_missing: 'The original file is missing. Nothing was recorded.',
  file_unreadable: 'The original file could not be read. Nothing was recorded.',
  changed_during_check:
    'The original changed while it was being checked. Nothing was recorded. Check readiness again.',
  unmanaged_identity:
    'This original is outside managed evidence storage or has no managed identity, so QEL cannot record a baseline for it. Keep the original unchanged.',
});

/**
 * The text of `reason_required` states this limit too, so change both together.
 */
const MAX_REASON_LENGTH = 2000;
/** How long a hash may make no progress. A large original may take any time in all. */
const STALL_TIMEOUT_MS = 120_000;

interface Workspace {
  /**
   * A function, since the database may be closed while a file is hashed; it is called again before
   * writing.
   */
  readonly ensureDb: () => QelDb;
  readonly evidenceRoot: string;
  readonly dataRoot: string;
}

/** The original that a request names. */
type Target = { matches(item: BackupEvidenceItem): boolean } & (
  | { readonly only: OnlyEvidence; readonly mediaType: MediaRole }
  | { readonly only: OnlyEntity }
);

interface ObservedFile {
  readonly file: FileIdentityRecord;
  readonly sha256: string;
  readonly sizeBytes: number;
}

const refuse = (code: FirstObservedRefusal): FirstObservedResult => ({
  ok: false,
  code,
  error: FIRST_OBSERVED_REFUSALS[code],
});

/**
 * Returns refusals as results, but throws when the session or the database is gone. The hash is
 * taken before the transaction opens, because it may run for minutes and the transaction's
 * callback is synchronous.
 */
export async function recordFirstObservedBaseline(
  { ensureDb, ...roots }: Workspace,
  request: Untrusted<FirstObservedRequest>,
  { assertCurrent }: Pick<Call, 'assertCurrent'>,
): Promise<FirstObservedResult> {
  const reason = readReason(request.reason);
  if (!reason) return refuse('reason_required');
  const target = readTarget(request);
  if (!target) return refuse('not_eligible');

  const found = findEligible(ensureDb(), roots, target);
  if (typeof found === 'string') return refuse(found);
  const observed = await observeFile(found.filePath);
  if (typeof observed === 'string') return refuse(observed);

  const db = ensureDb(); // Throws if the database was closed meanwhile.
  const observedAt = isoNow();
  return db.runImmediateTransaction(() => {
    // Asked here and not at the start, so that a user who signed out during the hash writes
    // nothing, and the row names the actor of this moment.
    const { actor, session } = assertCurrent();
    const item = findEligible(db, roots, target);
    if (typeof item === 'string') return refuse(item);
    const { filePath, kind, label } = item;
    // `file` is split off so that `contents` holds just the hash and the size, which go into both
    // the record and the answer.
    const { file, ...contents } = observed;
    // The database may name another file by now, or the same path may hold other contents. In
    // either case the hash no longer describes the original.
    if (filePath !== found.filePath || !isFileUnchanged(file)) return refuse('changed_during_check');

    const userId = session?.userId ?? null;
    const observation = { ...contents, filePath, observedAt, reason, userId, actor };
    // Custody targets have a `mediaType`, entity photos don't, and each goes to its own method. A
    // retained original isn't the current one, so `isCurrent` is false for it.
    const auditId =
      'mediaType' in target
        ? db.recordCustodyFirstObservation({
            ...observation,
            ...target.only,
            mediaType: target.mediaType,
            isCurrent: kind !== 'custody_retained',
          })
        : db.recordEntityPhotoFirstObservation({ ...observation, ...target.only, label });
    if (auditId === null) return refuse('not_eligible');
    return {
      ok: true,
      observation: { auditId, kind, ...contents, observedAt, actor, baselineOrigin: 'first_observed' },
    };
  });
}

/** Returns null for a reason that is missing, too long or holds control characters other than tabs and line breaks. */
function readReason(given: unknown): string | null {
  // The length counts after trimming, but the characters are checked before it: a leading vertical
  // tab refuses the reason, though `trim` would have removed it. An emoji outside the basic plane
  // counts as two or more of the 2000.
  const reason = typeof given === 'string' ? given.trim() : '';
  const isAccepted = reason !== '' && reason.length <= MAX_REASON_LENGTH;
  return isAccepted && !/[^\t\n\r -~\x80-\uffff]/.test(String(given)) ? reason : null;
}

function readTarget(request: Untrusted<FirstObservedRequest>): Target | null {
  const { kind, caseId, evidenceId, entityType, entityKey, mediaRole } = request;
  if (!isId(caseId)) return null;
  if (kind === 'entity_photo') {
    const isNamed = isEntityPhotoType(entityType) && validEntityKey(entityType, entityKey);
    return isNamed ? { only: { caseId, entityType, entityKey }, matches: () => true } : null;
  }
  const mediaType =
    kind === 'custody_photo' ? 'photo' : kind === 'custody_attachment' ? 'attachment' : mediaRole;
  // A role beside the kind is optional but must agree: `custody_photo` with `attachment` is
  // refused, and without a role it passes. The kind `custody_retained` implies no role, so such a
  // request must send one.
  if (!isId(evidenceId) || !isMediaRole(mediaType) || (mediaRole ?? mediaType) !== mediaType) return null;
  const retainedName =
    kind === 'custody_retained' ? sentText(request.retainedName)?.toLowerCase() : undefined;
  return {
    only: { caseId, evidenceId },
    mediaType,
    // One piece of evidence may have several originals, so kind, role and name pick one. Names
    // compare in lower case: `OLD.jpg` finds `old.jpg`. For other kinds the item's name must be
    // undefined.
    matches: (item) =>
      item.kind === kind && item.mediaRole === mediaType && item.retainedName?.toLowerCase() === retainedName,
  };
}

/**
 * Gives the item itself if a baseline may be recorded for it, else a refusal code; the caller
 * tells them apart by `typeof`. The inventory is collected anew at each call, so the second
 * judgement sees what was written during the hash.
 */
function findEligible(
  { db }: QelDb,
  roots: Pick<Workspace, 'evidenceRoot' | 'dataRoot'>,
  { only, matches }: Target,
): BackupEvidenceItem | FirstObservedRefusal {
  const item = collectBackupEvidenceInventory({ ...roots, db, only }).items.find(matches);
  return item ? (refusalFor(item) ?? item) : 'not_eligible';
}

/** Why no first observation may be recorded for the original, or null. */
function refusalFor({ baseline, blocker }: BackupEvidenceItem): FirstObservedRefusal | null {
  // Comes first, so that an original with a baseline is refused as such even when its file has
  // since been lost.
  if (baseline.status === 'valid') return 'baseline_exists';
  if (blocker?.firstObservedEligible) return null;
  if (blocker?.reason === 'missing_file') return 'file_missing';
  if (blocker?.reason === 'unreadable_file') return 'file_unreadable';
  return blocker?.unmanaged || blocker?.reason === 'unmanaged_identity'
    ? 'unmanaged_identity'
    : 'not_eligible';
}

async function observeFile(filePath: string): Promise<ObservedFile | FirstObservedRefusal> {
  let file: FileIdentityRecord | undefined;
  try {
    file = inspectFileIdentity(filePath);
    const { hash, sizeBytes, stamp } = await runFileJob(
      'hashFile',
      { filePath },
      { broadcast: false, timeoutMs: STALL_TIMEOUT_MS, resetTimeoutOnProgress: true },
    );
    // The job's stamp is compared with the earlier one, so a file that changed between the two
    // steps isn't recorded.
    return isSameStamp(file.stamp, stamp) ? { file, sha256: hash, sizeBytes } : 'changed_during_check';
  } catch (error) {
    // A refusal for lack of authority says nothing about the file and must reach the caller as an
    // error.
    if (isFileJobAuthorityRefusal(error)) throw error;
    log.warn('An original could not be hashed for its first baseline.', error);
    if (!existsSync(filePath)) return 'file_missing';
    // Without an identity the inspection itself failed, so the file counts as unreadable, not as
    // changed.
    return file && !isFileUnchanged(file) ? 'changed_during_check' : 'file_unreadable';
  }
}
