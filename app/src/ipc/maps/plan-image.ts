import { lstat, readFile } from 'node:fs/promises';

/** A PNG or JPEG file whose structure is whole. Width and height are those of its header, before any rotation. */
export interface PlanImage {
  readonly bytes: Buffer;
  readonly mime: 'image/png' | 'image/jpeg';
  readonly width: number;
  readonly height: number;
}

type Header = Omit<PlanImage, 'bytes'>;

const MAX_BYTES = 25 * 1024 * 1024;
const MIN_BYTES = 8;
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
const JPEG_START = Buffer.from('ffd8', 'hex');
const JPEG_END = Buffer.from('ffd9', 'hex');

export async function readPlanImage(path: string): Promise<PlanImage> {
  const stats = await lstat(path);
  if (!stats.isFile() || stats.size < MIN_BYTES) {
    throw new Error('Building-plan source must be a regular JPEG or PNG file.');
  }
  if (stats.size > MAX_BYTES) throw new Error('Building-plan source must be 25 MB or smaller.');
  const bytes = await readFile(path);
  return { bytes, ...inspectPlanImage(bytes) };
}

export function inspectPlanImage(bytes: Buffer): Header {
  if (bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) return inspectPng(bytes);
  if (bytes.subarray(0, JPEG_START.length).equals(JPEG_START)) return inspectJpeg(bytes);
  throw new Error('Building-plan source must be a JPEG or PNG image.');
}

/** Walks the chunks up to the end mark, which must end the file. */
function inspectPng(bytes: Buffer): Header {
  const isInvalid = () => new Error('Building-plan PNG structure is invalid.');
  const isTruncated = () => new Error('Building-plan PNG image is truncated.');
  let header: Header | undefined;
  let hasPixels = false;
  for (let start = PNG_SIGNATURE.length; start + 12 <= bytes.length; ) {
    const length = bytes.readUInt32BE(start);
    const type = bytes.toString('latin1', start + 4, start + 8);
    const end = start + 12 + length;
    if (end > bytes.length) throw isTruncated();
    if ((type === 'IHDR') !== !header) throw isInvalid();
    if (type === 'IHDR') {
      if (length !== 13) throw isInvalid();
      const [width, height] = [bytes.readUInt32BE(start + 8), bytes.readUInt32BE(start + 12)];
      if (!width || !height) throw new Error('Building-plan PNG dimensions are invalid.');
      header = { mime: 'image/png', width, height };
    }
    hasPixels ||= type === 'IDAT';
    if (type === 'IEND') {
      if (!header || length || !hasPixels || end !== bytes.length) throw isInvalid();
      return header;
    }
    start = end;
  }
  throw isTruncated();
}

/** Segments that describe the picture: all of C0 to CF but the tables C4, C8 and CC. */
const isFrame = (marker: number): boolean =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;

/** Walks the segments up to the pixels, which must hold an end mark. */
function inspectJpeg(bytes: Buffer): Header {
  const isInvalid = () => new Error('Building-plan JPEG structure is invalid.');
  let header: Header | undefined;
  let pixels = bytes.length;
  for (let at = JPEG_START.length; at + 4 <= bytes.length; ) {
    if (bytes[at] !== 0xff) throw isInvalid();
    while (bytes[at] === 0xff) at += 1; // Any number of them may stand before the marker.
    const marker = bytes[at] ?? 0;
    at += 1;
    if (marker === 0xd9) break;
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue; // They have no length.
    const length = at + 2 <= bytes.length ? bytes.readUInt16BE(at) : 0;
    if (length < 2 || at + length > bytes.length) throw isInvalid();
    if (isFrame(marker)) {
      const [height, width] = length < 7 ? [0, 0] : [bytes.readUInt16BE(at + 3), bytes.readUInt16BE(at + 5)];
      if (!width || !height) throw new Error('Building-plan JPEG dimensions are invalid.');
      header = { mime: 'image/jpeg', width, height };
    }
    at += length;
    if (marker === 0xda) {
      pixels = at;
      break;
    }
  }
  if (!header) throw new Error('Building-plan JPEG dimensions could not be read.');
  if (bytes.indexOf(JPEG_END, pixels) < 0) throw new Error('Building-plan JPEG image is truncated.');
  return header;
}
