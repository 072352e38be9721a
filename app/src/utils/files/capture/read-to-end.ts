import { createHash } from 'node:crypto';
import { fdatasync, read, readSync, write, writeSync } from 'node:fs';
import { promisify } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import { allEnded } from '../../flow.ts';

const CHUNK_BYTES = 1024 * 1024;
/** How much of a copy may wait for the disk. */
const UNFLUSHED_BYTES = 64 * CHUNK_BYTES;

/** Whoever waits for a file to be read. */
export interface ReadWatch {
  throwIfCancelled(): void;
  onChunk?(bytes: number): void;
}

/** Each answers how many bytes it has moved. */
interface Transfer {
  read(file: number, into: Uint8Array): number | Promise<number>;
  write(file: number, chunk: Uint8Array): number | Promise<number>;
}

const readLater = promisify(read);
const writeLater = promisify(write);
const flushLater = promisify(fdatasync);

const atOnce: Transfer = {
  read: (file, into) => readSync(file, into),
  write: (file, chunk) => writeSync(file, chunk),
};
const onOtherThreads: Transfer = {
  read: async (file, into) => (await readLater(file, into, 0, into.length, null)).bytesRead,
  write: async (file, chunk) => (await writeLater(file, chunk)).bytesWritten,
};

/** Reads an open file to its end and answers its SHA-256; with a second open file, copies it there too. */
export async function hashToEnd(
  file: number,
  expectedBytes: number,
  watch: ReadWatch,
  copy?: number,
): Promise<{ readonly hash: string; readonly sizeBytes: number }> {
  const hash = createHash('sha256');
  const sizeBytes = await readToEnd(file, expectedBytes, watch, copy, (chunk) => hash.update(chunk));
  return { hash: hash.digest('hex'), sizeBytes };
}

/**
 * Reads an open file to its end and answers its size. While a chunk is looked at, other threads write it and read
 * the next one; for a small file, calling them would take longer than the work.
 */
export async function readToEnd(
  file: number,
  expectedBytes: number,
  watch: ReadWatch,
  copy?: number,
  look: (chunk: Uint8Array) => void = () => {},
): Promise<number> {
  const transfer = expectedBytes < CHUNK_BYTES ? atOnce : onOtherThreads;
  // One byte more than expected shows a file that grows.
  const length = Math.min(expectedBytes + 1, CHUNK_BYTES);
  let current = Buffer.allocUnsafe(length);
  let next = Buffer.allocUnsafe(length);
  let sizeBytes = 0;
  let flushing: Promise<void> | undefined;
  try {
    let bytes = await transfer.read(file, current);
    while (bytes > 0) {
      watch.throwIfCancelled();
      const chunk = current.subarray(0, bytes);
      const reading = transfer.read(file, next);
      const writing = copy === undefined ? undefined : writeAll(transfer, copy, chunk);
      look(chunk);
      [bytes] = await allEnded([reading, writing]);
      sizeBytes += chunk.length;
      watch.onChunk?.(chunk.length);
      [current, next] = [next, current];
      if (copy !== undefined && sizeBytes % UNFLUSHED_BYTES === 0) {
        // The disk writes along, or the last flush would take as long as the copy.
        await flushing;
        flushing = flushLater(copy);
        flushing.catch(() => {}); // The next to wait for it is told.
      }
    }
    await flushing;
    return sizeBytes;
  } finally {
    await Promise.allSettled([flushing]);
  }
}

async function writeAll(transfer: Transfer, file: number, chunk: Uint8Array): Promise<void> {
  for (let done = 0; done < chunk.length; ) {
    const written = await transfer.write(file, chunk.subarray(done));
    if (!written) throw new QelError('EIO', 'The captured bytes could not be written.');
    done += written;
  }
}
