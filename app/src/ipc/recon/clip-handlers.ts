/*
 * Answers the page's requests about the videos of a reconstruction session. Listing, placing and
 * removing work on database records, while the playback requests first open the clip through
 * openClipVideo, which throws if its file is no longer the one imported. The page then gets a file
 * address, either of the original or of a playable copy from the cache. Import and preparation
 * share one video work object, and lookup, preparation and purge share one playback cache, both
 * created when the handlers are registered.
 */
import { pathToFileURL } from 'node:url';
import { appendDiagnosticEntry } from '../../media/media-diagnostics.ts';
import { isNativePlayable } from '../../media/playback-prepare-service.ts';
import { unsupportedReconType } from '../../media/recon-file-types.ts';
import { reconChannels } from '../../shared/channels/recon.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import type { ReconClip } from '../../shared/recon/recon-records.ts';
import { readId, readNumber, readRecord } from '../../shared/values/read.ts';
import type { CheckedPath } from '../../utils/files/index.ts';
import { createPlaybackCache, PLAYBACK_PROFILE, playbackKey } from '../../utils/playback-cache.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { normalizeReconClipPlacementPatch } from './clip-placement.ts';
import { describeVideo, openClipVideo, videoFacts } from './clip-videos.ts';
import { importReconClips } from './import-clips.ts';
import { refusalOf } from './import-log.ts';
import { createClipPreparation, NOT_PREPARED } from './prepare-clip.ts';
import { reconLogger } from './recon-log.ts';
import type { RemoveRecord } from './remove-record.ts';
import { createVideoWork, releaseVideos } from './video-work.ts';

/** Videos: their import, their place on the timeline, and how the page gets to play them. */
export function registerReconClipHandlers(
  context: Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'dataDir' | 'settings' | 'shell' | 'beforeQuit'> & {
    readonly remove: RemoveRecord;
  },
): void {
  const { attach, caseDb, remove } = context;
  const { ensureDb } = caseDb;
  const work = createVideoWork(context);
  const cache = createPlaybackCache();
  const preparation = createClipPreparation(cache, work);

  /** For the log; null if there is no such session. */
  const caseOf = (sessionId: number) => ensureDb().getReconSession(sessionId)?.caseId ?? null;
  // Takes the id just as the page sent it. Handlers that touch a clip's file get its path from
  // here, so that none of them uses the path in the record unchecked.
  const openVideo = (clipId: unknown) => openClipVideo(context, readId(clipId));

  /** Lets the page load the file, and returns its address. */
  function playbackUrl({ request }: Call, path: CheckedPath): string {
    // The type admits only a CheckedPath, so a plain string can't be granted by mistake.
    // Conversion to a URL also escapes the name: "cam #1.mp4" becomes "cam%20%231.mp4", where a
    // raw "#" would cut the address short.
    request.window.grantFile(path);
    return pathToFileURL(path).href;
  }

  attach(reconChannels, {
    'recon:clipList': (payload) => {
      const sessionId = readId(payload.sessionId);
      const clips = ensureDb().listReconClips(sessionId).map(markUnsupported);
      const caseId = caseOf(sessionId);
      reconLogger.info('Listed reconstruction clips', { sessionId, caseId, count: clips.length });
      return clips;
    },

    'recon:clipAdd': ({ sessionId, shownFrom }, call) =>
      importReconClips({ ...context, work }, call, readId(sessionId), readNumber(shownFrom) ?? undefined),

    'recon:clipUpdate': (payload, { actor }) => {
      const db = ensureDb();
      const clipId = readId(payload.clipId);
      // The stored clip is needed because a patch may move just one end, and whether that is
      // allowed depends on the other.
      const current = db.getReconClip(clipId);
      if (!current) throw new Error('Reconstruction clip not found.');
      const patch = normalizeReconClipPlacementPatch(readRecord(payload.patch), current);
      return { ok: true, ...db.updateReconClip(clipId, patch, actor) };
    },

    'recon:clipRemove': (payload, { actor }) => {
      const clipId = readId(payload.clipId);
      // Looked up before the removal, while the clip still leads to its session. An unknown clip
      // falls back to session 0, and the request still goes on to remove.
      const caseId = caseOf(ensureDb().getReconClip(clipId)?.sessionId ?? 0);
      reconLogger.info('Removing reconstruction clip', { clipId, caseId });
      return remove({ clipId }, actor);
    },

    'recon:clipProbe': async ({ clipId }) => {
      // Stands outside the try on purpose: a file that has changed rejects the request, while a
      // video that can't be probed is answered with ok false and a reason.
      const { path } = await openVideo(clipId);
      try {
        const facts = await videoFacts.read(path);
        const entry = { clipId: null, strategy: 'probe', prepareMs: null, error: null } as const;
        appendDiagnosticEntry({ ...entry, ...describeVideo(path, facts) });
        return { ok: true, durationMs: facts.durationMs };
      } catch (error) {
        return { ok: false, durationMs: 0, reason: messageOf(error) };
      }
    },

    'recon:clipPlaybackUrl': async ({ clipId }, call) => {
      const video = await openVideo(clipId);
      // A failed probe doesn't stop playback. The facts are then null, and only an earlier refusal
      // can still ask for preparation.
      const facts = await videoFacts.read(video.path).catch(() => null);
      // Finding a copy of this kind tells that the player has refused the original before, so the
      // page needn't try it again.
      const wasRefused = preparation.find(video, true) !== null;
      // The address of the original is returned in any case. A natively playable video that was
      // never refused has needsPreparation false, and a refused one has true whatever its facts
      // say.
      return {
        ok: true,
        clipId: video.clipId,
        playbackUrl: playbackUrl(call, video.path),
        needsPreparation: wasRefused || (facts !== null && !isNativePlayable(facts)),
      };
    },

    'recon:resolvePlaybackProxy': async ({ clipId }, call) => {
      const video = await openVideo(clipId);
      // Only looks for a copy and never starts making one. An outdated copy is considered just
      // when no current one exists, so the status tells "stale-profile" from "missing".
      const outPath = preparation.find(video);
      return {
        ok: true,
        status: outPath ? 'cached' : cache.hasOutdated(video) ? 'stale-profile' : 'missing',
        outPath,
        playbackUrl: outPath ? playbackUrl(call, outPath) : null,
        strategy: outPath ? 'cached' : null,
        profileVersion: PLAYBACK_PROFILE,
        cacheKey: playbackKey(video),
      };
    },

    'recon:preparePlayback': async ({ clipId, isRefused }, call) => {
      const video = await openVideo(clipId);
      try {
        // The payload comes from the page untyped, so only a real true counts as a refusal, not 1
        // or "true".
        const { path, strategy } = await preparation.prepare(video, call.request.window, isRefused === true);
        return { ok: true, outPath: path, playbackUrl: playbackUrl(call, path), strategy };
      } catch (error) {
        // Only a preparation that was given up becomes an answer with a reason. Other errors stay
        // errors and reject the request.
        if (codeOf(error) === NOT_PREPARED) return refusalOf(messageOf(error));
        throw error;
      }
    },

    'recon:purgeProxyCache': async () => {
      // Has to finish before the cache is emptied, because Windows may not delete a file that is
      // still open.
      await releaseVideos(context.shell);
      const removal = await cache.removeAll();
      reconLogger.warn('Purged all reconstruction playback proxies', removal);
      return { ok: true, ...removal };
    },
  });
}

/**
 * Judges by the path alone, without opening the file, so a long list stays cheap. The mark goes on
 * a copy, and the record passed in is not altered.
 */
function markUnsupported(clip: ReconClip): ReconClip {
  const playbackUnavailableReason = unsupportedReconType('clip', clip.filePath);
  return playbackUnavailableReason ? { ...clip, playbackUnavailable: true, playbackUnavailableReason } : clip;
}
