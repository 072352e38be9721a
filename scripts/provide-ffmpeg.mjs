/** On Windows nothing brings FFmpeg, so it is put where the application looks for it. */
import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { basename, delimiter, dirname, join } from 'node:path';

const PROGRAMS = ['ffmpeg.exe', 'ffprobe.exe'];

/** Takes the computer's own FFmpeg, or has it installed. Without it the application runs, but takes no photos or videos. */
export function provideFfmpeg(buildFolder) {
  const folder = join(buildFolder, 'resources', 'ffmpeg', `win32-${process.arch}`);
  if (PROGRAMS.every((name) => existsSync(join(folder, name)))) return;
  mkdirSync(folder, { recursive: true });
  if (copyFromComputer(folder)) return;
  const wanted = ['install', '--exact', '--id', 'Gyan.FFmpeg.Essentials'];
  spawnSync('winget', [...wanted, '--accept-package-agreements', '--accept-source-agreements'], {
    stdio: ['ignore', 2, 2],
  });
  if (copyFromComputer(folder)) return;
  console.error(
    `Photos and videos can't be used until ffmpeg.exe and ffprobe.exe are in this folder: ${folder}`,
  );
}

function copyFromComputer(folder) {
  // A fresh installation is not on this process's PATH yet.
  const packages = join(process.env.LOCALAPPDATA ?? '', 'Microsoft', 'WinGet', 'Packages');
  const places = [
    ...(process.env.PATH ?? '').split(delimiter).filter(Boolean),
    ...foldersWithFfmpeg(packages),
  ];
  return places.some((place) => PROGRAMS.every((name) => copyWorking(join(place, name), join(folder, name))));
}

/** Each package has a folder of its own, with the programs somewhere below. */
function foldersWithFfmpeg(packages) {
  if (!existsSync(packages)) return [];
  const own = readdirSync(packages).filter((name) => name.startsWith('Gyan.FFmpeg'));
  const files = own.flatMap((name) =>
    readdirSync(join(packages, name), { recursive: true }).map((file) => join(packages, name, file)),
  );
  return files.filter((file) => basename(file) === PROGRAMS[0]).map((file) => dirname(file));
}

/** Some package managers put a small starter on PATH, which doesn't work from another folder. */
function copyWorking(program, target) {
  if (!existsSync(program)) return false;
  copyFileSync(program, target);
  if (spawnSync(target, ['-version'], { stdio: 'ignore' }).status === 0) return true;
  rmSync(target, { force: true });
  return false;
}
