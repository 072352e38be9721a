/**
 * The journal of an encryption change. It exists from before the change's first write until nothing of the change is
 * left, and names the safety snapshot for as long as that exists.
 *
 * - `snapshot`: the database has not been touched. The next start deletes the snapshot and forgets the change.
 * - `prepared`: the database is being rewritten. The next start looks at the file itself.
 * - `rekeyed`: the database is in its new form; the security config still tells the old one.
 * - `validation-pending`: all is changed, but nobody has opened the new database yet.
 * - `recovery-awaiting-unlock`: the file is encrypted. The first passphrase that opens it settles the change.
 * - `cleanup-pending`: only the snapshot is left to delete.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { EncryptionOperation } from '../../../shared/backup/encryption.ts';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { isRecord, readRecord, readText } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { readJson, removeFileSync, writeJsonAtomically, writeJsonOnce } from '../../../utils/files/index.ts';

export const UNFINISHED_ENCRYPTION_CHANGE_ERROR =
  'An earlier database encryption change has not finished. Complete its recovery first, then try again.';
export const UNREADABLE_ENCRYPTION_RECOVERY_WARNING =
  'An earlier database encryption change left a recovery record QEL cannot read. Encryption changes are paused. Contact support.';

/** The safety snapshot of a change. Without `manifestSha256` it is incomplete and can only be deleted. */
export interface CaseDbSecuritySnapshotRef {
  readonly safetyDir: string | null;
  readonly manifestSha256: string | null;
  /** How the database was before the change. */
  readonly expectedPreState: { readonly encryptionEnabled: boolean } | null;
  readonly containsPlaintext: boolean;
}

export interface CaseDbSecurityIntent {
  readonly schemaVersion: number;
  readonly operation: EncryptionOperation;
  /** One of the phases above; any other counts as `prepared`. */
  readonly phase: string;
  readonly startedAt: string | null;
  readonly updatedAt: string | null;
  readonly snapshot: CaseDbSecuritySnapshotRef | null;
  /** The change has begun to save its passphrase on this device. */
  readonly rememberedUnlockAttempted: boolean;
  /** Why the last cleanup failed, as codes joined by commas. */
  readonly cleanupError: string | null;
  readonly cleanupAttemptedAt: string | null;
}

export const getCaseDbSecurityIntentPath = (dataDir: string): string =>
  join(dataDir, 'qel-db-security-intent.json');

/** Also true for a journal that can't be read. It is never removed, and blocks every new change. */
export const hasCaseDbSecurityIntent = (dataDir: string): boolean =>
  existsSync(getCaseDbSecurityIntentPath(dataDir));

/** Returns null without a journal, and for one that can't be read. */
export function readCaseDbSecurityIntent(dataDir: string): CaseDbSecurityIntent | null {
  const stored = readRecord(readJson(getCaseDbSecurityIntentPath(dataDir)));
  const { operation } = stored;
  if (operation !== 'enable' && operation !== 'disable') return null;
  return {
    schemaVersion: Number(stored.schemaVersion) || 1,
    operation,
    phase: readText(stored.phase) || 'prepared',
    startedAt: readText(stored.startedAt) || null,
    updatedAt: readText(stored.updatedAt) || null,
    snapshot: readSnapshotRef(stored, operation),
    rememberedUnlockAttempted: stored.rememberedUnlockAttempted === true,
    cleanupError: readText(stored.cleanupError) || null,
    cleanupAttemptedAt: readText(stored.cleanupAttemptedAt) || null,
  };
}

function readSnapshotRef(
  { snapshot, safetyDir }: Readonly<Record<string, unknown>>,
  operation: EncryptionOperation,
): CaseDbSecuritySnapshotRef | null {
  const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null);
  if (isRecord(snapshot)) {
    const { expectedPreState } = snapshot;
    return {
      safetyDir: textOf(snapshot.safetyDir),
      manifestSha256: textOf(snapshot.manifestSha256),
      expectedPreState: isRecord(expectedPreState)
        ? { encryptionEnabled: expectedPreState.encryptionEnabled === true }
        : null,
      containsPlaintext: snapshot.containsPlaintext === true,
    };
  }
  // Journals of the first version named only the folder.
  return textOf(safetyDir)
    ? {
        safetyDir: textOf(safetyDir),
        manifestSha256: null,
        expectedPreState: null,
        containsPlaintext: operation === 'enable',
      }
    : null;
}

type IntentChange = Partial<Omit<CaseDbSecurityIntent, 'schemaVersion' | 'startedAt' | 'updatedAt'>>;

/** Changes the journal, or with `exclusive` begins it: throws if there is one already, readable or not. */
export function writeCaseDbSecurityIntent(
  dataDir: string,
  { exclusive = false, ...change }: IntentChange & { readonly exclusive?: boolean },
): CaseDbSecurityIntent {
  const before = exclusive ? null : readCaseDbSecurityIntent(dataDir);
  const operation = change.operation ?? before?.operation;
  if (!operation) throw new Error('Database security intent requires an enable or disable operation.');
  const now = isoNow();
  const intent: CaseDbSecurityIntent = {
    phase: 'prepared',
    snapshot: null,
    rememberedUnlockAttempted: false,
    cleanupError: null,
    cleanupAttemptedAt: null,
    ...before,
    ...change,
    operation,
    schemaVersion: 2,
    startedAt: before?.startedAt ?? now,
    updatedAt: now,
  };
  const file = getCaseDbSecurityIntentPath(dataDir);
  if (!exclusive) writeJsonAtomically(file, intent);
  else {
    try {
      writeJsonOnce(file, intent);
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
      throw new QelError('QEL_DB_SECURITY_INTENT_PENDING', UNFINISHED_ENCRYPTION_CHANGE_ERROR);
    }
  }
  return intent;
}

/**
 * Whether the database is being changed, or a crash interrupted that. A missing one is then restored from the snapshot,
 * never created anew. In the other phases the database may be in use, and the snapshot out of date.
 */
export const isDatabaseInChange = (intent: CaseDbSecurityIntent | null): boolean =>
  intent !== null && !['snapshot', 'recovery-awaiting-unlock', 'cleanup-pending'].includes(intent.phase);

export const removeCaseDbSecurityIntent = (dataDir: string): void =>
  removeFileSync(getCaseDbSecurityIntentPath(dataDir));

/** Notes that the passphrase is about to be saved on this device, so that an abandoned change removes it again. */
export function markCaseDbSecurityRememberedUnlockAttempt(dataDir: string): CaseDbSecurityIntent {
  const intent = readCaseDbSecurityIntent(dataDir);
  if (intent?.operation !== 'enable' || intent.phase !== 'snapshot') {
    throw new Error('Database encryption setup lost its recovery record before saving the device unlock.');
  }
  return writeCaseDbSecurityIntent(dataDir, { rememberedUnlockAttempted: true });
}
