import { readSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { createGunzip, gunzipSync } from 'node:zlib';
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import type { ArchiveEntry } from './read-directory.ts';

const CHUNK_BYTES = 1024 * 1024;
/** zlib's own code for an output that is longer than allowed. */
const TOO_LARGE = 'ERR_BUFFER_TOO_LARGE';
const GZIP_START = Buffer.from([0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 0xff]);
/** Deflate can carry bytes as they are, in blocks of up to so many. */
const MOST_IN_BLOCK = 0xffff;
const LAST_BLOCK = Buffer.from([1, 0, 0, 0xff, 0xff]);

/**
 * Hands over the bytes of one file, and fails if they are more, fewer or others than the archive declares. zlib proves
 * that by itself when it is given them as a gzip file.
 */
export async function readEntry(
  file: number,
  entry: ArchiveEntry,
  onChunk: (chunk: Uint8Array) => void,
): Promise<void> {
  const { size, compressedSize } = entry;
  try {
    // A stream takes far longer to begin than a small file to unpack.
    if (Math.max(size, compressedSize) <= CHUNK_BYTES) {
      const bytes = Buffer.concat([...asGzip(file, entry)]);
      onChunk(gunzipSync(bytes, { maxOutputLength: Math.max(1, size) }));
      return;
    }
    let read = 0;
    await pipeline(asGzip(file, entry), createGunzip({ chunkSize: CHUNK_BYTES }), async (chunks) => {
      for await (const chunk of chunks) {
        read += chunk.length;
        if (read > size) throw new QelError(TOO_LARGE, 'There is more than the archive says.');
        onChunk(chunk);
      }
    });
  } catch (error) {
    throw explain(error, entry.name);
  }
}

function* asGzip(file: number, entry: ArchiveEntry): Generator<Buffer> {
  const { method, dataOffset, compressedSize, size, crc32 } = entry;
  const isStored = method === 0;
  const length = isStored ? MOST_IN_BLOCK : CHUNK_BYTES;
  yield GZIP_START;
  for (let done = 0; done < compressedSize; done += length) {
    const chunk = Buffer.allocUnsafe(Math.min(length, compressedSize - done));
    if (readSync(file, chunk, 0, chunk.length, dataOffset + done) < chunk.length) {
      throw new Error('Archive metadata was truncated.');
    }
    if (isStored) yield blockStart(chunk.length);
    yield chunk;
  }
  if (isStored) yield LAST_BLOCK;
  const end = Buffer.alloc(8);
  end.writeUInt32LE(crc32, 0);
  end.writeUInt32LE(size % 2 ** 32, 4);
  yield end;
}

function blockStart(length: number): Buffer {
  const start = Buffer.alloc(5);
  start.writeUInt16LE(length, 1);
  start.writeUInt16LE(MOST_IN_BLOCK - length, 3);
  return start;
}

/** What zlib says, as a sentence about the entry. */
function explain(error: unknown, name: string): unknown {
  const hasOtherSize = codeOf(error) === TOO_LARGE || messageOf(error) === 'incorrect length check';
  if (hasOtherSize) {
    return new Error(`Archive entry size did not match its declaration: ${name}`, { cause: error });
  }
  const isDamaged = codeOf(error).startsWith('Z_');
  return isDamaged ? new Error(`Archive entry is damaged: ${name}`, { cause: error }) : error;
}
