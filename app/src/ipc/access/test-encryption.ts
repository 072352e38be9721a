/** For tests: the encryption's state, of which a test states only what it is about. */
import type { CaseDbDeviceUnlockStatus, CaseDbEncryptionStatus } from '../../shared/backup/encryption.ts';

/**
 * The spread comes last, so whatever a test gives replaces the default.
 */
export const deviceUnlock = (given: Partial<CaseDbDeviceUnlockStatus> = {}): CaseDbDeviceUnlockStatus => ({
  available: false,
  configured: false,
  remembered: false,
  location: null,
  storageDir: null,
  reason: null,
  backend: null,
  ...given,
});

/**
 * `unlocked` follows `enabled` unless it is given: no argument yields true, `{ enabled: true }`
 * yields false, and `{ enabled: true, unlocked: true }` yields true. A given `deviceRemember`
 * replaces the whole default object, so build it with `deviceUnlock`.
 */
export const encryptionStatus = (given: Partial<CaseDbEncryptionStatus> = {}): CaseDbEncryptionStatus => ({
  enabled: false,
  version: 1,
  cipher: 'sqleet',
  scope: 'case-db',
  encryptedAt: null,
  updatedAt: null,
  unlocked: !given.enabled,
  runtimeKeyLoaded: false,
  driver: 'test',
  supportsEncryption: true,
  deviceRemember: deviceUnlock(),
  recoveryPending: false,
  recoveryUnreadable: false,
  recoveryOperation: null,
  recoveryPhase: null,
  snapshotCleanupPending: false,
  snapshotContainsPlaintext: false,
  recoveryWarning: null,
  ...given,
});
