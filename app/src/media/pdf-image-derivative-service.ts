import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, promises, statSync } from 'node:fs';
import { extname, join } from 'node:path';
import { promisify } from 'node:util';
import { messageOf, QelError } from '../shared/errors.ts';
import { removeTree } from '../utils/files/index.ts';
import { getQelTempRoot } from '../utils/qel-temp-root.ts';
import { logFor } from '../utils/rolling-log.ts';
import { readFirstWebpFrame } from './animated-webp.ts';
import { FFMPEG_BLOCKED, getFfmpegPath, isStartRefused } from './ffmpeg-path.ts';

export interface ImageProfile {
  /** In pixels; a smaller image keeps its size. */
  readonly longestEdge: number;
  /** FFmpeg's scale for JPEG, where a lower number means a better and larger image. */
  readonly quality: number;
}

interface ImageOptions {
  readonly signal?: AbortSignal;
  /** Overrides the application's temporary folder. */
  readonly tempRoot?: string;
  /** Tried in their order until the image is small enough. */
  readonly profiles?: readonly ImageProfile[];
  readonly maxDataUriBytes?: number;
  /** For each run of FFmpeg. */
  readonly timeoutMs?: number;
  readonly maxDiagnosticBytes?: number;
  /** Refuses a photo of which a part is missing. FFmpeg would fill that part with green. */
  readonly wholeOnly?: boolean;
}

export const MAX_PDF_IMAGE_DATA_URI_BYTES = 10 * 1024 * 1024;

export const PDF_IMAGE_PROFILES: readonly ImageProfile[] = [
  { longestEdge: 1600, quality: 3 },
  { longestEdge: 1200, quality: 5 },
  { longestEdge: 900, quality: 7 },
];

/** For the whole host, however many reports ask: each FFmpeg keeps a core busy. */
const MAX_RUNNING = 4;
const TIME_LIMIT_MS = 60_000;
const MAX_COMPLAINT_BYTES = 16 * 1024;
/** Begins the name of a folder with copies of a photo. The id of its process follows. */
export const PHOTO_COPIES_PREFIX = 'qel-pdf-image-';
const UNPREPARED = 'The evidence photo could not be prepared for the PDF:';

/**
 * FFmpeg picks a reader by a file's content, and its playlist readers open other files: a playlist named "a.jpg"
 * would show another item's photo. TIFF and AVIF (`mov`) are listed because they often come with a wrong extension.
 */
const IMAGE_READERS =
  'image2,jpeg_pipe,mjpeg,png_pipe,apng,webp_pipe,webp_anim,gif,gif_pipe,bmp_pipe,tiff_pipe,mov';

const execute = promisify(execFile);

export const supportsPdfImageSource = (path: string): boolean =>
  /^\.(jpe?g|png|webp|gif|bmp)$/i.test(extname(path));

/** Converts a photo to a JPEG data URI, without its metadata. */
export async function createPdfImageDataUri(sourcePath: string, options: ImageOptions = {}): Promise<string> {
  const { signal, tempRoot = getQelTempRoot(), profiles = PDF_IMAGE_PROFILES } = options;
  const maxDataUriBytes = options.maxDataUriBytes || MAX_PDF_IMAGE_DATA_URI_BYTES;
  signal?.throwIfAborted();
  const ffmpeg = assertConvertible(sourcePath);
  const folder = mkdtempSync(join(tempRoot, `${PHOTO_COPIES_PREFIX}${process.pid}-`));
  try {
    const source = await withReadableSource(sourcePath, folder);
    for (const [index, profile] of profiles.entries()) {
      const output = join(folder, `photo-${index + 1}.jpg`);
      await runFfmpeg(ffmpeg, buildFfmpegArgs(source, output, profile, options), options);
      const dataUri = `data:image/jpeg;base64,${(await readJpeg(output)).toString('base64')}`;
      signal?.throwIfAborted();
      if (dataUri.length <= maxDataUriBytes) return dataUri;
    }
    throw new Error('The evidence photo could not be reduced below the 10 MB PDF limit.');
  } finally {
    await removeTree(folder);
  }
}

/** Returns the path of FFmpeg, or throws if the file can't be converted. */
function assertConvertible(path: string): string {
  if (!path.trim()) throw new Error('The evidence photo path is missing. Reattach the photo and try again.');
  if (!supportsPdfImageSource(path)) {
    throw new Error('The evidence photo format is unsupported. Use JPEG, PNG, WebP, GIF, or BMP.');
  }
  if (!existsSync(path)) {
    throw new Error('The evidence photo is missing or unreadable. Reattach the photo and try again.');
  }
  if (!statSync(path).isFile()) {
    throw new Error('The evidence photo is not a readable file. Reattach the photo and try again.');
  }
  const ffmpeg = getFfmpegPath();
  if (ffmpeg) return ffmpeg;
  logFor('media').error('FFmpeg is missing, so no photo can be prepared.');
  throw new QelError(
    'FFMPEG_MISSING',
    'PDF image conversion is unavailable because FFmpeg is missing from this installation.',
  );
}

/**
 * FFmpeg reads a path that holds "%d" or "%20d" as a numbered sequence of images, so such a photo is converted from a
 * copy. A hard link would alter the original's change time, which the identity checks compare.
 */
async function withReadableSource(path: string, folder: string): Promise<string> {
  const copy = join(folder, `source${extname(path)}`);
  try {
    const still = /\.webp$/i.test(path) ? await readFirstWebpFrame(path) : null;
    if (still) await promises.writeFile(copy, still);
    else if (path.includes('%')) await promises.copyFile(path, copy);
    else return path;
    return copy;
  } catch (cause) {
    throw new Error(`${UNPREPARED} ${messageOf(cause)}`, { cause });
  }
}

/** JPEG has no transparency: a signature on a transparent ground would become a black rectangle. */
const ON_WHITE_PAPER =
  'format=rgba,split[picture],lutrgb=r=255:g=255:b=255:a=255[paper];[paper][picture]overlay=format=auto';

function buildFfmpegArgs(
  source: string,
  output: string,
  { longestEdge, quality }: ImageProfile,
  { wholeOnly }: ImageOptions,
): string[] {
  // JPEG needs even sides. Without the `max`, a tracking pixel or a thin line would shrink to nothing and fail.
  const evenSide = (side: 'iw' | 'ih') =>
    `'2*max(1,trunc(min(${side},${side}*${longestEdge}/max(iw,ih))/2))'`;
  const scale = `scale=w=${evenSide('iw')}:h=${evenSide('ih')}`;
  const paper = /\.jpe?g$/i.test(source) ? '' : `,${ON_WHITE_PAPER}`;
  return [
    ...['-hide_banner', '-loglevel', 'error', '-nostdin', '-y'],
    ...(wholeOnly ? ['-err_detect:v', 'explode'] : []),
    ...['-format_whitelist', IMAGE_READERS, '-i', source],
    ...['-map_metadata', '-1', '-an', '-frames:v', '1'],
    ...['-vf', `${scale}${paper},format=yuvj420p`, '-q:v', String(quality), output],
  ];
}

let freeTurns = MAX_RUNNING;
const waiting: (() => void)[] = [];

async function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  if (freeTurns > 0) freeTurns--;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else freeTurns++;
  }
}

async function runFfmpeg(
  ffmpeg: string,
  args: readonly string[],
  { signal, timeoutMs, maxDiagnosticBytes }: ImageOptions,
): Promise<void> {
  try {
    await inTurn(() =>
      execute(ffmpeg, args, {
        timeout: timeoutMs || TIME_LIMIT_MS,
        killSignal: 'SIGKILL',
        maxBuffer: maxDiagnosticBytes || MAX_COMPLAINT_BYTES,
        windowsHide: true,
        ...(signal && { signal }),
      }),
    );
  } catch (error) {
    signal?.throwIfAborted();
    if (isStartRefused(error)) throw new QelError('FFMPEG_BLOCKED', FFMPEG_BLOCKED, { cause: error });
    const { stderr } = error as { readonly stderr?: string };
    const complaint = (stderr?.trim() || messageOf(error)).slice(-600).trim();
    throw new Error(`${UNPREPARED} ${complaint || 'FFmpeg failed'}`, { cause: error });
  }
}

async function readJpeg(path: string): Promise<Buffer> {
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status?.isFile() || !status.size) throw new Error(`${UNPREPARED} FFmpeg produced no PDF image.`);
  const image = await promises.readFile(path).catch((cause) => {
    throw new Error(`${UNPREPARED} ${messageOf(cause) || 'FFmpeg produced no readable output'}`, { cause });
  });
  if (image.subarray(0, 3).toString('hex') === 'ffd8ff') return image;
  throw new Error(`${UNPREPARED} FFmpeg produced an invalid JPEG derivative.`);
}
