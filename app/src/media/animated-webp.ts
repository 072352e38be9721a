import { open } from 'node:fs/promises';

/** "RIFF", a size, "WEBP", and the header of an extended file with its flags. */
const HEADER_BYTES = 21;
const IS_ANIMATED = 0x02;
/** An extended file of 10 header bytes, whose only feature is transparency. The picture's size follows. */
const STILL_HEADER = Buffer.from('WEBPVP8X\x0a\0\0\0\x10\0\0\0', 'latin1');
const MAX_BYTES = 64 * 1024 * 1024;

/** FFmpeg reads no animated WebP. Returns its first frame as a still picture, or null for any other file. */
export async function readFirstWebpFrame(path: string): Promise<Buffer | null> {
  const file = await open(path);
  try {
    const { buffer: header } = await file.read({ buffer: Buffer.alloc(HEADER_BYTES), position: 0 });
    const isAnimated = header.toString('latin1', 8, 16) === 'WEBPVP8X' && (header.at(-1) ?? 0) & IS_ANIMATED;
    if (!isAnimated || (await file.stat()).size > MAX_BYTES) return null;
    return firstFrameOf(await file.readFile());
  } finally {
    await file.close();
  }
}

/** A frame's chunk holds its place, size and duration in 16 bytes, then the chunks of a still picture. */
function firstFrameOf(animation: Buffer): Buffer | null {
  for (let start = 12; start + 24 < animation.length; ) {
    const content = start + 8;
    const size = animation.readUInt32LE(start + 4);
    if (animation.toString('latin1', start, start + 4) === 'ANMF') {
      const pictureSize = animation.subarray(content + 6, content + 12);
      const picture = animation.subarray(content + 16, content + size);
      const still = Buffer.concat([STILL_HEADER, pictureSize, picture]);
      const riff = Buffer.from('RIFF\0\0\0\0');
      riff.writeUInt32LE(still.length, 4);
      return Buffer.concat([riff, still]);
    }
    start = content + size + (size % 2);
  }
  return null;
}
