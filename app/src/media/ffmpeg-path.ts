import { existsSync } from 'node:fs';
import { readRecord, readText } from '../shared/values/read.ts';
import { builtFile } from '../utils/build-folder.ts';

/** The programs that come with the application, or null for one that is missing. */
export const getFfmpegPath = (): string | null => findProgram('ffmpeg');
export const getFfprobePath = (): string | null => findProgram('ffprobe');

function findProgram(name: string): string | null {
  const { platform, arch } = process;
  const fileName = platform === 'win32' ? `${name}.exe` : name;
  const places = [builtFile('resources', 'ffmpeg', `${platform}-${arch}`, fileName)];
  if (platform === 'linux') places.push(`/usr/bin/${name}`); // On Linux they come from the system's packages.
  return places.find((path) => existsSync(path)) ?? null;
}

/** Whether the system refused to start a program. Windows says no more than "spawn UNKNOWN" about it. */
export const isStartRefused = (error: unknown): boolean =>
  readText(readRecord(error).syscall).startsWith('spawn');

export const FFMPEG_BLOCKED =
  'The system refused to start FFmpeg. On Windows, a virus scanner or a rule of your organisation may block it. Ask your administrator to allow it.';
