/*
 * Opens a workspace as the host does, acknowledges a pending recovery as an administrator would,
 * and returns the open database. The hold is built on the recovery and handed to the database, and
 * the damaged workspace gets that same recovery and database, so their order of creation matters.
 */
import { type OpeningContext, openWorkspace } from '../../app/src/ipc/workspace/open-workspace.ts';
import { createCorruptDbRecovery } from '../../app/src/ipc/workspace/recovery/corrupt-db-recovery.ts';
import { createCorruptDbRecoveryHold } from '../../app/src/ipc/workspace/recovery/corrupt-db-recovery-hold.ts';
import { createDamagedWorkspace } from '../../app/src/ipc/workspace/recovery/damaged-workspace.ts';
import { openTestCaseDatabase } from '../../app/src/ipc/workspace/test-case-database.ts';
import type { SessionRecord } from '../../app/src/shared/session.ts';

const ADMINISTRATOR = { actor: 'ann', role: 'admin' };

/** Takes the steps of host and administrator from the start until the workspace is open, whatever its state. */
export async function recoverDamagedDatabase(dataDir: string) {
  const recovery = createCorruptDbRecovery(dataDir);
  const recoveryHold = createCorruptDbRecoveryHold(recovery);
  const caseDb = openTestCaseDatabase(dataDir, { recoveryHold });
  const damagedWorkspace = createDamagedWorkspace({ dataDir, caseDb, recovery });
  // The cast hides what is left out here from the type check: a member that the opening comes to
  // need would be undefined at run time.
  const context = {
    dataDir,
    caseDb,
    damagedWorkspace,
    runBootstrapOnce: async () => caseDb.ensureDb().bootstrap(),
    settings: { getMergedSettingsForUsername() {} },
  } as unknown as OpeningContext;

  const opened = await openWorkspace(context, {
    ...ADMINISTRATOR,
    session: ADMINISTRATOR as unknown as SessionRecord,
  });
  // False if the workspace opened without a recovery, and then there is nothing to acknowledge.
  const pending = 'recovery' in opened && opened.recovery;
  if (pending) await damagedWorkspace.acknowledge(pending.markerId, ADMINISTRATOR);
  return caseDb.ensureDb();
}
