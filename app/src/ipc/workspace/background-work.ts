import { scanIntegrityStagingReferences } from '../../db/staging-reference-scan.ts';
import { createIntegrityStagingRecovery } from '../../utils/files/staging/staging-recovery.ts';
import { startRetentionSweeps } from '../../utils/retention-sweep-scheduler.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/** The sign-in comes first. */
const FIRST_RECOVERY_MS = 5000;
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
  const first = setTimeout(stagingRecovery.run, FIRST_RECOVERY_MS).unref();
  const interval = setInterval(stagingRecovery.run, RECOVERY_INTERVAL_MS).unref();
  const stopSweeps = startRetentionSweeps(retentionSweep.run);
  return () => {
    clearTimeout(first);
    clearInterval(interval);
    stopSweeps();
  };
}
