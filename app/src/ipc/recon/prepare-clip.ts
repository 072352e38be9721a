import { appendDiagnosticEntry } from '../../media/media-diagnostics.ts';
import { needsTranscode, prepareForPlayback } from '../../media/playback-prepare-service.ts';
import type { VideoFacts } from '../../media/probe-service.ts';
import { messageOf, QelError } from '../../shared/errors.ts';
import type { ShellWindow } from '../../shell/shell.ts';
import { type CheckedPath, removeFile } from '../../utils/files/index.ts';
import { type PlaybackCache, type PlaybackStrategy, playbackKey } from '../../utils/playback-cache.ts';
import { type ClipVideo, describeVideo, videoFacts } from './clip-videos.ts';
import { reconLogFor, reconLogger } from './recon-log.ts';
import type { VideoWork } from './video-work.ts';

interface PlayableCopy {
  readonly path: CheckedPath;
  readonly strategy: PlaybackStrategy | 'cached';
}

export interface ClipPreparation {
  /** Returns the path of a copy that was made earlier, or null. */
  find(video: ClipVideo, mustBeEncoded?: boolean): CheckedPath | null;
  /**
   * Makes a copy unless there is one. Requests for the same clip share the work. `isRefused`: the window can't play what
   * it was given, so the picture is encoded anew, which also passes over damaged parts.
   */
  prepare(video: ClipVideo, window: ShellWindow, isRefused: boolean): Promise<PlayableCopy>;
}

/** The code of a failure that the page shows with the clip. */
export const NOT_PREPARED = 'RECON_VIDEO_NOT_PREPARED';

const WATCH_MS = 1000;
const ffmpegLog = reconLogFor('recon-ffmpeg');

export function createClipPreparation(cache: PlaybackCache, work: VideoWork): ClipPreparation {
  const running = new Map<number, Promise<PlayableCopy>>();

  const find = (video: ClipVideo, mustBeEncoded = needsTranscode(video.path)) =>
    cache.find(video, mustBeEncoded ? 'transcode' : '');

  /** Makes a copy, and notes in the log and the diagnostics how that went. */
  async function make(
    video: ClipVideo,
    window: ShellWindow,
    isRefused: boolean,
    stop: AbortController,
  ): Promise<PlayableCopy> {
    const { clipId, caseId, path: source } = video;
    const facts = await videoFacts.read(source).catch(() => null);
    const details = { clipId, caseId, cacheKey: playbackKey(video) };
    if (cache.hasOutdated(video)) {
      reconLogger.info('Playback proxy profile changed; rebuilding proxy', details);
    }
    reconLogger.info('Preparing playback proxy', details);
    const started = performance.now();
    let strategy: PlaybackStrategy | null = null;
    const note = (error: string | null) => {
      const result = { strategy, prepareMs: Math.round(performance.now() - started), error };
      appendDiagnosticEntry({ clipId, ...result, ...describeVideo(source, facts) });
      return { ...details, ...result };
    };
    try {
      const mustEncode = isRefused || needsTranscode(source);
      const copy = await makeWhileWanted(video, { facts, mustEncode }, stop, (percent, current) => {
        strategy = current;
        window.send('recon:preparePlaybackProgress', { clipId, percent, strategy: current });
      });
      reconLogger.info('Playback preparation finished', note(null));
      return copy;
    } catch (cause) {
      const reason = messageOf(cause);
      reconLogger.warn('Playback preparation failed', note(reason));
      throw new QelError(NOT_PREPARED, reason, { cause });
    }
  }

  async function makeWhileWanted(
    video: ClipVideo,
    way: { readonly facts: VideoFacts | null; readonly mustEncode: boolean },
    stop: AbortController,
    onProgress: (percent: number, strategy: PlaybackStrategy) => void,
  ): Promise<PlayableCopy> {
    const { clipId, caseId, path: source } = video;
    // Removing the clip and closing the case database, as a sign-out does, both end FFmpeg.
    const watch = setInterval(() => {
      const reason = video.findReasonToStop();
      if (reason) stop.abort(reason);
    }, WATCH_MS);
    try {
      const target = cache.workPath(caseId, `${clipId}-${Date.now()}`);
      const { signal } = stop;
      const made = await prepareForPlayback({ source, ...way, target, signal, log: ffmpegLog, onProgress });
      const reason = video.findReasonToStop();
      if (!reason) return { ...made, path: await cache.store(made.path, video, made.strategy) };
      await removeFile(made.path);
      throw reason;
    } finally {
      clearInterval(watch);
    }
  }

  return {
    find,
    async prepare(video, window, isRefused) {
      const { clipId } = video;
      const copy = isRefused ? null : find(video);
      if (copy) {
        reconLogger.info('Reusing cached playback proxy', { clipId, outPath: copy });
        return { path: copy, strategy: 'cached' };
      }
      const making =
        running.get(clipId) ??
        work.run((stop) => make(video, window, isRefused, stop)).finally(() => running.delete(clipId));
      running.set(clipId, making);
      return making;
    },
  };
}
