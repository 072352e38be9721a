/*
 * Removes a reconstruction record in a fixed order: release the videos, let a worker remove the
 * record and its files, then delete playback copies that no remaining record needs. Files that
 * can't be deleted don't fail the removal; they come back as a warning in the answer.
 */
import type { ReconRemoved } from '../../shared/recon/recon-answers.ts';
import { countOf } from '../../shared/text.ts';
import { createPlaybackCache } from '../../utils/playback-cache.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import type { RecordToRemove } from './recon-jobs.ts';
import type { ReconWorkers } from './recon-workers.ts';
import { releaseVideos } from './video-work.ts';

export type RemoveRecord = (record: RecordToRemove, actor: string) => Promise<ReconRemoved>;

/** Returns the function that removes a clip, a log or a session, with its originals and their playable copies. */
export function createReconRemoval(
  { shell, caseDb, dataDir }: Pick<IpcHandlerContext, 'shell' | 'caseDb' | 'dataDir'>,
  workers: ReconWorkers,
): RemoveRecord {
  async function removeUnneededCopies(): Promise<string> {
    const videos = caseDb.getDbRef()?.listCopiedVideos();
    if (!videos) return ''; // The session has just ended. The next start removes the copies.
    const { errors } = await createPlaybackCache().removeAllBut(videos);
    return errors
      ? `${countOf(errors, 'file')} made for playback could not be deleted yet. The next start tries again.`
      : '';
  }

  return async (record, actor) => {
    caseDb.ensureDb();
    // Only a log is addressed by sourceId. A clip or a session may hold videos, so these need the
    // steps before and after the job.
    const mayHoldVideos = !('sourceId' in record);
    if (mayHoldVideos) await releaseVideos(shell);
    const filesLeft = await workers.write('remove', { ...record, dataDir, actor });
    // The list of videos to keep is read after the job, when it no longer names those of the
    // removed record.
    const copiesLeft = mayHoldVideos ? await removeUnneededCopies() : '';
    const cleanupWarning = [filesLeft, copiesLeft].filter(Boolean).join(' ');
    // An empty warning spreads to nothing, so the field is absent rather than empty.
    return { ok: true, ...(cleanupWarning && { cleanupWarning }) };
  };
}
