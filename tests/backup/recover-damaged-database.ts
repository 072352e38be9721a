import { createCorruptDbRecovery } from '../../app/src/ipc/workspace/recovery/corrupt-db-recovery.ts';
import { createCorruptDbRecoveryHold } from '../../app/src/ipc/workspace/recovery/corrupt-db-recovery-hold.ts';
import { createDamagedWorkspace } from '../../app/src/ipc/workspace/recovery/damaged-workspace.ts';
import { openTestCaseDatabase } from '../../app/src/ipc/workspace/test-case-database.ts';

const ADMINISTRATOR = { actor: 'ann', role: 'admin' };

/** Takes the steps of host and administrator from the start until the workspace is open, whatever its state. */
export async function recoverDamagedDatabase(dataDir: string) {
  const recovery = createCorruptDbRecovery(dataDir);
  const recoveryHold = createCorruptDbRecoveryHold(recovery);
  const caseDb = openTestCaseDatabase(dataDir, { recoveryHold });
  const workspace = createDamagedWorkspace({ dataDir, caseDb, recovery });

  const resumed = await workspace.resumePendingCorruptDbRecovery(ADMINISTRATOR);
  const pending = resumed ?? (await discover());
  if (pending) await workspace.acknowledge(pending.markerId, ADMINISTRATOR);
  return caseDb.ensureDb();

  async function discover() {
    try {
      caseDb.ensureDb();
      return null;
    } catch (error) {
      return workspace.setAside(error, ADMINISTRATOR);
    }
  }
}
