import { statSync } from 'node:fs';
import { extname } from 'node:path';
import { messageOf } from '../shared/errors.ts';
import { removeFile } from '../utils/files/index.ts';
import type { PlaybackStrategy } from '../utils/playback-cache.ts';
import type { RollingLogger } from '../utils/rolling-log.ts';
import type { VideoFacts } from './probe-service.ts';
import { READ_ONLY_VIDEO, runMediaProgram } from './run-media-program.ts';

interface Preparation {
  readonly source: string;
  /** Null if the source could not be probed. */
  readonly facts: VideoFacts | null;
  /** Where to write the copy, without its extension. */
  readonly target: string;
  /** Encodes the picture anew, since the window can't play it as it is. */
  readonly mustEncode: boolean;
  readonly signal: AbortSignal;
  readonly log: Pick<RollingLogger, 'info' | 'warn'>;
  onProgress(percent: number, strategy: PlaybackStrategy): void;
}

interface PreparedVideo {
  readonly path: string;
  readonly strategy: PlaybackStrategy;
}

/** One way to make the copy. */
interface Attempt extends PreparedVideo {
  readonly encoder?: string;
  readonly timeoutMs: number;
  readonly inputArgs?: readonly string[];
  readonly args: readonly string[];
}

const MINUTE_MS = 60_000;
const STARTING: Readonly<Record<PlaybackStrategy, string>> = {
  remux: 'Starting FFmpeg remux review proxy',
  transcode: 'Starting FFmpeg transcode playback proxy',
};
const IN_FRONT = ['-movflags', '+faststart'];

/**
 * Keeps each picture at its time. Recordings of motion have pauses, which FFmpeg takes for a fault of their clock unless
 * it is told how long they may be, in seconds. And AVI files are read by their index: counted one by one, the pictures
 * after a damaged part would come too early.
 */
const TRUE_TIMES = ['-dts_delta_threshold', '43200', '-fflags', '+sortdts'];
/** Makes pauses of the sound silent. A browser skips them, and would play what follows ahead of its pictures. */
const SILENT_PAUSES = ['-af', 'aresample=async=1'];

/** What every browser plays. Of H.264, only 8 bits with halved colour: cameras for film and for HDR record more. */
const isPlayablePicture = ({ codec, pixelFormat }: NonNullable<VideoFacts['picture']>): boolean =>
  codec === 'h264' ? /^yuvj?420p$/.test(pixelFormat) : ['vp8', 'vp9', 'av1'].includes(codec);

/** A browser stands still until a file's first picture. This much later than 0, nobody notices. */
const LATEST_START_MS = 500;

/**
 * Whether a browser shows the whole video at its time. It plays one stream of a file without a word about the other.
 */
export const isNativePlayable = ({ picture, soundCodec, startMs }: VideoFacts): boolean =>
  picture !== null &&
  isPlayablePicture(picture) &&
  (!soundCodec || /^(aac|mp3|opus|flac|vorbis|pcm_.*)$/.test(soundCodec)) &&
  startMs <= LATEST_START_MS;

interface Encoder {
  readonly name: string;
  readonly args: readonly string[];
}

/** Hardware first. A listed encoder may still fail on this computer. */
const ENCODERS: readonly Encoder[] = [
  { name: 'h264_qsv', args: ['-preset', 'veryfast', '-global_quality', '26'] },
  { name: 'h264_nvenc', args: ['-preset', 'p1', '-rc', 'vbr', '-cq', '31', '-b:v', '0'] },
  { name: 'h264_amf', args: ['-quality', 'speed', '-rc', 'cqp', '-qp_i', '28', '-qp_p', '30'] },
  { name: 'libx264', args: ['-preset', 'veryfast', '-crf', '31'] },
  { name: 'libopenh264', args: ['-b:v', '1500k', '-maxrate', '2500k'] },
  { name: 'libvpx-vp9', args: ['-crf', '33', '-b:v', '0'] },
];

/** 30 pictures a second, no larger than this, with even sides as H.264 needs them. */
const filter = (longest: number) =>
  `fps=fps=30,scale='if(gt(iw,ih),min(iw,${longest}),-2)':'if(gt(iw,ih),-2,min(ih,${longest}))':force_original_aspect_ratio=decrease:force_divisible_by=2`;

const keyFrames = (every: number, seconds: number) => [
  ...['-g', String(every), '-keyint_min', String(every)],
  ...['-force_key_frames', `expr:gte(t,n_forced*${seconds})`],
];

/** MKV files jump unreliably unless they are encoded anew, with more key frames and fresh times. */
export const needsTranscode = (path: string): boolean => extname(path).toLowerCase() === '.mkv';

const REVIEW = { inputArgs: [], args: ['-vf', filter(1280), ...keyFrames(30, 1)] };
const STABLE_EDIT = {
  inputArgs: ['-fflags', '+genpts'],
  args: ['-vf', filter(960), ...keyFrames(12, 0.25), '-sc_threshold', '0'],
};

/**
 * Makes a copy of a video that the window can play and seek. The picture is copied where that is enough, since encoding
 * takes many times as long. On a failure nothing is left.
 */
export async function prepareForPlayback(preparation: Preparation): Promise<PreparedVideo> {
  const { signal, log } = preparation;
  let failure: unknown;
  const failed: string[] = [];
  for await (const attempt of listAttempts(preparation)) {
    const { path, strategy, encoder } = attempt;
    try {
      await run(preparation, attempt);
      // The video can be encoded, so this computer lacks the hardware of those that failed.
      for (const name of failed) encoders?.delete(name);
      return { path, strategy };
    } catch (error) {
      await removeFile(path).catch(() => {}); // The next start removes what is left.
      signal.throwIfAborted();
      failure = error;
      if (encoder) failed.push(encoder);
      log.warn(`FFmpeg ${strategy} candidate failed, trying next encoder if available`, {
        encoder,
        reason: messageOf(error),
      });
    }
  }
  throw failure;
}

async function* listAttempts({
  source,
  facts,
  target,
  mustEncode,
  signal,
}: Preparation): AsyncGenerator<Attempt> {
  if (!mustEncode && facts?.picture && isPlayablePicture(facts.picture)) {
    yield {
      path: `${target}-remux.mp4`,
      strategy: 'remux',
      timeoutMs: 5 * MINUTE_MS,
      args: ['-c:v', 'copy', '-c:a', 'aac', ...SILENT_PAUSES, ...IN_FRONT],
    };
  }
  const profile = needsTranscode(source) ? STABLE_EDIT : REVIEW;
  const available = await queryAvailableEncoders(signal);
  const usable = ENCODERS.filter(({ name }) => available.has(name));
  if (!usable.length) {
    throw new Error('No supported review-proxy encoder is available in this FFmpeg build');
  }
  for (const { name, args } of usable) {
    const isWebm = name === 'libvpx-vp9';
    yield {
      path: `${target}-transcode-${name}${isWebm ? '.webm' : '.mp4'}`,
      strategy: 'transcode',
      encoder: name,
      timeoutMs: 30 * MINUTE_MS,
      inputArgs: profile.inputArgs,
      args: [
        ...['-c:v', name, ...args, ...profile.args, '-pix_fmt', 'yuv420p'],
        ...['-c:a', isWebm ? 'libopus' : 'aac', '-b:a', '96k', ...SILENT_PAUSES, ...(isWebm ? [] : IN_FRONT)],
      ],
    };
  }
}

async function run(
  { source, facts, signal, log, onProgress }: Preparation,
  { path, strategy, encoder, timeoutMs, inputArgs = [], args }: Attempt,
): Promise<void> {
  const durationUs = (facts?.durationMs ?? 0) * 1000;
  function onOutput(text: string): void {
    const done = Number(/out_time_us=(\d+)/.exec(text)?.[1]);
    if (done && durationUs) onProgress(Math.min(99, Math.round((done / durationUs) * 100)), strategy);
  }
  const command = [
    ...['-hide_banner', '-loglevel', 'error', '-nostdin', '-nostats', '-progress', 'pipe:1'],
    ...[...TRUE_TIMES, ...inputArgs, ...READ_ONLY_VIDEO, '-i', source],
    // One picture and one sound: cameras add cover pictures and subtitles, which MP4 can't hold.
    ...['-map', '0:V:0', '-map', '0:a:0?', ...args, '-y', path],
  ];
  const started = performance.now();
  // The log outlives the case, so it doesn't name the video. The copy's name has the id of the clip.
  log.info(STARTING[strategy], { encoder, command: command.filter((arg) => arg !== source) });
  await runMediaProgram('FFmpeg', command, { signal, timeoutMs, onOutput });
  if (!statSync(path, { throwIfNoEntry: false })?.size) {
    throw new Error(`Encoder ${encoder ?? 'copy'} produced no playable output.`);
  }
  log.info('FFmpeg process settled', { path, elapsedMs: Math.round(performance.now() - started) });
  onProgress(100, strategy);
}

/** Only a successful answer is kept: a slow start of FFmpeg must not end all encoding. */
let encoders: Set<string> | undefined;

async function queryAvailableEncoders(signal: AbortSignal): Promise<ReadonlySet<string>> {
  encoders ??= new Set(
    (await runMediaProgram('FFmpeg', ['-hide_banner', '-encoders'], { signal, timeoutMs: 15_000 })).match(
      /(?<=^\s+V[.\w]{5}\s+)\S+/gm,
    ),
  );
  return encoders;
}
