/*
 * Chooses the sentences of the encryption pane from a status, without touching the page or keeping
 * anything. Each helper tests from the broadest condition to the narrowest: first whether the
 * build supports encryption, then whether it is enabled, then what this device can do or has
 * saved. That order matters, because the later sentences take the earlier conditions for granted.
 */
import type { CaseDbEncryptionStatus } from '../../../src/shared/backup/encryption.ts';

/**
 * Shared with the passphrase prompt, which shows it beside the disabled checkbox.
 */
export const DEVICE_UNLOCK_UNAVAILABLE = 'OS-protected device unlock is unavailable on this device.';

export interface EncryptionTexts {
  /**
   * Missing support outranks `enabled`: a status with `supportsEncryption` false reads
   * 'Unavailable' even if `enabled` is true.
   */
  readonly word: 'On' | 'Off' | 'Unavailable';
  readonly detail: string;
  readonly note: string;
  /** Whether and why this device asks for the passphrase. */
  readonly device: string;
}

/** What the pane says about the encryption of the case database. */
export const encryptionTexts = (status: CaseDbEncryptionStatus): EncryptionTexts => ({
  word: status.supportsEncryption ? (status.enabled ? 'On' : 'Off') : 'Unavailable',
  detail: detailOf(status),
  note: status.recoveryWarning?.trim() || noteOf(status),
  device: deviceStateOf(status),
});

function detailOf({ supportsEncryption, enabled, unlocked, deviceRemember }: CaseDbEncryptionStatus): string {
  if (!supportsEncryption) return 'This build does not include the encrypted SQLite driver.';
  if (!enabled) return 'The case database is currently stored without encryption.';
  // An unlocked database is described by the current session, a locked one by what the next
  // sign-in will bring. Enabled, locked and remembered, for example, gives the sentence about
  // auto-unlock.
  if (unlocked) {
    return deviceRemember.remembered
      ? 'The case database is encrypted, unlocked for this session, and remembered on this device.'
      : 'The case database is encrypted and unlocked for this session.';
  }
  return deviceRemember.remembered
    ? 'The case database is encrypted and will auto-unlock on this device after sign-in.'
    : 'The case database is encrypted and will require a passphrase after sign-in.';
}

/**
 * Used when the status has no recovery warning with visible text, since such a warning takes the
 * place of this note.
 */
function noteOf({ supportsEncryption, enabled, deviceRemember }: CaseDbEncryptionStatus): string {
  if (!supportsEncryption) return 'Install or rebuild the encrypted SQLite driver to use this feature.';
  if (!enabled) {
    return 'When enabled, QEL will ask for the case database passphrase after sign-in before loading case data.';
  }
  const scope =
    'Database encryption protects the main case metadata database only. Evidence files and exports remain unencrypted.';
  return deviceRemember.available ? scope : `${scope} ${DEVICE_UNLOCK_UNAVAILABLE}`;
}

function deviceStateOf({ supportsEncryption, enabled, deviceRemember }: CaseDbEncryptionStatus): string {
  if (!supportsEncryption) return 'OS-protected device unlock controls are unavailable in this build.';
  // Empty on purpose: the pane hides the device element when there is no text for it.
  if (!enabled) return '';
  // Tested before `remembered`, so a device whose unlock is unavailable is never described as able
  // to auto-unlock here.
  if (!deviceRemember.available) {
    return 'OS-protected device unlock is unavailable on this device, so the database passphrase is required after every sign-in.';
  }
  return deviceRemember.remembered
    ? 'Current device state: remembered on this device for the current OS user account, so QEL can auto-unlock after sign-in.'
    : 'Current device state: database passphrase required after every sign-in.';
}
