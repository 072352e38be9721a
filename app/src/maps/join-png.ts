import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { crc32, createDeflate, inflate } from 'node:zlib';

/**
 * A PNG is a signature and chunks: length, type, data and checksum. Its rows are compressed as one stream, each with the
 * number of a filter before it. A filter predicts every byte from the one to its left, from the row above, or from both.
 */

interface Strip {
  readonly header: Buffer;
  readonly width: number;
  readonly height: number;
  readonly pixels: Buffer;
}

const SIGNATURE_BYTES = 8;
/** Length, type and checksum. */
const FRAME_BYTES = 12;
const CHANNELS: Readonly<Record<number, number>> = { 0: 1, 2: 3, 4: 2, 6: 4 };
const DEFLATE_CHUNK = 256 * 1024;

const inflateInBackground = promisify<Buffer, Buffer>(inflate);

/** Writes pictures that lie below each other as one PNG file. Only its zlib threads are busy for long. */
export async function writeJoinedPng(path: string, pictures: readonly Buffer[]): Promise<void> {
  const strips = pictures.map(readStrip);
  const header = Buffer.from(strips[0]?.header ?? []);
  header.writeUInt32BE(
    strips.reduce((total, { height }) => total + height, 0),
    4,
  );
  await pipeline(
    async function* rows() {
      for (const strip of strips) yield await rowsOf(strip);
    },
    createDeflate({ chunkSize: DEFLATE_CHUNK }),
    async function* chunks(compressed: AsyncIterable<Buffer>) {
      yield pictures[0]?.subarray(0, SIGNATURE_BYTES);
      yield chunkOf('IHDR', header);
      for await (const data of compressed) yield chunkOf('IDAT', data);
      yield chunkOf('IEND', Buffer.alloc(0));
    },
    createWriteStream(path, { flags: 'wx' }),
  );
}

function readStrip(picture: Buffer): Strip {
  const data: Buffer[] = [];
  let header: Buffer = Buffer.alloc(0);
  for (let start = SIGNATURE_BYTES; start < picture.length; ) {
    const length = picture.readUInt32BE(start);
    const type = picture.toString('latin1', start + 4, start + 8);
    const content = picture.subarray(start + 8, start + 8 + length);
    if (type === 'IHDR') header = content;
    if (type === 'IDAT') data.push(content);
    start += length + FRAME_BYTES;
  }
  return {
    header,
    width: header.readUInt32BE(0),
    height: header.readUInt32BE(4),
    pixels: Buffer.concat(data),
  };
}

/** The strip's rows, of which the first no longer relies on there being none above it. */
async function rowsOf({ header, width, pixels }: Strip): Promise<Buffer> {
  const rows = await inflateInBackground(pixels);
  const [depth = 0, colourType = 0] = header.subarray(8);
  const channels = CHANNELS[colourType];
  if (depth !== 8 || !channels) throw new Error('The browser took a picture in an unknown format.');
  const filter = rows[0];
  if (filter === 2) rows[0] = 0; // Above: it was zero everywhere.
  if (filter === 4) rows[0] = 1; // Paeth: without a row above, it is the byte to the left.
  if (filter === 3) {
    // Average: half of the byte to the left.
    rows[0] = 0;
    for (let at = 1 + channels; at <= width * channels; at++) {
      rows[at] = (rows[at] ?? 0) + ((rows[at - channels] ?? 0) >> 1);
    }
  }
  return rows;
}

function chunkOf(type: string, data: Buffer): Buffer {
  const chunk = Buffer.alloc(data.length + FRAME_BYTES);
  chunk.writeUInt32BE(data.length);
  chunk.write(type, 4, 'latin1');
  data.copy(chunk, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), data.length + 8);
  return chunk;
}
