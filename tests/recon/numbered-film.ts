import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';

export const RATE = 25;

const STRIPES = "geq=lum='255*mod(floor(N/pow(2,floor(X/20))),2)':cb=128:cr=128";
const H264 = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-g', String(RATE)];

/** Ten seconds in which each picture shows its number, as eight black or white stripes. Returns the film's path. */
export function recordNumbers(folder: string, name: string, args: readonly string[] = H264): string {
  const source = `color=size=160x90:rate=${RATE}:duration=10,${STRIPES}`;
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, ...args, name], { cwd: folder });
  return join(folder, name);
}

/** Overwrites a fifth of the file in its middle, as bad sectors do. */
export function damageMiddle(path: string): void {
  const content = readFileSync(path);
  content.fill(0xff, Math.round(content.length * 0.4), Math.round(content.length * 0.6));
  writeFileSync(path, content);
}

/** Gives the page the function `readPictureNumber`, which the test declares. */
export const teachNumbers = (page: Page): Promise<unknown> =>
  page.evaluate(`globalThis.readPictureNumber = ${readPictureNumber}`);

/** Runs in the page. */
export function readPictureNumber(video: HTMLVideoElement): number {
  const context = new OffscreenCanvas(160, 90).getContext('2d');
  context?.drawImage(video, 0, 0, 160, 90);
  const pixels = context?.getImageData(0, 45, 160, 1).data ?? [];
  const bits = Array.from({ length: 8 }, (_, bit) => Number(pixels[(bit * 20 + 10) * 4]) > 127);
  return bits.reduce((sum, isSet, bit) => sum + Number(isSet) * 2 ** bit, 0);
}
