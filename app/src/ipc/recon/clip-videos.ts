import { extname } from 'node:path';
import { probeFile, type VideoFacts } from '../../media/probe-service.ts';
import { type CheckedPath, hashFileWithWorker, shareReads, vouchChecked } from '../../utils/files/index.ts';
import type { CopiedVideo } from '../../utils/playback-cache.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { assertLocalReconPath, assertProvable } from './recon-originals.ts';

/** A clip's managed copy, as it has just been checked. */
export interface ClipVideo extends CopiedVideo {
  readonly clipId: number;
  readonly path: CheckedPath;
  /** Why a copy of the video is no longer wanted; null as long as it is. */
  findReasonToStop(): Error | null;
}

/** To play a video, the page asks for it several times in a row. */
export const videoHashes = shareReads((path) =>
  hashFileWithWorker(path, { broadcast: false, resetTimeoutOnProgress: true }),
);
export const videoFacts = shareReads((path) => probeFile(path));

/** Throws unless the clip's file is still what came in. */
export async function openClipVideo(
  { caseDb: { ensureDb }, dataDir, settings }: Pick<IpcHandlerContext, 'caseDb' | 'dataDir' | 'settings'>,
  clipId: number,
): Promise<ClipVideo> {
  if (!clipId) throw new Error('Invalid reconstruction clip.');
  function find() {
    const db = ensureDb();
    const clip = db.getReconClip(clipId);
    const session = clip && db.getReconSession(clip.sessionId);
    return session && { clip, caseId: session.caseId, hash: clip.fileHash?.trim().toLowerCase() };
  }
  const found = find();
  if (!found) throw new Error('Reconstruction clip not found.');

  const path = assertLocalReconPath('clip', found.clip.filePath);
  const evidenceRoot = settings.getConfiguredEvidenceRoot();
  assertProvable(found.clip, { caseId: found.caseId, dataDir, evidenceRoot });
  const sha256 = await videoHashes.read(path);
  if (found.hash && found.hash !== sha256) {
    throw new Error('Reconstruction clip file has changed since import. Re-import the clip before playback.');
  }
  return {
    clipId,
    caseId: found.caseId,
    // Without a recorded hash the file is not known to be the original, so it shares its copies with no other clip.
    content: found.hash ? sha256 : `recon-clip-${clipId}-${sha256}`,
    path: vouchChecked(path),
    findReasonToStop() {
      try {
        const current = find();
        if (current?.caseId === found.caseId && current.hash === found.hash) return null;
        return new Error('Reconstruction clip was removed while playback was being prepared.');
      } catch {
        return new Error('Playback preparation stopped because the session has ended.'); // And closed the database.
      }
    },
  };
}

/** For the diagnostics. */
export const describeVideo = (filePath: string, facts: VideoFacts | null) => ({
  filePath,
  codec: facts?.picture?.codec ?? null,
  container: extname(filePath).toLowerCase(),
  probeMs: null,
});
