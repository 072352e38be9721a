import { readSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { crc32, createInflateRaw, inflateRawSync } from 'node:zlib';
import { codeOf } from '../../../shared/errors.ts';
import type { ArchiveEntry } from './read-directory.ts';

const CHUNK_BYTES = 1024 * 1024;
/** zlib's own code for an output that is longer than allowed. */
const TOO_LARGE = 'ERR_BUFFER_TOO_LARGE';
/** zlib's codes for corrupt data, and the stream's codes for data that continues after the deflate stream ends. */
const DAMAGED = /^(Z_|ABORT_ERR|ERR_STREAM_PREMATURE_CLOSE)/;

/**
 * Streams one entry's bytes. Fails if their size or CRC differs from what the archive declares. A chunk's memory is
 * reused after the call.
 */
export async function readEntry(
  file: number,
  entry: ArchiveEntry,
  onChunk: (chunk: Uint8Array) => void,
): Promise<void> {
  const { name, method, size, compressedSize } = entry;
  let [read, checksum] = [0, 0];
  const take = (chunk: Uint8Array) => {
    read += chunk.length;
    if (read > size) throw sizeMismatch(name);
    checksum = crc32(chunk, checksum);
    onChunk(chunk);
  };
  try {
    if (method === 0) {
      const memory = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, compressedSize));
      for (const chunk of storedBytes(file, entry, memory)) take(chunk);
    } else if (Math.max(size, compressedSize) <= CHUNK_BYTES) {
      // For a small file, setting up a stream takes far longer than inflating.
      const bytes = Buffer.concat([...storedBytes(file, entry)]);
      take(inflateRawSync(bytes, { maxOutputLength: Math.max(1, size) }));
    } else {
      await pipeline(
        storedBytes(file, entry),
        createInflateRaw({ chunkSize: CHUNK_BYTES }),
        async (chunks) => {
          for await (const chunk of chunks) take(chunk);
        },
      );
    }
  } catch (error) {
    if (codeOf(error) === TOO_LARGE) throw sizeMismatch(name, error);
    throw DAMAGED.test(codeOf(error)) ? damagedEntry(name, error) : error;
  }
  if (read !== size) throw sizeMismatch(name);
  if (checksum !== entry.crc32) throw damagedEntry(name);
}

const sizeMismatch = (name: string, cause?: unknown) =>
  new Error(`Archive entry size did not match its declaration: ${name}`, { cause });

const damagedEntry = (name: string, cause?: unknown) =>
  new Error(`Archive entry is damaged: ${name}`, { cause });

/** Without `memory` to reuse, each chunk gets its own. */
function* storedBytes(
  file: number,
  { dataOffset, compressedSize }: ArchiveEntry,
  memory?: Buffer,
): Generator<Buffer> {
  for (let done = 0; done < compressedSize; done += CHUNK_BYTES) {
    const length = Math.min(CHUNK_BYTES, compressedSize - done);
    const chunk = memory?.subarray(0, length) ?? Buffer.allocUnsafe(length);
    if (readSync(file, chunk, 0, chunk.length, dataOffset + done) < chunk.length) {
      throw new Error('Archive metadata was truncated.');
    }
    yield chunk;
  }
}
