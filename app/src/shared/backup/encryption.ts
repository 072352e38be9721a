/** Whether this device remembers the case database's passphrase for its Windows user. */
export interface CaseDbDeviceUnlockStatus {
  /** The system can keep a secret for this user. */
  readonly available: boolean;
  /** A passphrase is stored, whether or not it can be read now. */
  readonly configured: boolean;
  /** It is stored and can be read. */
  readonly remembered: boolean;
  readonly location: 'current' | null;
  readonly storageDir: string | null;
  /** Why the device can't remember it. */
  readonly reason: 'safe_storage_unavailable' | 'basic_text_backend' | 'local_app_data_unavailable' | null;
  /** The secret store's own name. */
  readonly backend: string | null;
}

export type EncryptionOperation = 'enable' | 'disable';

/** What a workspace or a backup records about the encryption of its case database. */
export interface CaseDbSecurityConfig {
  readonly enabled: boolean;
  readonly version: number;
  readonly cipher: string;
  readonly scope: 'case-db';
  readonly encryptedAt: string | null;
  readonly updatedAt: string | null;
}

export interface CaseDbEncryptionStatus extends CaseDbSecurityConfig {
  /** It is encrypted, and its file is gone: no passphrase can be checked. */
  readonly isDatabaseMissing: boolean;
  /** Needs no passphrase now. */
  readonly unlocked: boolean;
  readonly runtimeKeyLoaded: boolean;
  /** The SQL engine's build. */
  readonly driver: string;
  readonly supportsEncryption: boolean;
  readonly deviceRemember: CaseDbDeviceUnlockStatus;
  /** A change of the encryption was begun and isn't settled. */
  readonly recoveryPending: boolean;
  /** Its journal exists but can't be read. */
  readonly recoveryUnreadable: boolean;
  readonly recoveryOperation: EncryptionOperation | null;
  readonly recoveryPhase: string | null;
  readonly snapshotCleanupPending: boolean;
  readonly snapshotContainsPlaintext: boolean;
  /** What an interrupted change asks of the user. */
  readonly recoveryWarning: string | null;
}

/** The answer to switching the encryption on or off. */
export type EncryptionChange =
  | {
      readonly ok: true;
      readonly status: CaseDbEncryptionStatus;
      readonly warning: string | null;
      readonly restartRecommended: false;
    }
  | { readonly ok: false; readonly error: string; readonly enabled?: true; readonly warning?: string };
