import { readList, readNumber, readRecord, readText } from '../shared/values/read.ts';
import { READ_ONLY_VIDEO, runMediaProgram } from './run-media-program.ts';

/** What ffprobe finds in a file. */
export interface VideoFacts {
  /** 0 if the file doesn't tell. */
  readonly durationMs: number;
  /** When its first picture or sound comes. A piece of a longer recording may keep the recording's clock. */
  readonly startMs: number;
  /** Null for a file without a picture. */
  readonly picture: { readonly codec: string; readonly pixelFormat: string } | null;
  /** '' for a video without sound. */
  readonly soundCodec: string;
}

const TIME_LIMIT_MS = 120_000;
/** These name the end of the recording as its length, whenever it starts. */
const TELLS_END = /^(mov|matroska|asf)\b/;
const WANTED =
  'format=format_name,start_time,duration:stream=codec_type,codec_name,pix_fmt:stream_disposition=attached_pic';

/** Throws for a file that ffprobe can't read, and with `MEDIA_PROGRAM_FAILED` if it is missing or takes too long. */
export async function probeFile(path: string): Promise<VideoFacts> {
  const args = ['-v', 'error', '-print_format', 'json', '-show_entries', WANTED, ...READ_ONLY_VIDEO, path];
  const output = await runMediaProgram('ffprobe', args, { timeoutMs: TIME_LIMIT_MS });
  const { streams, format } = readRecord(JSON.parse(output));
  const firstOf = (type: string) =>
    readList(streams)
      .map(readRecord)
      .find(({ codec_type, disposition }) => codec_type === type && !readRecord(disposition).attached_pic);
  const picture = firstOf('video');
  const { format_name, start_time, duration } = readRecord(format);
  const start = Math.max(0, readNumber(start_time) ?? 0);
  const length = (readNumber(duration) ?? 0) - (TELLS_END.test(readText(format_name)) ? start : 0);
  return {
    durationMs: Math.round(Math.max(0, length) * 1000),
    startMs: Math.round(start * 1000),
    picture: picture ? { codec: readText(picture.codec_name), pixelFormat: readText(picture.pix_fmt) } : null,
    soundCodec: readText(firstOf('audio')?.codec_name),
  };
}
