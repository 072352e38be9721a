import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDatabaseDamage } from '../../../db/database-damage.ts';
import type { CorruptDbRecoveryState } from '../../../shared/channels/workspace.ts';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { flushFolder, renamePathSync } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { mayBeEncrypted } from '../encryption/case-db-security.ts';
import { RECOVERY_DATABASE_FILES } from './corrupt-db-recovery.ts';

/** Whether the error means that the case database is damaged, as opposed to locked, busy or inaccessible. */
export function isSqliteCorruptError(error: unknown, dataDir: string): boolean {
  // A damaged header reads like a missing key.
  if (codeOf(error) === 'SQLITE_NOTADB') return !mayBeEncrypted(dataDir);
  return isDatabaseDamage(error);
}

/** Moves the closed case database into the folder of its recovery. Returns the names of the files it moved. */
export function quarantineCorruptLocalDatabase(
  dataDir: string,
  { quarantineDir }: CorruptDbRecoveryState,
  reason: unknown,
): string[] {
  mkdirSync(quarantineDir, { recursive: true });
  const present = RECOVERY_DATABASE_FILES.filter((name) => existsSync(join(dataDir, name)));
  for (const name of present) {
    try {
      renamePathSync(join(dataDir, name), join(quarantineDir, name));
    } catch (cause) {
      throw new Error(
        `QEL could not quarantine ${name}. The original workspace remains blocked: ${messageOf(cause)}`,
        { cause },
      );
    }
  }
  flushFolder(quarantineDir);
  flushFolder(dataDir);
  try {
    const lines = [`Reason: ${messageOf(reason) || 'Unknown SQLite corruption'}`, `Captured: ${isoNow()}`];
    writeFileSync(join(quarantineDir, 'corruption.txt'), lines.join('\n'));
  } catch (error) {
    logFor('ipc').warn('The reason for a quarantine could not be written beside the files.', error);
  }
  return present;
}
