/** All that the rest of the host needs of the case database's encryption: its state, unlock and change. */
import { existsSync } from 'node:fs';
import { hasCaseDbSecurityIntent } from './change-journal.ts';
import { getCaseDbSecurityFilePath } from './security-config.ts';

export * from './change-encryption.ts';
export * from './change-journal.ts';
export * from './device-unlock.ts';
export * from './encryption-status.ts';
export * from './managed-database.ts';
export * from './readable-copies.ts';
export * from './reconcile-change.ts';
export * from './runtime-passphrase.ts';
export * from './safety-snapshot.ts';
export * from './security-config.ts';
export * from './settle-change.ts';

/** Whether a file that looks like no database at all may be a healthy encrypted one. */
export const mayBeEncrypted = (dataDir: string): boolean =>
  existsSync(getCaseDbSecurityFilePath(dataDir)) || hasCaseDbSecurityIntent(dataDir);
