import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isDatabaseDamage } from '../../../db/database-damage.ts';
import type { CorruptDbRecoveryState } from '../../../shared/channels/workspace.ts';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { removeFileSync } from '../../../utils/files/index.ts';
import { mayBeEncrypted } from '../encryption/case-db-security.ts';
import { REPLACEMENT } from '../workspace-folders.ts';
import { RECOVERY_DATABASE_FILES } from './corrupt-db-recovery.ts';
import { setFilesAside } from './set-files-aside.ts';

/** Whether the error means that the case database is damaged, as opposed to locked, busy or inaccessible. */
export function isSqliteCorruptError(error: unknown, dataDir: string): boolean {
  // A damaged header reads like a missing key.
  if (codeOf(error) === 'SQLITE_NOTADB') return !mayBeEncrypted(dataDir);
  return isDatabaseDamage(error);
}

/** Moves the closed case database into the folder of its recovery. Returns the names of the files it moved. */
export function quarantineCorruptLocalDatabase(
  dataDir: string,
  { quarantineDir }: Pick<CorruptDbRecoveryState, 'quarantineDir'>,
  reason: unknown,
): string[] {
  removeFileSync(join(dataDir, REPLACEMENT)); // Another database takes the place of the one that it names.
  const present = RECOVERY_DATABASE_FILES.filter((name) => existsSync(join(dataDir, name)));
  setFilesAside({
    dataDir,
    folder: quarantineDir,
    names: present,
    reason: messageOf(reason) || 'Unknown SQLite corruption',
  });
  return present;
}
