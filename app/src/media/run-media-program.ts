import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { isAbsolute } from 'node:path';
import { QelError } from '../shared/errors.ts';
import { FFMPEG_BLOCKED, getFfmpegPath, getFfprobePath, isStartRefused } from './ffmpeg-path.ts';

export interface MediaRun {
  /** Ends the program at once; the run then rejects with the signal's reason. */
  readonly signal?: AbortSignal;
  /** How long the program may go without any output. */
  readonly timeoutMs: number;
  /** Gets the output as it comes; without it, the run returns all of it. */
  readonly onOutput?: (text: string) => void;
}

/** The code of a failure that says nothing about the file. */
export const MEDIA_PROGRAM_FAILED = 'MEDIA_PROGRAM_FAILED';

/**
 * What FFmpeg may open. It picks a reader by a file's content, and its playlist readers open other files: a playlist
 * named "cam.mp4" would show whatever it names.
 */
export const READ_ONLY_VIDEO: readonly string[] = [
  '-protocol_whitelist',
  'file',
  '-format_whitelist',
  'mov,matroska,avi,asf,mpegts,mpeg,mpegvideo,ogg,h264,hevc,m4v,flv,dhav',
];

const PROGRAMS = {
  FFmpeg: { find: getFfmpegPath, timedOut: (seconds: number) => `FFmpeg timed out after ${seconds}s` },
  ffprobe: { find: getFfprobePath, timedOut: () => 'Probe timed out' },
} as const;

const MAX_OUTPUT_LENGTH = 16 * 1024 ** 2;
const MAX_COMPLAINT_LENGTH = 600;
/** Of the raw text, which may repeat long paths. */
const MAX_STDERR_LENGTH = 64 * 1024;

/** On Windows a killed host takes its child processes with it; Linux has to be told. */
const ENDS_WITH_HOST = process.platform === 'linux' ? ['/usr/bin/setpriv', '--pdeathsig', 'KILL', '--'] : [];

/** Runs FFmpeg or ffprobe. Settles only once the program has ended, so that none of its files is open any more. */
export const runMediaProgram: typeof runToEnd = (name, args, options) =>
  runToEnd(name, args, options).catch((cause) => {
    throw isStartRefused(cause) ? new QelError(MEDIA_PROGRAM_FAILED, FFMPEG_BLOCKED, { cause }) : cause;
  });

async function runToEnd(
  name: keyof typeof PROGRAMS,
  args: readonly string[],
  { signal, timeoutMs, onOutput }: MediaRun,
): Promise<string> {
  signal?.throwIfAborted();
  const { find, timedOut } = PROGRAMS[name];
  const program = find();
  if (!program) throw new QelError(MEDIA_PROGRAM_FAILED, `${name} is not available in this build`);

  const [command = program, ...rest] = [...ENDS_WITH_HOST, program, ...args];
  const child = spawn(command, rest, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  let output = '';
  let complaint = '';
  let reason: unknown;
  function stop(because: unknown): void {
    reason ??= because;
    child.kill('SIGKILL');
  }
  const limit = setTimeout(
    () => stop(new QelError(MEDIA_PROGRAM_FAILED, timedOut(timeoutMs / 1000))),
    timeoutMs,
  );
  const onAbort = () => stop(signal?.reason);
  signal?.addEventListener('abort', onAbort);
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    limit.refresh();
    if (onOutput) return onOutput(text);
    output += text;
    if (output.length > MAX_OUTPUT_LENGTH) stop(new Error('Probe output exceeded the safety limit'));
  });
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    complaint = (complaint + text).slice(-MAX_STDERR_LENGTH);
  });
  try {
    const [exitCode] = await once(child, 'close');
    if (reason) throw reason;
    if (exitCode === 0) return output;
    throw new Error(`${name} exited ${exitCode}: ${withoutPaths(complaint, args)}`);
  } finally {
    clearTimeout(limit);
    signal?.removeEventListener('abort', onAbort);
  }
}

/** The page shows it, and a log that outlives the case keeps it. */
const withoutPaths = (complaint: string, args: readonly string[]): string =>
  args
    .filter((arg) => isAbsolute(arg))
    .reduce((text, path) => text.replaceAll(path, 'the file'), complaint)
    .trim()
    .slice(-MAX_COMPLAINT_LENGTH);
