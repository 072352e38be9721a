import { existsSync } from 'node:fs';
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
