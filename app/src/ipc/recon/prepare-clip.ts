import { appendDiagnosticEntry } from '../../media/media-diagnostics.ts';
import { needsTranscode, prepareForPlayback } from '../../media/playback-prepare-service.ts';
import { messageOf, QelError } from '../../shared/errors.ts';
import type { ShellWindow } from '../../shell/shell.ts';
import { removeFile } from '../../utils/files/index.ts';
import { type PlaybackCache, type PlaybackStrategy, playbackKey } from '../../utils/playback-cache.ts';
import { type ClipVideo, describeVideo, videoFacts } from './clip-videos.ts';
import { reconLogFor, reconLogger } from './recon-log.ts';
import type { VideoWork } from './video-work.ts';

interface PlayableCopy {
  readonly path: string;
  readonly strategy: PlaybackStrategy | 'cached';
}

export interface ClipPreparation {
  /** Returns the path of a copy that was made earlier, or null. */
  find(video: ClipVideo): string | null;
  /** Makes a copy unless there is one. Requests for the same clip share the work. */
  prepare(video: ClipVideo, window: ShellWindow): Promise<PlayableCopy>;
}

/** The code of a failure that the page shows with the clip. */
export const NOT_PREPARED = 'RECON_VIDEO_NOT_PREPARED';

const WATCH_MS = 1000;
const ffmpegLog = reconLogFor('recon-ffmpeg');

export function createClipPreparation(cache: PlaybackCache, work: VideoWork): ClipPreparation {
  const running = new Map<number, Promise<PlayableCopy>>();

  const find = (video: ClipVideo) => cache.find(video, needsTranscode(video.path) ? 'transcode' : '');

  async function make(video: ClipVideo, window: ShellWindow, stop: AbortController): Promise<PlayableCopy> {
    const { clipId, caseId, path: source } = video;
    const details = { clipId, caseId, filePath: source, cacheKey: playbackKey(video) };
    const started = performance.now();
    let strategy: PlaybackStrategy | null = null;

    function onProgress(percent: number, current: PlaybackStrategy): void {
      strategy = current;
      window.send('recon:preparePlaybackProgress', { clipId, percent, strategy: current });
    }
    function assertWanted(): void {
      if (!video.isCurrent()) {
        throw new Error('Reconstruction clip was removed while playback was being prepared.');
      }
    }
    // Whoever removes the clip, closes the case database or signs out ends FFmpeg with it.
    const watch = setInterval(() => {
      try {
        assertWanted();
      } catch (reason) {
        stop.abort(reason);
      }
    }, WATCH_MS);

    const facts = await videoFacts.read(source).catch(() => null);
    let error: string | null = null;
    try {
      reconLogger.info('Preparing playback proxy', { ...details, isOutdated: cache.hasOutdated(video) });
      const target = cache.workPath(caseId, `${clipId}-${Date.now()}`);
      const { signal } = stop;
      const made = await prepareForPlayback({ source, facts, target, signal, log: ffmpegLog, onProgress });
      try {
        assertWanted();
        return { ...made, path: await cache.store(made.path, video, made.strategy) };
      } catch (failure) {
        await removeFile(made.path);
        throw failure;
      }
    } catch (cause) {
      error = messageOf(cause);
      throw new QelError(NOT_PREPARED, error, { cause });
    } finally {
      clearInterval(watch);
      const prepareMs = Math.round(performance.now() - started);
      const result = { ...details, strategy, prepareMs };
      if (error === null) reconLogger.info('Playback preparation finished', result);
      else reconLogger.warn('Playback preparation failed', { ...result, reason: error });
      appendDiagnosticEntry({ clipId, strategy, prepareMs, error, ...describeVideo(source, facts) });
    }
  }

  return {
    find,
    async prepare(video, window) {
      const copy = find(video);
      if (copy) return { path: copy, strategy: 'cached' };
      const { clipId } = video;
      const making =
        running.get(clipId) ??
        work.run((stop) => make(video, window, stop)).finally(() => running.delete(clipId));
      running.set(clipId, making);
      return making;
    },
  };
}
