import type { CaseDbEncryptionStatus, CaseDbSecurityConfig, EncryptionChange } from '../backup/encryption.ts';
import type {
  BackupReadinessResult,
  FirstObservedRequest,
  FirstObservedResult,
  StoppedBackup,
} from '../backup/readiness.ts';
import type { DatabaseMaintenanceStatus } from '../backup/workspace-activity.ts';
import type { MutationResult } from '../mutation-result.ts';
import type { DbAutoUnlockResult } from './access.ts';
import { answers, channel, ifGiven, nothing } from './define.ts';
import type { Outcome, Refusal } from './outcome.ts';

interface RestoreRequest {
  /** Also restores the user database. */
  readonly restoreAuthDb?: boolean;
  /** The file that an earlier answer named. Without it the host asks for one. */
  readonly zipPath?: string;
  readonly passphrase?: string;
  /** The page's own id for the restore, under which it shows the progress. */
  readonly operationId?: string;
}

interface UnlockedDatabase {
  readonly status: CaseDbEncryptionStatus;
  /** The passphrase is for the database that will take a damaged one's place. */
  readonly recoveryPrepared?: true;
}

interface WithStatus {
  readonly status: CaseDbEncryptionStatus;
}

export type BackupAnswer =
  | {
      readonly ok: true;
      readonly filePath: string;
      readonly backupTime: string;
      readonly elapsedMs: number;
      readonly backupSizeBytes: number;
      readonly qualifications: { readonly firstObservedBaselines: number };
      /** Why a restore would refuse this backup, or null. */
      readonly restoreRefusal: string | null;
    }
  | { readonly ok: false; readonly reason: 'busy' | 'cancelled' }
  | ({ readonly ok: false; readonly reason: 'stopped' } & StoppedBackup);

export interface DbRestoreResult extends Omit<MutationResult, 'ok' | 'warnings'> {
  readonly ok: true;
  readonly authDbInBackup: boolean;
  readonly authDbRestored: boolean;
  /** The page asks for it, after its user has read the warnings. */
  readonly restartRecommended: true;
  readonly requiresRelaunch?: true;
  readonly committed?: true;
  readonly cleanupIncomplete?: true;
  readonly restoredCaseCount: number;
  /** Whole sentences. */
  readonly warnings: readonly string[];
}

export type DbRestoreRefusal =
  | { readonly ok: false; readonly reason: 'busy' | 'cancelled' }
  | { readonly ok: false; readonly reason: 'untrusted_path'; readonly error: string }
  | (PassphraseRefusal & {
      readonly ok: false;
      readonly error: string;
      readonly zipPath: string;
      readonly fileName: string;
    });

export type PassphraseRefusal =
  | { readonly reason: 'passphrase_required'; readonly dbEncryption: CaseDbSecurityConfig }
  | { readonly reason: 'invalid_passphrase' };

export interface DbResetResult extends MutationResult {
  readonly cleanupIncomplete?: true;
  /** What of the old workspace could not be deleted. */
  readonly cleanupErrors?: readonly { readonly quarantinePath: string | null; readonly error: string }[];
}

const withPassphrase = (passphrase: string) => ({ passphrase });

export const backupChannels = {
  dbEncryptionStatus: channel('db:getEncryptionStatus', 'viewer', nothing, answers<CaseDbEncryptionStatus>()),
  dbMaintenanceStatus: channel(
    'db:getMaintenanceStatus',
    'admin',
    nothing,
    answers<DatabaseMaintenanceStatus>(),
  ),
  dbUnlockEncryption: channel(
    'db:unlockEncryption',
    'viewer',
    // `isNew`: the user has read that the database is missing, and has typed the passphrase of a new one twice.
    (passphrase: string, isNew = false) => ({ passphrase, isNew }),
    answers<Outcome<UnlockedDatabase>>(),
  ),
  dbAutoUnlockEncryption: channel(
    'db:autoUnlockEncryption',
    'viewer',
    nothing,
    answers<Omit<DbAutoUnlockResult, 'attempted'>>(),
  ),
  /** Without a passphrase the host remembers the one that this run was unlocked with. */
  dbRememberUnlock: channel(
    'db:rememberUnlock',
    'admin',
    (passphrase?: string) => ({ passphrase }),
    answers<Outcome<WithStatus>>(),
  ),
  dbForgetRememberedUnlock: channel(
    'db:forgetRememberedUnlock',
    'admin',
    nothing,
    answers<({ readonly ok: true } & WithStatus) | (Refusal & WithStatus)>(),
  ),
  dbLockEncryptionSession: channel(
    'db:lockEncryptionSession',
    'viewer',
    nothing,
    answers<{ readonly ok: true } & WithStatus>(),
  ),
  dbEnableEncryption: channel(
    'db:enableEncryption',
    'admin',
    (passphrase: string, rememberOnDevice?: boolean) => ({
      passphrase,
      rememberOnDevice: Boolean(rememberOnDevice),
    }),
    answers<EncryptionChange>(),
  ),
  dbDisableEncryption: channel('db:disableEncryption', 'admin', withPassphrase, answers<EncryptionChange>()),
  dbReset: channel('db:reset', 'admin', nothing, answers<DbResetResult>()),
  dbBackup: channel(
    'db:backup',
    'admin',
    (operationId?: string) => ({ operationId }),
    answers<BackupAnswer>(),
  ),
  dbBackupReadiness: channel('db:backupReadiness', 'admin', nothing, answers<BackupReadinessResult>()),
  integrityRecordFirstObservedBaseline: channel(
    'integrity:recordFirstObservedBaseline',
    'admin',
    ifGiven<FirstObservedRequest>,
    answers<FirstObservedResult>(),
  ),
  dbRestore: channel(
    'db:restore',
    'admin',
    ifGiven<RestoreRequest>,
    answers<DbRestoreResult | DbRestoreRefusal>(),
  ),
  /** An administrator has read what the last restore tells, which is then shown to nobody any more. */
  dbConfirmRestoreNotes: channel(
    'db:confirmRestoreNotes',
    'admin',
    nothing,
    answers<{ readonly ok: true }>(),
  ),
} as const;
