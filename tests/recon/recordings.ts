import { execFileSync } from 'node:child_process';
import { join } from 'node:path';

const from = (source: string) => ['-f', 'lavfi', '-i', source];
const PICTURE = from('testsrc2=size=320x180:rate=25:duration=2');
const SOUND = from('sine=duration=2');
const PAUSE = 'PTS+gte(T\\,1)*12/TB';
const H264 = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p'];

/** Short recordings of the kinds that devices make, by FFmpeg's arguments for them. */
const RECORDINGS = {
  'camcorder.mts': [...PICTURE, ...SOUND, ...H264, '-c:a', 'ac3'],
  'recorder.avi': [...PICTURE, ...SOUND, ...H264, '-ar', '8000', '-c:a', 'pcm_mulaw'],
  /** In the 10 bits of HDR. */
  'phone-hevc.mp4': [
    ...[...PICTURE, ...SOUND, '-c:v', 'libx265', '-pix_fmt', 'yuv420p10le', '-tag:v', 'hvc1'],
    ...['-c:a', 'aac'],
  ],
  /** Its picture lies on its side, with a note to turn it. */
  'phone-upright.mov': ['-i', 'plain.mp4', '-c', 'copy', '-metadata:s:v:0', 'rotate=90'],
  /** After its first second it pauses for twelve. */
  'motion.mts': [
    ...[...PICTURE, ...SOUND, ...H264, '-bf', '0', '-fps_mode', 'passthrough', '-c:a', 'aac'],
    ...['-vf', `setpts=${PAUSE}`, '-af', `asetpts=${PAUSE}`],
  ],
  'doorbell.mkv': [...PICTURE, ...H264],
  'odd-sides.avi': [
    ...from('testsrc=size=333x251:duration=2'),
    ...SOUND,
    '-c:v',
    'mjpeg',
    '-pix_fmt',
    'yuvj444p',
  ],
  'plain.mp4': [...PICTURE, ...SOUND, ...H264, '-c:a', 'aac'],
  /** A small file that takes minutes to encode. */
  'ten-hours.avi': [...from('color=size=16x16:rate=0.1:duration=36000'), '-c:v', 'mpeg4'],
  'sound-only.mp4': [...SOUND, '-c:a', 'aac'],
} as const;

export type Recording = keyof typeof RECORDINGS;

/** Makes one of these recordings in the folder, and returns its path. */
export function makeRecording(folder: string, name: Recording): string {
  if (name === 'phone-upright.mov') makeRecording(folder, 'plain.mp4');
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...RECORDINGS[name], name], { cwd: folder, stdio: 'ignore' });
  return join(folder, name);
}
