import { scanIntegrityStagingReferences } from '../../db/staging-reference-scan.ts';
import { createIntegrityStagingRecovery } from '../../utils/files/index.ts';
import { startRetentionSweeps } from '../../utils/retention-sweep-scheduler.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/** How often to look whether someone has opened the workspace; at the start, the sign-in comes first. */
const UNTIL_OPEN_MS = 5000;
const RECOVERY_INTERVAL_MS = 15 * 60_000;

/** What the host does without being asked, as far as a workspace is open. Answers the function that ends it. */
export function startBackgroundWork({
  dataDir,
  caseDb,
  retentionSweep,
}: Pick<IpcHandlerContext, 'dataDir' | 'caseDb' | 'retentionSweep'>): () => void {
  const stagingRecovery = createIntegrityStagingRecovery({
    getContext: () => (caseDb.getDbRef() ? { db: caseDb.ensureDb().db, dataDir } : null),
    scanReferences: scanIntegrityStagingReferences,
  });
  let hasEnded = false;
  let next = setTimeout(recover, UNTIL_OPEN_MS).unref();
  const stopSweeps = startRetentionSweeps(retentionSweep.run);
  return () => {
    hasEnded = true;
    clearTimeout(next);
    stopSweeps();
  };

  /** What a crash has left half done is put right soon after the workspace opens, however late that is. */
  async function recover(): Promise<void> {
    const outcome = await stagingRecovery.run();
    if (hasEnded) return;
    const isClosed = 'reason' in outcome && outcome.reason === 'workspace_unavailable';
    next = setTimeout(recover, isClosed ? UNTIL_OPEN_MS : RECOVERY_INTERVAL_MS).unref();
  }
}
