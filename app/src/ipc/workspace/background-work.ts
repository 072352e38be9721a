import { scanIntegrityStagingReferences } from '../../db/staging-reference-scan.ts';
import { createIntegrityStagingRecovery } from '../../utils/files/index.ts';
import { createPlaybackCache } from '../../utils/playback-cache.ts';
import { startRetentionSweeps } from '../../utils/retention-sweep-scheduler.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { removeLeftoverCopies } from './recovery/leftover-folders.ts';

/** How often to check whether the workspace has been opened; it stays closed until the first sign-in. */
const UNTIL_OPEN_MS = 5000;
const RECOVERY_INTERVAL_MS = 15 * 60_000;

const log = logFor('ipc');

/** Starts the staging recovery and the sweeps. Returns a function that stops them. */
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
  const playbackCache = createPlaybackCache();
  void playbackCache.sweep();
  removeLeftoverCopies().catch((error) => log.warn('Copies that a crash has left are still there.', error));
  let areCopiesCompared = false;
  return () => {
    hasEnded = true;
    clearTimeout(next);
    stopSweeps();
  };

  /** Recovers interrupted file work soon after the workspace opens, however late that is. */
  async function recover(): Promise<void> {
    const outcome = await stagingRecovery.run();
    if (hasEnded) return;
    const isClosed = 'reason' in outcome && outcome.reason === 'workspace_unavailable';
    next = setTimeout(recover, isClosed ? UNTIL_OPEN_MS : RECOVERY_INTERVAL_MS).unref();
    await removeUnneededCopies().catch((error) =>
      log.warn('Copies of removed videos are still there.', error),
    );
  }

  /** Another user may have removed videos, or whole cases, that this one has played. */
  async function removeUnneededCopies(): Promise<void> {
    const db = caseDb.getDbRef();
    if (!db || areCopiesCompared) return;
    areCopiesCompared = true;
    await playbackCache.removeAllBut(db.listCopiedVideos());
  }
}
