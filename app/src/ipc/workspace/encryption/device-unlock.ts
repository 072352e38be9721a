import type { CaseDbDeviceUnlockStatus } from '../../../shared/backup/encryption.ts';
import type { Refusal } from '../../../shared/channels/outcome.ts';

/** No secret store of an operating system is connected, so no device remembers a passphrase. */
export const getCaseDbDeviceUnlockStatus = (): CaseDbDeviceUnlockStatus => ({
  available: false,
  configured: false,
  remembered: false,
  location: null,
  storageDir: null,
  reason: 'safe_storage_unavailable',
  backend: null,
});

export const loadRememberedCaseDbPassphrase = (): Refusal => ({
  ok: false,
  error: 'OS-protected secret storage is unavailable on this device.',
});
