import type { CaseDbEncryptionStatus, DbAutoUnlockResult } from './access.ts';
import { answers, channel, ifGiven, nothing } from './define.ts';
import type { Outcome } from './outcome.ts';

/** A managed original without a recorded hash, and the reason for accepting its current hash as the baseline. */
interface FirstObservedRequest {
  readonly reason: string;
  readonly kind: string;
  readonly caseId: number;
  readonly evidenceId?: number;
  readonly mediaRole?: string | null;
  readonly retainedName?: string;
  readonly entityType?: string;
  readonly entityKey?: number | string;
}

interface RestoreRequest {
  /** Also restores the user database. */
  readonly restoreAuthDb?: boolean;
  readonly zipPath?: string;
  readonly passphrase?: string;
}

interface UnlockedDatabase {
  readonly status: CaseDbEncryptionStatus;
  /** The passphrase is for the database that will take a damaged one's place. */
  readonly recoveryPrepared?: true;
}

const withPassphrase = (passphrase: string) => ({ passphrase });

export const backupChannels = {
  dbEncryptionStatus: channel('db:getEncryptionStatus', 'viewer', nothing, answers<CaseDbEncryptionStatus>()),
  dbMaintenanceStatus: channel('db:getMaintenanceStatus', 'admin', nothing),
  dbUnlockEncryption: channel(
    'db:unlockEncryption',
    'viewer',
    withPassphrase,
    answers<Outcome<UnlockedDatabase>>(),
  ),
  dbAutoUnlockEncryption: channel(
    'db:autoUnlockEncryption',
    'viewer',
    nothing,
    answers<DbAutoUnlockResult>(),
  ),
  /** Without a passphrase the host remembers the one that this run was unlocked with. */
  dbRememberUnlock: channel(
    'db:rememberUnlock',
    'admin',
    (passphrase?: string) => ({ passphrase }),
    answers<Outcome<{ readonly status: CaseDbEncryptionStatus }>>(),
  ),
  dbForgetRememberedUnlock: channel('db:forgetRememberedUnlock', 'admin', nothing),
  dbLockEncryptionSession: channel('db:lockEncryptionSession', 'viewer', nothing),
  dbEnableEncryption: channel(
    'db:enableEncryption',
    'admin',
    (passphrase: string, rememberOnDevice?: boolean) => ({
      passphrase,
      rememberOnDevice: Boolean(rememberOnDevice),
    }),
  ),
  dbDisableEncryption: channel('db:disableEncryption', 'admin', withPassphrase),
  dbReset: channel('db:reset', 'admin', nothing),
  dbBackup: channel('db:backup', 'admin', (operationId?: string) => ({ operationId })),
  dbBackupReadiness: channel('db:backupReadiness', 'admin', nothing),
  integrityRecordFirstObservedBaseline: channel(
    'integrity:recordFirstObservedBaseline',
    'admin',
    ifGiven<FirstObservedRequest>,
  ),
  dbRestore: channel('db:restore', 'admin', ifGiven<RestoreRequest>),
} as const;
