/*
 * Stores the progress of a recovery as two JSON files: a marker in the data folder, which is
 * rewritten as the recovery advances, and a receipt beside the damaged files, which is created
 * once. Whatever is read back is checked field by field before it is returned. Callers can rely on
 * the difference between null, which means that there is no such file, and an error, which means
 * that the state is unknown and must not pass for "no recovery". Nothing is cached, so each call
 * sees what another process has written since.
 */
import { lstatSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CorruptDbRecoveryState } from '../../../shared/channels/workspace.ts';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { readList, readRecord, readText } from '../../../shared/values/read.ts';
import { removeFileSync, writeJsonAtomically, writeJsonOnce } from '../../../utils/files/index.ts';
import { validateCanonicalManagedPath } from '../../../utils/storage/managed-path-checks.ts';

/**
 * Lies directly in the data folder, so deleting the folder of damaged files, and the receipt in
 * it, leaves the marker in place.
 */
const RECOVERY_MARKER_FILENAME = '.qel-corrupt-db-recovery.json';
const RECOVERY_RECEIPT_FILENAME = 'recovery-acknowledgement.json';

/**
 * Also the whitelist for stored markers: readMarker refuses a status that is not listed here, so a
 * new stage has to be added to this list before it is written.
 */
const STATUSES = ['quarantine_pending', 'acknowledgement_required', 'acknowledged'] as const;

/** Who acknowledged which recovery. Written once, beside the damaged files. */
export interface AcknowledgementReceipt
  extends Pick<
    CorruptDbRecoveryState,
    'markerId' | 'acknowledgedAt' | 'acknowledgedBy' | 'acknowledgedRole' | 'quarantineDir' | 'moved'
  > {}

/** The files that record, for all processes, the progress of a damaged database's recovery. */
export interface CorruptDbRecords {
  /** Null if no recovery is pending. Throws for an invalid marker, which keeps the workspace closed. */
  readMarker(): CorruptDbRecoveryState | null;
  /**
   * Replaces the whole marker without checking it. To change one field, pass the earlier state
   * with that field changed, as the rest would be lost otherwise.
   */
  writeMarker(state: CorruptDbRecoveryState): CorruptDbRecoveryState;
  removeMarker(): void;
  /** The folder for files that are set aside now. */
  newQuarantineDir(time: string): string;
  /** Null without one. Throws for one that belongs to another recovery. */
  readReceipt(state: CorruptDbRecoveryState): AcknowledgementReceipt | null;
  /** Returns the stored receipt; an earlier one is never replaced. */
  writeReceipt(state: CorruptDbRecoveryState, receipt: AcknowledgementReceipt): AcknowledgementReceipt;
}

const rootIn = (dataDir: string): string => join(dataDir, '_corrupt_db');

/** Returns the folder that keeps files of damaged and missing databases; '' if it is missing or empty. */
export function findCorruptDbFolder(dataDir: string): string {
  const root = rootIn(dataDir);
  try {
    return readdirSync(root).length ? root : '';
  } catch (error) {
    // Only a folder that surely doesn't exist yields ''. After a refused permission, for instance,
    // the path is returned although its content is unknown.
    return codeOf(error) === 'ENOENT' ? '' : root; // A folder that can't be read may hold some.
  }
}

export function createCorruptDbRecords(dataDir: string): CorruptDbRecords {
  const marker = join(dataDir, RECOVERY_MARKER_FILENAME);
  const root = rootIn(dataDir);
  // The path comes from the state, so use a state whose folder requireQuarantineDir has passed, as
  // readMarker and newQuarantineDir ensure.
  const receiptOf = ({ quarantineDir }: CorruptDbRecoveryState) =>
    join(quarantineDir, RECOVERY_RECEIPT_FILENAME);

  function requireQuarantineDir(folder: string): string {
    // Reading a complete marker therefore creates the root folder as a side effect. While it stays
    // empty, findCorruptDbFolder still answers ''.
    mkdirSync(root, { recursive: true });
    const validation = validateCanonicalManagedPath(root, folder);
    if (validation.ok) return validation.resolvedPath;
    throw invalidMarker(
      'The corrupt database recovery marker contains an unsafe quarantine path.',
      new Error(validation.reason),
    );
  }

  function readReceipt(state: CorruptDbRecoveryState): AcknowledgementReceipt | null {
    const stored = readFile(receiptOf(state), (cause) =>
      invalidReceipt('The corrupt database recovery acknowledgement receipt is unreadable.', cause),
    );
    if (!stored) return null;
    const receipt: AcknowledgementReceipt = {
      markerId: readText(stored.markerId),
      acknowledgedAt: readText(stored.acknowledgedAt),
      acknowledgedBy: readText(stored.acknowledgedBy),
      acknowledgedRole: readText(stored.acknowledgedRole),
      quarantineDir: readText(stored.quarantineDir),
      moved: readList(stored.moved).map(readText),
    };
    // The names are compared in order, as one text such as 'qel.sqlite,qel.sqlite-wal'. The same
    // names in another order would count as another recovery, so `moved` must be copied from the
    // state unchanged.
    const isOfThisRecovery =
      receipt.markerId === state.markerId &&
      receipt.quarantineDir === state.quarantineDir &&
      receipt.moved.join() === state.moved.join();
    // The time and the person are required, since the audit row is built from them. The role is
    // not checked.
    if (isOfThisRecovery && receipt.acknowledgedAt && receipt.acknowledgedBy) return receipt;
    throw invalidReceipt(
      'The corrupt database recovery acknowledgement receipt does not match the recovery marker.',
    );
  }

  return Object.freeze({
    readMarker() {
      const stored = readFile(marker, (cause) =>
        invalidMarker('The corrupt database recovery marker could not be read.', cause),
      );
      if (!stored) return null;
      const status = STATUSES.find((known) => known === stored.status);
      const [markerId, createdAt] = [readText(stored.markerId), readText(stored.createdAt)];
      // Only these three fields decide whether a marker is complete. Of the others, just
      // quarantineDir is checked, because files are moved into it.
      if (!status || !markerId || !createdAt) {
        throw invalidMarker('The corrupt database recovery marker is incomplete.');
      }
      return {
        recoveredFromCorruptDb: true,
        markerId,
        status,
        createdAt,
        completedAt: readText(stored.completedAt),
        acknowledgedAt: readText(stored.acknowledgedAt),
        acknowledgedBy: readText(stored.acknowledgedBy),
        acknowledgedRole: readText(stored.acknowledgedRole),
        detectedBy: readText(stored.detectedBy),
        detectedRole: readText(stored.detectedRole),
        message: readText(stored.message),
        quarantineDir: requireQuarantineDir(readText(stored.quarantineDir)),
        moved: readList(stored.moved).map(readText),
        reason: readText(stored.reason),
      };
    },

    writeMarker(state) {
      writeJsonAtomically(marker, state);
      return state;
    },

    removeMarker: () => removeFileSync(marker),

    // Colons are not allowed in Windows file names. '2026-01-01T10:20:30.456Z' becomes the folder
    // '2026-01-01T10-20-30-456Z'.
    newQuarantineDir: (time) => requireQuarantineDir(join(root, time.replace(/[:.]/g, '-'))),

    readReceipt,

    writeReceipt(state, receipt) {
      try {
        writeJsonOnce(receiptOf(state), receipt);
        return receipt;
      } catch (error) {
        // Someone else has stored a receipt since the caller looked. Theirs is returned, so that
        // the audit row and the marker name whoever came first; readReceipt throws if it belongs
        // to another recovery.
        if (codeOf(error) !== 'EEXIST') throw error;
        const earlier = readReceipt(state);
        // Null here means that the file has vanished between the failed write and this read.
        if (earlier) return earlier;
        throw invalidReceipt(
          'The corrupt database recovery acknowledgement receipt could not be established.',
          error,
        );
      }
    },
  } satisfies CorruptDbRecords);
}

/** The record in the file, or null without a file. Only a file that is surely absent counts as none. */
function readFile(
  file: string,
  refuse: (cause: unknown) => QelError,
): Readonly<Record<string, unknown>> | null {
  try {
    // lstat looks at the entry itself, so a link that leads nowhere counts as present and then
    // fails to be read. existsSync would report such a link, or a failed lookup, as no file.
    if (!lstatSync(file, { throwIfNoEntry: false })) return null;
    return readRecord(JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    throw refuse(error);
  }
}

const invalidMarker = (message: string, cause?: unknown) =>
  new QelError('QEL_DB_RECOVERY_MARKER_INVALID', message, { cause });

const invalidReceipt = (message: string, cause?: unknown) =>
  new QelError('QEL_DB_RECOVERY_RECEIPT_INVALID', message, { cause });
